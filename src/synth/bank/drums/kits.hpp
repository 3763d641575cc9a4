#pragma once
// The drum kits and the melodic woodblock. A new drum is a row in kits.cpp.

#include "synth/bank/instrument.hpp"

namespace zorv::bank {

std::vector<Instrument> drum_instruments();

} // namespace zorv::bank
