#pragma once

#include "band/notes.hpp"

namespace zorv::bandcheck {

/// The first bars as a grid: a line for each voice, a column for each step, the learner on top.
///
///     learner       C4  .  E4  .  | …
///     k             x   .  .   x  | …
///     b electric…   C2  -  .   C2 | …
std::string sheet(const band::BandRequest& request, std::size_t most_bars);

} // namespace zorv::bandcheck
