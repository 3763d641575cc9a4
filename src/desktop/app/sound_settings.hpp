#pragma once
// The one place where an account's settings become sound: volumes, voices, latency and devices.

#include "perform/conductor.hpp"

#include <string>

namespace zorv {

class AppState;
struct AccountSettingsDto;

MixLevels mix_levels(const AccountSettingsDto& settings);

/// Makes the running program sound and listen as this account wishes. Whoever changes the active account or
/// its settings calls it. It waits for devices, a few seconds at the most; what fails is logged and leaves
/// the former device in place. A voice chosen since, in free play or at the keyboard, stays with
/// `keep_voice`.
void apply_account_settings(AppState& state, const std::string& account_id, bool keep_voice = false);

} // namespace zorv
