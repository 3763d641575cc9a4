#include "base/log.hpp"
#include "base/numbers.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <cmath>

namespace zorv {

/// The streak's count, best and last day have columns of their own, which hold over the record.
StreakState load_streak(Connection& db, const Account& account) {
    const auto text = db.find<std::string>("SELECT streak_json FROM accounts WHERE id = ?1", account.id);
    StreakState streak;
    if (auto stored = json::parse<StreakState>(*text))
        streak = std::move(*stored);
    else
        log::warn("zorv_db::streak", "the streak record of account '{}' is unreadable and begins anew: {}",
                  account.id, stored.error().text());
    streak.current = saturate<u32>(account.current_streak);
    streak.longest = saturate<u32>(account.longest_streak);
    streak.last_practice.reset();
    if (account.last_practice_date) streak.last_practice = day_text(*account.last_practice_date);
    streak.normalize();
    return streak;
}

void store_streak(Connection& db, Account& account, const StreakState& streak) {
    db.execute("UPDATE accounts SET streak_json = ?1 WHERE id = ?2", json::compact(streak), account.id);
    account.current_streak = saturate<i32>(streak.current);
    account.longest_streak = saturate<i32>(streak.longest);
    account.last_practice_date = parse_day(streak.last_practice.value_or(""));
}

i32 level_for_xp(i64 xp) {
    return 1 + saturate<i32>(std::sqrt(static_cast<f64>(std::max<i64>(xp, 0)) / 100));
}

void pay(Account& account, i64 xp, i64 coins) {
    if (__builtin_add_overflow(account.xp, xp, &account.xp)) account.xp = std::numeric_limits<i64>::max();
    if (__builtin_add_overflow(account.coins, coins, &account.coins))
        account.coins = std::numeric_limits<i64>::max();
    account.level = level_for_xp(account.xp);
    account.last_active_at = now();
}

void save_standing(Connection& db, const Account& account) {
    db.execute(
        "UPDATE accounts SET xp = ?1, level = ?2, coins = ?3, current_streak = ?4, longest_streak = ?5, "
        "last_practice_date = ?6, last_active_at = ?7 WHERE id = ?8",
        account.xp, account.level, account.coins, account.current_streak, account.longest_streak,
        account.last_practice_date, account.last_active_at, account.id);
}

DbResult<Account> Repository::add_rewards(std::string_view account_id, i64 xp, i64 coins,
                                          std::optional<Day> practice_day) {
    if (xp < 0 || coins < 0) return fail(invalid_input("xp and coins deltas must be non-negative"));
    return database_->write([&](Connection& db) {
        Account account = require_account(db, account_id);
        pay(account, xp, coins);
        if (practice_day) {
            StreakState streak = load_streak(db, account);
            streak.record_practice(*practice_day);
            store_streak(db, account, streak);
        }
        save_standing(db, account);
        return account;
    });
}

DbResult<StreakState> Repository::streak_for_account(std::string_view account_id) {
    return database_->read([&](Connection& db) { return load_streak(db, require_account(db, account_id)); });
}

DbResult<StreakState> Repository::set_streak_prefs(std::string_view account_id, Day today,
                                                   std::optional<u8> weekly_target,
                                                   std::optional<std::optional<bool>> pressure) {
    return database_->write([&](Connection& db) {
        Account account = require_account(db, account_id);
        StreakState streak = load_streak(db, account);
        if (weekly_target) streak.set_weekly_target(*weekly_target, today);
        if (pressure) streak.pressure = *pressure;
        store_streak(db, account, streak);
        save_standing(db, account);
        return streak;
    });
}

} // namespace zorv
