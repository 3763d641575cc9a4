#pragma once
// How the running take stands, sixty times a second, and how it ended.

#include "perform/judge_echo.hpp"
#include "perform/judge_free.hpp"

namespace zorv {

/// `final` when the take is over: then everything is judged, whether it was reached or not.
ActivityStatus evaluate_activity(const ActivityPlan& plan, const PracticeSession& session, bool final);

} // namespace zorv
