#pragma once
// Turns one set of a parsed lesson into music: a score, and beside it the band plan, cues, free bars, echoes
// and marks that a score cannot hold.

#include "curriculum/lesson_text.hpp"

namespace zorv {

struct CompiledSet {
    SongScore score;
    design::Variant variant; // its paths are the caller's business
};

/// `set` counts from 0.
Result<CompiledSet, CurriculumError> compile_set(const UnitSrc& unit, const LessonSrc& lesson,
                                                 std::size_t set);

/// The length of the set by its bars, trailing rests included.
f64 length_ms(const SongScore& score, const BackingSpec& plan);

} // namespace zorv
