#pragma once
// The pitch of a bass string. Its lowest notes have less than three periods in the time that a player waits
// for an answer, so every lag counts as much as it can.

#include "guitar/detection.hpp"

#include <span>

namespace zorv {

/// None when nothing repeats itself. The confidence is the clarity, from 0 to 1.
std::optional<PitchEstimate> bass_pitch(std::span<const f64> samples, f64 rate, f64 lowest_hz);

} // namespace zorv
