#pragma once
// Two clocks run through every practice. Plain milliseconds, `f64 …_ms`, are time in the score at its written
// tempo. Time on the wall, such as a latency or how close a learner has to come, has a type of its own: only
// the tempo at which is practised leads from one to the other.

#include "base/types.hpp"

#include <compare>

namespace zorv {

struct WallMs {
    f64 ms{};

    constexpr auto operator<=>(const WallMs&) const = default;
    constexpr WallMs operator+(WallMs other) const { return {ms + other.ms}; }
    constexpr WallMs operator-(WallMs other) const { return {ms - other.ms}; }
    constexpr WallMs& operator+=(WallMs other) { return *this = *this + other; }
};

/// How fast a score is played: at 0.5 it takes twice as long as written.
struct Tempo {
    f64 factor = 1;

    constexpr f64 in_score(WallMs time) const { return time.ms * factor; }
    constexpr WallMs on_wall(f64 score_ms) const { return {score_ms / factor}; }
};

} // namespace zorv
