#pragma once
// Drills for what is hard to hear.

#include "piece.hpp"

namespace zorv::earcheck {

/// Chords of a first year, each major one beside its minor.
Piece chords();
/// The same, but the learner grips the minor chord where the major one is written, and the other way round.
Piece mistaken_chords();
/// The strings of those chords one after the other, each of which rings on.
Piece arpeggios();

/// All over the neck of a bass, and the same with an octave, a fifth or a neighbour in place of each note.
Piece bass_line();
Piece mistaken_bass_line();

} // namespace zorv::earcheck
