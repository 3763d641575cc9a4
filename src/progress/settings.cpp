/*
 * Translates an account's settings between the database row and the DTO that the interface uses.
 * Ten DTO keys belong to columns and are copied by hand; the other fields travel through
 * row.extra_json under their own key, found through the DTO's record table. read_settings() starts
 * from the defaults, copies the columns, lays the extras over them and ends with keep_limits().
 * write_settings() limits a copy before it writes the extras, so both directions keep the same
 * ranges.
 */
#include "progress/settings.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

// These are keys of the DTO, not names of row members: color_theme is row.theme, and
// soundfont_path is row.soundfont_name. The loops over the extras skip a key listed here, so its
// value reaches the interface only through an assignment in read_settings().
constexpr std::string_view columns[] = {
    "account_id",         "active_instrument",   "experience_level",        "midi_input_device",
    "audio_input_device", "audio_output_device", "audio_latency_offset_ms", "color_theme",
    "soundfont_path",     "updated_at",
};

constexpr bool has_column(std::string_view key) {
    return std::ranges::find(columns, key) != std::end(columns);
}

/// How a stored value gets into a field of one type. A value of another kind leaves the field alone.
struct Loader {
    const json::Type* type;
    // The field is untyped here, so it must point to an object of exactly the type in `type`;
    // loader_of() makes that match.
    void (*load)(const json::Value& value, void* field);
};
// Small integers are read as 64-bit ones and then saturated. A stored 300 for daily_goal_minutes
// thus becomes 255 instead of being ignored, and keep_limits() brings it down to 60.
template <class T, class Stored = T>
constexpr Loader loader = {&json::type_of<T>, [](const json::Value& value, void* field) {
                               const auto stored = json::from_value<Stored>(value);
                               if (!stored) return;
                               if constexpr (std::same_as<T, Stored>)
                                   *static_cast<T*>(field) = *stored;
                               else
                                   *static_cast<T*>(field) = saturate<T>(*stored);
                           }};
constexpr Loader loaders[] = {
    loader<bool>,        loader<f64>,
    loader<u8, u64>,     loader<i8, i64>,
    loader<std::string>, loader<std::optional<u16>>,
    loader<Forgiveness>, loader<std::optional<std::string>>,
};
// Types are compared by the address of their json::type_of object. Without a match the result is
// std::end(loaders), which must not be dereferenced; the static_assert below rules that out for
// fields without a column.
constexpr const Loader* loader_of(const json::Field& field) {
    return std::ranges::find(loaders, field.type, &Loader::type);
}
static_assert(std::ranges::all_of(json::record_table<AccountSettingsDto>.fields,
                                  [](const json::Field& field) {
                                      return has_column(field.key) || loader_of(field) != std::end(loaders);
                                  }),
              "a setting of a new type needs a loader, or it would never be read back");

void keep_limits(AccountSettingsDto& settings) {
    const AccountSettingsDto defaults;
    // The last argument of clamp_finite() is the fallback for a volume that is no finite number.
    for (const auto volume :
         {&AccountSettingsDto::instrument_volume, &AccountSettingsDto::accompaniment_volume,
          &AccountSettingsDto::metronome_volume, &AccountSettingsDto::background_music_volume})
        settings.*volume = clamp_finite(settings.*volume, 0.0, 1.0, defaults.*volume);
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
    // An instrument that can't be parsed counts as the piano, so the row's onboarding flag then
    // goes to the piano too.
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

    // The extras come after the columns, so an onboarding flag stored under its own key replaces
    // the one derived above. The flag for bass has no other source.
    for (const json::Field& field : json::record_of<AccountSettingsDto>.fields) {
        const json::Value* value = row.extra_json.find(field.key);
        if (!value || has_column(field.key)) continue;
        loader_of(field)->load(*value, field.in(&settings));
    }
    // Trimmed before the test, so that a trail of blanks counts as empty.
    settings.active_note_trail = trim(settings.active_note_trail);
    if (settings.active_note_trail.empty()) settings.active_note_trail = "classic";
    keep_limits(settings);
    return settings;
}

void write_settings(const AccountSettingsDto& settings, AccountSettings& row) {
    row.primary_instrument = id(settings.active_instrument);
    row.experience_level = settings.experience_level;
    // The column holds one flag for three instruments; the separate flags go into the extras
    // below.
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
    // This holds the fields with a column as well, so the loop has to leave those out.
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

const GuitarTuning& own_tuning(const AccountSettingsDto& settings, InstrumentKind instrument) {
    const bool is_bass = instrument == InstrumentKind::Bass;
    return tuning_by_id(is_bass ? InstrumentKind::Bass : InstrumentKind::Guitar,
                        is_bass ? settings.bass_tuning_id : settings.guitar_tuning_id);
}

} // namespace zorv
