#pragma once
// All that the program plays and shows around a learner for one practice of a piece: the band, the parts that
// others play, the clicks, and the spans in which something is asked. The planner composes it, the conductor
// plays it, and the interface draws it. Times are milliseconds of the score, at its written tempo.

#include "core/score.hpp"
#include "curriculum/design.hpp"

namespace zorv {

struct Span {
    f64 start_ms{}, end_ms{};
    bool contains(f64 time_ms) const { return time_ms >= start_ms && time_ms < end_ms; }
};
JSON_RECORD(Span, KEY(start_ms), KEY(end_ms))

/// On the drum channel, before the practice begins: `at_ms` is negative. Without a band the metronome clicks.
struct CountInClick {
    f64 at_ms{}, duration_ms{};
    u8 pitch{}, velocity{};
    std::optional<u8> number; // to be shown
};
JSON_RECORD(CountInClick, KEY(at_ms), KEY(duration_ms), KEY(pitch), KEY(velocity), KEY(number))

struct CountIn {
    u8 bars{};
    f64 duration_ms{};
    std::vector<CountInClick> clicks;
    f64 bar_ms{};

    /// Behind the whole bars: it completes the bar of an upbeat.
    f64 rest_ms() const { return duration_ms - bars * bar_ms; }
};
JSON_RECORD(CountIn, KEY(bars), KEY(duration_ms), KEY(clicks))

/// From the drums on it is the band, up to what a score without one brings along: parts that are written.
// clang-format off
enum class TrackRole : u8 {
    Player, Call, Tune, Rival, Idea, Drums, Bass, Chords, Pad, Drone, Line, Fill, Written
};
JSON_ENUM(TrackRole, "player", "call", "tune", "rival", "idea", "drums", "bass", "chords", "pad", "drone",
          "line", "fill", "written")
// clang-format on

struct PerformanceTrack {
    TrackRole role{};
    std::string label;
    u8 channel{};
    std::optional<u8> program;
    u8 gain{}, pan = 64; // as MIDI controllers
    std::optional<Hand> hand;
};
JSON_RECORD(PerformanceTrack, KEY(role), KEY(label), KEY(channel), KEY(program), KEY(gain), KEY(pan),
            KEY(hand, Omit))

struct PerformanceNote {
    u16 track{}; // index into the tracks
    f64 start_ms{}, duration_ms{};
    u8 pitch{}, velocity{};
    std::optional<u32> note_id; // of the score's note that it stands for
    f64 end_ms() const { return start_ms + duration_ms; }
};
JSON_RECORD(PerformanceNote, KEY(track), KEY(start_ms), KEY(duration_ms), KEY(pitch), KEY(velocity),
            KEY(note_id, Omit))

struct PerformanceControl {
    f64 at_ms{};
    u8 channel{}, controller{}, value{};
};
JSON_RECORD(PerformanceControl, KEY(at_ms), KEY(channel), KEY(controller), KEY(value))

/// What sounds of a step while the practice waits for its notes.
struct WaitStep {
    f64 start_ms{}, end_ms{};
    std::vector<u8> pitches;
    u8 velocity{};
};
JSON_RECORD(WaitStep, KEY(start_ms), KEY(end_ms), KEY(pitches), KEY(velocity))

struct WaitPad {
    u8 channel{}, program{}, gain{};
    f64 hold_ms{}, fade_ms{}; // the waiting time after which it fades, and how long that takes
    std::vector<WaitStep> steps;
};
JSON_RECORD(WaitPad, KEY(channel), KEY(program), KEY(gain), KEY(hold_ms), KEY(fade_ms), KEY(steps))

struct Beat {
    f64 at_ms{};
    bool accent{};
};
JSON_RECORD(Beat, KEY(at_ms), KEY(accent))

struct Echo {
    Span call, answer;
    std::vector<u32> answer_note_ids;
};
JSON_RECORD(Echo, KEY(call), KEY(answer), KEY(answer_note_ids))

/// The learner plays notes of their own.
struct FreeWindow {
    f64 start_ms{}, end_ms{};
    std::vector<u8> allowed_pcs;
    std::string goal;
};
JSON_RECORD(FreeWindow, KEY(start_ms), KEY(end_ms), KEY(allowed_pcs), KEY(goal))

struct PerformanceCue {
    f64 at_ms{};
    u32 bar{};
    std::string text;
    std::optional<std::string> speaker;
};
JSON_RECORD(PerformanceCue, KEY(at_ms), KEY(bar), KEY(text), KEY(speaker, Omit))

/// Of a concert.
struct PerformanceSection {
    std::string label;
    design::ConcertPart part{};
    u8 tension{};
    f64 start_ms{}, end_ms{};
};
JSON_RECORD(PerformanceSection, KEY(label), KEY(part), KEY(tension), KEY(start_ms), KEY(end_ms))

enum class DemoPolicy : u8 { Always, AfterAttempt };
JSON_ENUM(DemoPolicy, "always", "after_attempt")

/// Notes, controls, beats and the steps of `wait` are in order of time.
struct Performance {
    f64 duration_ms{};
    CountIn count_in;
    bool let_ring{}; // the pedal is down throughout
    WaitPolicy wait_policy{};
    DemoPolicy demo_policy{};
    std::vector<PerformanceTrack> tracks;
    std::vector<PerformanceNote> notes;
    std::vector<PerformanceControl> controls;
    WaitPad wait;
    std::vector<Beat> beats;
    std::vector<Span> drop_outs;
    std::vector<Echo> echoes;
    std::vector<FreeWindow> free;
    std::vector<PerformanceCue> cues;
    std::vector<Span> stops;
    std::vector<f64> scratches_ms; // strokes on damped strings; the interface has them in the design
    std::vector<PerformanceSection> sections;
    std::string style_id;
    u64 seed{};
    std::vector<std::string> warnings;

    bool has_band() const { return !style_id.empty(); }
};
JSON_RECORD(Performance, KEY(duration_ms), KEY(count_in), KEY(let_ring), KEY(wait_policy), KEY(demo_policy),
            KEY(tracks), KEY(notes), KEY(controls), KEY(wait), KEY(beats), KEY(drop_outs), KEY(echoes),
            KEY(free), KEY(cues), KEY(stops), KEY(sections, Omit), KEY(style_id), KEY(seed), KEY(warnings))

} // namespace zorv
