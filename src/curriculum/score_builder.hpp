#pragma once
// Writes a score in code, note by note or in runs: first tracks, then notes in any order, then `build`.

#include "core/score.hpp"
#include "curriculum/notation.hpp"

namespace zorv {

/// What sounds together in a run: nothing for a rest, several notes for a chord.
struct Step {
    std::vector<std::pair<u8, u8>> notes; // piano: key and finger; strings: string and fret
    u64 duration{};
};

struct TimedChord {
    std::vector<u8> keys;
    u64 duration{};
};

class ScoreBuilder {
public:
    ScoreBuilder(std::string title, std::string composer, InstrumentKind instrument, f64 bpm, Metre metre,
                 Key key);

    /// Notes and controls may be added to it directly. Times, order and numbers come with `build`.
    SongScore score;

    void set_tempo(u64 tick, f64 bpm);
    void set_metre(u64 tick, Metre metre);
    void set_key(u64 tick, Key key);

    u64 add_track(std::string name, u8 channel, u8 program, Hand hand);
    u64 add_drum_track(std::string name);
    u64 add_right_hand_track() { return add_track("Piano Right Hand", 0, 0, Hand::Right); }
    u64 add_left_hand_track() { return add_track("Piano Left Hand", 1, 0, Hand::Left); }

    NoteEvent& add_note(u64 track, u8 key, u64 start, u64 duration, int velocity, Hand hand);
    /// Holds the sustain pedal for a span and lifts it just before its end.
    void add_pedal(u64 tick, u64 length, u8 channel);

    // Runs begin at `start` and return the tick behind their last step. A dynamic marking goes to the first
    // note of the first step.
    u64 add_piano_steps(u64 track, Hand hand, u64 start, const std::vector<Step>& steps, int velocity,
                        std::optional<std::string> dynamic = {});
    u64 add_guitar_steps(u64 track, Hand hand, u64 start, const std::vector<Step>& steps, int velocity,
                         std::optional<std::string> dynamic = {});
    u64 add_chords(u64 track, u64 start, const std::vector<TimedChord>& chords, int velocity);

    // Drum patterns, from the start of the piece.
    void add_simple_beat(u64 track, u64 bars, u64 beats_per_bar, int velocity);
    void add_eighth_groove(u64 track, u64 bars, int velocity);
    void add_ride_pattern(u64 track, u64 bars, int velocity);
    void add_kick_hat_pattern(u64 track, u64 bars, int velocity); // in 6/8

    SongScore build() &&;

private:
    struct Hit;
    void add_hits(u64 track, u64 bar_start, int velocity, std::span<const Hit> hits);
};

} // namespace zorv
