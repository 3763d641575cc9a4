#pragma once
// Instruments that replay the sounds of others with other settings. They cost no samples.

#include "synth/bank/instrument.hpp"

namespace zorv::bank {

/// Adds them, and takes their presets away from whoever answered to them before.
void add_variants(std::vector<Instrument>& instruments);

} // namespace zorv::bank
