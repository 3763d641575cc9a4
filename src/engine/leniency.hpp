#pragma once
// What a practice session forgives on each instrument. A strum arrives spread out, later, and with strings
// that nobody asked for.

#include "core/instrument.hpp"

namespace zorv {

struct Leniency {
    bool strummed;
    f64 miss_after_ms;
    f64 miss_after_more_ms; // times the tempo factor
    f64 chord_window_ms;    // a chord's notes may be spread as far, those of a strum come as early
    f64 strum_ms;           // notes reported this close come from one strum
    f64 extra_before_ms;    // so close to a chord, strings that it does not have are forgiven
    f64 extra_after_ms;
    f64 repeat_ms;        // so long after a chord its strings may sound again
    f64 repeat_memory_ms; // when they were played at most this long ago
    f64 points_perfect_ms;
    f64 points_good_ms;
    f64 points_missed_ms; // after a missed note's time its miss shows

    f64 missed_after(f64 tempo_factor) const { return miss_after_ms + miss_after_more_ms * tempo_factor; }
};

const Leniency& leniency(InstrumentKind instrument);

} // namespace zorv
