#pragma once
// The tune: a few short ideas that come back, change and lead home.

#include "compose/sketch.hpp"

namespace zorv {

struct MelodyNote {
    u64 start{}, duration{}; // in the piece
    u8 pitch{};
    bool strong{}; // on a strong beat
    bool fixed{};  // later touches leave it alone
};

/// Ascending pitches that a phrase may use.
using PitchPool = std::vector<u8>;
PitchPool pitches_within(int low, int high, PitchClasses classes);

/// `pools`: one for each phrase, none empty.
std::vector<MelodyNote> compose_melody(const Sketch& sketch, std::span<const PitchPool> pools, Dice& dice);

} // namespace zorv
