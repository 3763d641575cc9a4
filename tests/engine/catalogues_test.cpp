/*
 * Pins down what earns an achievement and what the shop will sell. Runs are added to an
 * `AchievementStats`, which keeps sums and bests, and `newly_earned` compares these with the
 * catalogue, leaving out what is unlocked already. The shop test looks items up in the real
 * catalogue, so its ids and prices are part of the expectations.
 */
#include "engine/achievements.hpp"
#include "engine/shop.hpp"

#include <cmath>
#include <gmock/gmock.h>

using namespace zorv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Keeps the order in which the achievements come, which the tests compare too.
std::vector<std::string> earned(const AchievementStats& stats, const std::set<std::string>& unlocked = {}) {
    std::vector<std::string> ids;
    for (const Achievement& achievement : newly_earned(stats, unlocked)) ids.push_back(achievement.id);
    return ids;
}

// A run without a flaw, from which the tests depart one field at a time. Its combo of 30 is enough
// for "combo_25".
AchievementRun perfect_lesson() {
    AchievementRun run;
    run.is_lesson = run.used_sustain_pedal = true;
    run.summary.passed = true;
    run.summary.stars = 3;
    run.summary.notes_perfect = 30;
    run.summary.max_combo = 30;
    run.summary.accuracy_pct = 100;
    run.summary.duration_score_pct = 80;
    return run;
}

} // namespace

TEST(Achievements, APerfectFirstLessonEarnsSeven) {
    AchievementStats stats;
    EXPECT_THAT(earned(stats), IsEmpty());
    stats.add_run(perfect_lesson());
    EXPECT_THAT(earned(stats), ElementsAre("first_note", "first_lesson_pass", "three_star_maestro",
                                           "combo_25", "pedal_poet", "both_hands_hero", "perfectionist"));
    EXPECT_THAT(earned(stats, {"first_note", "combo_25", "perfectionist", "pedal_poet"}),
                ElementsAre("first_lesson_pass", "three_star_maestro", "both_hands_hero"));
}

// The stats are never reset here, so each expected number is a running total over the runs added
// so far.
TEST(Achievements, OnlyWhatWasPlayedAndPassedCounts) {
    AchievementStats stats;
    AchievementRun run = perfect_lesson();
    run.mode = PracticeMode::DemoListen;
    stats.add_run(run);
    EXPECT_EQ(stats.accurate_notes, 0);

    run.mode = PracticeMode::Continuous;
    run.summary.passed = false;
    stats.add_run(run);
    // A failed run still counts for the best combo, but not as a pass of any kind checked below.
    EXPECT_EQ(stats.best_combo, 30);
    EXPECT_EQ(stats.lessons_passed + stats.continuous_passes + stats.flawless_passes, 0);

    run.summary.passed = true;
    run.hand_filter = HandFilter::RightOnly;
    run.tempo_factor = 1.25;
    stats.add_run(run);
    run.instrument = InstrumentKind::Guitar;
    stats.add_run(run);
    EXPECT_EQ(stats.both_hands_passes, 0);
    EXPECT_EQ(stats.guitar_passes, 1);
    EXPECT_EQ(stats.continuous_passes, 2);
    EXPECT_EQ(stats.fastest_tempo, 1.25);
    EXPECT_EQ(stats.flawless_passes, 2);
    run.summary.notes_wrong = 1;
    stats.add_run(run);
    EXPECT_EQ(stats.flawless_passes, 2) << "all notes were played, and one more";
}

TEST(Achievements, ComeAtTheirThreshold) {
    AchievementStats stats;
    stats.best_rating = 1299.99;
    // Comparisons with NaN are false, so it reaches no threshold.
    stats.fastest_tempo = NAN;
    EXPECT_THAT(earned(stats), IsEmpty());
    stats.best_rating = 1300;
    // Seven days pass two thresholds at once, and both achievements come together.
    stats.longest_streak = 7;
    EXPECT_THAT(earned(stats), ElementsAre("rating_1300", "streak_3", "streak_7"));
}

TEST(Shop, SellsOnlyWhatIsNewAndAffordable) {
    const auto& items = shop_catalogue();
    // Only for purchases that must fail, since it reads the error without looking for a value.
    const auto refused = [&](std::string_view id, u32 coins, const std::set<std::string>& owned = {}) {
        return find_shop_item(items, id, coins, owned).error().kind;
    };
    EXPECT_EQ(find_shop_item(items, "theme_sakura", 120, {}).value().name, "Sakura Blossom");
    EXPECT_EQ(refused("theme_sakura", 119), ShopError::Kind::InsufficientCoins);
    // No coins and still `AlreadyOwned`: ownership is reported ahead of the price.
    EXPECT_EQ(refused("theme_sakura", 0, {"theme_sakura"}), ShopError::Kind::AlreadyOwned);
    EXPECT_EQ(refused("Theme_sakura", 999), ShopError::Kind::UnknownItem);
}
