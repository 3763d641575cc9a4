#include "desktop/api/settings.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr std::string_view columns[] = {
    "account_id",         "active_instrument",   "experience_level",        "midi_input_device",
    "audio_input_device", "audio_output_device", "audio_latency_offset_ms", "color_theme",
    "soundfont_path",     "updated_at",
};

bool has_column(std::string_view key) { return std::ranges::find(columns, key) != std::end(columns); }

/// Reads a value as `Stored` into a field of type T. A value of another kind leaves the field alone.
template <class T, class Stored = T>
void load(const json::Value& value, const json::Field& field, AccountSettingsDto& settings) {
    if (field.type != &json::type_of<T>) return;
    const auto stored = json::from_value<Stored>(value);
    if (!stored) return;
    T& target = *static_cast<T*>(field.in(&settings));
    if constexpr (std::same_as<T, Stored>)
        target = *stored;
    else
        target = saturate<T>(*stored);
}

void clamp_volume(f64& volume, f64 otherwise) { volume = clamp_finite(volume, 0.0, 1.0, otherwise); }

void keep_limits(AccountSettingsDto& settings) {
    const AccountSettingsDto defaults;
    for (const auto volume :
         {&AccountSettingsDto::instrument_volume, &AccountSettingsDto::accompaniment_volume,
          &AccountSettingsDto::metronome_volume, &AccountSettingsDto::background_music_volume})
        clamp_volume(settings.*volume, defaults.*volume);
    for (const auto midi : {&AccountSettingsDto::keyboard_range_start,
                            &AccountSettingsDto::keyboard_range_end, &AccountSettingsDto::piano_tone_program,
                            &AccountSettingsDto::guitar_tone_program, &AccountSettingsDto::bass_tone_program})
        settings.*midi = std::min<u8>(settings.*midi, 127);
    settings.band_density = std::clamp<i8>(settings.band_density, -2, 2);
    settings.daily_goal_minutes = std::clamp<u8>(settings.daily_goal_minutes, 1, 60);
}

} // namespace

AccountSettingsDto read_settings(const AccountSettings& row) {
    AccountSettingsDto settings;
    settings.account_id = row.account_id;
    settings.active_instrument = parse_instrument(row.primary_instrument).value_or(InstrumentKind::Piano);
    // Older rows know one instrument only, and no bass.
    settings.onboarding_completed_piano =
        row.onboarding_completed && settings.active_instrument == InstrumentKind::Piano;
    settings.onboarding_completed_guitar =
        row.onboarding_completed && settings.active_instrument == InstrumentKind::Guitar;
    settings.experience_level = row.experience_level;
    settings.midi_input_device = row.midi_input_device;
    settings.audio_input_device = row.audio_input_device;
    settings.audio_output_device = row.audio_output_device;
    settings.audio_latency_offset_ms = row.audio_latency_ms;
    settings.color_theme = row.theme;
    settings.soundfont_path = row.soundfont_name;
    settings.updated_at = answer_text(row.updated_at);

    for (const json::Field& field : json::record_of<AccountSettingsDto>.fields) {
        const json::Value* value = row.extra_json.find(field.key);
        if (!value || has_column(field.key)) continue;
        load<bool>(*value, field, settings);
        load<f64>(*value, field, settings);
        load<u8, u64>(*value, field, settings);
        load<i8, i64>(*value, field, settings);
        load<std::optional<u16>>(*value, field, settings);
        load<std::string>(*value, field, settings);
        load<std::optional<std::string>>(*value, field, settings);
        load<Forgiveness>(*value, field, settings);
    }
    settings.active_note_trail = trim(settings.active_note_trail);
    if (settings.active_note_trail.empty()) settings.active_note_trail = "classic";
    keep_limits(settings);
    return settings;
}

void write_settings(const AccountSettingsDto& settings, AccountSettings& row) {
    row.primary_instrument = id(settings.active_instrument);
    row.experience_level = settings.experience_level;
    row.onboarding_completed = settings.onboarding_completed_piano || settings.onboarding_completed_guitar ||
                               settings.onboarding_completed_bass;
    row.midi_input_device = settings.midi_input_device;
    row.audio_input_device = settings.audio_input_device;
    row.audio_output_device = settings.audio_output_device;
    row.soundfont_name = settings.soundfont_path;
    row.audio_latency_ms = settings.audio_latency_offset_ms;
    row.theme = settings.color_theme;

    AccountSettingsDto limited = settings;
    keep_limits(limited);
    const json::Value written = json::to_value(limited);
    json::Object& extras = row.extra_json.make_object();
    for (const auto& [key, value] : written.object())
        if (!has_column(key)) extras[key] = value;
}

u8 tone_program(const AccountSettingsDto& settings, InstrumentKind instrument) {
    switch (instrument) {
    case InstrumentKind::Guitar: return settings.guitar_tone_program;
    case InstrumentKind::Bass: return settings.bass_tone_program;
    default: return settings.piano_tone_program;
    }
}

} // namespace zorv
