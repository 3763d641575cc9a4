#include "base/dice.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace zorv;

// Stored seeds must give the same music for ever. If one of these fails, mend the code, not the numbers.

TEST(Dice, TheWordsOfASeedAreFrozen) {
    EXPECT_EQ(Dice(0).word(), 0xd18c9d7b82b67bca);
    EXPECT_EQ(Dice(1).word(), 0x200c5d9168929713);
    EXPECT_EQ(Dice(42).word(), 0x280b7b79f392fa12);
    EXPECT_EQ(mix_seeds({}), 0x9e3779b97f4a7c15);
    EXPECT_EQ(mix_seeds({42, 0, 0}), 0xbdc7d5e024e5780f);
}

TEST(Dice, EveryDrawIsFrozen) {
    Dice dice(7);
    std::vector<u64> drawn;
    for (int i = 0; i < 20; ++i) drawn.push_back(dice.below(6)); // beyond the first block of eight words
    EXPECT_THAT(drawn, testing::ElementsAre(5, 0, 3, 3, 3, 2, 5, 2, 4, 1, 0, 3, 4, 3, 1, 0, 5, 2, 0, 0));

    const u64 first = Dice(7).word(), second = (dice = Dice(7), dice.word(), dice.word());
    dice = Dice(7);
    EXPECT_EQ(dice.below(1), 0u); // draws a word all the same
    EXPECT_EQ(dice.word(), second);
    dice = Dice(7);
    EXPECT_TRUE(dice.chance(1)); // draws none
    EXPECT_EQ(dice.word(), first);
    EXPECT_FALSE(dice.chance(0)); // draws one
    dice = Dice(7);
    EXPECT_EQ(dice.real(10, 20), 10 + 10 * (static_cast<f64>(first >> 11) * 0x1p-53));
}

TEST(Dice, WeightsSteerTheChoice) {
    Dice dice(3);
    std::array<int, 3> seen{};
    for (int i = 0; i < 4000; ++i) ++seen[dice.weighted(std::array{1.0, 0.0, 3.0})];
    EXPECT_NEAR(seen[0], 1000, 100);
    EXPECT_EQ(seen[1], 0);
}
