#pragma once
// The bare tune, before a melody is fitted to its learner.

#include "compose/melody.hpp"

namespace zorv {

/// `pools`: one for each phrase, none empty.
std::vector<MelodyNote> compose_tune(const Sketch& sketch, std::span<const PitchPool> pools, Dice& dice);

/// The composer of the first day. Stored seeds of duels and races must give the tunes that were played.
std::vector<MelodyNote> compose_frozen_tune(const Sketch& sketch, std::span<const PitchPool> pools,
                                            Dice& dice);

} // namespace zorv
