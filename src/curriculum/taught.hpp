#pragma once
// What a lesson asks for, as a teacher sees it in the notes, against what the course has taught by then.

#include "curriculum/content_check.hpp"

namespace zorv {

/// Both ways: nothing is asked for before its lesson, and that lesson does show it.
std::vector<ContentFault> check_taught(const UnitSrc& unit, const LessonSrc& lesson);

} // namespace zorv
