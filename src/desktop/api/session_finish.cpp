// The end of a practice session: with a result, or just so.

#include "base/log.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/attempt_history.hpp"
#include "desktop/app/courses.hpp"
#include "desktop/app/practice_record.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/wave_result.hpp"
#include "perform/grade.hpp"

namespace zorv {

namespace {

/// A whole run on a piece that can be composed again.
json::Value ghost_of(const LiveSession& live) {
    const PracticeSession& session = live.session;
    const bool is_run = session.finished() && session.config().mode == PracticeMode::Continuous &&
                        !session.input_log().empty();
    if (!live.duel || !live.duel->recipe || !is_run) return nullptr;
    return ghost_value(session.score_timeline(), *live.duel->recipe);
}

json::Object details_of(const LiveSession& live, const std::optional<TakeGrade>& grade,
                        const std::optional<MatchVerdict>& verdict) {
    const std::chrono::duration<f64, std::milli> played = std::chrono::steady_clock::now() - live.opened_at;
    const SessionConfig& config = live.session.config();
    return {
        {"hand_filter", json::name(config.hand_filter)},
        {"played_ms", clamp_practice_ms(played.count())},
        {"tempo_factor", config.tempo_factor},
        {"used_sustain_pedal", live.used_sustain_pedal},
        {"variant", live.variant},
        {"parts", grade ? json::to_value(grade->state.parts) : json::Value{}},
        {"rival_outcome", verdict ? json::to_value(verdict->outcome) : json::Value{}},
        // Composed pieces have more to tell.
        {"fingerprints", json::Array{}},
        {"ghost", ghost_of(live)},
        {"learner", nullptr},
    };
}

/// A tune that a learner made up in a lesson is kept like one of free play.
std::optional<FreeplayTakeDto> keep(AppState& state, const LiveSession& live, const KeptTune& tune) {
    const LessonDef* lesson = state.courses.find_lesson(live.source_id);
    if (!lesson) return {};
    FreeplayTake take{
        .meta = {}, .account_id = live.account_id, .program = live.tone_program, .events = tune.events};
    take.meta.title = lesson->title + ": your tune";
    take.meta.instrument = live.instrument;
    take.meta.duration_ms = tune.duration_ms;
    auto kept = state.takes.add(std::move(take));
    if (kept) return std::move(*kept);
    log::warn(log_target, "could not keep the lesson's tune: {}", kept.error());
    return {};
}

Result<FinishSessionDto, ApiError> finish_session(AppState& state) {
    const auto live = replace_session(state, nullptr);
    if (!live) return fail(bad_request("no active session to finish"));
    std::optional<TakeGrade> grade;
    if (live->plan) grade = grade_take(*live->plan, live->session);
    SessionSummary summary = grade ? summary_of(live->session, *grade) : live->session.summary();
    if (live->free_play) {
        const Account account = TRY(require_account(state, live->account_id));
        return FinishSessionDto{std::move(summary), account_dto(state, account)};
    }
    const auto verdict = grade && grade->verdict ? grade->verdict : verdict_of(*live);
    json::Object details = details_of(*live, grade, verdict);
    if (live->backing) details["fingerprints"] = json::to_value(motif_fingerprints(*live->session.score()));
    if (live->wave) {
        pay_wave(*live->wave, summary);
        details["learner"] = json::to_value(TRY(learner_after(state, *live)));
    }
    std::optional<FreeplayTakeDto> kept;
    if (grade && grade->kept) kept = keep(state, *live, *grade->kept);
    std::optional<PlayedMatch> match;
    if (verdict && live->source_type == "competitive") match = match_of(*live, summary, *verdict);
    auto result = TRY(record_practice(state, {.account_id = live->account_id,
                                              .source_type = live->source_type,
                                              .source_id = live->source_id,
                                              .instrument = live->instrument,
                                              .mode = live->session.config().mode,
                                              .summary = std::move(summary),
                                              .details = std::move(details),
                                              .match = std::move(match)}));
    result.match_verdict = verdict;
    result.activity = std::move(grade);
    result.kept_take = std::move(kept);
    if (live->duel && live->duel->week && verdict && verdict->outcome != MatchOutcome::NoContest)
        TRY(state.store.record_weekly_run(live->account_id, id(live->instrument), *live->duel->week,
                                          verdict->player.total));
    return result;
}

/// Nobody loses a match because the connection broke.
Result<json::Value, ApiError> stop_session(AppState& state, bool disconnected) {
    const auto ended = replace_session(state, nullptr);
    std::optional<MatchRecordDto> lost;
    if (!disconnected) lost = TRY(settle_match(state, ended.get()));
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
