#include "progress/lessons.hpp"

#include "db/repository.hpp"
#include "progress/courses.hpp"

#include <fmt/format.h>

namespace zorv {

CompletedLessons completed_crowns(const std::vector<LessonProgress>& progress) {
    CompletedLessons crowns;
    for (const LessonProgress& lesson : progress)
        if (lesson.completed) crowns[lesson.lesson_id] = lesson.crown_level;
    return crowns;
}

DbResult<const LessonDef*> find_lesson(ProgressState& state, std::string_view id) {
    if (const LessonDef* lesson = state.courses.find_lesson(id)) return lesson;
    return fail(not_found(fmt::format("lesson '{}' not found", id)));
}

std::set<std::string> completed_lessons(const std::vector<LessonProgress>& progress) {
    std::set<std::string> ids;
    for (const LessonProgress& lesson : progress)
        if (lesson.completed) ids.insert(lesson.lesson_id);
    return ids;
}

bool is_credited(const LessonProgress& lesson) {
    // Older versions counted a credit as a take.
    const bool is_old_credit = lesson.attempts == 1 && lesson.last_attempted_at == lesson.completed_at &&
                               lesson.best_accuracy == 85 && lesson.best_score == 850;
    return lesson.completed && (lesson.attempts == 0 || is_old_credit);
}

DbResult<void> unlock_open_lessons(ProgressState& state, std::string_view account_id) {
    const auto progress = TRY(state.store.list_lesson_progress(account_id));
    const CompletedLessons completed = completed_crowns(progress);
    std::set<std::string> missing;
    for (const InstrumentKind instrument : all_instruments)
        missing.merge(course_unlocks(state.courses[instrument], completed).lessons);
    for (const LessonProgress& lesson : progress)
        if (lesson.unlocked || lesson.completed) missing.erase(lesson.lesson_id);
    if (!missing.empty()) TRY(state.store.unlock_lessons(account_id, {missing.begin(), missing.end()}));
    return {};
}

DbResult<const LessonDef*> find_open_lesson(ProgressState& state, const Account& account,
                                            std::string_view id) {
    const LessonDef* lesson = TRY(find_lesson(state, id));
    if (account.is_admin || lesson->prerequisites.empty()) return lesson;
    for (const LessonProgress& row : TRY(state.store.list_lesson_progress(account.id)))
        if (row.lesson_id == id && (row.unlocked || row.completed)) return lesson;
    return fail(forbidden(fmt::format("lesson '{}' is locked; complete prerequisites first", id)));
}

} // namespace zorv
