#pragma once
// A careful beginner plays a piece by sound: their instrument is heard and graded as in the program, only
// without a clock.

#include "piece.hpp"

#include "engine/session_config.hpp"

namespace zorv::earcheck {

struct Learner {
    std::string_view instrument; // one of instrument_names()
    u64 seed = 1;
    f64 beside_beat_ms = 25;
    f64 strum_from_ms = 10, strum_to_ms = 25; // from string to string
    bool strums_up = false;                   // even where it isn't written
    int patience = 8;                         // strokes for a step that waits, then it stands still
};

struct Played {
    u64 notes = 0, hits = 0, wrong = 0;
    u64 steps = 0, at_once = 0; // of a lesson that waits, and how many took the first stroke
    u64 again = 0, stuck = 0;   // strokes that weren't taken, and steps that took none
    bool passed = false, counts = true;
    std::string parts;               // how it stood by the lesson's rules
    std::vector<std::string> faults; // what was not heard as it was played
};

/// None when the piece can't be practised this way, or the instrument isn't installed.
std::optional<Played> play(const Piece& piece, PracticeMode mode, const Learner& learner);

} // namespace zorv::earcheck
