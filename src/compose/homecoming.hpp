#pragma once
// The ways in which tunes come home.

#include "compose/compass.hpp"
#include "compose/voice.hpp"

namespace zorv {

/// The places of so many notes before the last one. `choice` picks among the ways that this voice can go;
/// empty where the tune is to find its own.
std::vector<int> way_home(const Palette& last_chord, const Compass& compass, const Voice& voice,
                          bool in_minor, int target, std::size_t notes, std::size_t choice);

} // namespace zorv
