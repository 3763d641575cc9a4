#pragma once
// Which lessons a learner may play.

#include "curriculum/records.hpp"
#include "db/records.hpp"
#include "desktop/api/errors.hpp"
#include "desktop/app/state.hpp"

#include <set>

namespace zorv {

/// Stores the open lessons of all courses as unlocked.
Result<void, ApiError> unlock_open_lessons(AppState& state, std::string_view account_id);

/// 404 when there is no such lesson, 403 when the learner has not come so far.
Result<const LessonDef*, ApiError> find_open_lesson(AppState& state, const Account& account,
                                                    std::string_view id);

std::set<std::string> completed_lessons(const std::vector<LessonProgress>& progress);

} // namespace zorv
