#pragma once
// The bars of a band plan, in ticks. A change of metre cuts a bar short: so do pieces whose repeated part
// begins with an upbeat.

#include "curriculum/backing.hpp"

namespace zorv {

PlanMetre metre_at(const BackingSpec& backing, u64 tick);
/// Where the bar that begins here ends.
u64 bar_end(const BackingSpec& backing, u64 start);

constexpr u64 beat_ticks(const PlanMetre& metre, u16 ppqn) {
    return u64{4} * ppqn / (metre.denominator > 0 ? metre.denominator : 1);
}

} // namespace zorv
