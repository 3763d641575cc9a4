// Duels and the weekly race, from their seeds to the table of places.

#include "compose/weekly.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::Not;
using testing::Optional;
using testing::StartsWith;

constexpr DuelRequest newcomer{.kind = DuelKind::SightReading, .player_mu = 900, .seed = 7};

Day day(std::string_view text) { return *parse_day(text); }

WeeklyContext player(std::string_view today, std::vector<WeeklyChallengeRow> weeks = {}) {
    return {.today = day(today), .player_mu = 1180.4, .weeks = std::move(weeks)};
}

std::vector<std::string> names(const WeeklyDto& week) {
    std::vector<std::string> names;
    for (const RacerDto& racer : week.racers) names.push_back(racer.id);
    return names;
}

TEST(DuelSetup, IsRepeatedForAGhostWhateverHasBeenHeardSince) {
    // Beginners' pieces have few openings: after some duels the composer has to pass over its first choice.
    std::vector<u64> heard;
    for (int duel = 0; duel < 12; ++duel) {
        DuelRequest request = newcomer;
        request.learned_skills.emplace();
        const DuelSetup first = *setup_duel(request, heard);
        const DuelRecipe recipe = recipe_of(request, first.piece);
        const auto stored = json::parse<DuelRecipe>(json::compact(recipe));

        const auto again = repeat_duel({.seed = 99}, *stored);
        ASSERT_TRUE(again) << "duel " << duel;
        EXPECT_EQ(again->piece.score, first.piece.score);
        EXPECT_EQ(again->run.summary, first.run.summary);
        heard.insert(heard.end(), first.piece.fingerprints.begin(), first.piece.fingerprints.end());
    }
}

TEST(DuelSetup, DropsAGhostWhosePieceHasChanged) {
    DuelRecipe recipe = recipe_of(newcomer, setup_duel(newcomer)->piece);
    recipe.candidate.reset(); // as they were stored once
    EXPECT_TRUE(repeat_duel({}, recipe));
    recipe.fingerprints.back() ^= 1;
    EXPECT_FALSE(repeat_duel({}, recipe));
}

TEST(DuelSetup, KeepsTheRankedPieceUnseen) {
    DuelRequest request = newcomer;
    const DuelSetup rehearsal = *setup_duel(request);
    request.ranked = true;
    EXPECT_NE(setup_duel(request)->piece.score.notes, rehearsal.piece.score.notes);
    request.opponent = opponent::Profile{"nobody"};
    EXPECT_FALSE(setup_duel(request));
}

TEST(Weekly, BeginsInThePinesWithTwoGhosts) {
    const WeeklyDto week = weekly_race(player("2024-01-03")); // a Wednesday
    EXPECT_EQ(week.week, "2024-01-01");
    EXPECT_EQ(week.mode, DuelKind::SightReading);
    EXPECT_THAT(week.piece_title, StartsWith("Sight-Reading Duel: "));
    EXPECT_EQ(week.days_left, 5u);
    EXPECT_EQ(week.camp_name, "Pine Camp");
    EXPECT_THAT(week.next_camp, Optional(std::string("Maple Camp")));
    EXPECT_EQ(week.last_week.has_value(), false);
    EXPECT_EQ(week.row.player_mu, 1180);
    EXPECT_THAT(names(week), ElementsAre("weekly_grumbling", "weekly_half_asleep", "you", "weekly_scheming"));
    EXPECT_EQ(week.place, 3u);
    EXPECT_EQ(week.racers.back().note, "Starts racing Thursday");
    EXPECT_EQ(week.racers.back().points, 0u);
    EXPECT_TRUE(weekly_race(player("2024-01-04")).racers.back().id == "you");
    EXPECT_EQ(weekly_race(player("2024-01-08")).mode, DuelKind::RhythmBlitz);
}

TEST(Weekly, RunsAgainstTheGhostOfTheTable) {
    const WeeklyContext context = player("2024-01-03");
    const DuelSetup run = weekly_duel(context, this_week(context));
    const RacerDto ghost = weekly_race(context).racers.front();
    EXPECT_EQ(run.opponent.id, ghost.id);
    EXPECT_EQ(duel_points(run.kind, run.run.measures).total, ghost.points);
}

TEST(Weekly, TheFirstTwoMoveUp) {
    const auto after = [](u8 camp, u32 points, u32 runs, std::string_view today = "2024-01-10") {
        return weekly_race(
            player(today, {{"2023-12-18", 0, 1100, 400, 2}, {"2024-01-01", camp, 1180, points, runs}}));
    };
    const WeeklyDto winner = after(3, 1000, 1);
    EXPECT_EQ(winner.camp_name, "Summit Camp");
    EXPECT_EQ(winner.next_camp, std::nullopt);
    EXPECT_THAT(winner.last_week,
                Optional(AllOf(Field(&LastWeekDto::place, 1u), Field(&LastWeekDto::moved_up, true),
                               Field(&LastWeekDto::camp_name, "Cedar Camp"))));
    EXPECT_THAT(names(winner), testing::Contains("your_last_week"));

    EXPECT_EQ(after(3, 0, 1).camp, 3); // the last
    EXPECT_EQ(after(4, 1000, 1).camp, 4);
    EXPECT_EQ(after(4, 1000, 1).last_week->moved_up, false);
    EXPECT_EQ(after(2, 1000, 0).last_week.has_value(), false); // looked at, never run
    const WeeklyDto skipped = after(0, 1000, 1, "2024-01-17");
    EXPECT_EQ(skipped.last_week.has_value(), false);
    EXPECT_EQ(skipped.camp, 1);
}

TEST(Weekly, AStoredWeekStaysAsItIs) {
    const WeeklyDto week = weekly_race(player("2024-01-07", {{"2024-01-01", 9, 1500, 1000, 3}}));
    EXPECT_EQ(week.camp_name, "Summit Camp");
    EXPECT_EQ(week.row.player_mu, 1500);
    EXPECT_EQ(week.racers.front().note, "Best this week: 1000");
    EXPECT_EQ(week.place, 1u); // ahead of a ghost with as many points
    EXPECT_EQ(week.days_left, 1u);
}

} // namespace
} // namespace zorv
