#pragma once
// Turns parsed lessons and units into the records of a course and the scores that go with them.

#include "curriculum/lesson_text.hpp"

namespace zorv {

struct CompiledLesson {
    LessonDef def;                 // always with a design
    std::vector<SongScore> scores; // one for each set of the design
};

/// `previous` is the lesson to finish first, if any.
Result<CompiledLesson, CurriculumError> compile_lesson(const UnitSrc& unit, const LessonSrc& lesson,
                                                       u32 order, std::optional<std::string> previous);

/// What the header of a unit says; the lessons are the caller's business.
Result<UnitDef, CurriculumError> unit_def(const UnitSrc& unit);
/// "left", "right" or "both".
std::string_view played_hands(const SongScore& score);

struct CompiledUnit {
    UnitDef def;
    std::vector<std::vector<SongScore>> scores; // for each lesson, one for each set
};

Result<CompiledUnit, CurriculumError> compile_unit(std::string_view file, std::string_view text);

} // namespace zorv
