#pragma once
// How a running session ends: what it has brought is stored first, and then it goes. If that fails it stays,
// paused, and can be ended again. Two who end it at once take turns, so that it pays once.

#include "desktop/api/errors.hpp"
#include "desktop/app/state.hpp"
#include "progress/practice_record.hpp"

namespace zorv {

struct LiveSession;

/// With its result.
Result<FinishSessionDto, ApiError> finish_session(AppState& state);

/// Without one: the next session, or none, takes its place. A ranked match that had begun counts
/// nevertheless, and is returned.
Result<std::optional<MatchRecordDto>, ApiError> leave_session(AppState& state,
                                                              std::unique_ptr<LiveSession> next = {});

} // namespace zorv
