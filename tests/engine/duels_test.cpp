// Duels: the points, the ratings, and a badger to play against.

#include "base/dice.hpp"
#include "engine/pieces.hpp"
#include "engine/rating.hpp"
#include "engine/rival_run.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Optional;

constexpr DuelMeasures perfect{1, 1, 1, 1};

TEST(Duel, EachKindWeighsTheSameRunItsOwnWay) {
    // Four different values, so that a mixed-up measure shows in the points.
    const DuelMeasures run{.accuracy = 0.5, .timing = 0.8, .streak = 0.25, .clean_bars = 0.75};
    const auto points = [&](DuelKind kind) {
        const MatchPoints points = duel_points(kind, run);
        return std::vector{points.pitch, points.timing, points.flow, points.total};
    };
    // The total is the sum of the three parts, as in 300 + 120 + 25 = 445. The same accuracy of
    // 0.5 brings 300 points in sight reading but 100 in the rhythm duel.
    EXPECT_THAT(points(DuelKind::SightReading), ElementsAre(300, 120, 25, 445));
    EXPECT_THAT(points(DuelKind::RhythmBlitz), ElementsAre(100, 240, 50, 390));
    EXPECT_THAT(points(DuelKind::MemoryDuel), ElementsAre(325, 80, 113, 518));
    for (const DuelKind kind : {DuelKind::SightReading, DuelKind::RhythmBlitz, DuelKind::MemoryDuel})
        EXPECT_EQ(duel_points(kind, perfect).total, 1000u);
}

TEST(Duel, IsDecidedByMoreThanAWhisker) {
    using enum MatchOutcome;
    const auto outcome = [](u32 player, u32 rival, DuelEnding ending = DuelEnding::Played) {
        // Sight reading gives 600 points for full accuracy, so dividing by 600 lets the cases
        // below be written in points. The other measures are alike on both sides and cancel out.
        const auto run = [](u32 pitch_points) { return DuelMeasures{.accuracy = pitch_points / 600.0}; };
        return duel_verdict(DuelKind::SightReading, run(player), run(rival), ending).outcome;
    };
    // Eight points apart is still a draw, nine decide, and it is the same in both directions.
    EXPECT_EQ(outcome(500, 508), Draw);
    EXPECT_EQ(outcome(500, 509), Loss);
    EXPECT_EQ(outcome(508, 500), Draw);
    EXPECT_EQ(outcome(509, 500), Win);
    // How the duel ended outweighs the points: 600 to 0 is lost if abandoned.
    EXPECT_EQ(outcome(600, 0, DuelEnding::Abandoned), Loss);
    EXPECT_EQ(outcome(600, 0, DuelEnding::Unplayed), NoContest);
}

TEST(Rating, FollowsThePublishedExample) {
    // The worked example of the Glicko-2 system: a win and two losses rated together in one call,
    // not one after the other.
    const RatedGame games[] = {{1400, 30, 1}, {1550, 100, 0}, {1700, 300, 0}};
    const Rating after = rate({1500, 200, 0.06}, games);
    EXPECT_THAT(after.mu, DoubleNear(1464.05, 0.01));
    EXPECT_THAT(after.rd, DoubleNear(151.52, 0.01));
    EXPECT_THAT(after.vol, DoubleNear(0.05999, 0.00001));
}

// 900 is the floor of a tier. `hold_tier` keeps the rating there for two losses in a row and lets
// the third take it to 812. The deviation shrinks each time, even while the rating is held.
TEST(Rating, FallsOnlyWithTheThirdLoss) {
    Rating newcomer{.mu = 900};
    const f64 expected[][2] = {
        {900, 248.17054151409985}, {900, 202.90650704892866}, {812.0074506830703, 175.93824069115544}};
    for (u32 losses = 1; const auto& [mu, rd] : expected) {
        // The opponent is as strong as the player at that moment, so every round is a loss between
        // equals.
        const RatedGame lost{.opponent_mu = newcomer.mu, .opponent_rd = 50, .score = 0};
        const f64 before = newcomer.mu;
        newcomer = rate(newcomer, {&lost, 1});
        newcomer.mu = hold_tier(before, newcomer.mu, losses++);
        EXPECT_THAT(newcomer.mu, DoubleNear(mu, 1e-9));
        EXPECT_THAT(newcomer.rd, DoubleNear(rd, 1e-9));
    }
    EXPECT_EQ(hold_tier(1520, 1480, 1), 1500);
    EXPECT_EQ(hold_tier(880, 700, 1), 700); // no tier yet
}

TEST(Rating, SurvivesWhateverWasStored) {
    const f64 nan = std::nan("");
    // NaN, a zero deviation, a negative or huge volatility and a huge rating must all lead to
    // finite numbers; which ones is left open.
    for (const Rating& broken : {Rating{nan, nan, nan}, {1200, 0, -1}, {1e308, 350, 0.06}, {1200, 350, 1e9}})
        for (const f64 score : {0.0, 1.0}) {
            const RatedGame game{1200, 50, score};
            const Rating after = rate(broken, {&game, 1});
            EXPECT_TRUE(std::isfinite(after.mu) && std::isfinite(after.rd) && std::isfinite(after.vol));
        }
}

TEST(Opponents, ComeInAnyStrength) {
    const auto rating = [](std::string_view id) {
        const auto found = find_opponent(id);
        return found ? std::optional(found->rating_mu) : std::nullopt;
    };
    EXPECT_THAT(rating("viktor_bot"), Optional(1750));
    EXPECT_EQ(rating("Viktor_bot"), std::nullopt);
    EXPECT_THAT(rating("bramble_+975"), Optional(975));
    EXPECT_THAT(rating("bramble_1e3"), Optional(1000));
    // What follows the prefix must be one finite number to its last character, so a second sign or
    // a trailing space is refused.
    for (const char* id :
         {"bramble_", "bramble_abc", "bramble_nan", "bramble_inf", "bramble_+-9", "bramble_9 "})
        EXPECT_EQ(rating(id), std::nullopt) << id;

    EXPECT_EQ(opponent_at(1200).display_name, "[BOT] Grumbling Bramble"); // a tie goes to the weaker one
    EXPECT_EQ(opponent_at(1200).id, "bramble_1200");
    // Beyond the strongest of the row the choice stops at 2100.
    EXPECT_EQ(opponent_at(5000).id, "bramble_2100");
    EXPECT_EQ(choose_opponent(opponent::Relative{-200}, 1500)->rating_mu, 1300);
    // Raising the second argument from 3 to 9 makes the rival 90 points weaker.
    EXPECT_EQ(piece_rival(1200, 3).rating_mu, 1005);
    EXPECT_EQ(piece_rival(1200, 9).rating_mu, 915);
}

/// Bars of a piece that nobody would want to hear.
SongScore random_tune(u64 seed) {
    Dice dice(seed);
    std::vector<test::Note> notes;
    for (int i = 0; i < 60; ++i) notes.push_back({400.0 * i, static_cast<int>(60 + dice.below(13)), 360});
    return test::piece(std::move(notes));
}

TEST(RivalRun, IsAsGoodAsItsMood) {
    // The mean over 200 tunes evens out lucky runs. The seeds are fixed, so the result is the same
    // each time.
    const auto mean_points = [](const Opponent& rival) {
        f64 sum = 0;
        for (u64 seed = 0; seed < 200; ++seed)
            sum += duel_points(DuelKind::SightReading, simulate_run(random_tune(seed), rival, seed).measures)
                       .total;
        return sum / 200;
    };
    // Relies on `opponents()` being sorted from weak to strong: each must beat the one before by
    // more than 20 points. After the loop the variable holds the mean of the strongest.
    f64 weaker = 100;
    for (const Opponent& rival : opponents()) {
        const f64 points = mean_points(rival);
        EXPECT_GT(points, weaker + 20) << rival.display_name;
        weaker = points;
    }
    EXPECT_GT(weaker, 850); // full fury leaves little to win
    EXPECT_LT(weaker, 990);
}

TEST(RivalRun, ShowsAsMuchAsHasBeenHeard) {
    const RivalRun run{.summary = {}, .measures = {}, .played_at_ms = {-20, 500, 900, 1300}};
    EXPECT_EQ(run.progress(-1000), 0);
    // Two of the four notes, at -20 and 500, have been played by then; a note counts from its very
    // moment.
    EXPECT_EQ(run.progress(500), 0.5);
    EXPECT_EQ(run.progress(1e9), 1);
    const RivalRun silence = simulate_run(test::piece({}), opponents()[0], 1);
    // With no notes there is nothing to divide by, and the progress is 0.
    EXPECT_EQ(silence.progress(0), 0);
    EXPECT_EQ(silence.measures, DuelMeasures{});
}

} // namespace
} // namespace zorv
