#include "desktop/api/curriculum.hpp"

#include "base/text.hpp"
#include "curriculum/course.hpp"
#include "curriculum/unlocks.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/active_account.hpp"
#include "desktop/app/courses.hpp"
#include "desktop/app/take_details.hpp"

#include <algorithm>
#include <unordered_map>

namespace zorv {

namespace {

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

/// What the takes of one lesson add up to.
struct LessonTakes {
    i32 passed{};
    std::optional<f64> closest_offset_ms;
    const AttemptOutcome* newest{};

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
Result<std::string, ApiError> weak_measures(AppState& state, const AttemptOutcome* take) {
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
    progress.best_timing_avg_ms = takes.closest_offset_ms.value_or(0);
    if (row.completed_at) progress.first_completed_at = answer_text(*row.completed_at);
    if (const auto changed = row.last_attempted_at ? row.last_attempted_at : row.completed_at)
        progress.updated_at = answer_text(*changed);
    return progress;
}

CompletedLessons completed_crowns(const std::vector<LessonProgress>& progress) {
    CompletedLessons crowns;
    for (const LessonProgress& lesson : progress)
        if (lesson.completed) crowns[lesson.lesson_id] = lesson.crown_level;
    return crowns;
}

using CourseProgress = std::map<std::string, LessonProgressDto>;

Result<CourseProgress, ApiError> course_progress(AppState& state, const CourseManifest& course,
                                                 const std::string& account_id) {
    TRY(unlock_open_lessons(state, account_id));
    const auto rows = TRY(state.store.list_lesson_progress(account_id));
    std::unordered_map<std::string_view, LessonTakes> takes;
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

/// Whose progress is shown when the interface does not say; nobody's before the first account.
Result<std::optional<std::string>, ApiError> shown_account(AppState& state,
                                                           const std::optional<std::string>& wanted) {
    if (wanted && !is_blank(*wanted)) return wanted;
    if (const auto active = state.active_account.id()) return active;
    const auto accounts = TRY(state.store.list_accounts());
    if (accounts.empty()) return std::nullopt;
    return accounts.front().id;
}

Result<Response, ApiError> course_answer(AppState& state, InstrumentKind instrument,
                                         const std::optional<std::string>& account_id) {
    CourseProgress progress;
    if (account_id) progress = TRY(course_progress(state, state.courses[instrument], *account_id));
    return Response{200,
                    "application/json",
                    fmt::format(R"({{"course":{},"progress":{}}})", state.courses.text(instrument),
                                json::compact(progress)),
                    {}};
}

Result<const LessonDef*, ApiError> find_lesson(AppState& state, std::string_view id) {
    if (const LessonDef* lesson = state.courses.find_lesson(id)) return lesson;
    return fail(ApiError{404, fmt::format("lesson '{}' not found", id)});
}

Result<SongScore, ApiError> lesson_score(AppState& state, std::string_view id) {
    auto score = load_lesson_score(state.paths.data_root, *TRY(find_lesson(state, id)));
    if (!score) return fail(ApiError{500, score.error().message()});
    return std::move(*score);
}

} // namespace

std::set<std::string> completed_lessons(const std::vector<LessonProgress>& progress) {
    std::set<std::string> ids;
    for (const LessonProgress& lesson : progress)
        if (lesson.completed) ids.insert(lesson.lesson_id);
    return ids;
}

Result<void, ApiError> unlock_open_lessons(AppState& state, std::string_view account_id) {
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

Result<const LessonDef*, ApiError> find_open_lesson(AppState& state, const Account& account,
                                                    std::string_view id) {
    const LessonDef* lesson = TRY(find_lesson(state, id));
    if (account.is_admin || lesson->prerequisites.empty()) return lesson;
    for (const LessonProgress& row : TRY(state.store.list_lesson_progress(account.id)))
        if (row.lesson_id == id && (row.unlocked || row.completed)) return lesson;
    return fail(ApiError{403, fmt::format("lesson '{}' is locked; complete prerequisites first", id)});
}

void add_curriculum_routes(Router& router, AppState& state) {
    router.get<AccountQuery>(
        "/api/curriculum/:instrument",
        [&](const Request& request, const AccountQuery& query) -> Result<Response, ApiError> {
            const auto instrument = TRY(instrument_param(request.param("instrument")));
            return course_answer(state, instrument, TRY(shown_account(state, query.account_id)));
        });
    router.get("/api/lessons/:lesson_id/score",
               [&](const Request& request) { return lesson_score(state, request.param("lesson_id")); });
}

} // namespace zorv
