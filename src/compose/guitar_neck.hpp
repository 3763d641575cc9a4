#pragma once
// Which notes lie under a guitarist's hand, and where.

#include "compose/sketch.hpp"

namespace zorv {

struct PlacedPitch {
    u8 pitch{};
    StringPosition place;
};
/// Every pitch once, ascending: the places under a hand that stays.
using NeckPool = std::vector<PlacedPitch>;

/// What each phrase of a tune may use.
std::vector<NeckPool> neck_pools(const Sketch& sketch, Dice& dice);

/// For a note that the tune took from beside its pool: the string on which the hand has the shortest way.
std::optional<StringPosition> place_beside(const NeckPool& pool, u8 pitch, const GuitarTuning& tuning);

} // namespace zorv
