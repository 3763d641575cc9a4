/*
 * Hands out three quests per account and day, moves them forward with what was played, and pays
 * the reward once when one is claimed. The rows of a day are made on first use by advance_quests,
 * which ensure_daily_quests calls with an empty run. claim_quest makes no rows, so a day has to
 * pass through one of these two first. Each public call does its work in a single write and
 * returns the day's list as it is afterwards.
 */
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <algorithm>

namespace zorv {

namespace {

// The definitions below are filled by position, so the order of the fields matters: 40, 8, 40
// means target 40, 8 coins and 40 xp.
struct QuestDefinition {
    std::string_view id, title, description;
    i32 target;
    i64 coins, xp;
};

constexpr QuestDefinition notes_quest{
    "q_notes_40", "Warmup Virtuoso", "Play 40 accurate notes today", 40, 8, 40};
constexpr QuestDefinition sessions_quest{
    "q_sessions_2", "Path Explorer", "Complete 2 lessons or interactive challenges", 2, 10, 60};
constexpr QuestDefinition precision_quest{
    "q_precision_88", "Precision Artist", "Score 88%+ accuracy on any lesson or challenge", 1, 15, 80};

/// A row keeps what was promised when its day began.
void insert_quests(Connection& db, std::string_view account_id, Day day) {
    // On a repeated call the conflict clause leaves existing rows alone, together with their
    // progress and claimed flag.
    for (const QuestDefinition& quest : {notes_quest, sessions_quest, precision_quest})
        insert(db,
               DailyQuest{.account_id = std::string(account_id),
                          .quest_date = day_text(day),
                          .quest_id = std::string(quest.id),
                          .title = std::string(quest.title),
                          .description = std::string(quest.description),
                          .target = quest.target,
                          .reward_coins = quest.coins,
                          .reward_xp = quest.xp},
               "ON CONFLICT DO NOTHING");
}

std::vector<DailyQuest> list_quests(Connection& db, std::string_view account_id, Day day) {
    // The ids are spelled out again here: a quest without a branch of its own comes after these
    // three, sorted by id.
    return db.list<DailyQuest>(
        select<DailyQuest>("WHERE account_id = ?1 AND quest_date = ?2 ORDER BY CASE quest_id "
                           "WHEN 'q_notes_40' THEN 1 WHEN 'q_sessions_2' THEN 2 WHEN 'q_precision_88' THEN 3 "
                           "ELSE 4 END, quest_id"),
        account_id, day);
}

} // namespace

DbResult<std::vector<DailyQuest>> Repository::ensure_daily_quests(std::string_view account_id, Day day) {
    // An empty run gives zero steps for each quest, so rows are created but no progress changes.
    return advance_quests(account_id, day, {});
}

DbResult<std::vector<DailyQuest>> Repository::advance_quests(std::string_view account_id, Day day,
                                                             const QuestRun& run) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        insert_quests(db, account_id, day);
        const auto advance = [&](const QuestDefinition& quest, i32 steps) {
            // Skips needless updates and keeps a negative count from lowering progress. MIN stops
            // at the target stored in the row: 35 of 40 plus 12 notes gives 40.
            if (steps > 0)
                db.execute("UPDATE daily_quests SET progress = MIN(target, progress + ?4) "
                           "WHERE account_id = ?1 AND quest_date = ?2 AND quest_id = ?3",
                           account_id, day, quest.id, steps);
        };
        advance(notes_quest, run.accurate_notes);
        // The flags convert to 0 or 1 step, so this quest with its target of 2 needs two completed
        // runs.
        advance(sessions_quest, run.completed);
        advance(precision_quest, run.precise);
        return list_quests(db, account_id, day);
    });
}

DbResult<Repository::ClaimedQuest> Repository::claim_quest(std::string_view account_id, Day day,
                                                           std::string_view quest_id) {
    return database_->write([&](Connection& db) {
        Account account = require_account(db, account_id);
        const auto quest = db.find<DailyQuest>(
            select<DailyQuest>("WHERE account_id = ?1 AND quest_date = ?2 AND quest_id = ?3"), account_id,
            day, quest_id);
        if (!quest)
            throw not_found(fmt::format("daily quest '{}' on '{}' for account '{}'", quest_id, day_text(day),
                                        account_id));
        // Tested before the progress, as a claimed quest is also a complete one and would pass the
        // next test.
        if (quest->claimed)
            throw invalid_input(fmt::format("daily quest '{}' has already been claimed", quest_id));
        if (quest->progress < quest->target)
            throw invalid_input(fmt::format("daily quest '{}' is not complete ({}/{})", quest_id,
                                            quest->progress, quest->target));
        db.execute(
            "UPDATE daily_quests SET claimed = 1 WHERE account_id = ?1 AND quest_date = ?2 AND quest_id = ?3",
            account_id, day, quest_id);
        // Pays what the row promises, not what the definitions say now. The claimed flag and the
        // new standing belong to the same write, so neither is stored without the other.
        pay(account, quest->reward_xp, quest->reward_coins);
        save_standing(db, account);
        return ClaimedQuest{account, list_quests(db, account_id, day)};
    });
}

} // namespace zorv
