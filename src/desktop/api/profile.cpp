// Where a learner stands in a course, and how to put them further along.

#include "base/text.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "progress/accounts.hpp"
#include "progress/course_standing.hpp"
#include "progress/courses.hpp"
#include "progress/lessons.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct SkillProfileDto {
    InstrumentKind instrument{};
    f64 target_mu{};
    u32 current_unit_order{};
    std::string current_unit_title;
    u32 current_phase_order{};
    std::string current_phase_title;
    u64 completed_lessons{}, total_lessons{};
};
JSON_RECORD(SkillProfileDto, KEY(instrument), KEY(target_mu), KEY(current_unit_order),
            KEY(current_unit_title), KEY(current_phase_order), KEY(current_phase_title),
            KEY(completed_lessons), KEY(total_lessons))

struct PlacementRequestDto {
    InstrumentKind instrument{};
    u32 target_unit_order{};
    std::optional<f64> assessed_rating_mu;
};
JSON_RECORD(PlacementRequestDto, KEY(instrument), KEY(target_unit_order), KEY(assessed_rating_mu, Dflt))

struct PlacementResultDto {
    std::string account_id;
    InstrumentKind instrument{};
    u32 placed_unit_order{};
    std::string placed_unit_title;
    u32 placed_phase_order{};
    std::string placed_phase_title;
    u64 lessons_completed_by_placement{};
    std::optional<std::string> next_lesson_id{};
};
JSON_RECORD(PlacementResultDto, KEY(account_id), KEY(instrument), KEY(placed_unit_order),
            KEY(placed_unit_title), KEY(placed_phase_order), KEY(placed_phase_title),
            KEY(lessons_completed_by_placement), KEY(next_lesson_id))

Result<SkillProfileDto, ApiError> skill_profile(ProgressState& state, const std::string& account_id,
                                                const std::optional<std::string>& wanted) {
    const auto settings = TRY(state.store.get_settings(account_id));
    const auto instrument =
        wanted && !is_blank(*wanted)
            ? TRY(instrument_param(*wanted))
            : parse_instrument(settings.primary_instrument).value_or(InstrumentKind::Piano);
    const CourseStanding standing = TRY(course_standing(state, account_id, instrument));
    const CoursePlace& place = standing.place;
    return SkillProfileDto{
        .instrument = instrument,
        .target_mu = standing.skill_mu,
        .current_unit_order = place.unit_number,
        .current_unit_title = place.unit_title,
        .current_phase_order = place.phase_number,
        .current_phase_title = place.phase_title,
        .completed_lessons = standing.completed_lessons,
        .total_lessons = standing.total_lessons,
    };
}

LessonProgress passed_by_placement(const LessonDef& lesson, Instant time) {
    LessonProgress row;
    row.lesson_id = lesson.id;
    row.unlocked = row.completed = true;
    row.best_accuracy = 85;
    row.best_score = 850;
    row.stars = 2;
    row.crown_level = 1;
    row.last_attempted_at = row.completed_at = time;
    return row;
}

/// Only before the first match, which says more than an assessment.
Result<void, ApiError> seed_rating(ProgressState& state, const std::string& account_id,
                                   InstrumentKind instrument, f64 assessed) {
    auto rating = TRY(state.store.rating_or_default(account_id, id(instrument)));
    if (rating.matches_played > 0) return {};
    rating.mu = std::clamp(assessed, 850.0, 1850.0);
    TRY(state.store.save_rating(rating));
    return {};
}

Result<PlacementResultDto, ApiError> place_learner(ProgressState& state, const std::string& account_id,
                                                   const PlacementRequestDto& request) {
    TRY(require_account(state, account_id));
    const CourseManifest& course = state.courses[request.instrument];
    const std::size_t last = std::max<std::size_t>(course.units.size(), 1);
    const std::size_t target = std::clamp<std::size_t>(request.target_unit_order, 1, last) - 1;

    std::vector<LessonProgress> passed;
    const Instant time = now();
    for (std::size_t i = 0; i < target; ++i)
        for (const LessonDef& lesson : course.units[i].lessons)
            passed.push_back(passed_by_placement(lesson, time));
    TRY(state.store.save_lesson_progress(account_id, passed));

    const CoursePlace place = course_place(course, target);
    PlacementResultDto result{
        .account_id = account_id,
        .instrument = request.instrument,
        .placed_unit_order = place.unit_number,
        .placed_unit_title = place.unit_title,
        .placed_phase_order = place.phase_number,
        .placed_phase_title = place.phase_title,
        .lessons_completed_by_placement = passed.size(),
    };
    if (target < course.units.size() && !course.units[target].lessons.empty()) {
        result.next_lesson_id = course.units[target].lessons.front().id;
        TRY(state.store.unlock_lessons(account_id, {*result.next_lesson_id}));
    }
    if (request.assessed_rating_mu)
        TRY(seed_rating(state, account_id, request.instrument, *request.assessed_rating_mu));
    return result;
}

Result<json::Value, ApiError> unlock_all(ProgressState& state, const std::string& account_id) {
    if (!TRY(require_account(state, account_id)).is_admin)
        return fail(ApiError{403, "admin privileges required"});
    std::vector<std::string> lessons;
    for (const InstrumentKind instrument : all_instruments)
        for (const UnitDef& unit : state.courses[instrument].units)
            for (const LessonDef& lesson : unit.lessons) lessons.push_back(lesson.id);
    TRY(state.store.unlock_lessons(account_id, lessons));
    return json::Value{{"unlocked_count", lessons.size()}};
}

} // namespace

void add_profile_routes(Router& router, ProgressState& state) {
    router.get<InstrumentQuery>("/api/accounts/:id/skill-profile",
                                [&](const Request& request, const InstrumentQuery& query) {
                                    return skill_profile(state, request.param("id"), query.instrument);
                                });
    router.post<PlacementRequestDto>("/api/accounts/:id/placement",
                                     [&](const Request& request, const PlacementRequestDto& placement) {
                                         return place_learner(state, request.param("id"), placement);
                                     });
    router.post("/api/admin/:account_id/unlock-all",
                [&](const Request& request) { return unlock_all(state, request.param("account_id")); });
}

} // namespace zorv
