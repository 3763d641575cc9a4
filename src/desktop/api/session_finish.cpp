// The end of a practice session: with a result, or just so.

#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/practice_record.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/wave_result.hpp"

namespace zorv {

namespace {

json::Object details_of(const LiveSession& live) {
    const std::chrono::duration<f64, std::milli> played = std::chrono::steady_clock::now() - live.opened_at;
    const SessionConfig& config = live.session.config();
    return {
        {"hand_filter", json::name(config.hand_filter)},
        {"played_ms", clamp_practice_ms(played.count())},
        {"tempo_factor", config.tempo_factor},
        {"used_sustain_pedal", live.used_sustain_pedal},
        {"variant", live.variant},
        // Composed pieces, duels and planned lessons have more to tell.
        {"fingerprints", json::Array{}},
        {"ghost", nullptr},
        {"learner", nullptr},
        {"parts", nullptr},
        {"rival_outcome", nullptr},
    };
}

Result<FinishSessionDto, ApiError> finish_session(AppState& state) {
    const auto live = replace_session(state, nullptr);
    if (!live) return fail(bad_request("no active session to finish"));
    SessionSummary summary = live->session.summary();
    if (live->free_play) {
        const Account account = TRY(require_account(state, live->account_id));
        return FinishSessionDto{std::move(summary), account_dto(state, account)};
    }
    json::Object details = details_of(*live);
    if (live->backing) details["fingerprints"] = json::to_value(motif_fingerprints(*live->session.score()));
    if (live->wave) {
        pay_wave(*live->wave, summary);
        details["learner"] = json::to_value(TRY(learner_after(state, *live)));
    }
    return record_practice(state, {.account_id = live->account_id,
                                   .source_type = live->source_type,
                                   .source_id = live->source_id,
                                   .instrument = live->instrument,
                                   .mode = live->session.config().mode,
                                   .summary = std::move(summary),
                                   .details = std::move(details)});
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
