#pragma once
// Adds sines to a buffer. This is where nearly all time of the synthesis goes.

#include "base/types.hpp"

#include <span>

namespace zorv::bank {

/// A sine as its first sample sees it: amplitude, phase, and the phase step from sample to sample.
struct Sine {
    f64 amplitude, phase, step;
};

void add_steady(std::span<f64> out, Sine sine);

/// Sample i is scaled by decay^i * (1 - onset^i): the sine swells from silence and dies away.
void add_struck(std::span<f64> out, Sine sine, f64 decay, f64 onset);

} // namespace zorv::bank
