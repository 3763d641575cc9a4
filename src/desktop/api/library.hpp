#pragma once
// A song as the library shows it.

#include "progress/belongings.hpp"

namespace zorv {

struct LibrarySongDto {
    std::string id;
    std::optional<std::string> owner_account_id;
    std::string title, composer;
    InstrumentKind instrument{};
    std::string source_format, file_rel_path;
    f64 duration_ms{};
    i32 difficulty_tier{};
    f64 difficulty_mu{};
    std::string hand_config_json;
    bool is_bundled{}, is_favorite{};
    std::optional<f64> best_score_pct{};
    std::optional<i32> best_stars{};
    std::optional<std::string> license_notice{}, genre{};
    std::optional<SongDetails> details; // none for imported songs
};
JSON_RECORD(LibrarySongDto, KEY(id), KEY(owner_account_id), KEY(title), KEY(composer), KEY(instrument),
            KEY(source_format), KEY(file_rel_path), KEY(duration_ms), KEY(difficulty_tier),
            KEY(difficulty_mu), KEY(hand_config_json), KEY(is_bundled), KEY(is_favorite), KEY(best_score_pct),
            KEY(best_stars), KEY(license_notice, Omit), KEY(genre, Omit), KEY(details, Omit))

LibrarySongDto song_dto(const SongShelf& shelf, const LibrarySong& song, const Belongings& belongings,
                        bool is_favorite);

} // namespace zorv
