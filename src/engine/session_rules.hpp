#pragma once
// Every window and limit by which a practice session matches, grades and waits. Times are milliseconds.

#include "core/instrument.hpp"

namespace zorv::rules {

inline constexpr f64 perfect_ms = 45;
inline constexpr f64 good_ms = 110;

inline constexpr f64 chord_width_ms = 35;    // notes this close are one step, to be played together
inline constexpr f64 match_window_ms = 180;  // a played note belongs to no note further away
inline constexpr f64 free_margin_ms = 180;   // around a free region nothing is wrong
inline constexpr f64 short_press_ms = 80;    // taken as the length of a press that ended before it counted
inline constexpr f64 latency_limit_ms = 500; // beyond it a measured latency is not believed

inline constexpr f64 same_time_ms = 1e-6;
inline constexpr f64 least_step_ms = 1e-9;
inline constexpr int most_passes = 64; // in one advance, however many steps fall into it

inline constexpr f64 jump_slack_ms = 1; // a jump to a note's time must include the note, rounded or not
inline constexpr f64 least_loop_ms = 10;
inline constexpr f64 slowest = 0.25; // tempo factors
inline constexpr f64 fastest = 1.5;
inline constexpr u8 most_count_in_bars = 4;

/// What differs between instruments. A strum arrives spread out, later, and with strings that nobody asked
/// for.
struct Leniency {
    bool strummed = false;
    f64 miss_after_ms = 180;
    f64 miss_after_more_ms = 0; // times the tempo factor
    f64 chord_window_ms = 0;    // a chord's notes may come this early at least, and be spread as far
    f64 strum_ms = 1;           // notes reported this close come from one strum
    f64 extra_before_ms = 0;    // so close to a chord, strings that it does not have are forgiven
    f64 extra_after_ms = 0;
    f64 repeat_ms = 0;        // so long after a chord its strings may sound again
    f64 repeat_memory_ms = 0; // when they were played at most this long ago
    f64 points_perfect_ms = perfect_ms;
    f64 points_good_ms = good_ms;
    f64 points_missed_ms = 180; // after a missed note's time its miss shows

    constexpr f64 missed_after(f64 tempo_factor) const {
        return miss_after_ms + miss_after_more_ms * tempo_factor;
    }
};

inline constexpr Leniency keys{};
inline constexpr Leniency strings{.strummed = true,
                                  .miss_after_more_ms = 150,
                                  .chord_window_ms = 450,
                                  .extra_before_ms = 180,
                                  .extra_after_ms = 220,
                                  .repeat_ms = 240,
                                  .repeat_memory_ms = 2600,
                                  .points_perfect_ms = 80,
                                  .points_good_ms = 160,
                                  .points_missed_ms = 330};

constexpr const Leniency& leniency(InstrumentKind instrument) {
    return instrument == InstrumentKind::Piano ? keys : strings;
}

} // namespace zorv::rules
