#pragma once
// Chords on a guitar, grip after grip: strummed, picked or struck in a riff.

#include "compose/sketch.hpp"

namespace zorv {

enum class ChordPlay : u8 { Strum, BoomChick, Pick, Riff, Samba };

/// Appends these chords of a piece, all in the same way; a contrasting section has another pattern.
void add_guitar_chords(const Sketch& sketch, ChordPlay way, std::span<const SketchChord> chords, Part& part,
                       Dice& dice);

} // namespace zorv
