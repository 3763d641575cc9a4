// The end of a practice session: with a result, or just so.

#include "base/log.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/practice_record.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/wave_result.hpp"
#include "perform/grade.hpp"

namespace zorv {

namespace {

json::Object details_of(const LiveSession& live, const std::optional<TakeGrade>& grade) {
    const std::chrono::duration<f64, std::milli> played = std::chrono::steady_clock::now() - live.opened_at;
    const SessionConfig& config = live.session.config();
    return {
        {"hand_filter", json::name(config.hand_filter)},
        {"played_ms", clamp_practice_ms(played.count())},
        {"tempo_factor", config.tempo_factor},
        {"used_sustain_pedal", live.used_sustain_pedal},
        {"variant", live.variant},
        {"parts", grade ? json::to_value(grade->state.parts) : json::Value{}},
        {"rival_outcome", grade && grade->verdict ? json::to_value(grade->verdict->outcome) : json::Value{}},
        // Composed pieces and duels have more to tell.
        {"fingerprints", json::Array{}},
        {"ghost", nullptr},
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
    json::Object details = details_of(*live, grade);
    if (live->backing) details["fingerprints"] = json::to_value(motif_fingerprints(*live->session.score()));
    if (live->wave) {
        pay_wave(*live->wave, summary);
        details["learner"] = json::to_value(TRY(learner_after(state, *live)));
    }
    std::optional<FreeplayTakeDto> kept;
    if (grade && grade->kept) kept = keep(state, *live, *grade->kept);
    auto result = TRY(record_practice(state, {.account_id = live->account_id,
                                              .source_type = live->source_type,
                                              .source_id = live->source_id,
                                              .instrument = live->instrument,
                                              .mode = live->session.config().mode,
                                              .summary = std::move(summary),
                                              .details = std::move(details)}));
    if (grade) result.match_verdict = grade->verdict;
    result.activity = std::move(grade);
    result.kept_take = std::move(kept);
    return result;
}

} // namespace

void add_session_finish_routes(Router& router, AppState& state) {
    router.post("/api/session/finish", [&](const Request&) { return finish_session(state); });
    router.post<StopQuery>("/api/session/stop", [&](const Request&, const StopQuery&) {
        replace_session(state, nullptr);
        return json::Value{{"competitive_result", nullptr}, {"ok", true}};
    });
}

} // namespace zorv
