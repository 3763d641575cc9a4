#pragma once
// Which band suits a piece.

#include "compose/sketch.hpp"

namespace zorv {

struct BandChoice {
    std::string_view style_id;
    u8 density{};
};
BandChoice choose_band(const Sketch& sketch, Dice& dice);

} // namespace zorv
