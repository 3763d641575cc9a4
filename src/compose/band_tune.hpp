#pragma once
// The tune above a learner's bass line: a bass alone is half a song. Somebody in the band plays it.

#include "compose/melody.hpp"

namespace zorv {

/// It keeps above a key.
std::vector<MelodyNote> band_tune(const Sketch& sketch, int above, Dice& dice);

/// The program of an instrument that sings it well in this style.
u8 band_tune_voice(const Sketch& sketch);

} // namespace zorv
