#pragma once
// What several groups of operations need of each other. The connection is the proof that the lock is held.

#include "core/practice_log.hpp"
#include "db/tables.hpp"

#include <string_view>

namespace zorv {

/// Fails when there is no such account.
void ensure_account(Connection& db, std::string_view id);
Account require_account(Connection& db, std::string_view id);
/// Adds to an account in memory; the level follows.
void pay(Account& account, i64 xp, i64 coins);
/// Writes what practice changes: experience, level, coins and streak.
void save_standing(Connection& db, const Account& account);

/// Whether the account's own columns say the same.
bool tells(const Account& account, const StreakState& streak);
PracticeLog load_practice_log(Connection& db, const Account& account);
/// Returns what the log comes to. Count, best and last day go into the account too, which the caller saves.
StreakState store_streak(Connection& db, Account& account, const PracticeLog& log, WallDay today);

AccountSettings require_settings(Connection& db, std::string_view account_id);

std::optional<CompetitiveRating> find_rating(Connection& db, std::string_view account_id,
                                             std::string_view instrument);

/// Writes a lesson's row, merged with the stored one: the best of both stays, and no date is lost.
void merge_lesson(Connection& db, std::string_view account_id, LessonProgress row);

/// Records an achievement or raises its progress; its first time stays. True when it is unlocked only now.
bool record_achievement(Connection& db, const AchievementUnlock& unlock);

} // namespace zorv
