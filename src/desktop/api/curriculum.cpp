// The courses, with how far a learner has come in them.

#include "base/text.hpp"
#include "curriculum/course.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "progress/active_account.hpp"
#include "progress/course_progress.hpp"
#include "progress/courses.hpp"
#include "progress/lessons.hpp"

namespace zorv {

namespace {

/// Whose progress is shown when the interface does not say; nobody's before the first account.
Result<std::optional<std::string>, ApiError> shown_account(ProgressState& state,
                                                           const std::optional<std::string>& wanted) {
    if (wanted && !is_blank(*wanted)) return wanted;
    if (const auto active = state.active_account.id()) return active;
    const auto accounts = TRY(state.store.list_accounts());
    if (accounts.empty()) return std::nullopt;
    return accounts.front().id;
}

Result<Response, ApiError> course_answer(ProgressState& state, InstrumentKind instrument,
                                         const std::optional<std::string>& account_id) {
    CourseProgress progress;
    if (account_id) progress = TRY(course_progress(state, state.courses[instrument], *account_id));
    return Response{200,
                    "application/json",
                    fmt::format(R"({{"course":{},"progress":{}}})", state.courses.text(instrument),
                                json::compact(progress)),
                    {}};
}

Result<SongScore, ApiError> lesson_score(ProgressState& state, std::string_view id) {
    auto score = load_lesson_score(state.paths.data_root, *TRY(find_lesson(state, id)));
    if (!score) return fail(ApiError{500, score.error().message()});
    return std::move(*score);
}

} // namespace

void add_curriculum_routes(Router& router, ProgressState& state) {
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
