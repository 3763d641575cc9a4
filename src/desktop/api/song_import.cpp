// Songs of the user's own, from a file that the interface sends as text.

#include "base/base64.hpp"
#include "base/numbers.hpp"
#include "base/random.hpp"
#include "base/text.hpp"
#include "curriculum/song_shelf.hpp"
#include "db/repository.hpp"
#include "desktop/api/library.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/api/songs.hpp"
#include "progress/accounts.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct ImportSongRequest {
    std::string title, filename;
    InstrumentKind instrument{};
    std::string content_base64;
};
JSON_RECORD(ImportSongRequest, KEY(title), KEY(filename), KEY(instrument), KEY(content_base64))

constexpr std::size_t most_bytes = 16 << 20;

/// The file's name comes from any system.
struct FileName {
    // A view into the path given to split_name, which must outlive it; the extension is a copy
    // because it is put in lower case.
    std::string_view stem;
    std::string extension;
};
// Without a separator find_last_of gives npos, and npos + 1 is 0: the whole path is the name.
// "a\b/Waltz.MID" gives "Waltz" and "mid". A name like ".mid" has its only dot in front, so it is
// all stem and has no extension.
FileName split_name(std::string_view path) {
    const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
    const std::size_t dot = name.rfind('.');
    if (dot == name.npos || dot == 0) return {name, ""};
    return {name.substr(0, dot), lower_ascii(name.substr(dot + 1))};
}

// Several extensions share a format: "xml" and "musicxml" both give "musicxml". The view returned
// points to a literal and may be kept.
Result<std::string_view, ApiError> format_of(std::string_view extension) {
    constexpr std::pair<std::string_view, std::string_view> formats[] = {
        {"mid", "midi"}, {"midi", "midi"}, {"xml", "musicxml"}, {"musicxml", "musicxml"}, {"mxl", "mxl"}};
    for (const auto& [known, format] : formats)
        if (extension == known) return format;
    return fail(bad_request(
        fmt::format("unsupported import format '.{}'; expected .mid, .musicxml, .xml, or .mxl", extension)));
}

Result<std::string, ApiError> decode(std::string_view content) {
    const ApiError too_large = bad_request("imported file exceeds 16 MiB maximum size limit");
    content = trim(content);
    // Base64 writes 3 bytes as 4 characters, so 16,777,216 bytes need at most 22,369,624. Longer
    // text is refused before any memory goes into decoding it.
    if (content.size() > (most_bytes + 2) / 3 * 4) return fail(too_large);
    auto bytes = decode_base64(content);
    if (!bytes) return fail(bad_request(fmt::format("invalid base64 content: {}", bytes.error())));
    // Text of the greatest length may still hold 16,777,218 bytes, two too many, so the bytes are
    // counted as well.
    if (bytes->size() > most_bytes) return fail(too_large);
    return std::move(*bytes);
}

// Makes the folder first; one that exists already is no error. Either failure ends as a 500 with
// the system's message.
Result<void, ApiError> write_import(const Path& path, std::string_view bytes) {
    std::error_code error;
    std::filesystem::create_directories(path.parent_path(), error);
    if (!error)
        if (const auto written = write_file(path, bytes); !written) error = written.error();
    if (error) return fail(ApiError{500, error.message()});
    return {};
}

// Fills in what the score tells. Owner, source format, path and metadata are left to import_song.
LibrarySong library_row(const SongScore& score) {
    LibrarySong song;
    song.id = "import_" + new_uuid();
    song.title = score.title;
    song.composer = score.composer;
    song.instrument = id(score.instrument);
    song.difficulty = score.difficulty.tier;
    song.duration_secs = score.duration_ms / 1000;
    song.bpm = score.tempo_map.bpm_at_ms(0);
    // The default hands, as in the import itself, so that a later load arranges the song in the
    // same way.
    song.hand_config_json = json::to_value(HandAssignmentConfig{});
    song.created_at = song.updated_at = now();
    return song;
}

// Reads and arranges the song before anything touches the disk, so that a file which can't be used
// leaves no trace. What is stored are the bytes as they came; load_song arranges them anew each
// time.
Result<Response, ApiError> import_song(ProgressState& state, const std::string& account_id,
                                       const ImportSongRequest& request) {
    TRY(require_account(state, account_id));
    const auto [stem, extension] = split_name(request.filename);
    const auto format = TRY(format_of(extension));
    const std::string bytes = TRY(decode(request.content_base64));

    const std::string_view wish = trim(request.title);
    std::string title(wish);
    // The reader needs some title: the user's, else the file's stem, else a fixed one.
    if (title.empty()) title = stem.empty() ? "Imported Song" : stem;
    SongScore score = TRY(read_score(format, bytes, title));
    if (score.notes.empty()) return fail(bad_request("imported file contains zero playable notes"));
    // Must come before library_row, which takes instrument and difficulty from the arranged score.
    arrange_for(score, request.instrument, {});

    LibrarySong song = library_row(score);
    song.owner_account_id = account_id;
    // The reader may prefer a title from inside the file, but one that the user typed wins.
    if (!wish.empty()) song.title = wish;
    song.source_format = format;
    // Made from the new id and a known extension; the user's file name goes only into the
    // metadata.
    song.file_path = fmt::format("library/imports/{}.{}", song.id, extension);
    song.metadata_json = {{"difficulty_mu", score.difficulty.rating_mu},
                          {"original_filename", request.filename}};

    // Under a name that the next start clears away, should the program end before the song is stored.
    const std::string waiting = song.file_path + ".part";
    const Path& folder = state.paths.data_root;
    TRY(write_import(folder / waiting, bytes));
    // The store is handed the rename as a callback, so that row and file name belong to one step.
    const auto stored =
        state.store.import_song(song, [&] { return rename_file(folder / waiting, folder / song.file_path); });
    if (!stored) {
        // The failure may have come before or after the rename, so both names are cleared.
        for (const std::string& file : {waiting, song.file_path}) remove_stored_file(folder, file);
        return fail(ApiError(stored.error()));
    }
    return json_response(song_dto(state.shelf, *stored, {}, false), 201);
}

} // namespace

void add_song_import_routes(Router& router, ProgressState& state) {
    router.post<ImportSongRequest>(
        "/api/library/:account_id/import",
        [&](const Request& request, const ImportSongRequest& song) {
            return import_song(state, request.param("account_id"), song);
        },
        song_body_limit);
}

} // namespace zorv
