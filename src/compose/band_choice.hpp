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

/// All bands that a learner of this instrument may get, some of them more than once.
std::vector<std::string_view> bands_for(InstrumentKind instrument);

} // namespace zorv
