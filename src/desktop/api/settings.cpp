#include "desktop/api/settings.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "db/repository.hpp"
#include "desktop/api/accounts.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/active_account.hpp"
#include "desktop/app/sound_settings.hpp"
#include "desktop/audio/host.hpp"
#include "midi/keyboard_size.hpp"
#include "midi/manager.hpp"

#include <algorithm>

namespace zorv {

namespace {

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
    void (*load)(const json::Value& value, void* field);
};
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

/// The settings with what the interface wants changed. It sends any keys, and some that are not for it to
/// set.
Result<AccountSettingsDto, ApiError> with_changes(const AccountSettingsDto& settings,
                                                  const json::Object& changes) {
    json::Value merged = json::to_value(settings);
    for (const auto& [key, value] : changes)
        if (key != "account_id" && key != "updated_at") merged.make_object()[key] = value;
    auto changed = json::from_value<AccountSettingsDto>(merged);
    if (!changed)
        return fail(bad_request(fmt::format("invalid settings payload: {}", changed.error().text())));

    const bool sets_range =
        changes.contains("keyboard_range_start") || changes.contains("keyboard_range_end");
    const auto calibrated = changes.find("keyboard_size_calibrated");
    if (sets_range && (calibrated == changes.end() || calibrated->second != json::Value(false)))
        changed->keyboard_size_calibrated = true;
    if (auto& path = changed->soundfont_path) {
        path = std::string(trim(*path));
        if (path->empty()) path.reset();
    }
    return std::move(*changed);
}

/// Plays with the SoundFont right away, so that one which can't be played is not stored. While somebody else
/// plays it is only looked at.
Result<void, ApiError> choose_soundfont(AppState& state, const std::optional<std::string>& path,
                                        bool is_active) {
    std::error_code error;
    if (path && !(equal_ignoring_case(Path(*path).extension().string(), ".sf2") &&
                  std::filesystem::is_regular_file(*path, error)))
        return fail(bad_request("soundfont_path must point to an existing .sf2 file"));
    const Path file = path ? Path(*path) : state.paths.builtin_soundfont();
    const auto loaded = is_active ? state.audio.load_soundfont(file) : AudioHost::check_soundfont(file);
    if (loaded) return {};
    if (path) return fail(bad_request(loaded.error().text));
    return fail(ApiError{500, fmt::format("failed to load default soundfont: {}", loaded.error().text)});
}

/// As the devices are now: a choice is shown only if it was made by hand.
AccountSettingsDto shown(AppState& state, const AccountSettings& row) {
    AccountSettingsDto settings = read_settings(row);
    if (!settings.midi_manual_lock) settings.midi_input_device.reset();
    if (!settings.audio_manual_lock) settings.audio_input_device.reset();
    if (settings.keyboard_size_calibrated) return settings;
    for (const std::string& keyboard : state.midi.status().inputs)
        if (const auto keys = guess_keyboard_size(keyboard)) {
            settings.keyboard_range_start = keys->lowest;
            settings.keyboard_range_end = keys->highest;
            break;
        }
    return settings;
}

Result<AccountSettingsDto, ApiError> change_settings(AppState& state, const std::string& id,
                                                     const json::Value& payload) {
    const AccountSettingsDto before = read_settings(TRY(state.store.get_settings(id)));
    if (!payload.is_object()) return fail(bad_request("settings payload must be a JSON object"));
    const json::Object& changes = payload.object();
    const auto wanted = TRY(with_changes(before, changes));
    if (wanted.soundfont_path != before.soundfont_path) // else the file may be gone: that hinders nothing
        TRY(choose_soundfont(state, wanted.soundfont_path, state.active_account.id() == id));

    const auto row = TRY(state.store.change_settings(id, [&](AccountSettings& row) {
        // What was good for the settings a moment ago is good for them now: each key is checked by itself.
        write_settings(*with_changes(read_settings(row), changes), row);
        if (const auto outfit = payload[outfit_key].text())
            row.extra_json.make_object().insert_or_assign(std::string(outfit_key), *outfit);
    }));
    apply_account_settings(state, id, before);
    return shown(state, row);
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
        loader_of(field)->load(*value, field.in(&settings));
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

const GuitarTuning& own_tuning(const AccountSettingsDto& settings, InstrumentKind instrument) {
    const bool is_bass = instrument == InstrumentKind::Bass;
    return tuning_by_id(is_bass ? InstrumentKind::Bass : InstrumentKind::Guitar,
                        is_bass ? settings.bass_tuning_id : settings.guitar_tuning_id);
}

void add_settings_routes(Router& router, AppState& state) {
    router.get("/api/accounts/:id/settings",
               [&](const Request& request) -> Result<AccountSettingsDto, ApiError> {
                   return shown(state, TRY(state.store.get_settings(request.param("id"))));
               });
    router.put<json::Value>("/api/accounts/:id/settings",
                            [&](const Request& request, const json::Value& payload) {
                                return change_settings(state, request.param("id"), payload);
                            });
}

} // namespace zorv
