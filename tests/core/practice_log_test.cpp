#include "core/practice_log.hpp"

#include <gtest/gtest.h>
#include <random>

using namespace zorv;

namespace {

const Day monday = *parse_day("2025-03-03");

Day after(int days) { return monday + std::chrono::days(days); }

/// Practised on each of these days.
PracticeLog log_of(int first, int last) {
    PracticeLog log;
    for (int day = first; day <= last; ++day) log.practise(after(day));
    return log;
}

u32 streak_on(const PracticeLog& log, WallDay today) {
    StreakState streak = log.count(today);
    streak.settle_until(today.day);
    return streak.current;
}

} // namespace

TEST(PracticeLog, TwoMachinesCountLikeOneThatSawEverything) {
    for (u32 seed = 0; seed < 60; ++seed) {
        std::mt19937 random(seed);
        const auto one_in = [&](u32 times) { return random() % times == 0; };
        PracticeLog machines[2], witness;
        for (int day = 0; day < 320; ++day) {
            PracticeLog& used = machines[random() % 2];
            if (one_in(30)) {
                const u8 target = random() % 8;
                used.set_weekly_target(target, after(day));
                witness.set_weekly_target(target, after(day));
            }
            for (u32 session = one_in(4) ? 0 : 1 + random() % 3; session > 0; --session) {
                used.practise(after(day));
                witness.practise(after(day));
            }
            if (one_in(10)) machines[0].join(machines[1], after(day));
        }
        machines[0].join(machines[1], after(320));
        machines[1].join(machines[0], after(320));
        for (const PracticeLog& machine : machines)
            EXPECT_EQ(json::compact(machine.count(after(320))), json::compact(witness.count(after(320))))
                << seed;
    }
}

TEST(PracticeLog, ADayThatTheCalendarSkippedIsNotMissed) {
    constexpr i32 los_angeles = -480, new_york = -300, tokyo = 540;
    for (const auto& [to, streak] : {std::pair(tokyo, 11U), {new_york, 1U}}) {
        PracticeLog log;
        log.set_weekly_target(7, monday);
        for (int day = 0; day < 3; ++day) log.practise({after(day), los_angeles});
        log.before.current = 7;
        log.before.last_practice = day_text(after(-1));
        EXPECT_EQ(streak_on(log, {after(4), to}), streak - 1) << "on arrival";
        log.practise({after(4), to});
        EXPECT_EQ(streak_on(log, {after(4), to}), streak);
    }
}

TEST(PracticeLog, TwoMachinesOfOneDayKeepTheLargerCountAndTheLastTarget) {
    PracticeLog here, there;
    for (int session = 0; session < 3; ++session) here.practise(after(0));
    there.practise(after(0));
    here.set_weekly_target(3, after(0));
    there.set_weekly_target(3, after(0));
    there.set_weekly_target(7, after(0)); // on second thoughts
    PracticeLog both = here;
    both.join(there, after(0));
    there.join(here, after(0));
    for (const PracticeLog& log : {both, there}) {
        EXPECT_EQ(log.count(after(0)).sessions_today, 3);
        EXPECT_EQ(log.count(after(0)).weekly_target, 7);
    }
}

TEST(PracticeLog, AHarderTargetTakesNoRestDayBack) {
    PracticeLog log;
    log.set_weekly_target(3, monday);
    for (int day = 0; day < 3; ++day) log.practise(after(day));
    EXPECT_EQ(log.count(after(2)).rest_days, 1);
    log.set_weekly_target(7, after(2));
    EXPECT_EQ(log.count(after(2)).rest_days, 1);
    EXPECT_EQ(log.count(after(2)).weekly_target, 7);
}

TEST(PracticeLog, AWrongClockCostsNothing) {
    for (const Day wrong : {after(12), after(4000), Day{}}) {
        PracticeLog log = log_of(0, 9);
        log.practise(wrong);
        EXPECT_EQ(streak_on(log, after(10)), 10);
        log.practise(after(10));
        EXPECT_EQ(streak_on(log, after(10)), 11) << day_text(wrong);

        PracticeLog other = log_of(0, 3);
        other.join(log, after(10));
        EXPECT_EQ(streak_on(other, after(10)), 11) << day_text(wrong);
    }
}

TEST(PracticeLog, GoesOnWithWhatAnOlderProgramCounted) {
    PracticeLog here;
    here.before.current = 100;
    here.before.last_practice = day_text(after(-1));
    PracticeLog there = log_of(1, 3);
    here.practise(after(0));
    there.join(here, after(3));
    here.join(there, after(3));
    EXPECT_EQ(streak_on(here, after(3)), 104);
    EXPECT_EQ(streak_on(there, after(3)), 104);
}
