#pragma once
// How hard a piece is to play, from its notes alone.

#include "core/score.hpp"

#include <span>

namespace zorv {

DifficultyProfile score_difficulty_profile(std::span<const NoteEvent> notes, f64 duration_ms);

/// Call after every change to notes, hands or duration.
void compute_score_difficulty(SongScore& score);

} // namespace zorv
