#include "desktop/api/songs.hpp"

#include "base/text.hpp"
#include "core/difficulty.hpp"
#include "core/hands.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "curriculum/library.hpp"
#include "desktop/api/parameters.hpp"

namespace zorv {

namespace {

Result<std::string, ApiError> read_stored(AppState& state, std::string_view relative_path,
                                          std::string_view what) {
    auto bytes = read_file(TRY(stored_file(state.paths.data_root, relative_path)));
    if (!bytes)
        return fail(ApiError{500, fmt::format("failed to read {}: {}", what, bytes.error().message())});
    return std::move(*bytes);
}

Result<SongScore, ApiError> or_refuse(Result<SongScore, ScoreError> score) {
    if (!score) return fail(bad_request(score.error().text()));
    return std::move(*score);
}

HandAssignmentConfig hands_of(const LibrarySong& song) {
    return json::from_value<HandAssignmentConfig>(song.hand_config_json).value_or(HandAssignmentConfig{});
}

/// A compiled song keeps its own hands, unless the learner has given a whole track to one of them.
Result<SongScore, ApiError> load_compiled(AppState& state, const SongEntry& entry, const LibrarySong& song) {
    auto score = load_song_score(state.paths.data_root, entry);
    if (!score) return fail(ApiError{500, fmt::format("failed to read song: {}", score.error().message())});
    const HandAssignmentConfig hands = hands_of(song);
    if (entry.base.instrument == InstrumentKind::Piano && !hands.track_overrides.empty())
        apply_hand_config(*score, hands);
    return std::move(*score);
}

Result<SongScore, ApiError> load_file(AppState& state, const LibrarySong& song) {
    const std::string bytes = TRY(read_stored(state, song.file_path, "song file"));
    const auto musicxml = song.metadata_json["musicxml_rel_path"].text();
    if (!musicxml) return read_score(song.source_format, bytes, song.title);
    return read_score("musicxml", TRY(read_stored(state, *musicxml, "MusicXML file")), song.title);
}

} // namespace

Result<SongScore, ApiError> load_song(AppState& state, const LibrarySong& song) {
    if (const SongEntry* entry = state.shelf.entry(song.id)) return load_compiled(state, *entry, song);
    SongScore score = TRY(load_file(state, song));
    arrange_for(score, TRY(instrument_param(song.instrument)), hands_of(song));
    return score;
}

Result<SongScore, ApiError> read_score(std::string_view format, std::string_view bytes,
                                       std::string_view title) {
    if (format == "midi") return or_refuse(read_midi_bytes(bytes, title));
    if (format == "mxl") return or_refuse(read_mxl_bytes(bytes, title));
    if (format != "musicxml") return fail(bad_request(fmt::format("unsupported score format '{}'", format)));
    const std::size_t valid = valid_utf8_size(bytes);
    if (valid < bytes.size())
        return fail(bad_request(fmt::format("MusicXML is not valid UTF-8: invalid byte at {}", valid)));
    return or_refuse(read_musicxml_str(bytes, title));
}

void arrange_for(SongScore& score, InstrumentKind instrument, const HandAssignmentConfig& hands) {
    score.instrument = instrument;
    if (instrument == InstrumentKind::Piano) return apply_hand_config(score, hands);
    assign_string_frets(score, default_tuning(instrument));
    compute_score_difficulty(score);
}

SongScore free_play_score(InstrumentKind instrument) {
    constexpr u8 programs[] = {0, 24, 33};
    SongScore score;
    score.title = "Freeplay Session";
    score.instrument = instrument;
    score.ppqn = 480;
    score.tempo_map = make_tempo_map(480, {}, {}, {});
    score.tracks = {{.name = "Freeplay",
                     .program = programs[static_cast<std::size_t>(instrument)],
                     .default_hand = Hand::Right}};
    score.tuning = default_tuning(instrument);
    return score;
}

} // namespace zorv
