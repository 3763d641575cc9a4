#pragma once
// The end of a lesson's take: passed or not, with what stars, and what it brings.

#include "perform/evaluate.hpp"

namespace zorv {

TakeGrade grade_take(const ActivityPlan& plan, const PracticeSession& session);

/// The session's summary with the lesson's own verdict: passed, stars and rewards follow the grade.
SessionSummary summary_of(const PracticeSession& session, const TakeGrade& grade);

} // namespace zorv
