#pragma once
// The practice streak forgives. A week has days off, a week that reaches its target banks a rest day for
// later, and a broken streak can be mended by three sessions on the day of return.
//
// Whoever calls chooses the day: the learner's own, as the clock on the wall shows it.

#include "base/json/json.hpp"
#include "base/time.hpp"
#include "base/types.hpp"

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace zorv {

enum class StreakDay : u8 { Played, DayOff, Rest, Missed, Mended };
JSON_ENUM(StreakDay, "played", "day_off", "rest", "missed", "mended")

/// What three sessions in one day would give back.
struct StreakRepair {
    u32 streak = 0;
    std::string missed_on;
    std::optional<std::string> back_on{}; // the first practice after the miss
};
JSON_RECORD(StreakRepair, KEY(streak), KEY(missed_on), KEY(back_on))

/// Days are kept as text ("2025-03-01"), which orders as the calendar does.
struct StreakState {
    u32 current = 0; // days
    u32 longest = 0;
    std::optional<std::string> last_practice;
    u8 weekly_target = 5;           // practice days: 3, 5 or 7
    u8 rest_days = 0;               // banked
    std::optional<bool> pressure{}; // whether a repair is shown; unset: not to children
    std::map<std::string, StreakDay> days{};
    u32 sessions_today = 0; // on the day of last_practice
    std::optional<StreakRepair> repair{};
    std::vector<std::string> earned_weeks{}; // Mondays of the weeks that banked a rest day

    /// One finished session. A day before the last practice changes nothing.
    void record_practice(Day day);
    /// Decides what the days without practice before `day`, which is today, were.
    void settle_until(Day day);
    /// The nearest of the three targets, the smaller one of two. It holds from `today` on.
    void set_weekly_target(u8 wanted, Day today);
    /// Takes over what the same learner did on another machine, as far as that tells.
    void join(u32 other_current, u32 other_longest, std::optional<Day> other_last, Day today);
    /// What a wrong clock dated. The practice itself was real.
    void forget_days_ahead(Day today);
    /// Mends what a stored record may hold.
    void normalize();
};
JSON_RECORD(StreakState, KEY(current, Dflt), KEY(longest, Dflt), KEY(last_practice), KEY(weekly_target, Dflt),
            KEY(rest_days, Dflt), KEY(pressure), KEY(days, Dflt), KEY(sessions_today, Dflt), KEY(repair),
            KEY(earned_weeks, Dflt))

/// How a day of this week is shown: a settled state, or where it lies.
enum class WeekDayState : u8 { Played, DayOff, Rest, Missed, Mended, Today, Open, Later };
JSON_ENUM(WeekDayState, "played", "day_off", "rest", "missed", "mended", "today", "open", "later")

struct WeekDay {
    std::string date;
    std::string letter;
    WeekDayState state{};
};
JSON_RECORD(WeekDay, KEY(date), KEY(letter), KEY(state))

struct RepairOffer {
    u32 streak = 0;
    u32 sessions_needed = 0;
    u32 sessions_done = 0;
};
JSON_RECORD(RepairOffer, KEY(streak), KEY(sessions_needed), KEY(sessions_done))

/// The streak as the learner sees it today.
struct StreakWeek {
    u32 current = 0;
    u32 longest = 0;
    u8 weekly_target = 0;
    u8 rest_days = 0;
    u8 rest_day_cap = 0;
    bool pressure = false;
    bool practised_today = false;
    u8 played_this_week = 0;
    bool target_met = false;
    bool rest_day_earned_this_week = false;
    std::vector<std::string> covered_by_rest_day{}; // "Tuesday"
    std::vector<WeekDay> week{};                    // Monday first
    std::optional<RepairOffer> repair{};
    std::string today;
};
JSON_RECORD(StreakWeek, KEY(current), KEY(longest), KEY(weekly_target), KEY(rest_days), KEY(rest_day_cap),
            KEY(pressure), KEY(practised_today), KEY(played_this_week), KEY(target_met),
            KEY(rest_day_earned_this_week), KEY(covered_by_rest_day), KEY(week), KEY(repair), KEY(today))

StreakWeek streak_week(StreakState state, Day today, bool child_profile);

Day monday_of(Day day);
/// "Monday" to "Sunday".
std::string_view weekday_name(Day day);
/// The day that a stored text begins with, whatever follows it.
std::optional<Day> day_from_key(std::string_view text);

} // namespace zorv
