#pragma once
// The courses on disk. At every start the program compares the stamp in the data folder with its own content
// and compiles the lessons anew when they differ; then it reads the courses back from there.

#include "curriculum/content_files.hpp"
#include "curriculum/records.hpp"

namespace zorv {

/// True when the courses were compiled and written, false when those in `data_dir` were up to date. `anew`
/// writes them in any case: for files that were damaged since.
Result<bool, CurriculumError> ensure_course_files(const Path& data_dir, bool anew = false);

Result<CourseManifest, CurriculumError> load_course(const Path& data_dir, InstrumentKind instrument);

/// The score of one of the lesson's sets, from 0.
Result<SongScore, CurriculumError> load_lesson_score(const Path& data_dir, const LessonDef& lesson,
                                                     std::size_t variant = 0);

} // namespace zorv
