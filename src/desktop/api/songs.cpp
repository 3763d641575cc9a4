/*
 * Turns a library song into a score that can be practised. load_song takes one of two paths: a
 * song on the shelf is loaded compiled, with its own hands, while any other is read from its
 * stored file by read_score and then fitted to its instrument by arrange_for. The import uses the
 * same two functions, so a song is judged there as it will be loaded later. Scores are changed in
 * place, and a note that the learner does not play is kept with the hand Accompaniment.
 */
#include "desktop/api/songs.hpp"

#include "base/enum_table.hpp"
#include "base/text.hpp"
#include "core/difficulty.hpp"
#include "core/hands.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "core/parts.hpp"
#include "core/upbeat.hpp"
#include "core/xml.hpp"
#include "curriculum/library.hpp"
#include "curriculum/song_shelf.hpp"
#include "desktop/api/parameters.hpp"
#include "engine/fingering.hpp"

namespace zorv {

namespace {

// `what` names the file in the message when reading fails, which is a 500; a path that stored_file
// refuses keeps its own error.
Result<std::string, ApiError> read_stored(ProgressState& state, std::string_view relative_path,
                                          std::string_view what) {
    auto bytes = read_file(TRY(stored_file(state.paths.data_root, relative_path)));
    if (!bytes)
        return fail(ApiError{500, fmt::format("failed to read {}: {}", what, bytes.error().message())});
    return std::move(*bytes);
}

// A score that can't be read is the fault of the file's content, hence a bad request and not a
// 500.
Result<SongScore, ApiError> or_refuse(Result<SongScore, ScoreError> score) {
    if (!score) return fail(bad_request(score.error().text()));
    return std::move(*score);
}

// Hands that can't be read from the row count as the default ones, so they don't stop the song
// from loading.
HandAssignmentConfig hands_of(const LibrarySong& song) {
    return json::from_value<HandAssignmentConfig>(song.hand_config_json).value_or(HandAssignmentConfig{});
}

/// A finger belongs to its hand: notes that go over to the other one get new fingers.
void change_hands(SongScore& score, const HandAssignmentConfig& hands) {
    // The old hands are compared by index, so apply_hand_config has to keep the number and order
    // of the notes.
    std::vector<Hand> before;
    for (const NoteEvent& note : score.notes) before.push_back(note.hand);
    apply_hand_config(score, hands);
    for (std::size_t i = 0; i < before.size(); ++i)
        if (score.notes[i].hand != before[i]) score.notes[i].finger.reset();
    // Comes last, when the fingers of all notes that changed hands have been cleared.
    settle_piano_fingers(score.notes);
}

/// A compiled song keeps its own hands, unless the learner has given a whole track to one of them.
Result<SongScore, ApiError> load_compiled(ProgressState& state, const SongEntry& entry,
                                          const LibrarySong& song) {
    auto score = load_song_score(state.paths.data_root, entry);
    if (!score) return fail(ApiError{500, fmt::format("failed to read song: {}", score.error().message())});
    const HandAssignmentConfig hands = hands_of(song);
    // Other settings in the row are not enough: without an override of a track, the compiled hands
    // and fingers stay untouched.
    if (entry.base.instrument == InstrumentKind::Piano && !hands.track_overrides.empty())
        change_hands(*score, hands);
    return std::move(*score);
}

// When the metadata names a MusicXML file, that one is read in place of the song's own. The song's
// file is read first all the same, so it must exist in both cases.
Result<SongScore, ApiError> load_file(ProgressState& state, const LibrarySong& song) {
    const std::string bytes = TRY(read_stored(state, song.file_path, "song file"));
    const auto musicxml = song.metadata_json["musicxml_rel_path"].text();
    if (!musicxml) return read_score(song.source_format, bytes, song.title);
    return read_score("musicxml", TRY(read_stored(state, *musicxml, "MusicXML file")), song.title);
}

// Marks tracks and notes alike, since give_to_strings later takes a note's hand from its track.
void leave_other_parts(SongScore& score, const std::set<u64>& chosen) {
    for (TrackInfo& track : score.tracks)
        if (!chosen.contains(track.index)) track.default_hand = Hand::Accompaniment;
    for (NoteEvent& note : score.notes)
        if (!chosen.contains(note.track_idx)) note.hand = Hand::Accompaniment;
}

/// There is no left or right on a neck: either means the learner.
void give_to_strings(SongScore& score, const std::map<u64, Hand>& wishes) {
    // A wish outweighs the choice of parts: a track left out before but given to Right becomes
    // Unassigned and is played. Without a wish it stays Accompaniment.
    for (TrackInfo& track : score.tracks) {
        const auto wish = wishes.find(track.index);
        const Hand hand = wish == wishes.end() ? track.default_hand : wish->second;
        track.default_hand = hand == Hand::Accompaniment ? hand : Hand::Unassigned;
    }
    // Here track_idx is a position in `tracks`, while wishes go by a track's index, so the two
    // must agree. Percussion is accompaniment whatever the wish.
    for (NoteEvent& note : score.notes)
        note.hand = note.channel == percussion_channel ? Hand::Accompaniment
                                                       : score.tracks[note.track_idx].default_hand;
}

// Only the notes that the learner plays decide the tuning, so the hands must be settled before.
GuitarTuning tuning_of_part(const SongScore& score) {
    std::vector<const NoteEvent*> played;
    for (const NoteEvent& note : score.notes)
        if (is_played(note)) played.push_back(&note);
    return tuning_for(score, played, score.instrument);
}

} // namespace

Result<SongScore, ApiError> load_song(ProgressState& state, const LibrarySong& song) {
    if (const SongEntry* entry = state.shelf.entry(song.id)) return load_compiled(state, *entry, song);
    SongScore score = TRY(load_file(state, song));
    arrange_for(score, TRY(instrument_param(song.instrument)), hands_of(song));
    return score;
}

Result<SongScore, ApiError> read_score(std::string_view format, std::string_view bytes,
                                       std::string_view title) {
    if (format == "midi") {
        // Of the formats here, only MIDI has its upbeat worked out from the notes.
        SongScore score = TRY(or_refuse(read_midi_bytes(bytes, title)));
        set_upbeat(score, find_upbeat(score));
        return score;
    }
    if (format == "mxl") return or_refuse(read_mxl_bytes(bytes, title));
    if (format != "musicxml") return fail(bad_request(fmt::format("unsupported score format '{}'", format)));
    // The size of the valid beginning is also the place of the first bad byte. Text that names
    // another encoding is let through to the reader.
    const std::size_t valid = valid_utf8_size(bytes);
    if (valid < bytes.size() && !xml::names_other_encoding(bytes))
        return fail(bad_request(fmt::format("MusicXML is not valid UTF-8: invalid byte at {}", valid)));
    return or_refuse(read_musicxml_str(bytes, title));
}

// The order matters: parts are chosen first, for strings the wishes follow, then the tuning from
// what is played, then the frets. Notes out of reach are dropped from play before the difficulty
// is computed.
void arrange_for(SongScore& score, InstrumentKind instrument, const HandAssignmentConfig& hands) {
    score.instrument = instrument;
    leave_other_parts(score, choose_parts(score, instrument));
    // Piano ends here; all below is for necks.
    if (instrument == InstrumentKind::Piano) return apply_hand_config(score, hands);

    give_to_strings(score, hands.track_overrides);
    const GuitarTuning tuning = tuning_of_part(score);
    assign_string_frets(score, tuning);
    for (NoteEvent& note : score.notes) // nobody gets past a note that the neck lacks
        if (!lowest_position(tuning, note.pitch_midi, top_fret)) note.hand = Hand::Accompaniment;
    compute_score_difficulty(score);
}

SongScore free_play_score(InstrumentKind instrument) {
    constexpr EnumTable<InstrumentKind, u8> programs{{0, 24, 33}};
    SongScore score;
    score.title = "Freeplay Session";
    score.instrument = instrument;
    score.ppqn = 480;
    // Has to be made with the same ticks per quarter as `ppqn`.
    score.tempo_map = make_tempo_map(480, {}, {}, {});
    score.tracks = {{.name = "Freeplay", .program = programs[instrument], .default_hand = Hand::Right}};
    score.tuning = default_tuning(instrument);
    return score;
}

} // namespace zorv
