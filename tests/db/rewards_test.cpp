#include "store.hpp"

#include <gmock/gmock.h>

using namespace zorv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const Day day = *parse_day("2025-03-03");

class Rewards : public StoreTest {
protected:
    const std::string ada = new_account("Ada");

    Account account() { return *value_of(store->get_account(ada)); }
    static std::vector<i32> progress(const std::vector<DailyQuest>& quests) {
        std::vector<i32> progress;
        for (const DailyQuest& quest : quests) progress.push_back(quest.progress);
        return progress;
    }
};

} // namespace

TEST(Level, GrowsWithTheRootOfExperience) {
    for (const auto& [xp, level] :
         {std::pair<i64, i32>(-5, 1), {99, 1}, {100, 2}, {399, 2}, {400, 3}, {10'000, 11}})
        EXPECT_EQ(level_for_xp(xp), level) << xp;
}

TEST_F(Rewards, PayAndKeepTheStreak) {
    value_of(store->add_rewards(ada, 400, 5, day));
    value_of(store->add_rewards(ada, 0, 0, day));
    const Account paid = value_of(store->add_rewards(ada, 0, 0, day + std::chrono::days(1)));
    EXPECT_EQ(paid.level, 3);
    EXPECT_EQ(paid.coins, 65);
    EXPECT_EQ(paid.current_streak, 2);
    EXPECT_EQ(account().last_practice_date, day + std::chrono::days(1));
    EXPECT_EQ(value_of(store->streak_for_account(ada, day)).days.size(), 2);

    value_of(store->add_rewards(ada, 1, 0, {}));
    EXPECT_EQ(account().last_practice_date, day + std::chrono::days(1));
    EXPECT_EQ(error_of(store->add_rewards(ada, -1, 5, {})),
              "invalid input: xp and coins deltas must be non-negative");
    EXPECT_EQ(value_of(store->add_rewards(ada, std::numeric_limits<i64>::max(), 0, {})).xp,
              std::numeric_limits<i64>::max());
}

TEST_F(Rewards, AnUnreadableStreakRecordLosesNeitherCountNorAccount) {
    value_of(store->add_rewards(ada, 0, 0, day));
    value_of(store->set_streak_prefs(ada, day, 7, true));
    for (const char* broken : {"", "{\"weekly_target\":300}", "{\"repair\":{}}"}) {
        sql([&](Connection& db) { db.execute("UPDATE accounts SET streak_json = ?1", broken); });
        const StreakState streak = value_of(store->streak_for_account(ada, day));
        EXPECT_EQ(streak.current, 1);
        EXPECT_EQ(streak.last_practice, "2025-03-03");
        EXPECT_EQ(streak.weekly_target, 5);
    }
}

TEST_F(Rewards, StreakPreferencesChangeOnlyWhatIsGiven) {
    EXPECT_EQ(value_of(store->set_streak_prefs(ada, day, 6, false)).weekly_target, 5);
    EXPECT_EQ(value_of(store->set_streak_prefs(ada, day, 7, {})).pressure, false);
    const StreakState streak =
        value_of(store->set_streak_prefs(ada, day, {}, std::optional<std::optional<bool>>(std::in_place)));
    EXPECT_EQ(streak.weekly_target, 7);
    EXPECT_EQ(streak.pressure, std::nullopt);
}

TEST_F(Rewards, ANewTargetSettlesWhatIsPast) {
    value_of(store->add_rewards(ada, 0, 0, day));
    value_of(store->set_streak_prefs(ada, day, 7, {}));
    value_of(store->set_streak_prefs(ada, day + std::chrono::days(2), 3, {}));
    EXPECT_EQ(account().current_streak, 0);
    EXPECT_EQ(value_of(store->streak_for_account(ada, day + std::chrono::days(2))).repair.value().streak, 1);
}

TEST_F(Rewards, QuestsAreAdvancedAndClaimedOnce) {
    EXPECT_THAT(progress(value_of(store->advance_quests(ada, day, {25, true, false}))),
                ElementsAre(25, 1, 0));
    EXPECT_EQ(error_of(store->claim_quest(ada, day, "q_sessions_2")),
              "invalid input: daily quest 'q_sessions_2' is not complete (1/2)");
    EXPECT_THAT(progress(value_of(store->advance_quests(ada, day, {25, false, true}))),
                ElementsAre(40, 1, 1));
    EXPECT_THAT(progress(value_of(store->ensure_daily_quests(ada, day))), ElementsAre(40, 1, 1));

    const auto claimed = value_of(store->claim_quest(ada, day, "q_precision_88"));
    EXPECT_EQ(claimed.account.coins, 75);
    EXPECT_EQ(claimed.account.xp, 80);
    EXPECT_TRUE(claimed.quests[2].claimed);
    EXPECT_EQ(error_of(store->claim_quest(ada, day, "q_precision_88")),
              "invalid input: daily quest 'q_precision_88' has already been claimed");
    EXPECT_EQ(account().coins, 75);
    EXPECT_EQ(
        error_of(store->claim_quest(ada, day + std::chrono::days(1), "q_notes_40")),
        fmt::format("record not found: daily quest 'q_notes_40' on '2025-03-04' for account '{}'", ada));
}

TEST_F(Rewards, AnAchievementPaysOnce) {
    value_of(store->award_achievements(ada, {{"first_note", 25, 15}, {"combo_25", 75, 35}}));
    const auto first = value_of(store->list_achievements(ada));
    const Account paid = value_of(store->award_achievements(ada, {{"first_note", 25, 15}}));
    EXPECT_EQ(paid.xp, 100);
    EXPECT_EQ(paid.coins, 60 + 50);
    ASSERT_EQ(first.size(), 2);
    EXPECT_EQ(value_of(store->list_achievements(ada))[1].unlocked_at, first[1].unlocked_at);
}

TEST_F(Rewards, TheShopTakesCoinsOnceAndNeverMoreThanThereAre) {
    EXPECT_EQ(error_of(store->purchase_item(ada, "trail", "note_trail", 61)),
              "insufficient coins: required 61, available 60");
    EXPECT_EQ(value_of(store->purchase_item(ada, "trail", "note_trail", 60)).cost_coins, 60);
    EXPECT_EQ(account().coins, 0);
    EXPECT_EQ(error_of(store->purchase_item(ada, "trail", "note_trail", 60)),
              fmt::format("shop item 'trail' already purchased for account '{}'", ada));
    EXPECT_EQ(value_of(store->list_shop_unlocks(ada)).size(), 1);
    EXPECT_EQ(error_of(store->purchase_item(ada, "gift", "theme", -5)),
              "invalid input: shop item cost cannot be negative");
}
