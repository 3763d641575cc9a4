#pragma once
// The beats that are counted before a practice begins: whole bars, and what completes the bar of an upbeat.

#include "core/score.hpp"

namespace zorv {

struct CountInBeats {
    u32 per_bar = 4;
    f64 count{}; // the last one is shorter before an upbeat that begins between two beats
    f64 beat_ms{};

    f64 duration_ms() const { return count * beat_ms; }
};

/// Only the beginning of the piece has an upbeat to complete.
CountInBeats count_in_beats(const SongScore& score, u8 bars, f64 start_ms);

/// How many beats a first bar has that is shorter than its metre says; 0 when it is a whole one.
f64 upbeat_beats(const SongScore& score);

} // namespace zorv
