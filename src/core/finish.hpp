#pragma once
// The last step of everyone who makes a score: from notes, controls and a tempo map to a complete one.

#include "core/score.hpp"

namespace zorv {

/// What the length of a piece is measured by.
enum class ScoreEnd : u8 { LastNote, LastNoteOrControl };

/// Puts the notes in order (tick, track, pitch), numbers them, puts the controls in order, and computes all
/// clock times, the bars, the duration and the difficulty. Tracks and their note counts stay as they are.
void finish_score(SongScore& score, ScoreEnd end = ScoreEnd::LastNote);

/// The same for a score as a file tells it: with raw changes in its tempo map, perhaps without a
/// tuning or a title. False if it claims more bars than any piece has.
[[nodiscard]] bool finish_imported_score(SongScore& score, std::string_view fallback_title, ScoreEnd end);

/// Its parts, for a piece that keeps its bars and duration.
void number_and_time(SongScore& score);
u64 score_end(const SongScore& score, ScoreEnd end);

} // namespace zorv
