// The input of a guitar or bass: which one it is, how loud it hums, and a string to pluck without any.

#include "base/numbers.hpp"
#include "core/note_names.hpp"
#include "db/repository.hpp"
#include "desktop/api/routes.hpp"
#include "guitar/levels.hpp"
#include "guitar/test_pluck.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/audio/host.hpp"
#include "live/strings.hpp"
#include "progress/settings.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct ConnectAudioRequest {
    std::optional<std::string> device_name;
    std::optional<u16> audio_input_channel;
    std::optional<InstrumentKind> instrument;
    std::optional<std::string> tuning_id;
    f32 noise_gate_db = -52;
    bool polyphonic_experimental{};
};
JSON_RECORD(ConnectAudioRequest, KEY(device_name), KEY(audio_input_channel), KEY(instrument), KEY(tuning_id),
            KEY(noise_gate_db, Dflt), KEY(polyphonic_experimental, Dflt))

struct VirtualGuitarPluckRequest {
    u8 midi_note{};
    std::optional<f64> duration_secs;
};
JSON_RECORD(VirtualGuitarPluckRequest, KEY(midi_note), KEY(duration_secs))

struct GuitarAutoCalibrateRequest {
    std::optional<std::string> account_id;
};
JSON_RECORD(GuitarAutoCalibrateRequest, KEY(account_id))

struct GuitarCalibrationDto {
    f64 noise_floor_db{}, recommended_noise_gate_db{}, current_rms_db{};
    bool guitar_monitor_enabled = true;
    std::optional<std::string> connected_audio_input, active_audio_output;
};
JSON_RECORD(GuitarCalibrationDto, KEY(noise_floor_db), KEY(recommended_noise_gate_db), KEY(current_rms_db),
            KEY(guitar_monitor_enabled), KEY(connected_audio_input), KEY(active_audio_output))

/// No name asks for the best interface, "virtual" for none at all.
InputChoice choice_of(const ConnectAudioRequest& request) {
    const std::string name(trim(request.device_name.value_or("")));
    InputChoice choice{.automatic = name.empty(), .device = {}, .channel = request.audio_input_channel};
    if (!name.empty() && !equal_ignoring_case(name, "virtual")) choice.device = name;
    return choice;
}

Result<json::Value, ApiError> connect(LiveState& state, const ConnectAudioRequest& request) {
    const std::string tuning = request.tuning_id.value_or("");
    if (request.instrument)
        state.strings.change([&](StringSettings& strings) {
            strings.instrument = *request.instrument;
            if (request.instrument == InstrumentKind::Bass)
                strings.bass_tuning = tuning_by_id(InstrumentKind::Bass, tuning);
        });
    if (const auto connected = state.guitar_input.connect(choice_of(request)); !connected)
        return fail(ApiError{connected.error().is_missing ? 404 : 400, connected.error().text});
    state.strings.change([&](StringSettings& strings) {
        strings.guitar = {tuning_by_id(InstrumentKind::Guitar, tuning), request.polyphonic_experimental};
    });
    if (std::isfinite(request.noise_gate_db)) state.strings.gate_db = request.noise_gate_db;
    return json::Value{{"audio_input_channel", request.audio_input_channel},
                       {"connected_audio_input", state.guitar_input.device()},
                       {"sample_rate", output_rate}};
}

/// The gate of the analysis and of what the player hears.
void set_gate(LiveState& state, f32 gate_db) {
    state.strings.gate_db = gate_db;
    MonitorSettings monitor = state.strings.monitor();
    monitor.gate_db = gate_db;
    state.strings.set_monitor(monitor);
}

f32 level_at(std::vector<f32> levels, std::size_t place) {
    std::ranges::nth_element(levels, levels.begin() + static_cast<std::ptrdiff_t>(place));
    return levels[place];
}

json::Value measure_noise_floor(LiveState& state) {
    const auto levels = state.strings.recent_levels();
    const f32 ambient_db = levels.empty() ? silence_db : level_at(levels, levels.size() / 2);
    const f32 gate_db = recommended_noise_gate_db(ambient_db);
    set_gate(state, gate_db);
    return {{"ambient_db", ambient_db}, {"noise_gate_db", gate_db}, {"recommended_noise_gate_db", gate_db}};
}

/// The quietest quarter of what was just heard; without that, what is heard now.
f32 noise_floor(const std::vector<f32>& levels, f32 now_db) {
    constexpr f32 lowest_db = -72, highest_db = -28;
    if (levels.size() >= 8) return std::clamp(level_at(levels, levels.size() / 4), lowest_db, highest_db);
    return now_db <= -110 ? -56 : clamp_finite(now_db, lowest_db, highest_db, -56.0f);
}

void store_gate(ProgressState& state, const std::string& account_id, f32 gate_db) {
    (void)state.store.change_settings(account_id, [&](AccountSettings& row) {
        AccountSettingsDto settings = read_settings(row);
        settings.noise_gate_db = gate_db;
        settings.guitar_monitor_enabled = true;
        if (settings.guitar_monitor_gain < 0.4) settings.guitar_monitor_gain = 0.85;
        write_settings(settings, row);
    });
}

std::optional<std::string> playing_device(LiveState& state) {
    if (auto chosen = state.audio.output_device()) return chosen;
    const auto outputs = state.audio.outputs();
    const auto usual = std::ranges::find(outputs, true, &AudioDeviceDto::is_default);
    return usual == outputs.end() ? std::nullopt : std::optional(usual->name);
}

Result<GuitarCalibrationDto, ApiError> calibrate(AppState& state, const Request& request) {
    const auto wish =
        TRY(read_optional_body<GuitarAutoCalibrateRequest>(request, "invalid calibrate payload: "));
    const f32 now_db = state.live.strings.tuner().rms_db;
    const f32 floor_db = noise_floor(state.live.strings.recent_levels(), now_db);
    const f32 gate_db = std::clamp(floor_db + 6.5f, -55.0f, -24.0f);
    MonitorSettings monitor = state.live.strings.monitor();
    monitor.enabled = true;
    monitor.gain = clamp_finite(monitor.gain, 0.4f, 1.5f, 0.85f);
    state.live.strings.set_monitor(monitor);
    set_gate(state.live, gate_db);
    if (wish.account_id) store_gate(state.progress, *wish.account_id, gate_db);

    const auto rounded = [](f64 db) { return std::round(db * 10) / 10; };
    return GuitarCalibrationDto{.noise_floor_db = rounded(floor_db),
                                .recommended_noise_gate_db = rounded(gate_db),
                                .current_rms_db = rounded(now_db),
                                .connected_audio_input = state.live.guitar_input.device(),
                                .active_audio_output = playing_device(state.live)};
}

json::Value pluck(LiveState& state, const VirtualGuitarPluckRequest& request) {
    constexpr f64 silence_before_s = 0.025;
    constexpr f32 brightness = 0.72f;
    const f64 duration_s = clamp_finite(request.duration_secs.value_or(0.45), 0.1, 3.0, 0.45);
    const auto string = render_test_pluck(midi_to_frequency(request.midi_note), duration_s, output_rate,
                                          brightness, request.midi_note + 42u);
    std::vector<f32> samples(round_to<std::size_t>(output_rate * silence_before_s));
    samples.insert(samples.end(), string.begin(), string.end());
    const u64 count = samples.size();
    state.guitar_input.play_test(std::move(samples));
    return {{"ok", true}, {"samples_injected", count}};
}

} // namespace

void add_guitar_routes(Router& router, AppState& state) {
    router.post<ConnectAudioRequest>(
        "/api/hardware/audio/connect",
        [&](const Request&, const ConnectAudioRequest& request) { return connect(state.live, request); });
    router.post("/api/hardware/calibrate-noise-floor",
                [&](const Request&) { return measure_noise_floor(state.live); });
    router.post("/api/hardware/guitar/auto-calibrate",
                [&](const Request& request) { return calibrate(state, request); });
    router.post<VirtualGuitarPluckRequest>(
        "/api/hardware/virtual-guitar-pluck",
        [&](const Request&, const VirtualGuitarPluckRequest& request) { return pluck(state.live, request); });
}

} // namespace zorv
