// Everything a learner can change while they practise.

#include "desktop/api/routes.hpp"
#include "engine/session_rules.hpp"
#include "live/live_input.hpp"
#include "live/session_slot.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct SessionControlRequest {
    std::string action;
    std::optional<json::Value> value;
};
JSON_RECORD(SessionControlRequest, KEY(action), KEY(value))

/// A change to the running session. It checks the value first.
using Change = Result<void, ApiError>(LiveSession& live, const json::Value& value);

Result<void, ApiError> play(LiveSession& live, const json::Value&) {
    live.started = true;
    live.paused = false;
    return {};
}

Result<void, ApiError> pause(LiveSession& live, const json::Value&) {
    live.paused = true;
    return {};
}

/// With true it waits at its start.
Result<void, ApiError> restart(LiveSession& live, const json::Value& value) {
    live.session.restart();
    live.flashes.clear();
    live.started = !value.boolean().value_or(false);
    live.paused = false;
    return {};
}

Result<void, ApiError> seek(LiveSession& live, const json::Value& value) {
    if (!value.number()) return fail(bad_request("seek requires numeric 'value' (ms)"));
    live.session.seek(*value.number());
    return {};
}

Result<void, ApiError> set_tempo(LiveSession& live, const json::Value& value) {
    if (!value.number()) return fail(bad_request("set_tempo requires numeric 'value'"));
    live.session.set_tempo_factor(*value.number());
    return {};
}

Result<void, ApiError> set_loop(LiveSession& live, const json::Value& value) {
    const auto loop = json::from_value<LoopRange>(value);
    if (!loop) return fail(bad_request("set_loop 'value' must be [start_ms, end_ms] or null"));
    live.session.set_loop(*loop);
    return {};
}

Result<void, ApiError> set_mode(LiveSession& live, const json::Value& value) {
    if (value.is_null()) return fail(bad_request("set_mode requires 'value'"));
    const auto mode = json::from_value<PracticeMode>(value);
    if (!mode) return fail(bad_request("invalid PracticeMode"));
    SessionConfig config = live.session.config();
    config.mode = *mode;
    live.rebuild(config);
    return {};
}

Result<void, ApiError> set_hand(LiveSession& live, const json::Value& value) {
    if (value.is_null()) return fail(bad_request("set_hand requires 'value'"));
    const auto hands = json::from_value<HandFilter>(value);
    if (!hands) return fail(bad_request("invalid HandFilter"));
    SessionConfig config = live.session.config();
    config.hand_filter = *hands;
    live.rebuild(config);
    return {};
}

Result<void, ApiError> set_count_in(LiveSession& live, const json::Value& value) {
    if (!value.whole()) return fail(bad_request("set_count_in requires u8 'value'"));
    SessionConfig config = live.session.config();
    config.count_in_bars = static_cast<u8>(std::min<u64>(*value.whole(), rules::most_count_in_bars));
    live.rebuild(config);
    return {};
}

Result<void, ApiError> set_metronome(LiveSession& live, const json::Value& value) {
    if (!value.boolean()) return fail(bad_request("set_metronome requires bool 'value'"));
    live.session.set_metronome(*value.boolean());
    return {};
}

Result<void, ApiError> set_accompaniment(LiveSession& live, const json::Value& value) {
    if (!value.boolean()) return fail(bad_request("set_accompaniment requires bool 'value'"));
    live.session.set_accompaniment(*value.boolean());
    return {};
}

/// In a ranked match both players have the same conditions.
enum class InRankedMatch : u8 { never, before_start, always };

struct Action {
    std::string_view name;
    Change* change;
    InRankedMatch in_ranked_match = InRankedMatch::never;
    bool lets_go = false; // the keys held down count as up
};
constexpr Action actions[] = {
    {"play", play, InRankedMatch::always},
    {"resume", play, InRankedMatch::always},
    {"pause", pause, InRankedMatch::always, true},
    {"restart", restart, InRankedMatch::before_start},
    {"seek", seek, InRankedMatch::never, true},
    {"set_tempo", set_tempo},
    {"set_loop", set_loop},
    {"set_mode", set_mode},
    {"set_hand", set_hand},
    {"set_hand_filter", set_hand},
    {"set_count_in", set_count_in, InRankedMatch::before_start},
    {"set_metronome", set_metronome, InRankedMatch::before_start},
    {"set_accompaniment", set_accompaniment},
};

bool is_fair(const LiveSession& live, const Action* action) {
    if (!live.ranked) return true;
    if (!action) return false;
    return action->in_ranked_match == InRankedMatch::always ||
           (action->in_ranked_match == InRankedMatch::before_start && !live.started);
}

Result<json::Value, ApiError> control_session(LiveState& state, const SessionControlRequest& request) {
    const auto found = std::ranges::find(actions, request.action, &Action::name);
    const Action* action = found == std::end(actions) ? nullptr : found;
    auto answer = state.session.with([&](LiveSession* live) -> Result<json::Value, ApiError> {
        if (!live) return fail(bad_request("no active session"));
        if (!is_fair(*live, action))
            return fail(bad_request(fmt::format("'{}' is not available in a ranked match", request.action)));
        if (!action)
            return fail(bad_request(fmt::format("unknown session control action '{}'", request.action)));
        SessionEvents due;
        TRY(action->change(*live, request.value.value_or(json::Value{})));
        live->advance(0, due);
        sound(state, *live, due);
        return json::Value{{"config", json::to_value(live->session.config())},
                           {"is_paused", live->paused},
                           {"is_playing", live->is_playing()},
                           {"ok", true},
                           {"playhead_ms", live->session.playhead_ms()}};
    });
    if (answer && action->lets_go) state.input.let_go();
    return answer;
}

} // namespace

void add_session_control_routes(Router& router, LiveState& state) {
    router.post<SessionControlRequest>("/api/session/control",
                                       [&](const Request&, const SessionControlRequest& request) {
                                           return control_session(state, request);
                                       });
}

} // namespace zorv
