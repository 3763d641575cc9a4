#pragma once
// What sounds when a score is played as it stands: its own parts, its own pedals and voices, and the clicks.
// Nothing is composed around it.

#include "perform/performance.hpp"

namespace zorv {

Performance perform_score(const SongScore& score);

/// Those of the channels that have tracks already: one without notes would catch the band's.
void add_pedals(Performance& performance, const SongScore& score);

} // namespace zorv
