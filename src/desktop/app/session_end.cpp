#include "desktop/app/session_end.hpp"

#include "base/log.hpp"
#include "db/repository.hpp"
#include "desktop/app/session_result.hpp"
#include "live/session_slot.hpp"

namespace zorv {

namespace {

/// It falls silent, and nothing that is played counts any more.
void pause(LiveState& state, LiveSession& live) {
    live.paused = true;
    SessionEvents due;
    live.advance(0, due);
    sound(state, live, due);
}

DbResult<FinishSessionDto> free_play_result(ProgressState& state, PracticeRun run) {
    const Account account = TRY(require_account(state, run.account_id));
    return FinishSessionDto{std::move(run.summary), account_dto(state, account)};
}

DbResult<std::optional<MatchRecordDto>> settle(ProgressState& state, const PlayedMatch& match) {
    auto recorded = state.store.in_one_step([&] { return record_match(state, match); });
    if (recorded) return std::optional(std::move(*recorded));
    if (recorded.error().kind == DbError::Kind::NotFound)
        return std::nullopt; // the account is gone: nobody is left to lose
    log::error(log::program, "a match that was left could not be stored: {}", recorded.error().message());
    return fail(std::move(recorded).error());
}

} // namespace

Result<FinishSessionDto, ApiError> finish_session(AppState& state) {
    const std::lock_guard turn(state.live.session.ending);
    auto ended = state.live.session.with([&](LiveSession* live) -> std::optional<SessionResult> {
        if (!live) return {};
        pause(state.live, *live);
        return result_of(*live);
    });
    if (!ended) return fail(bad_request("no active session to finish"));
    auto& [is_free_play, run, grade, verdict] = *ended;
    auto result = TRY(is_free_play ? free_play_result(state.progress, std::move(run))
                                   : record_practice(state.progress, run));
    result.match_verdict = verdict;
    result.activity = std::move(grade);
    replace_session(state.live, nullptr);
    return result;
}

Result<std::optional<MatchRecordDto>, ApiError> leave_session(AppState& state,
                                                              std::unique_ptr<LiveSession> next) {
    const std::lock_guard turn(state.live.session.ending);
    const auto match = state.live.session.with([&](LiveSession* live) -> std::optional<PlayedMatch> {
        auto match = live ? match_left_behind(*live) : std::nullopt;
        if (match) pause(state.live, *live);
        return match;
    });
    std::optional<MatchRecordDto> counted;
    if (match) counted = TRY(settle(state.progress, *match));
    replace_session(state.live, std::move(next));
    return counted;
}

} // namespace zorv
