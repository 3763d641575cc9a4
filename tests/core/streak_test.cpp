#include "core/streak.hpp"

#include "base/text.hpp"
#include <gmock/gmock.h>

using namespace zorv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const Day monday = *parse_day("2025-03-03");

Day after(int days) { return monday + std::chrono::days(days); }

/// A streak of that many days up to this Monday.
StreakState running(u32 current, u8 target, u8 rest_days = 0) {
    StreakState streak;
    streak.current = current;
    streak.last_practice = day_text(monday);
    streak.weekly_target = target;
    streak.rest_days = rest_days;
    return streak;
}

/// The settled days from this Monday on, a letter each: Played, day Off, Rest, missed (X), Mended, none (-).
std::string log_of(const StreakState& streak, int days) {
    std::string log;
    for (int i = 0; i < days; ++i) {
        const auto found = streak.days.find(day_text(after(i)));
        log += found == streak.days.end() ? '-' : "PORXM"[static_cast<int>(found->second)];
    }
    return log;
}

} // namespace

TEST(Streak, DecidesWhatTheDaysBetweenWere) {
    const struct {
        u8 target, rest_days;
        int next;
        std::string log;
        u32 current;
    } cases[] = {
        {5, 0, 1, "PP", 5},                                 // the next day
        {5, 0, 3, "POOP", 5},                               // two days off a week
        {7, 1, 3, "PRXP", 1},                               // no day off: a banked rest day, then a miss
        {3, 0, 7, "POOOOX-P", 1},                           // after a miss the days stay open
        {5, 0, 9, "POOX-----P", 1}, {5, 2, 5, "POORRP", 5}, // and two rest days
    };
    for (const auto& [target, rest_days, next, log, current] : cases) {
        StreakState streak = running(4, target, rest_days);
        streak.record_practice(after(next));
        EXPECT_EQ(log_of(streak, next + 1), log);
        EXPECT_EQ(streak.current, current) << log;
        EXPECT_EQ(streak.longest, std::max(current, 4u)) << log;
    }
}

TEST(Streak, CountsADayOnceAndNeverGoesBack) {
    StreakState streak = running(4, 5);
    for (int i = 0; i < 3; ++i) streak.record_practice(after(1));
    EXPECT_EQ(streak.current, 5);
    EXPECT_EQ(streak.sessions_today, 3);
    streak.record_practice(after(0)); // flown west
    EXPECT_EQ(streak.last_practice, day_text(after(1)));
    EXPECT_EQ(streak.current, 5);
    EXPECT_EQ(streak.sessions_today, 3) << "of the day that has not come yet";
}

TEST(Streak, AWrongClockCostsNothing) {
    for (const int ahead : {2, 5, 6}) { // nothing judged, days off, a miss
        StreakState streak = running(4, 5);
        streak.record_practice(after(ahead));
        streak.record_practice(after(0));
        EXPECT_EQ(streak.last_practice, day_text(monday));
        streak.record_practice(after(1));
        EXPECT_EQ(streak.current, 6) << "the practice itself was real";
        EXPECT_EQ(log_of(streak, ahead + 1).substr(0, 2), "PP");
    }
    StreakState streak = running(4, 5);
    streak.record_practice(after(4000));
    streak.record_practice(after(1));
    EXPECT_EQ(streak.last_practice, day_text(after(1)));
}

TEST(Streak, ANewTargetJudgesNoDayThatIsPast) {
    StreakState ambitious = running(4, 3), easy = running(4, 7);
    ambitious.set_weekly_target(7, after(3));
    easy.set_weekly_target(3, after(3));
    ambitious.record_practice(after(3));
    easy.record_practice(after(3));
    EXPECT_EQ(ambitious.current, 5);
    EXPECT_EQ(log_of(ambitious, 4), "POOP");
    EXPECT_EQ(easy.current, 1) << "it was over";
    EXPECT_EQ(easy.repair->streak, 4);
}

TEST(Streak, JoinsWhatAnotherMachineCounted) {
    const struct {
        std::string_view what;
        u32 other_current;
        int other_last; // days after our last practice
        u32 current;
        int last;
    } cases[] = {
        {"a longer count", 9, 2, 9, 2},
        {"a shorter one that goes on with ours", 2, 2, 5, 2},
        {"an older and longer one that went on here", 9, -3, 10, 0},
        {"one that was over long before ours", 9, -60, 4, 0},
        {"one that began long after ours", 2, 60, 2, 60},
        {"one by a wrong clock", 5, 63, 5, 0},
    };
    for (const auto& [what, other_current, other_last, current, last] : cases) {
        StreakState streak = running(4, 5);
        streak.join(other_current, 20, after(other_last), after(61));
        EXPECT_EQ(streak.current, current) << what;
        EXPECT_EQ(streak.last_practice, day_text(after(last))) << what;
        EXPECT_EQ(streak.longest, 20);
    }
}

TEST(Streak, ThreeSessionsOnTheDayOfReturnMendIt) {
    const struct {
        int back;                  // days after the Monday; the Tuesday was missed
        std::vector<int> sessions; // further ones
        u32 current;
        std::string log;
    } cases[] = {
        {3, {3, 3}, 11, "PMMP"},
        {8, {8, 8}, 11, "PMMMMMMMP"}, // the last day for it
        {9, {9, 9}, 1, "PX-------P"},
        {3, {3, 4}, 2, "PX-PP"}, // the third a day late
    };
    for (const auto& [back, sessions, current, log] : cases) {
        StreakState streak = running(10, 7);
        streak.record_practice(after(back));
        for (const int day : sessions) streak.record_practice(after(day));
        EXPECT_EQ(streak.current, current) << log;
        EXPECT_EQ(log_of(streak, static_cast<int>(log.size())), log);
        EXPECT_FALSE(streak.repair) << log;
    }
}

TEST(Streak, AWeekAtItsTargetBanksOneRestDayAndTwoAtMost) {
    StreakState streak = running(0, 3);
    for (int week = 0; week < 12; ++week)
        for (int day = 0; day < 5; ++day) {
            streak.record_practice(after(week * 7 + day));
            EXPECT_EQ(streak.rest_days, std::min(week + (day >= 2), 2)) << week << ' ' << day;
        }
    EXPECT_EQ(streak.earned_weeks.size(), 8);
    EXPECT_EQ(streak.earned_weeks.back(), day_text(after(77)));
    EXPECT_EQ(streak.days.begin()->first, day_text(after(77 + 4 - 63)));
}

TEST(Streak, StoredRecordsAreMended) {
    StreakState streak =
        json::parse<StreakState>(
            R"({"weekly_target":6,"rest_days":9,"current":4,"last_practice":"2025-03-03T10:00","x":1})")
            .value();
    streak.normalize();
    EXPECT_EQ(streak.weekly_target, 5);
    EXPECT_EQ(streak.rest_days, 2);
    EXPECT_EQ(streak.longest, 4);
    EXPECT_EQ(json::compact(streak),
              R"({"current":4,"longest":4,"last_practice":"2025-03-03T10:00","weekly_target":5,)"
              R"("rest_days":2,"pressure":null,"days":{"2025-03-03":"played"},)"
              R"("sessions_today":0,"repair":null,"earned_weeks":[]})");
    streak.last_practice = "2025-3-3";
    streak.normalize();
    EXPECT_FALSE(streak.last_practice);
    for (const auto& [wanted, target] : {std::pair(0, 3), {4, 3}, {5, 5}, {6, 5}, {7, 7}, {200, 7}}) {
        streak.set_weekly_target(static_cast<u8>(wanted), monday);
        EXPECT_EQ(streak.weekly_target, target);
    }
}

TEST(StreakWeek, ShowsEveryDayAsItStands) {
    const auto states = [](const StreakWeek& week) {
        std::vector<std::string> states;
        for (const WeekDay& day : week.week)
            states.push_back(day.letter + " " + std::string(json::name(day.state)));
        return join(states, ", ");
    };
    EXPECT_EQ(states(streak_week({}, after(2), false)),
              "M open, T open, W today, T later, F later, S later, S later");

    const StreakWeek week = streak_week(running(4, 7, 1), after(2), false);
    EXPECT_EQ(states(week), "M played, T rest, W today, T later, F later, S later, S later");
    EXPECT_THAT(week.covered_by_rest_day, ElementsAre("Tuesday"));
    EXPECT_EQ(week.current, 4);
    EXPECT_EQ(week.played_this_week, 1);
    EXPECT_FALSE(week.practised_today);
}

TEST(StreakWeek, OffersARepairWhileItIsOpen) {
    StreakState broken = running(10, 7); // Tuesday was missed
    EXPECT_EQ(streak_week(broken, after(8), false).repair->streak, 10);
    EXPECT_FALSE(streak_week(broken, after(9), false).repair);
    EXPECT_FALSE(streak_week(broken, after(8), true).repair);
    broken.pressure = true;
    EXPECT_TRUE(streak_week(broken, after(8), true).repair);

    broken.record_practice(after(3));
    EXPECT_EQ(streak_week(broken, after(3), false).repair->sessions_done, 1);
    EXPECT_FALSE(streak_week(broken, after(4), false).repair);
}
