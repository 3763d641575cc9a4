#pragma once
// How loud a signal is, in dB of full scale, and how far it can be foreseen.

#include "base/types.hpp"

#include <span>

namespace zorv {

constexpr f64 silence_db = -120;

f64 power_db(f64 mean_square); // not below silence_db
f64 level_db(std::span<const f64> samples);

/// For a measured noise floor: what lies below the gate is no playing.
f32 recommended_noise_gate_db(f32 noise_floor_db);

/// Foresees a sample from the ones before it.
struct LinearPredictor {
    std::size_t order;  // from so many, at most 40
    std::size_t fitted; // as it went in the first samples
};
/// The level of what it gets wrong in the rest. A ringing string is foreseen, a pluck is not.
f64 residual_db(const LinearPredictor& predictor, std::span<const f64> samples);

} // namespace zorv
