#include "perform/groove.hpp"

#include <gtest/gtest.h>

using namespace zorv;

TEST(Grooves, EndWithAFill) {
    const auto funk = metronome_groove("funk");
    ASSERT_TRUE(funk);
    ASSERT_EQ(funk->steps.size(), 128u);
    const auto plays = [&](std::size_t step, u8 key) {
        for (const DrumHit& hit : funk->steps[step])
            if (hit.key == key) return true;
        return false;
    };
    EXPECT_TRUE(plays(7 * 16 + 14, 46)) << "the open hat at the end of the last bar";
    EXPECT_FALSE(plays(6 * 16 + 14, 46));
    EXPECT_FALSE(plays(7 * 16 + 10, 42));

    const auto rock = metronome_groove("rock");
    ASSERT_EQ(rock->steps[0].size(), 2u);
    EXPECT_EQ(rock->steps[0][0].velocity, 104);
    EXPECT_EQ(rock->steps[0][1].velocity, 84);
    EXPECT_EQ(rock->steps[16][0].velocity, 109) << "each bar a little different";
    EXPECT_EQ(metronome_groove("brushes")->steps.size(), 64u);
    EXPECT_FALSE(metronome_groove("Rock"));
}
