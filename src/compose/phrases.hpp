#pragma once
// How a tune comes back: the form of a piece, bar by bar.

#include "compose/sketch.hpp"

namespace zorv {

std::vector<PhrasePlan> plan_phrases(std::size_t count, PracticeStyle style, const PieceRequest& request,
                                     Dice& dice);

} // namespace zorv
