#pragma once
// A plucked string that tests the whole way from the input to the grade without an instrument.

#include "base/types.hpp"

#include <vector>

namespace zorv {

/// Mono samples, the same for the same arguments. None when a number makes no sense.
std::vector<f32> render_test_pluck(f64 frequency_hz, f64 duration_s, f32 sample_rate, f32 brightness,
                                   u64 seed);

} // namespace zorv
