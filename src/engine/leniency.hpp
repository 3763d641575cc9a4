#pragma once
// What a practice session forgives on each instrument. A strum arrives spread out, later, and with strings
// that nobody asked for.

#include "core/instrument.hpp"
#include "core/wall_ms.hpp"

namespace zorv {

struct Leniency {
    bool strummed;
    f64 miss_after_ms;
    WallMs miss_after_more; // what is played slowly is missed earlier in the score
    WallMs chord_spread;    // a chord's notes may be struck so far apart
    f64 strum_early_ms;     // and those of a strum so long before their step
    WallMs strum;           // notes reported this close come from one strum
    f64 extra_before_ms;    // so close to a chord, strings that it does not have are forgiven
    f64 extra_after_ms;
    WallMs repeat;        // so long after a chord its strings may sound again
    WallMs repeat_memory; // when they were played at most this long ago
    f64 points_perfect_ms;
    f64 points_good_ms;
    f64 points_missed_ms; // after a missed note's time its miss shows

    f64 missed_after(Tempo tempo) const { return miss_after_ms + tempo.in_score(miss_after_more); }
};

const Leniency& leniency(InstrumentKind instrument);

/// How strictly guitar and bass playing is heard.
enum class Forgiveness : u8 { Relaxed, Standard, Strict };
JSON_ENUM(Forgiveness, "relaxed", "standard", "strict")

} // namespace zorv
