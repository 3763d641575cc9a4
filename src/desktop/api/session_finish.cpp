// The end of a practice session: with a result, or just so.

#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/session_end.hpp"
#include "live/session_slot.hpp"

namespace zorv {

namespace {

/// Nobody loses a match because the connection broke.
Result<json::Value, ApiError> stop_session(AppState& state, bool disconnected) {
    std::optional<MatchRecordDto> lost;
    if (disconnected)
        replace_session(state.live, nullptr);
    else
        lost = TRY(leave_session(state));
    return json::Value{{"competitive_result", lost ? json::to_value(*lost) : nullptr}, {"ok", true}};
}

} // namespace

void add_session_finish_routes(Router& router, AppState& state) {
    router.post("/api/session/finish", [&](const Request&) { return finish_session(state); });
    router.post<StopQuery>("/api/session/stop", [&](const Request&, const StopQuery& query) {
        return stop_session(state, query.reason == "disconnected");
    });
}

} // namespace zorv
