#pragma once
// What score files don't say: which hand plays a note, and where it lies on the neck.

#include "core/score.hpp"

namespace zorv {

/// Splits a piano score between the hands: first as the learner wishes, then from the music itself.
/// Recomputes the difficulty.
void apply_hand_config(SongScore& score, const HandAssignmentConfig& config);

/// Gives each note the learner plays a string and fret so that the hand moves little and stays low on the
/// neck. Positions that fit their pitch are kept. Call compute_score_difficulty afterwards.
void assign_string_frets(SongScore& score, const GuitarTuning& tuning);

} // namespace zorv
