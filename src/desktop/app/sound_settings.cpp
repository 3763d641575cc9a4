#include "desktop/app/sound_settings.hpp"

#include "base/log.hpp"
#include "base/numbers.hpp"
#include "base/text.hpp"
#include "db/repository.hpp"
#include "desktop/app/state.hpp"
#include "live/ambient_player.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/audio/host.hpp"
#include "live/live_input.hpp"
#include "live/session_slot.hpp"
#include "live/strings.hpp"
#include "midi/manager.hpp"
#include "progress/active_account.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

/// A name that is blank is none.
std::optional<std::string> chosen(const std::optional<std::string>& device) {
    if (!device || is_blank(*device)) return {};
    return std::string(trim(*device));
}

u8 gain_of(f64 volume) { return round_to<u8>(clamp_finite(volume, 0.0, 1.0, 0.0) * 127); }

void set_levels(LiveState& state, const AccountSettingsDto& settings) {
    const auto set_gain = [&](u8 channel, f64 volume) {
        state.audio.send(SynthCommand::set_channel_gain(channel, gain_of(volume)));
    };
    set_gain(player_channel, settings.instrument_volume);
    for (const u8 channel : {1, 2, 3, 4, 5, 6, 7, 8, 10, 11, 15}) // the quiet music lends the others
        set_gain(channel, settings.accompaniment_volume);
    set_gain(percussion_channel, settings.metronome_volume);
    state.input.latency_ms = clamp_finite(settings.audio_latency_offset_ms, -250.0, 500.0, 0.0);
}

void set_voices(LiveState& state, const AccountSettingsDto& settings,
                const std::optional<AccountSettingsDto>& before) {
    const u8 own_voice = tone_program(settings, settings.active_instrument);
    if (!before || tone_program(*before, before->active_instrument) != own_voice)
        state.input.voice = own_voice;
    state.session.with([&](LiveSession* live) {
        if (live && live->account_id == settings.account_id) {
            const u8 voice = tone_program(settings, live->instrument);
            const bool is_own =
                live->conductor.performance().has_band() && !settings.allow_lesson_tone_override;
            if (is_own || (before && tone_program(*before, live->instrument) != voice))
                live->set_voice(voice);
        }
        state.audio.send(SynthCommand::program_change(player_channel,
                                                      live ? live->tone_program : state.input.voice.load()));
    });
    state.music.set_sound({
        .enabled = settings.background_music_enabled,
        .volume = clamp_finite(settings.background_music_volume, 0.0, 1.0, 0.0),
        .instrument = settings.active_instrument,
        .piano_program = tone_program(settings, InstrumentKind::Piano),
        .guitar_program = tone_program(settings, InstrumentKind::Guitar),
        .idle_gain = gain_of(settings.accompaniment_volume),
    });
}

void set_strings(LiveState& state, const AccountSettingsDto& settings) {
    state.strings.change([&](StringSettings& strings) {
        strings.instrument = settings.active_instrument;
        strings.guitar = {tuning_by_id(InstrumentKind::Guitar, settings.guitar_tuning_id),
                          settings.guitar_polyphonic_experimental};
        strings.bass_tuning = tuning_by_id(InstrumentKind::Bass, settings.bass_tuning_id);
        strings.forgiveness = settings.guitar_forgiveness;
    });
    if (std::isfinite(settings.noise_gate_db))
        state.strings.gate_db = static_cast<f32>(settings.noise_gate_db);
    const bool bass = settings.active_instrument == InstrumentKind::Bass;
    state.strings.set_monitor({
        .enabled = settings.guitar_monitor_enabled,
        .gain = static_cast<f32>(clamp_finite(settings.guitar_monitor_gain, 0.0, 1.5, 0.85)),
        .gate_db = static_cast<f32>(settings.noise_gate_db),
        .program = tone_program(settings, bass ? InstrumentKind::Bass : InstrumentKind::Guitar),
    });
    state.guitar_input.prefer(
        {.automatic = !settings.audio_manual_lock,
         .device = settings.audio_manual_lock ? chosen(settings.audio_input_device) : std::nullopt,
         .channel = settings.audio_input_channel});
}

/// The band of a practice that is running changes in place, without a new beginning.
void set_band(LiveState& state, const AccountSettingsDto& settings) {
    state.session.with([&](LiveSession* live) {
        if (!live || live->account_id != settings.account_id) return;
        live->conductor.set_levels(mix_levels(settings));
        const bool changes =
            std::exchange(live->band_enabled, settings.band_enabled) != settings.band_enabled;
        if (changes && live->conductor.performance().has_band())
            live->session.set_accompaniment(settings.band_enabled);
        SessionEvents due;
        live->advance(0, due);
        sound(state, *live, due);
    });
}

void choose_audio(AppState& state, const AccountSettingsDto& settings) {
    const auto soundfont = chosen(settings.soundfont_path);
    if (const auto loaded = state.live.audio.load_soundfont(
            soundfont ? Path(*soundfont) : state.progress.paths.builtin_soundfont());
        !loaded)
        log::warn(log::program, "Could not load SoundFont: {}", loaded.error().text);
    if (state.live.audio.is_headless()) return;
    const auto output = chosen(settings.audio_output_device);
    if (const auto switched = state.live.audio.switch_output(output); !switched)
        log::warn(log::program, "Could not switch audio output to {}: {}",
                  output ? fmt::format("'{}'", *output) : "the system's default", switched.error().text);
}

void choose_midi(LiveState& state, const AccountSettingsDto& settings) {
    const MidiStatus status = state.midi.status();
    const auto input = chosen(settings.midi_input_device);
    if (!settings.midi_manual_lock) {
        (void)state.midi.auto_connect_inputs();
    } else if (input && status.inputs != std::vector{*input}) {
        if (const auto connected = state.midi.prefer_input(*input); !connected)
            log::warn(log::program, "Could not connect manual MIDI input '{}': {}", *input,
                      connected.error().text());
    }
    const auto output = chosen(settings.midi_output_device);
    if (!output) return state.midi.disconnect_output(); // also from one that is unplugged for a while
    if (output == status.output_name) return;
    if (const auto connected = state.midi.connect_output(*output); !connected)
        log::warn(log::program, "Could not connect MIDI output '{}': {}", *output, connected.error().text());
}

/// None, unless the account is the active one.
std::optional<AccountSettingsDto> active_settings(ProgressState& state, const std::string& account_id) {
    if (state.active_account.id() != account_id) return {};
    const auto row = state.store.get_settings(account_id);
    if (row) return read_settings(*row);
    log::warn(log::program, "No settings for account '{}': {}", account_id, row.error().message());
    return {};
}

} // namespace

MixLevels mix_levels(const AccountSettingsDto& settings) {
    return {settings.instrument_volume, settings.accompaniment_volume, settings.metronome_volume};
}

void apply_account_settings(AppState& state, const std::string& account_id,
                            const std::optional<AccountSettingsDto>& before) {
    // Who comes last reads the newest settings. Nobody's sound waits for another one's device.
    static std::mutex sound_in_turn, devices_in_turn;
    {
        std::lock_guard lock(sound_in_turn);
        const auto settings = active_settings(state.progress, account_id);
        if (!settings) return;
        set_levels(state.live, *settings);
        set_voices(state.live, *settings, before);
        set_strings(state.live, *settings);
        set_band(state.live, *settings);
    }
    std::lock_guard lock(devices_in_turn);
    if (const auto settings = active_settings(state.progress, account_id)) {
        choose_audio(state, *settings);
        choose_midi(state.live, *settings);
    }
}

} // namespace zorv
