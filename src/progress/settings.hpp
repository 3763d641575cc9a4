#pragma once
// What an account has chosen, as the interface reads and changes it. The store keeps a few of the settings in
// columns and all others by their key, beside keys that belong to other parts of the program.

#include "core/instrument.hpp"
#include "db/records.hpp"
#include "engine/leniency.hpp"

namespace zorv {

struct AccountSettingsDto {
    std::string account_id;
    InstrumentKind active_instrument{};
    bool onboarding_completed_piano{}, onboarding_completed_guitar{}, onboarding_completed_bass{};
    std::string experience_level;
    std::optional<std::string> midi_input_device, midi_output_device, audio_input_device;
    std::optional<u16> audio_input_channel;
    std::optional<std::string> audio_output_device;
    f64 audio_latency_offset_ms{}, visual_offset_ms{};
    f64 noise_gate_db = -52;
    std::string guitar_tuning_id = "standard", bass_tuning_id = "bass_standard";
    bool guitar_monitor_enabled = true;
    f64 guitar_monitor_gain = 0.85;
    bool guitar_polyphonic_experimental{};
    u8 keyboard_range_start = 36, keyboard_range_end = 84; // MIDI pitches
    bool show_staff_notation = true, show_finger_numbers = true;
    std::string color_theme;
    bool high_contrast{};
    std::string active_note_trail = "classic";
    std::optional<std::string> soundfont_path; // none: the built-in one
    f64 instrument_volume = 0.9, accompaniment_volume = 0.78, metronome_volume = 0.75; // all from 0 to 1
    f64 background_music_volume = 0.28;
    bool background_music_enabled = true;
    u8 piano_tone_program = 0, guitar_tone_program = 24, bass_tone_program = 33;
    bool allow_lesson_tone_override = true, band_enabled = true;
    i8 band_density = 0; // -2 to 2
    Forgiveness guitar_forgiveness = Forgiveness::Standard;
    bool score_hud = true;
    bool keyboard_size_calibrated{}; // chosen by the player, not guessed from the keyboard's name
    bool midi_manual_lock{}, audio_manual_lock{};
    u8 daily_goal_minutes = 10; // 1 to 60
    std::string updated_at;
};
JSON_RECORD(AccountSettingsDto, KEY(account_id), KEY(active_instrument), KEY(onboarding_completed_piano),
            KEY(onboarding_completed_guitar), KEY(onboarding_completed_bass, Dflt), KEY(experience_level),
            KEY(midi_input_device), KEY(midi_output_device), KEY(audio_input_device),
            KEY(audio_input_channel), KEY(audio_output_device), KEY(audio_latency_offset_ms),
            KEY(visual_offset_ms), KEY(noise_gate_db), KEY(guitar_tuning_id), KEY(bass_tuning_id, Dflt),
            KEY(guitar_monitor_enabled), KEY(guitar_monitor_gain), KEY(guitar_polyphonic_experimental),
            KEY(keyboard_range_start), KEY(keyboard_range_end), KEY(show_staff_notation),
            KEY(show_finger_numbers), KEY(color_theme), KEY(high_contrast), KEY(active_note_trail),
            KEY(soundfont_path), KEY(instrument_volume, Dflt), KEY(accompaniment_volume, Dflt),
            KEY(metronome_volume, Dflt), KEY(background_music_volume, Dflt),
            KEY(background_music_enabled, Dflt), KEY(piano_tone_program, Dflt),
            KEY(guitar_tone_program, Dflt), KEY(bass_tone_program, Dflt),
            KEY(allow_lesson_tone_override, Dflt), KEY(band_enabled, Dflt), KEY(band_density, Dflt),
            KEY(guitar_forgiveness, Dflt), KEY(score_hud, Dflt), KEY(keyboard_size_calibrated, Dflt),
            KEY(midi_manual_lock, Dflt), KEY(audio_manual_lock, Dflt), KEY(daily_goal_minutes, Dflt),
            KEY(updated_at))

/// Whatever is missing or malformed in the row has its default, so this can't fail.
AccountSettingsDto read_settings(const AccountSettings& row);
/// Keeps the keys of others. The row's account and time stay the store's.
void write_settings(const AccountSettingsDto& settings, AccountSettings& row);

/// The General MIDI sound for the instrument that the account plays.
u8 tone_program(const AccountSettingsDto& settings, InstrumentKind instrument);
/// How the player's strings are tuned. The piano has the guitar's.
const GuitarTuning& own_tuning(const AccountSettingsDto& settings, InstrumentKind instrument);

} // namespace zorv
