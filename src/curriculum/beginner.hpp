#pragma once
// A careful beginner who tries out lessons: 60 ms beside the beat, and every twentieth key is the wrong one.
// What they cannot pass, no learner can.

#include "curriculum/design.hpp"
#include "engine/session.hpp"

namespace zorv {

/// Plays a whole set, waiting for each note or in time. None when the piece never comes to its end.
std::optional<SessionSummary> play_as_beginner(const SongScore& score, const design::Variant& set,
                                               PracticeMode mode);

} // namespace zorv
