#pragma once
// Which band suits a piece.

#include "compose/sketch.hpp"

#include <string_view>
#include <vector>

namespace zorv {

struct BandChoice {
    std::string_view style_id;
    u8 density{};
};
BandChoice choose_band(const Sketch& sketch, Dice& dice);

/// A band that a piece may bring, and the metre that it plays there.
struct BandUse {
    std::string_view style_id;
    Metre metre;
};
/// For a learner of this instrument.
std::vector<BandUse> band_uses(InstrumentKind instrument);

} // namespace zorv
