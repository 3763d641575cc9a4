#pragma once
// A piece of music in memory. Every lesson, song, imported file and generated piece is a SongScore before
// anything plays, grades or stores it. Plain values: a copy of a score shares nothing with it.

#include "core/instrument.hpp"
#include "core/tempo.hpp"

#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace zorv {

/// Who plays a note. Unassigned is the learner too, with no hand chosen (always so on guitar and bass);
/// Accompaniment is played for the learner.
enum class Hand : u8 { Left, Right, Unassigned, Accompaniment };
JSON_ENUM(Hand, "left", "right", "unassigned", "accompaniment")

inline constexpr u8 percussion_channel = 9;
inline constexpr u8 player_channel = 0; // where learners are heard, whatever channel a keyboard sends on

struct NoteEvent {
    u32 id{}; // position in SongScore::notes
    u8 pitch_midi{};
    u64 start_tick{};
    u64 duration_ticks{};
    f64 start_ms{};
    f64 duration_ms{};
    u8 velocity{};
    u8 channel{};
    u64 track_idx{};
    Hand hand = Hand::Unassigned;
    std::optional<u8> finger{};
    std::optional<u8> string_num{}; // 1 is the highest-pitched string
    std::optional<u8> fret{};
    std::optional<std::string> dynamic_marking{};
    std::optional<std::string> lyric{};

    bool operator==(const NoteEvent&) const = default;
};
JSON_RECORD(NoteEvent, KEY(id), KEY(pitch_midi), KEY(start_tick), KEY(duration_ticks), KEY(start_ms),
            KEY(duration_ms), KEY(velocity), KEY(channel), KEY(track_idx, Index), KEY(hand), KEY(finger),
            KEY(string_num), KEY(fret), KEY(dynamic_marking), KEY(lyric))

struct TrackInfo {
    u64 index{}; // position in SongScore::tracks
    std::string name{};
    u8 channel{};
    u8 program{};
    bool is_percussion{};
    Hand default_hand = Hand::Unassigned;
    u64 note_count{};

    bool operator==(const TrackInfo&) const = default;
};
JSON_RECORD(TrackInfo, KEY(index, Index), KEY(name), KEY(channel), KEY(program), KEY(is_percussion),
            KEY(default_hand), KEY(note_count, Index))

struct SustainPedal {
    u64 tick{};
    f64 time_ms{};
    u8 channel{};
    u8 value{};
    bool down{};

    bool operator==(const SustainPedal&) const = default;
};
JSON_RECORD(SustainPedal, KEY(tick), KEY(time_ms), KEY(channel), KEY(value), KEY(down))

struct ProgramChange {
    u64 tick{};
    f64 time_ms{};
    u8 channel{};
    u8 program{};

    bool operator==(const ProgramChange&) const = default;
};
JSON_RECORD(ProgramChange, KEY(tick), KEY(time_ms), KEY(channel), KEY(program))

struct ControlEvent : std::variant<SustainPedal, ProgramChange> {
    using variant::variant;

    u64 tick() const;
    f64 time_ms() const;
    u8 channel() const;
    void set_time_ms(f64 ms);
};
JSON_TAGGED(ControlEvent, "kind", "sustain_pedal", "program_change")

struct DifficultySubscores {
    f64 rhythm{};
    f64 polyphony{};
    f64 ergonomics{};
    f64 hand_independence{};

    bool operator==(const DifficultySubscores&) const = default;
};
JSON_RECORD(DifficultySubscores, KEY(rhythm), KEY(polyphony), KEY(ergonomics), KEY(hand_independence))

struct DifficultyProfile {
    u8 tier = 1; // to 10
    std::string label = "Beginner I";
    f64 rating_mu = 800.0;
    f64 notes_per_second{};
    DifficultySubscores sub_scores{};

    bool operator==(const DifficultyProfile&) const = default;
};
JSON_RECORD(DifficultyProfile, KEY(tier), KEY(label), KEY(rating_mu), KEY(notes_per_second), KEY(sub_scores))

struct SongScore {
    std::string title{};
    std::string composer{};
    InstrumentKind instrument = InstrumentKind::Piano;
    u16 ppqn{}; // as in the tempo map
    TempoMap tempo_map{};
    std::vector<TrackInfo> tracks{};
    std::vector<NoteEvent> notes{};
    std::vector<ControlEvent> controls{};
    std::vector<MeasureMarker> measures{};
    GuitarTuning tuning{}; // present on piano scores too
    f64 duration_ms{};
    DifficultyProfile difficulty{};

    bool operator==(const SongScore&) const = default;
};
JSON_RECORD(SongScore, KEY(title), KEY(composer), KEY(instrument), KEY(ppqn), KEY(tempo_map), KEY(tracks),
            KEY(notes), KEY(controls), KEY(measures), KEY(tuning), KEY(duration_ms), KEY(difficulty))

/// How a learner wants a song split between the hands.
struct HandAssignmentConfig {
    u8 split_midi = 60;
    std::map<u64, Hand> track_overrides{}; // by track index

    bool operator==(const HandAssignmentConfig&) const = default;
};
JSON_RECORD(HandAssignmentConfig, KEY(split_midi), KEY(track_overrides, Index))

/// Why a score file could not be read or written.
struct ScoreError {
    enum Kind : u8 { MidiParse, MidiEncode, MusicXmlParse, MxlArchive, InvalidScore };

    Kind kind{};
    std::string message{};

    std::string text() const; // "MIDI parse error: …"
    bool operator==(const ScoreError&) const = default;
};

/// Whether the learner plays this note: not accompaniment, not percussion.
inline bool is_played(const NoteEvent& note) {
    return note.hand != Hand::Accompaniment && note.channel != percussion_channel;
}

inline u64 end_tick(const NoteEvent& note) {
    const u64 end = note.start_tick + note.duration_ticks;
    return end < note.start_tick ? ~u64{0} : end; // a file may claim anything
}

} // namespace zorv
