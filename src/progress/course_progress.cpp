/*
 * Builds the progress of each lesson in a course from three sources: the stored rows, the outcomes
 * of the takes, and credit carried over from the older course. Every lesson starts as a locked
 * default, is overwritten by its row if it has one, and then gets its credit. The ids and the
 * missing times are filled in last, so that entries from all these steps receive them.
 */
#include "progress/course_progress.hpp"

#include "curriculum/unlocks.hpp"
#include "db/repository.hpp"
#include "progress/courses.hpp"
#include "progress/lessons.hpp"
#include "progress/take_details.hpp"

#include <algorithm>
#include <unordered_map>

namespace zorv {

namespace {

/// What the takes of one lesson add up to.
struct LessonTakes {
    i32 passed{};
    std::optional<f64> closest_offset_ms;
    // Points into the list of outcomes, which must outlive this and stay unchanged.
    const AttemptOutcome* newest{};

    // Takes must come newest first, because the first one that is no demo is kept as the newest.
    // Offsets are compared by size but keep their sign: -12 beats 20, and on a tie the newer take
    // stays.
    void add_older(const AttemptOutcome& take) {
        if (is_demo(take)) return;
        if (!newest) newest = &take;
        passed += take.passed;
        const auto offset = take.avg_offset_ms;
        if (offset && (!closest_offset_ms || std::abs(*offset) < std::abs(*closest_offset_ms)))
            closest_offset_ms = offset;
    }
};

/// As JSON.
DbResult<std::string> weak_measures(ProgressState& state, const AttemptOutcome* take) {
    // No take and no breakdown both lead to an empty list, while an error of the store is passed
    // on.
    const auto breakdown = take ? TRY(state.store.breakdown(*take)) : std::nullopt;
    const auto weak = json::parse_member<json::Value>(breakdown.value_or("{}"), &TakeDetails::weak_measures);
    return weak ? json::compact(*weak) : "[]";
}

LessonProgressDto progress_dto(const LessonProgress& row, const LessonTakes& takes) {
    LessonProgressDto progress;
    progress.status = row.completed ? "completed" : row.unlocked ? "unlocked" : "locked";
    progress.best_score_pct = row.best_accuracy;
    progress.best_stars = row.stars;
    progress.crown_level = row.crown_level;
    progress.attempts_count = row.attempts;
    progress.passed_count = takes.passed;
    // Reads 0 as well when no take has an offset.
    progress.best_timing_avg_ms = takes.closest_offset_ms.value_or(0);
    if (row.completed_at) progress.first_completed_at = answer_text(*row.completed_at);
    // With neither time, updated_at stays empty here and course_progress fills in the present.
    if (const auto changed = row.last_attempted_at ? row.last_attempted_at : row.completed_at)
        progress.updated_at = answer_text(*changed);
    return progress;
}

} // namespace

DbResult<CourseProgress> course_progress(ProgressState& state, const CourseManifest& course,
                                         const std::string& account_id) {
    // Comes before the rows are read, so that they show lessons which have just opened.
    TRY(unlock_open_lessons(state, account_id));
    const auto rows = TRY(state.store.list_lesson_progress(account_id));
    std::unordered_map<std::string_view, LessonTakes> takes;
    // The keys are views of the ids in rows, so rows must stay alive and unchanged. Only lessons
    // with a row get an entry, and takes of anything else, such as songs, find none and are
    // skipped below.
    for (const LessonProgress& row : rows) takes[row.lesson_id];
    const auto attempts = TRY(state.store.list_outcomes(account_id));
    for (const AttemptOutcome& attempt : attempts)
        if (const auto lesson = takes.find(attempt.source_id); lesson != takes.end())
            lesson->second.add_older(attempt);

    CourseProgress progress;
    for (const UnitDef& unit : course.units)
        for (const LessonDef& lesson : unit.lessons) progress[lesson.id];
    for (const LessonProgress& row : rows)
        if (const auto lesson = progress.find(row.lesson_id); lesson != progress.end()) {
            const LessonTakes& played = takes[row.lesson_id];
            lesson->second = progress_dto(row, played);
            lesson->second.weak_measures_json = TRY(weak_measures(state, played.newest));
        }
    for (const auto& [id, crown] : course_unlocks(course, completed_crowns(rows)).credited) {
        LessonProgressDto& lesson = progress[id];
        lesson.legacy_credit = true;
        // Credit can raise a crown but not lower it: an earned 1 with a credit of 3 becomes 3, an
        // earned 4 stays. The status is left as it was.
        lesson.crown_level = std::max<i32>(lesson.crown_level, crown);
    }
    const std::string time = answer_text(now());
    for (auto& [id, lesson] : progress) {
        lesson.account_id = account_id;
        lesson.lesson_id = id;
        if (lesson.updated_at.empty()) lesson.updated_at = time;
    }
    return progress;
}

} // namespace zorv
