/*
 * Keeps a practice streak as a count and a log of dated day states, and derives the view of the
 * current week from them. Recording a session, changing the target and showing the week all first
 * settle the days since the last practice: the record is put in range, days dated too far ahead
 * go, and gaps use up days off, then rest days, before the streak breaks and leaves a repair. A
 * recorded session then runs mend, bank_rest_day and forget_old_days in that order. Joining
 * another machine's counts replays the days played here on a scratch state.
 */
#include "core/streak.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

using std::chrono::days;

constexpr u8 most_rest_days = 2;
constexpr u32 sessions_to_mend = 3;
// Inclusive: a day missed on the 1st can still be mended on the 8th.
constexpr days repair_window{7};
constexpr days log_horizon{63};
constexpr std::size_t most_earned_weeks = 8;

// Missing and unreadable keys both give an empty optional, which compares as earlier than any day.
std::optional<Day> day_of(const std::optional<std::string>& key) {
    return key ? day_from_key(*key) : std::nullopt;
}

/// Who has flown west may have practised tomorrow. What lies further ahead was dated by a wrong clock.
bool is_ahead(Day day, Day today) { return day > today + days(1); }

// Rounds down between targets, so 4 gives 3 and 6 gives 5; 0 still gives 3 and anything above 7
// gives 7.
u8 nearest_target(u8 wanted) { return wanted < 5 ? 3 : wanted < 7 ? 5 : 7; }

// Days without an entry in the log count for no state.
u8 days_in_week(const StreakState& streak, Day monday, StreakDay state) {
    u8 count = 0;
    for (Day day = monday; day < monday + days(7); day += days(1)) {
        const auto found = streak.days.find(day_text(day));
        count += found != streak.days.end() && found->second == state;
    }
    return count;
}

/// The third session on the day of return gives the lost streak back. Any other day ends the offer.
void mend(StreakState& streak, Day today) {
    if (!streak.repair) return;
    const std::string key = day_text(today);
    StreakRepair& repair = *streak.repair;
    // Only the first session after the miss sets this; a session on a later day then no longer
    // matches, and the offer ends.
    if (!repair.back_on) repair.back_on = key;
    const Day missed = day_from_key(repair.missed_on).value_or(today);
    const bool in_time = repair.back_on == key && today - missed <= repair_window;
    // The offer stays open for the first and second session. With a lost streak of 12, the first
    // sets the count to 1 and the third makes it 13.
    if (in_time && streak.sessions_today < sessions_to_mend) return;
    if (in_time) {
        streak.current = add_saturating(streak.current, repair.streak);
        for (Day day = missed; day < today; day += days(1)) {
            // Settling stops at the first miss, so later days of the gap may have no entry; they
            // are entered as missed and mended at once. Days off keep their state.
            StreakDay& state = streak.days.try_emplace(day_text(day), StreakDay::Missed).first->second;
            if (state == StreakDay::Missed) state = StreakDay::Mended;
        }
    }
    streak.repair.reset();
}

void bank_rest_day(StreakState& streak, Day today) {
    const Day monday = monday_of(today);
    const std::string key = day_text(monday);
    if (days_in_week(streak, monday, StreakDay::Played) < streak.weekly_target) return;
    // The week is noted even when the cap leaves the number of rest days as it was, so each week
    // banks at most once.
    if (std::ranges::find(streak.earned_weeks, key) != streak.earned_weeks.end()) return;
    streak.earned_weeks.push_back(key);
    streak.rest_days = std::min<u8>(streak.rest_days + 1, most_rest_days);
}

void forget_old_days(StreakState& streak, Day today) {
    // The keys sort as dates, so one range from the front holds all that is older; the day exactly
    // 63 days back stays.
    streak.days.erase(streak.days.begin(), streak.days.lower_bound(day_text(today - log_horizon)));
    if (streak.earned_weeks.size() > most_earned_weeks)
        streak.earned_weeks.erase(streak.earned_weeks.begin(), streak.earned_weeks.end() - most_earned_weeks);
}

} // namespace

void StreakState::set_weekly_target(u8 wanted, Day today) {
    // The gap so far is judged by the old target, so this has to come before the change.
    settle_until(today);
    weekly_target = nearest_target(wanted);
}

void StreakState::join(u32 other_current, u32 other_longest, std::optional<Day> other_last, Day today) {
    normalize();
    forget_days_ahead(today);
    // Kept to tell at the end whether joining changed the count.
    const u32 counted = current;
    StreakState other{.current = other_current,
                      .longest = other_longest,
                      .last_practice = {},
                      .weekly_target = weekly_target,
                      .rest_days = rest_days};
    if (other_last && !is_ahead(*other_last, today)) {
        other.last_practice = day_text(*other_last);
        // The log runs in date order, which the replay needs because record_practice ignores a day
        // before the last one.
        for (const auto& [day, state] : days) // it goes on with what was practised here since
            if (state == StreakDay::Played && day > *other.last_practice)
                other.record_practice(*day_from_key(day));
        if (current > 0 && *other_last > day_of(last_practice)) {
            // This one goes on too, by one new day at least, unless it was over when the other began.
            StreakState here = *this;
            // The latest day on which the other streak can have begun, as if it had no days off.
            // With 4 days up to the 10th that is the 7th; a streak of 5 here, last practised on
            // the 9th, overlaps it and becomes 6.
            const Day began = *other_last - std::chrono::days(std::max(other_current, 1U) - 1);
            // Settled on the copy, so that the rest days and the log of this state are not spent
            // on a trial.
            if (began > day_of(last_practice)) here.settle_until(began);
            current = here.current > 0 ? add_saturating(current, 1U) : 0;
        }
    }
    current = std::max(current, other.current);
    if (current != counted) repair.reset(); // the days that it would give back are counted now
    longest = std::max({longest, other.longest, current});
    // The other machine's days are not in the log; normalize enters this last one as played when
    // it next runs with a running streak.
    last_practice = std::max(last_practice, other.last_practice);
}

void StreakState::forget_days_ahead(Day today) {
    const auto last = day_of(last_practice);
    if (!last || !is_ahead(*last, today)) return;
    if (repair && repair->back_on == day_text(*last)) { // only the wrong clock saw days missed
        // The session under the wrong date stays counted: a lost streak of 12 and that 1 day give
        // 13.
        current = add_saturating(current, repair->streak);
        repair.reset();
    }
    // Tomorrow's entry stays, by the same allowance as in is_ahead.
    days.erase(days.upper_bound(day_text(today + std::chrono::days(1))), days.end());
    last_practice.reset();
    // Ascending order leaves the latest played day here, or nothing if none is left.
    for (const auto& [day, state] : days)
        if (state == StreakDay::Played) last_practice = day;
    sessions_today = 0;
}

// Runs before each settling and join, and changes nothing the second time. The rest of the code
// relies on a target of 3, 5 or 7 and on a last practice that can be read.
void StreakState::normalize() {
    weekly_target = nearest_target(weekly_target);
    rest_days = std::min(rest_days, most_rest_days);
    longest = std::max(longest, current);
    if (!day_of(last_practice))
        last_practice.reset();
    else if (current > 0)
        days.try_emplace(last_practice->substr(0, 10), StreakDay::Played);
}

void StreakState::settle_until(Day day) {
    normalize();
    forget_days_ahead(day);
    const auto last = day_of(last_practice);
    if (!last || current == 0) return;
    const int days_off = 7 - weekly_target;
    // Starts after the last practice and stops before `day`, which may still be practised. With a
    // target of 5 and practice on Monday, Tuesday and Wednesday are days off by Friday, and
    // Thursday takes a rest day or breaks the streak.
    for (Day gap = *last + std::chrono::days(1); gap < day; gap += std::chrono::days(1)) {
        const std::string key = day_text(gap);
        // A day decided earlier keeps its state, so settling again costs no second rest day.
        if (days.contains(key)) continue;
        if (days_in_week(*this, monday_of(gap), StreakDay::DayOff) < days_off) {
            days[key] = StreakDay::DayOff;
        } else if (rest_days > 0) {
            --rest_days;
            days[key] = StreakDay::Rest;
        } else {
            days[key] = StreakDay::Missed;
            // Has to take the count before it is set to 0. That 0 also makes later settlings
            // return early, so the first miss stays the one to mend.
            repair = StreakRepair{.streak = current, .missed_on = key};
            current = 0;
            return;
        }
    }
}

void StreakState::record_practice(Day day) {
    settle_until(day);
    const auto last = day_of(last_practice);
    // Possible because a last practice dated tomorrow is accepted.
    if (last && *last > day) return;
    if (last == day) {
        sessions_today = add_saturating(sessions_today, 1u);
        // A stored record may hold a count of 0 for a day that was practised.
        current = std::max(current, 1u);
    } else {
        sessions_today = 1;
        current = add_saturating(current, 1u);
        last_practice = day_text(day);
    }
    // Must come before bank_rest_day, which counts the played days of the week with this one.
    days[day_text(day)] = StreakDay::Played;
    mend(*this, day);
    bank_rest_day(*this, day);
    // Taken after mend, which may have raised the count.
    longest = std::max(longest, current);
    forget_old_days(*this, day);
}

// Works on its own copy, so showing the week spends no rest day in the caller's state.
StreakWeek streak_week(StreakState streak, Day today, bool child_profile) {
    streak.settle_until(today);
    const Day monday = monday_of(today);
    StreakWeek view{
        .current = streak.current,
        .longest = streak.longest,
        .weekly_target = streak.weekly_target,
        .rest_days = streak.rest_days,
        .rest_day_cap = most_rest_days,
        .pressure = streak.pressure.value_or(!child_profile),
        .practised_today = day_of(streak.last_practice) == today,
        .played_this_week = days_in_week(streak, monday, StreakDay::Played),
        .today = day_text(today),
    };
    view.target_met = view.played_this_week >= view.weekly_target;
    view.rest_day_earned_this_week =
        std::ranges::find(streak.earned_weeks, day_text(monday)) != streak.earned_weeks.end();

    for (Day day = monday; day < monday + days(7); day += days(1)) {
        const std::string key = day_text(day);
        const std::string_view name = weekday_name(day);
        const auto settled = streak.days.find(key);
        // The cast needs the first five values of both enums to stay in the same order. Open is a
        // past day without an entry, such as one after a miss.
        const WeekDayState state = settled != streak.days.end() ? static_cast<WeekDayState>(settled->second)
                                   : day == today               ? WeekDayState::Today
                                   : day > today                ? WeekDayState::Later
                                                                : WeekDayState::Open;
        if (state == WeekDayState::Rest) view.covered_by_rest_day.emplace_back(name);
        view.week.push_back({key, std::string(name.substr(0, 1)), state});
    }

    if (streak.repair && view.pressure) {
        const auto missed = day_from_key(streak.repair->missed_on);
        // Before the return there is no such day yet, and the offer counts as one for today.
        const Day back = day_of(streak.repair->back_on).value_or(today);
        // The same conditions as in mend, so no offer is shown that a session today would end.
        // Sessions of an earlier day count as 0.
        if (missed && back == today && today - *missed <= repair_window)
            view.repair = RepairOffer{streak.repair->streak, sessions_to_mend,
                                      view.practised_today ? streak.sessions_today : 0};
    }
    return view;
}

Day monday_of(Day day) { return day - days(weekday_from_monday(day)); }

std::string_view weekday_name(Day day) {
    constexpr std::string_view names[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                          "Friday", "Saturday", "Sunday"};
    return names[weekday_from_monday(day)];
}

std::optional<Day> day_from_key(std::string_view text) { return parse_day(text.substr(0, 10)); }

} // namespace zorv
