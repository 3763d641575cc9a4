#include "desktop/api/library.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "curriculum/song_shelf.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/api/songs.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct HandConfigRequest {
    u8 split_midi{};
    std::map<u64, Hand> track_overrides;
};
JSON_RECORD(HandConfigRequest, KEY(split_midi), KEY(track_overrides, Dflt | Index))

ApiError no_song(std::string_view id) { return {404, fmt::format("song '{}' not found", id)}; }

Result<std::set<std::string>, ApiError> favorites_of(ProgressState& state, std::string_view account_id) {
    std::set<std::string> ids;
    for (LibrarySong& song : TRY(state.store.list_favorite_songs(account_id))) ids.insert(std::move(song.id));
    return ids;
}

Result<std::vector<LibrarySongDto>, ApiError> list_songs(ProgressState& state, const std::string& account_id,
                                                         const std::optional<std::string>& instrument) {
    const auto songs = TRY(state.store.list_songs(account_id, instrument));
    const auto favorites = TRY(favorites_of(state, account_id));
    const auto belongings = TRY(belongings_of(state, account_id));
    std::vector<LibrarySongDto> answer;
    for (const LibrarySong& song : songs) {
        const bool retired = !song.owner_account_id && !state.shelf.entry(song.id);
        if (!retired) answer.push_back(song_dto(state.shelf, song, belongings, favorites.contains(song.id)));
    }
    return answer;
}

Result<LibrarySongDto, ApiError> change_hands(ProgressState& state, const std::string& account_id,
                                              const std::string& saved_id, const HandConfigRequest& hands) {
    const std::string id = state.shelf.current_id(saved_id);
    TRY(state.store.save_hand_config(account_id, id, json::to_value(hands)));
    auto song = TRY(state.store.find_song_for_account(account_id, id));
    if (!song) return fail(no_song(id));
    if (const auto score = load_song(state, *song)) {
        const DifficultyProfile& difficulty = score->difficulty;
        TRY(state.store.save_song_difficulty(account_id, id, difficulty.tier, difficulty.rating_mu));
        song = TRY(state.store.find_song_for_account(account_id, id));
        if (!song) return fail(no_song(id));
    }
    const auto favorites = TRY(favorites_of(state, account_id));
    return song_dto(state.shelf, *song, TRY(belongings_of(state, account_id)), favorites.contains(id));
}

Result<json::Value, ApiError> delete_song(ProgressState& state, const std::string& account_id,
                                          const std::string& id) {
    const auto song = TRY(state.store.get_song(id));
    if (!TRY(state.store.delete_song(account_id, id))) return fail(no_song(id));
    if (song) remove_stored_file(state.paths.data_root, song->file_path);
    return json::Value{{"deleted", true}};
}

/// Without an account only the built-in songs can be seen.
Result<SongScore, ApiError> song_score(ProgressState& state, const std::string& saved_id,
                                       const std::optional<std::string>& account_id) {
    const std::string id = state.shelf.current_id(saved_id);
    const bool as_account = account_id && !is_blank(*account_id);
    const auto song =
        TRY(as_account ? state.store.find_song_for_account(*account_id, id) : state.store.get_song(id));
    if (!song) return fail(no_song(id));
    if (song->owner_account_id && !as_account)
        return fail(ApiError{403, "account_id is required to access private imported songs"});
    return load_song(state, *song);
}

} // namespace

LibrarySongDto song_dto(const SongShelf& shelf, const LibrarySong& song, const Belongings& belongings,
                        bool is_favorite) {
    const json::Value& metadata = song.metadata_json;
    LibrarySongDto dto{
        .id = song.id,
        .owner_account_id = song.owner_account_id,
        .title = song.title,
        .composer = song.composer,
        .instrument = parse_instrument(song.instrument).value_or(InstrumentKind::Piano),
        .source_format = song.source_format,
        .file_rel_path = song.file_path,
        .duration_ms = song.duration_secs * 1000,
        .difficulty_tier = song.difficulty,
        .difficulty_mu =
            metadata["difficulty_mu"].number().value_or(800 + 140.0 * (std::max(song.difficulty, 1) - 1)),
        .hand_config_json = json::compact(song.hand_config_json),
        .is_bundled = !song.owner_account_id,
        .is_favorite = is_favorite,
        .details = shelf.details(song.id, belongings.bought, belongings.results),
    };
    if (const auto best = belongings.results.find(song.id); best != belongings.results.end()) {
        dto.best_score_pct = best->second.accuracy_pct;
        dto.best_stars = best->second.stars;
    }
    dto.license_notice = metadata["license_notice"].text();
    if (const auto genre = trim(metadata["genre"].text().value_or("")); !genre.empty()) dto.genre = genre;
    return dto;
}

void add_library_routes(Router& router, ProgressState& state) {
    router.get<InstrumentQuery>("/api/library/:account_id",
                                [&](const Request& request, const InstrumentQuery& query) {
                                    return list_songs(state, request.param("account_id"), query.instrument);
                                });
    router.put<HandConfigRequest>("/api/library/:account_id/:song_id/hand-config",
                                  [&](const Request& request, const HandConfigRequest& hands) {
                                      return change_hands(state, request.param("account_id"),
                                                          request.param("song_id"), hands);
                                  });
    router.post("/api/library/:account_id/:song_id/favorite",
                [&](const Request& request) -> Result<json::Value, ApiError> {
                    const bool is_favorite = TRY(state.store.toggle_favorite(
                        request.param("account_id"), state.shelf.current_id(request.param("song_id"))));
                    return json::Value{{"is_favorite", is_favorite}};
                });
    router.remove("/api/library/:account_id/:song_id", [&](const Request& request) {
        return delete_song(state, request.param("account_id"), request.param("song_id"));
    });
    router.get<AccountQuery>("/api/library/song/:song_id/score",
                             [&](const Request& request, const AccountQuery& query) {
                                 return song_score(state, request.param("song_id"), query.account_id);
                             });
}

} // namespace zorv
