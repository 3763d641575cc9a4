#pragma once
// The courses on disk. At every start the program compares the stamp in the data folder with its own content
// and compiles the lessons anew when they differ; then it reads the courses back from there.

#include <filesystem>

#include "curriculum/error.hpp"
#include "curriculum/records.hpp"

namespace zorv {

/// True when the courses were compiled and written, false when those in `data_dir` were up to date.
Result<bool, CurriculumError> ensure_course_files(const std::filesystem::path& data_dir);

Result<CourseManifest, CurriculumError> load_course(const std::filesystem::path& data_dir,
                                                    InstrumentKind instrument);

/// The score of the lesson's first set.
Result<SongScore, CurriculumError> load_lesson_score(const std::filesystem::path& data_dir,
                                                     const LessonDef& lesson);

/// The score file of any set, or of a song.
Result<SongScore, CurriculumError> load_score_file(const std::filesystem::path& data_dir,
                                                   std::string_view rel_path);

/// `rel_path` below `data_dir`. Paths come from files on disk, so one that leads out of the folder is
/// refused.
Result<std::filesystem::path, CurriculumError> resolve_content_path(const std::filesystem::path& data_dir,
                                                                    std::string_view rel_path);

} // namespace zorv
