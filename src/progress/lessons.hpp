#pragma once
// Which lessons a learner may play.

#include "curriculum/records.hpp"
#include "curriculum/unlocks.hpp"
#include "db/error.hpp"
#include "db/records.hpp"
#include "progress/state.hpp"

#include <set>

namespace zorv {

/// Stores the open lessons of all courses as unlocked.
DbResult<void> unlock_open_lessons(ProgressState& state, std::string_view account_id);

/// An error when there is no such lesson.
DbResult<const LessonDef*> find_lesson(ProgressState& state, std::string_view id);
/// Also when the learner has not come so far.
DbResult<const LessonDef*> find_open_lesson(ProgressState& state, const Account& account,
                                            std::string_view id);

std::set<std::string> completed_lessons(const std::vector<LessonProgress>& progress);
/// Completed by a placement: nobody has played it yet.
bool is_credited(const LessonProgress& lesson);
/// With the crown that each one has.
CompletedLessons completed_crowns(const std::vector<LessonProgress>& progress);

} // namespace zorv
