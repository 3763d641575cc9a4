#pragma once
// A piece as text, to be read bar by bar.

#include "learners.hpp"

namespace zorv::wavecheck {

std::string sheet(const PlayedWave& wave);

} // namespace zorv::wavecheck
