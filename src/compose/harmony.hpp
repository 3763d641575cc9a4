#pragma once
// The key of a piece and its chords.

#include "compose/sketch.hpp"

namespace zorv {

/// Of the keys that the learner knows, one that holds the notes to work in.
Key choose_key(const PieceRequest& request, PracticeStyle style, Dice& dice);

/// For a sketch with phrases, metre and key.
std::vector<SketchChord> choose_chords(const Sketch& sketch, Dice& dice);

} // namespace zorv
