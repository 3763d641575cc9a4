#pragma once
// What an account brings to the songs: some of them it has to buy, or to know from before.

#include "curriculum/song_shelf.hpp"
#include "db/records.hpp"
#include "desktop/api/errors.hpp"
#include "desktop/app/state.hpp"

#include <set>

namespace zorv {

/// What decides whether a song or an item of the shop is the account's own.
struct Belongings {
    std::set<std::string> bought;
    BestResults results; // of songs

    bool own(const SongShelf& shelf, std::string_view id) const { return shelf.owned(id, bought, results); }
};
Result<Belongings, ApiError> belongings_of(AppState& state, std::string_view account_id);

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
