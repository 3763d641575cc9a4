#pragma once
// The bass has the tune to itself, and tells the chords on the way.

#include "compose/bass_neck.hpp"

namespace zorv {

std::vector<MelodyNote> bass_solo(const Sketch& sketch, const BassNeck& neck, Dice& dice);

} // namespace zorv
