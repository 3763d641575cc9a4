#pragma once
// Brings notes of all instruments to one loudness.

#include "synth/bank/instrument.hpp"
#include "synth/bank/recipe.hpp"

namespace zorv::bank {

/// The mean level of the first half second as the ear weighs it (after ITU-R BS.1770); shorter counts as
/// quieter.
f64 loudness(std::vector<f64> samples, f64 sample_rate);

/// Scales a note to the common loudness, `level_db` above it, and to 16 bits. `fade_db_s` is the decay that
/// the player will add.
Sample finish(Wave wave, f64 sample_rate, f64 fade_db_s, f64 level_db);

} // namespace zorv::bank
