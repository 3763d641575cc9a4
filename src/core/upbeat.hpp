#pragma once
// MIDI files cannot say that a piece begins with an upbeat. Written by programs that start the file with its
// first note, such a piece has every bar line too early, to its end.

#include "core/score.hpp"

namespace zorv {

/// How long the upbeat is, heard from where long and low notes, changes of harmony and the keynote fall; 0
/// when the piece begins with a whole bar, or tells too little.
u64 find_upbeat(const SongScore& score);

/// Lets the second bar begin there, and all others follow it.
void set_upbeat(SongScore& score, u64 upbeat);

} // namespace zorv
