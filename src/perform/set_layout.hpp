#pragma once
// What a set says in bars and ticks, in time: calls and answers, free bars, cues, silences, sections.

#include "curriculum/design.hpp"
#include "perform/planned_score.hpp"

namespace zorv {

void lay_out_set(Performance& performance, const PlannedScore& planned, const design::Variant& set);

} // namespace zorv
