/*
 * Checks the map that turns ticks into milliseconds and back, and that cuts a piece into bars.
 * Most tests build it with make_tempo_map, which sorts and completes the raw changes, and then
 * query the result. The last test queries a default-constructed map, so the queries can't rely on
 * that preparation.
 */
#include "core/tempo.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

namespace zorv {
namespace {

using testing::ElementsAre;

TEST(TempoMap, FillsInWhatAPieceMustHave) {
    const TempoMap map = make_tempo_map(0, {}, {}, {});
    EXPECT_EQ(map, (TempoMap{480, {{0, 500'000, 0}}, {{0, 4, 4}}, {}}));
}

TEST(TempoMap, PutsChangesInOrderAndKeepsTheLastAtATick) {
    // The 99 is ignored and the time worked out anew: 1920 ticks are four quarters of 1000 ms,
    // because the later of the two tempos at tick 0 counts.
    const TempoMap map = make_tempo_map(480, {{1920, 666'667, 99}, {0, 600'000, 0}, {0, 1'000'000, 0}},
                                        {{960, 0, 0}, {960, 3, 4}}, {{0, 1, false}, {0, -3, true}});
    EXPECT_EQ(map.tempos, (std::vector<TempoEvent>{{0, 1'000'000, 0}, {1920, 666'667, 4000.0000000000005}}));
    EXPECT_EQ(map.time_sigs, (std::vector<TimeSigEvent>{{0, 4, 4}, {960, 3, 4}}));
    EXPECT_EQ(map.key_sigs, (std::vector<KeySigEvent>{{0, -3, true}}));
}

// Stored scores hold these digits: another order of the same operations ends in another digit.
TEST(TempoMap, ComputesMillisecondsToTheLastDigit) {
    // The second change keeps the tempo but splits the sum at tick 3360, which affects the
    // rounding. EXPECT_EQ compares every bit here, so a tolerance would defeat the test.
    const TempoMap map = make_tempo_map(480, {{0, 618'557, 0}, {3360, 618'557, 0}}, {}, {});
    EXPECT_EQ(map.tick_to_ms(3466), 4466.4970041666675);
    EXPECT_EQ(make_tempo_map(480, {}, {}, {}).tick_to_ms(480), 500.00000000000006);
}

TEST(TempoMap, FindsTicksAndTempoAtAnyTime) {
    const TempoMap map = make_tempo_map(480, {{0, 500'000, 0}, {960, 1'000'000, 0}}, {}, {});
    const f64 nan = std::numeric_limits<f64>::quiet_NaN(), infinity = std::numeric_limits<f64>::infinity();
    // Infinity leads to the start like NaN, while the finite 1e300 below stops at the largest
    // tick.
    for (const f64 nowhen : {nan, infinity, 0.0, -5.0}) {
        EXPECT_EQ(map.ms_to_tick(nowhen), 0u);
        EXPECT_EQ(map.bpm_at_ms(nowhen), 120);
    }
    EXPECT_EQ(map.ms_to_tick(250.4), 240u);
    // The first 960 ticks take 1000 ms. The other 1000 ms are one quarter at the slower tempo, so
    // 960 + 480.
    EXPECT_EQ(map.ms_to_tick(2000), 1440u);
    EXPECT_EQ(map.ms_to_tick(1e300), ~u64{0});
    EXPECT_EQ(map.bpm_at_ms(1500), 60);
    EXPECT_EQ(map.bpm_at_tick(959), 120);
}

struct Bar {
    u64 start;
    int numerator;
    std::size_t beats;
    bool operator==(const Bar&) const = default;
};

std::vector<Bar> bars(std::vector<TimeSigEvent> metres, u64 end) {
    std::vector<Bar> result;
    // The end is exclusive: 3840 ticks give two bars of 1920, and one tick more opens a third.
    for (const MeasureMarker& bar : make_tempo_map(480, {}, std::move(metres), {}).measures(end))
        result.push_back({bar.start_tick, bar.numerator, bar.beats_ms.size()});
    return result;
}

TEST(Measures, CoverThePieceAndFollowTheMetre) {
    EXPECT_THAT(bars({}, 0), ElementsAre());
    EXPECT_THAT(bars({}, 3840), ElementsAre(Bar{0, 4, 4}, Bar{1920, 4, 4}));
    EXPECT_THAT(bars({}, 3841), ElementsAre(Bar{0, 4, 4}, Bar{1920, 4, 4}, Bar{3840, 4, 4}));
    // A change inside a bar cuts it short.
    EXPECT_THAT(bars({{0, 4, 4}, {960, 3, 4}}, 961), ElementsAre(Bar{0, 4, 2}, Bar{960, 3, 3}));
    EXPECT_THAT(bars({{0, 6, 8}}, 1441), ElementsAre(Bar{0, 6, 6}, Bar{1440, 6, 6}));
    // The lower number needn't be a power of two: a third of a whole note is 640 ticks, and two
    // make 1280.
    EXPECT_THAT(bars({{0, 2, 3}}, 1281), ElementsAre(Bar{0, 2, 2}, Bar{1280, 2, 2}));
}

TEST(Measures, CarryClockTimes) {
    const auto bar = make_tempo_map(480, {}, {{0, 3, 4}}, {}).measures(1).at(0);
    EXPECT_EQ(bar.number, 1u);
    EXPECT_DOUBLE_EQ(bar.duration_ms, 1500);
    EXPECT_THAT(bar.beats_ms, ElementsAre(0, testing::DoubleEq(500), testing::DoubleEq(1000)));
}

TEST(Measures, AreCountedBeforeTheyAreBuilt) {
    const TempoMap map = make_tempo_map(1, {}, {{0, 1, 4}}, {});
    EXPECT_TRUE(has_sane_length(map, 100'000));
    EXPECT_FALSE(has_sane_length(map, 100'001));
    EXPECT_FALSE(has_sane_length(map, ~u64{0}));
    // This is only 3,922 bars, far below 100,000, but 1,000,001 beats, so beats are limited too.
    EXPECT_FALSE(has_sane_length(make_tempo_map(480, {}, {{0, 255, 4}}, {}), 480 * 1'000'001));
}

// A map read from a file may lack everything.
TEST(TempoMap, AnswersWithoutAnyChanges) {
    const TempoMap map;
    // With no resolution set, a tick counts as a quarter note at 120, so two last 1000 ms.
    EXPECT_EQ(map.tick_to_ms(2), 1000);
    EXPECT_EQ(map.bpm_at_ms(0), 120);
    EXPECT_EQ(map.measures(4).size(), 1u);
}

} // namespace
} // namespace zorv
