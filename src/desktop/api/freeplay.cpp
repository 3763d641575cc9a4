// Playing without a lesson: the voice, the metronome, and takes to record and listen to.

#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/session_end.hpp"
#include "desktop/app/sound_settings.hpp"
#include "live/live_input.hpp"
#include "live/metronome.hpp"
#include "live/session_slot.hpp"
#include "progress/accounts.hpp"
#include "progress/settings.hpp"
#include "progress/takes.hpp"

namespace zorv {

namespace {

struct FreeplayVoiceRequest {
    u8 program{};
};
JSON_RECORD(FreeplayVoiceRequest, KEY(program))

struct FreeplayMetronomeRequest {
    bool enabled{};
    f64 bpm{};
    std::optional<std::string> drums;
};
JSON_RECORD(FreeplayMetronomeRequest, KEY(enabled), KEY(bpm), KEY(drums, Dflt))

struct FreeplayRecordStartRequest {
    std::string account_id;
    InstrumentKind instrument{};
};
JSON_RECORD(FreeplayRecordStartRequest, KEY(account_id), KEY(instrument))

struct FreeplayRecordStopRequest {
    std::string account_id, title;
};
JSON_RECORD(FreeplayRecordStopRequest, KEY(account_id), KEY(title))

Result<json::Value, ApiError> start_recording(AppState& state, const FreeplayRecordStartRequest& request) {
    TRY(require_account(state.progress, request.account_id));
    state.live.input.start_recording(request.account_id, request.instrument, state.live.clock_ms());
    return json::Value{{"recording", true}};
}

Result<FreeplayTakeDto, ApiError> stop_recording(AppState& state, const FreeplayRecordStopRequest& request) {
    TRY(stored_file(state.progress.paths.recordings_dir(), request.account_id));
    TRY(require_account(state.progress, request.account_id));
    Recording recording = state.live.input.stop_recording(state.live.clock_ms());
    FreeplayTake take;
    take.meta.title = request.title;
    take.meta.instrument = recording.instrument;
    take.meta.duration_ms = recording.duration_ms;
    take.account_id = request.account_id;
    take.program = heard_voice(state.live);
    take.events = std::move(recording.events);
    auto kept = state.progress.takes.add(std::move(take));
    if (!kept) return fail(ApiError(500, kept.error()));
    return std::move(*kept);
}

Result<std::vector<FreeplayTakeDto>, ApiError> list_takes(ProgressState& state,
                                                          const std::string& account_id) {
    TRY(require_account(state, account_id));
    return state.takes.list(account_id);
}

Result<json::Value, ApiError> replay(AppState& state, const std::string& take_id) {
    const auto take = state.progress.takes.find(take_id);
    if (!take) return fail(ApiError(404, fmt::format("take '{}' not found", take_id)));
    auto score = take_score(*take);
    if (!score) return fail(bad_request(score.error()));
    const f64 duration_ms = score->duration_ms;

    const SessionConfig listen{.mode = PracticeMode::DemoListen,
                               .metronome_enabled = false,
                               .count_in_bars = 0,
                               .pass_threshold_pct = 0};
    const AccountSettingsDto settings =
        read_settings(TRY(state.progress.store.get_settings(take->account_id)));
    auto live = std::make_unique<LiveSession>(std::make_shared<const SongScore>(std::move(*score)), listen,
                                              mix_levels(settings));
    live->account_id = take->account_id;
    live->source_type = "freeplay_replay";
    live->source_id = take_id;
    live->instrument = take->meta.instrument;
    live->tone_program = take->program;
    live->free_play = live->started = true;
    TRY(leave_session(state, std::move(live)));
    return json::Value{{"duration_ms", duration_ms}, {"ok", true}, {"take_id", take_id}};
}

} // namespace

void add_freeplay_routes(Router& router, AppState& state) {
    router.post<FreeplayVoiceRequest>("/api/freeplay/voice",
                                      [&](const Request&, FreeplayVoiceRequest request) {
                                          const u8 program = std::min<u8>(request.program, 127);
                                          set_voice(state.live, program);
                                          return json::Value{{"program", program}};
                                      });
    router.post<FreeplayMetronomeRequest>(
        "/api/freeplay/metronome", [&](const Request&, FreeplayMetronomeRequest request) {
            const f64 bpm = state.live.metronome.set(request.enabled, request.bpm,
                                                     metronome_groove(request.drums.value_or("")));
            return json::Value{{"bpm", bpm}, {"enabled", request.enabled}};
        });
    router.post<FreeplayRecordStartRequest>(
        "/api/freeplay/record/start",
        [&](const Request&, FreeplayRecordStartRequest request) { return start_recording(state, request); });
    router.post<FreeplayRecordStopRequest>(
        "/api/freeplay/record/stop",
        [&](const Request&, FreeplayRecordStopRequest request) { return stop_recording(state, request); });
    router.get("/api/freeplay/takes/:account_id", [&](const Request& request) {
        return list_takes(state.progress, request.param("account_id"));
    });
    router.post("/api/freeplay/takes/:take_id/replay",
                [&](const Request& request) { return replay(state, request.param("take_id")); });
}

} // namespace zorv
