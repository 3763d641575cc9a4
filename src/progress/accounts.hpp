#pragma once
// An account as every answer shows it.

#include "core/streak.hpp"
#include "db/error.hpp"
#include "db/records.hpp"
#include "progress/state.hpp"

namespace zorv {

struct AccountDto {
    std::string id;
    std::optional<std::string> username;
    bool is_admin{};
    std::string display_name, avatar_id, mascot_outfit, created_at, last_active_at;
    i64 xp_total{};
    i32 level{};
    i64 coins{};
    i32 current_streak_days{}, longest_streak_days{};
    std::optional<Day> last_practice_date;
};
JSON_RECORD(AccountDto, KEY(id), KEY(username), KEY(is_admin), KEY(display_name), KEY(avatar_id),
            KEY(mascot_outfit), KEY(created_at), KEY(last_active_at), KEY(xp_total), KEY(level), KEY(coins),
            KEY(current_streak_days), KEY(longest_streak_days), KEY(last_practice_date))

AccountDto account_dto(ProgressState& state, const Account& account);

/// As it stands today: a streak that broke since the last practice is over.
DbResult<StreakWeek> streak_of(ProgressState& state, const std::string& account_id);

/// An error when there is none.
DbResult<Account> require_account(ProgressState& state, std::string_view id);

/// The outfit has no field of its own: it lies among the extras of the account's settings.
constexpr std::string_view outfit_key = "mascot_outfit";

} // namespace zorv
