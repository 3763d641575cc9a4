#pragma once
// The one place where an account's settings become sound: volumes, voices, latency and devices.

#include "perform/conductor.hpp"
#include "progress/settings.hpp"

namespace zorv {

class AppState;

MixLevels mix_levels(const AccountSettingsDto& settings);

/// Makes the running program sound and listen as this account wishes, if it is the active one. Whoever
/// selects an account or changes its settings calls it. It waits for devices, a few seconds at the most; what
/// fails is logged and leaves the former device in place. `before` is what a change has replaced: voices
/// whose setting it left alone stay, even if others were chosen since, in free play, by a lesson or at the
/// keyboard.
void apply_account_settings(AppState& state, const std::string& account_id,
                            const std::optional<AccountSettingsDto>& before = {});

} // namespace zorv
