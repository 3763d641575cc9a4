#pragma once
// How far a learner has come in each lesson of a course.

#include "curriculum/records.hpp"
#include "db/error.hpp"
#include "progress/state.hpp"

#include <map>

namespace zorv {

struct LessonProgressDto {
    std::string account_id, lesson_id, status = "locked";
    f64 best_score_pct{};
    i32 best_stars{}, crown_level{}, attempts_count{}, passed_count{};
    f64 best_timing_avg_ms{}; // the take closest to the beat
    std::string weak_measures_json = "[]";
    std::optional<std::string> first_completed_at;
    std::string updated_at;
    bool legacy_credit{}; // for what was learned in the older course
};
JSON_RECORD(LessonProgressDto, KEY(account_id), KEY(lesson_id), KEY(status), KEY(best_score_pct),
            KEY(best_stars), KEY(crown_level), KEY(attempts_count), KEY(passed_count),
            KEY(best_timing_avg_ms), KEY(weak_measures_json), KEY(first_completed_at), KEY(updated_at),
            KEY(legacy_credit))

/// By the lesson's id.
using CourseProgress = std::map<std::string, LessonProgressDto>;
DbResult<CourseProgress> course_progress(ProgressState& state, const CourseManifest& course,
                                         const std::string& account_id);

} // namespace zorv
