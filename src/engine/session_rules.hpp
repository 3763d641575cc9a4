#pragma once
// Every window and limit by which a practice session matches, grades and waits. Times are milliseconds. What
// differs between instruments is in leniency.cpp. No header includes this one: a rule is tried out quickly.

#include "base/types.hpp"

namespace zorv::rules {

inline constexpr f64 perfect_ms = 45;
inline constexpr f64 good_ms = 110;

inline constexpr f64 chord_width_ms = 35;    // notes this close are one step, to be played together
inline constexpr f64 match_window_ms = 180;  // a played note belongs to no note further away
inline constexpr f64 free_margin_ms = 180;   // around a free region nothing is wrong
inline constexpr f64 short_press_ms = 80;    // taken as the length of a press that ended before it counted
inline constexpr f64 latency_limit_ms = 500; // beyond it a measured latency is not believed
inline constexpr f64 shortest_note_ms = 20;  // however short it is written

inline constexpr f64 same_time_ms = 1e-6;
inline constexpr f64 least_step_ms = 1e-9;
inline constexpr int most_passes = 64; // in one advance, however many steps fall into it

inline constexpr f64 jump_slack_ms = 1; // a jump to a note's time must include the note, rounded or not
inline constexpr f64 least_loop_ms = 10;
inline constexpr f64 slowest = 0.25; // tempo factors
inline constexpr f64 fastest = 1.5;
inline constexpr u8 most_count_in_bars = 4;

} // namespace zorv::rules
