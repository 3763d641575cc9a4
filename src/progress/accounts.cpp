/*
 * Reads an account together with what its settings and its practice days say about it. The streak
 * is computed for today on each call, and account_dto prefers it to the number stored with the
 * account. Trouble with settings or streak does not fail account_dto, which falls back on defaults
 * or stored values.
 */
#include "progress/accounts.hpp"

#include "base/numbers.hpp"
#include "db/repository.hpp"

#include <fmt/format.h>

namespace zorv {

AccountDto account_dto(ProgressState& state, const Account& account) {
    const auto settings = state.store.get_settings(account.id);
    // Settings that are missing or cannot be read, and an outfit that is no text, all end in
    // "default".
    const auto outfit = settings ? settings->extra_json[outfit_key].text() : std::nullopt;
    const auto streak = streak_of(state, account.id);
    return {
        .id = account.id,
        .username = account.username,
        .is_admin = account.is_admin,
        .display_name = account.name,
        .avatar_id = account.avatar_id,
        .mascot_outfit = std::string(outfit.value_or("default")),
        .created_at = answer_text(account.created_at),
        .last_active_at = answer_text(account.last_active_at),
        .xp_total = account.xp,
        .level = account.level,
        .coins = account.coins,
        .current_streak_days = streak ? saturate<i32>(streak->current) : account.current_streak,
        .longest_streak_days = account.longest_streak,
        .last_practice_date = account.last_practice_date,
    };
}

DbResult<StreakWeek> streak_of(ProgressState& state, const std::string& account_id) {
    const WallDay today = wall_day(now());
    const auto streak = TRY(state.store.streak_for_account(account_id, today));
    const auto settings = state.store.get_settings(account_id);
    // Unreadable settings count as no child profile; only a failure to read the streak itself is
    // passed on.
    const bool child = settings && settings->extra_json["child_profile"].boolean().value_or(false);
    return streak_week(streak, today.day, child);
}

DbResult<Account> require_account(ProgressState& state, std::string_view id) {
    auto account = TRY(state.store.get_account(id));
    // A failed query has already returned its own error above; this one means that the query
    // worked and found nobody.
    if (!account) return fail(not_found(fmt::format("account '{}'", id)));
    return std::move(*account);
}

} // namespace zorv
