#pragma once

#include "base/types.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

/// Where the top of the parabola through a value and its two neighbours lies, in steps from the value.
inline f64 peak_offset(const f64* value) {
    const f64 before = value[-1], after = value[1], curve = before - 2 * value[0] + after;
    return std::abs(curve) <= 1e-15 ? 0 : std::clamp(0.5 * (before - after) / curve, -0.5, 0.5);
}

} // namespace zorv
