#include "progress/course_standing.hpp"

#include "curriculum/skills.hpp"
#include "curriculum/trail.hpp"
#include "progress/attempt_history.hpp"
#include "progress/courses.hpp"
#include "progress/lessons.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

/// How far the last runs lift or lower a rating that the course alone would give.
f64 recent_form(ProgressState& state, std::string_view account_id, InstrumentKind instrument) {
    const auto attempts = state.store.list_outcomes(account_id, 20);
    if (!attempts) return 0;
    f64 sum = 0;
    int count = 0;
    for (const AttemptOutcome& attempt : *attempts) {
        if (attempt.instrument != id(instrument) || attempt.notes_total <= 0 || is_demo(attempt)) continue;
        sum += attempt.accuracy;
        if (++count == 10) break;
    }
    return count == 0 ? 0 : 3 * std::clamp(sum / count - 80, -15.0, 15.0);
}

} // namespace

CoursePlace course_place(const CourseManifest& course, std::size_t unit) {
    const u32 number = static_cast<u32>(unit) + 1;
    if (unit >= course.units.size()) return {number, course.title, 1, course.title};
    const UnitDef& def = course.units[unit];
    return {std::max(number, def.order), def.title, std::max(def.phase_order, 1U),
            def.phase_title.empty() ? course.title : def.phase_title};
}

DbResult<CourseStanding> course_standing(ProgressState& state, std::string_view account_id,
                                         InstrumentKind instrument) {
    const auto settings = TRY(state.store.get_settings(account_id));
    const CourseManifest& course = state.courses[instrument];
    const auto progress = TRY(state.store.list_lesson_progress(account_id));
    const auto completed = completed_lessons(progress);
    // What a placement has heard counts more than what learners say of themselves.
    const bool is_placed = std::ranges::any_of(progress, [&](const LessonProgress& row) {
        const LessonDef* lesson = is_credited(row) ? state.courses.find_lesson(row.lesson_id) : nullptr;
        return lesson && lesson->instrument == instrument;
    });
    const std::string_view experience = is_placed ? "" : std::string_view(settings.experience_level);
    const TrailPosition position = trail_position(course, completed, experience);
    const f64 form = recent_form(state, account_id, instrument);
    CourseStanding standing{
        .place = course_place(course, position.unit),
        .total_lessons = state.courses.lesson_count(instrument),
        .skill_mu = std::round(std::clamp(position.rating + form, 850.0, 1900.0)),
        .recent_form = form,
    };
    standing.learned_skills =
        learned_skills(course, static_cast<u32>(position.behind) + 1, completed, experience);
    for (const UnitDef& unit : course.units)
        for (const LessonDef& lesson : unit.lessons)
            standing.completed_lessons += completed.contains(lesson.id);
    return standing;
}

bool is_known(const CompetitiveRating& rating) {
    return rating.matches_played > 0 || rating.mu != CompetitiveRating().mu;
}

DbResult<f64> match_mu(ProgressState& state, const CompetitiveRating& rating) {
    if (is_known(rating)) return rating.mu;
    const auto instrument = parse_instrument(rating.instrument).value_or(InstrumentKind::Piano);
    return TRY(course_standing(state, rating.account_id, instrument)).skill_mu;
}

} // namespace zorv
