// What an account has chosen, and what it means for the sound.

#include "progress/settings.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "db/repository.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/sound_settings.hpp"
#include "live/audio/host.hpp"
#include "midi/keyboard_size.hpp"
#include "midi/manager.hpp"
#include "progress/accounts.hpp"
#include "progress/active_account.hpp"

#include <algorithm>

namespace zorv {

namespace {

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
    const Path file = path ? Path(*path) : state.progress.paths.builtin_soundfont();
    const auto loaded = is_active ? state.live.audio.load_soundfont(file) : AudioHost::check_soundfont(file);
    if (loaded) return {};
    if (path) return fail(bad_request(loaded.error().text));
    return fail(ApiError{500, fmt::format("failed to load default soundfont: {}", loaded.error().text)});
}

/// As the devices are now: a choice is shown only if it was made by hand.
AccountSettingsDto shown(LiveState& state, const AccountSettings& row) {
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
    const AccountSettingsDto before = read_settings(TRY(state.progress.store.get_settings(id)));
    if (!payload.is_object()) return fail(bad_request("settings payload must be a JSON object"));
    const json::Object& changes = payload.object();
    const auto wanted = TRY(with_changes(before, changes));
    if (wanted.soundfont_path != before.soundfont_path) // else the file may be gone: that hinders nothing
        TRY(choose_soundfont(state, wanted.soundfont_path, state.progress.active_account.id() == id));

    const auto row = TRY(state.progress.store.change_settings(id, [&](AccountSettings& row) {
        // What was good for the settings a moment ago is good for them now: each key is checked by itself.
        write_settings(*with_changes(read_settings(row), changes), row);
        if (const auto outfit = payload[outfit_key].text())
            row.extra_json.make_object().insert_or_assign(std::string(outfit_key), *outfit);
    }));
    apply_account_settings(state, id, before);
    return shown(state.live, row);
}

} // namespace

void add_settings_routes(Router& router, AppState& state) {
    router.get("/api/accounts/:id/settings",
               [&](const Request& request) -> Result<AccountSettingsDto, ApiError> {
                   return shown(state.live, TRY(state.progress.store.get_settings(request.param("id"))));
               });
    router.put<json::Value>("/api/accounts/:id/settings",
                            [&](const Request& request, const json::Value& payload) {
                                return change_settings(state, request.param("id"), payload);
                            });
}

} // namespace zorv
