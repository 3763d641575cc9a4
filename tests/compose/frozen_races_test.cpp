// Races of the past, as they must stay: last week's place, this week's ghosts and every stored ghost are run
// again from their seeds. A new composer table, difficulty formula or grading window changes what learners
// have achieved: change a number here only when you mean to.

#include "compose/weekly.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;

std::vector<u32> sunday_points(InstrumentKind instrument) {
    std::vector<u32> points;
    for (const RacerDto& racer : weekly_race({.today = *parse_day("2026-03-08"),
                                 .instrument = instrument,
                                 .tuning = default_tuning(instrument),
                                 .player_mu = 1250})
                                     .racers)
        points.push_back(racer.points);
    return points;
}

/// What the six moods make of one piece.
std::vector<u32> duel_totals(InstrumentKind instrument, DuelKind kind) {
    std::vector<u32> totals;
    for (const Opponent& bramble : opponents()) {
        const auto duel = setup_duel({.instrument = instrument,
                                      .kind = kind,
                                      .tuning = default_tuning(instrument),
                                      .opponent = opponent::Profile{bramble.id},
                                      .player_mu = 1300,
                                      .seed = 2026});
        totals.push_back(duel_points(kind, duel->run.measures).total);
    }
    return totals;
}

TEST(FrozenRaces, EndAsTheyDid) {
    using enum InstrumentKind;
    EXPECT_THAT(sunday_points(Piano), ElementsAre(987, 929, 570, 0));
    EXPECT_THAT(sunday_points(Guitar), ElementsAre(992, 918, 662, 0));
    EXPECT_THAT(sunday_points(Bass), ElementsAre(880, 763, 672, 0));
    EXPECT_THAT(duel_totals(Piano, DuelKind::MemoryDuel), ElementsAre(452, 751, 695, 792, 840, 941));
    EXPECT_THAT(duel_totals(Guitar, DuelKind::RhythmBlitz), ElementsAre(38, 339, 623, 876, 844, 864));
    EXPECT_THAT(duel_totals(Bass, DuelKind::SightReading), ElementsAre(10, 334, 577, 615, 756, 793));
}

} // namespace
} // namespace zorv
