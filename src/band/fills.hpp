#pragma once
// What the drummer adds at the seams of the form: a crash as a section begins, a fill as a phrase ends.

#include "band/notes.hpp"

namespace zorv::band {

void add_crashes_and_fills(Ensemble& ensemble);

} // namespace zorv::band
