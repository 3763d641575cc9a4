#include "base/log.hpp"
#include "base/numbers.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

/// Stored with the streak, where programs that know only the streak pass over it.
struct WithPracticeLog {
    std::optional<PracticeLog> practice_log;
};
JSON_RECORD(WithPracticeLog, KEY(practice_log, Dflt))

} // namespace

bool tells(const Account& account, const StreakState& streak) {
    return saturate<i32>(streak.current) == account.current_streak &&
           parse_day(streak.last_practice.value_or("")) == account.last_practice_date;
}

/// The streak's count, best and last day have columns of their own, which hold over the record.
PracticeLog load_practice_log(Connection& db, const Account& account) {
    const auto text = db.find<std::string>("SELECT streak_json FROM accounts WHERE id = ?1", account.id);
    StreakState streak;
    if (auto stored = json::parse<StreakState>(*text))
        streak = std::move(*stored);
    else
        log::warn("zorv_db::streak", "the streak record of account '{}' is unreadable and begins anew: {}",
                  account.id, stored.error().text());
    auto extended = json::parse<WithPracticeLog>(*text);
    if (extended && extended->practice_log && tells(account, streak)) {
        extended->practice_log->normalize();
        return std::move(*extended->practice_log);
    }
    streak.current = saturate<u32>(account.current_streak);
    streak.longest = saturate<u32>(account.longest_streak);
    streak.last_practice.reset();
    if (account.last_practice_date) streak.last_practice = day_text(*account.last_practice_date);
    streak.normalize();
    return {std::move(streak), {}, {}};
}

StreakState store_streak(Connection& db, Account& account, const PracticeLog& log, WallDay today) {
    StreakState streak = log.count(today);
    streak.longest = std::max(streak.longest, saturate<u32>(account.longest_streak));
    json::Value record = json::to_value(streak);
    record.make_object()["practice_log"] = json::to_value(log);
    db.execute("UPDATE accounts SET streak_json = ?1 WHERE id = ?2", json::compact(record), account.id);
    account.current_streak = saturate<i32>(streak.current);
    account.longest_streak = saturate<i32>(streak.longest);
    account.last_practice_date = parse_day(streak.last_practice.value_or(""));
    return streak;
}

i32 level_for_xp(i64 xp) {
    return 1 + saturate<i32>(std::sqrt(static_cast<f64>(std::max<i64>(xp, 0)) / 100));
}

void pay(Account& account, i64 xp, i64 coins) {
    account.xp = add_saturating(account.xp, xp);
    account.coins = add_saturating(account.coins, coins);
    account.level = level_for_xp(account.xp);
}

void save_standing(Connection& db, const Account& account) {
    db.execute(
        "UPDATE accounts SET xp = ?1, level = ?2, coins = ?3, current_streak = ?4, longest_streak = ?5, "
        "last_practice_date = ?6 WHERE id = ?7",
        account.xp, account.level, account.coins, account.current_streak, account.longest_streak,
        account.last_practice_date, account.id);
}

DbResult<Account> Repository::add_rewards(std::string_view account_id, i64 xp, i64 coins,
                                          std::optional<WallDay> practice_day) {
    if (xp < 0 || coins < 0) return fail(invalid_input("xp and coins deltas must be non-negative"));
    return database_->write([&](Connection& db) {
        Account account = require_account(db, account_id);
        pay(account, xp, coins);
        if (practice_day) {
            PracticeLog log = load_practice_log(db, account);
            log.practise(*practice_day);
            store_streak(db, account, log, *practice_day);
        }
        save_standing(db, account);
        return account;
    });
}

DbResult<StreakState> Repository::streak_for_account(std::string_view account_id, WallDay today) {
    return database_->read([&](Connection& db) {
        const Account account = require_account(db, account_id);
        StreakState streak = load_practice_log(db, account).count(today);
        streak.longest = std::max(streak.longest, saturate<u32>(account.longest_streak));
        return streak;
    });
}

DbResult<StreakState> Repository::set_streak_prefs(std::string_view account_id, WallDay today,
                                                   std::optional<u8> weekly_target,
                                                   std::optional<std::optional<bool>> pressure) {
    return database_->write([&](Connection& db) {
        Account account = require_account(db, account_id);
        PracticeLog log = load_practice_log(db, account);
        if (weekly_target) log.set_weekly_target(*weekly_target, today.day);
        if (pressure) log.before.pressure = *pressure;
        StreakState streak = store_streak(db, account, log, today);
        save_standing(db, account);
        return streak;
    });
}

} // namespace zorv
