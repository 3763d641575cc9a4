/*
 * Checks two decisions about a lesson: with which settings it is played, and which of its variants
 * comes next. The settings combine the lesson's design with the player's wish, once for the start
 * and once for later changes. The choice of variant depends on the set played last.
 */
#include "curriculum/lesson_rules.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

using enum PracticeMode;

TEST(LessonRules, DecideHowALessonWaits) {
    constexpr u8 design_bars = 2;
    struct Case {
        WaitPolicy policy;
        PracticeMode wish, first, later;
        u8 count_in;
        bool free_pace;
    };
    // Never turns waiting into playing on. FreeTime waits at first, without a count-in, and
    // afterwards follows the wish. Listening to the demo stays as it is under both.
    const Case cases[] = {
        {WaitPolicy::Learn, WaitForNotes, WaitForNotes, WaitForNotes, design_bars, false},
        {WaitPolicy::Never, WaitForNotes, Continuous, Continuous, design_bars, false},
        {WaitPolicy::Never, DemoListen, DemoListen, DemoListen, design_bars, false},
        {WaitPolicy::FreeTime, Continuous, WaitForNotes, Continuous, 0, true},
        {WaitPolicy::FreeTime, DemoListen, DemoListen, DemoListen, design_bars, false},
    };
    for (const Case& c : cases) {
        LessonDesign design;
        design.wait_policy = c.policy;
        design.count_in_bars = design_bars;
        design.success.target_pct = 65;
        // The 4 and the 10 differ from the design's 2 and 65, so the results show whose value was
        // taken.
        const SessionConfig wish{.mode = c.wish, .count_in_bars = 4, .pass_threshold_pct = 10};
        const SessionConfig first = first_config(design, wish);
        EXPECT_EQ(first.mode, c.first);
        EXPECT_EQ(first.count_in_bars, c.count_in);
        EXPECT_EQ(first.free_pace, c.free_pace);
        EXPECT_EQ(first.pass_threshold_pct, 65);
        EXPECT_EQ(allowed_config(design.activity, design.wait_policy, wish).mode, c.later);
        EXPECT_EQ(allowed_config(design.activity, design.wait_policy, wish).count_in_bars, 4)
            << "chosen during the lesson";
    }
}

TEST(LessonRules, GoOnToTheNextSet) {
    LessonDesign lesson, reading;
    lesson.variants.resize(3);
    reading.variants.resize(3);
    reading.activity = Activity::SightRead;
    EXPECT_EQ(choose_variant(lesson, {}, {}), 0);
    // The 7 lies beyond the three variants, and the answer must still be one of them.
    EXPECT_EQ(choose_variant(lesson, 7, PlayedSet{0, true}), 1);
    // After the last set comes the first again. With false the same set is repeated, except in
    // sight reading, which moves on even then.
    EXPECT_EQ(choose_variant(lesson, {}, PlayedSet{2, true}), 0);
    EXPECT_EQ(choose_variant(lesson, {}, PlayedSet{2, false}), 2);
    EXPECT_EQ(choose_variant(reading, {}, PlayedSet{2, false}), 0);
    // No variants and the largest index: neither a division by zero nor an overflow may spoil the
    // answer.
    EXPECT_EQ(choose_variant({}, 5, PlayedSet{~0ULL, true}), 0);
}

} // namespace
} // namespace zorv
