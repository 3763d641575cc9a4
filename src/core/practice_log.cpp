#include "core/practice_log.hpp"

#include "base/numbers.hpp"

#include <algorithm>
#include <tuple>

namespace zorv {

namespace {

constexpr std::chrono::days one_day{1};

/// Machines that meet more seldom than that count the days before as far as they can tell.
constexpr std::size_t most_days = 200;
constexpr u8 most_sessions = 9;
constexpr i32 half_a_day = 12 * 60;
/// A clock that has lost its time shows an earlier day.
constexpr Day first_day = std::chrono::year(2024) / 1 / 1;

/// Who has flown west may have practised tomorrow.
std::string last_believable_day(Day today) { return day_text(today + one_day); }

template <class T> void erase_through(std::map<std::string, T>& entries, const std::string& day) {
    entries.erase(entries.begin(), entries.upper_bound(day));
}

/// Of two tellings of the same past, the one with more in it. Both machines have to choose the same.
StreakState richer(const StreakState& a, const StreakState& b) {
    const auto wealth = [](const StreakState& s) {
        return std::tie(s.last_practice, s.current, s.rest_days, s.weekly_target, s.sessions_today, s.days,
                        s.earned_weeks);
    };
    return wealth(a) < wealth(b) ? b : a;
}

bool same_past(StreakState a, const StreakState& b) {
    a.pressure = b.pressure; // each machine's own
    return json::compact(a) == json::compact(b);
}

/// How two machines stood before each settled what the other had.
struct PastOrder {
    std::strong_ordering order;
    bool both_have_one;
    std::string settled;

    PastOrder(const StreakState& a, const StreakState& b)
        : order(a.last_practice <=> b.last_practice), both_have_one(a.last_practice && b.last_practice),
          settled(std::max(a.last_practice, b.last_practice).value_or("")) {}
};

/// Who settled the past last knew most of it. A count that the other brings from before is joined to it.
StreakState joined(StreakState a, StreakState b, const PastOrder& past) {
    if (past.order < 0) std::swap(a, b);
    if (past.both_have_one) {
        const Day day = parse_day(past.settled).value_or(first_day);
        const auto take_over = [&](StreakState& streak, const StreakState& other) {
            streak.join(other.current, other.longest, day_from_key(other.last_practice.value_or("")), day);
        };
        const StreakState known = a;
        take_over(a, b);
        take_over(b, known);
    }
    return past.order == 0 ? richer(a, b) : a;
}

} // namespace

void PracticeLog::practise(WallDay today) {
    if (today.day < first_day) return;
    before.forget_days_ahead(today.day);
    const std::string day = day_text(today.day);
    if (day < before.last_practice) return;
    PracticeDay& entry = days[day];
    entry = {std::min<u8>(entry.sessions + 1, most_sessions), today.minutes_ahead};
    if (days.size() > most_days) settle_through(days.begin()->first);
}

void PracticeLog::set_weekly_target(u8 wanted, Day today) {
    targets.erase(targets.upper_bound(last_believable_day(today)), targets.end());
    TargetChange& change = targets[day_text(today)];
    change = {wanted, add_saturating(change.number, 1U)};
}

void PracticeLog::join(PracticeLog other, Day today) {
    if (today < first_day) return;
    before.forget_days_ahead(today);
    other.normalize();
    other.before.forget_days_ahead(today);
    if (!same_past(before, other.before)) {
        const auto pressure = before.pressure;
        const PastOrder order(before, other.before);
        settle_through(order.settled);
        other.settle_through(order.settled);
        before = joined(std::move(before), std::move(other.before), order);
        before.pressure = pressure;
    }
    for (const auto& [day, there] : other.days) {
        PracticeDay& here = days[day];
        here = {std::max(here.sessions, there.sessions), std::max(here.minutes_ahead, there.minutes_ahead)};
    }
    for (const auto& [day, change] : other.targets) {
        const auto [own, is_new] = targets.try_emplace(day, change);
        if (std::pair(own->second.number, change.target) < std::pair(change.number, own->second.target))
            own->second = change;
    }
    if (days.size() > most_days) settle_through(std::prev(days.end(), most_days + 1)->first);
}

void PracticeLog::normalize() {
    before.normalize();
    if (before.last_practice) before.last_practice->resize(day_text({}).size());
    const auto is_no_day = [](const auto& entry) { return !parse_day(entry.first); };
    std::erase_if(days, is_no_day);
    days.erase(days.begin(), days.lower_bound(before.last_practice.value_or("")));
    std::erase_if(targets, is_no_day);
    for (auto& [day, entry] : days) entry.sessions = std::min(entry.sessions, most_sessions);
}

void PracticeLog::settle_through(std::string day) { // not a reference: it may name a day that goes
    before = count_through(day);
    erase_through(days, day);
    erase_through(targets, day);
}

StreakState PracticeLog::count(WallDay today) const {
    PracticeLog arrived = *this;
    arrived.before.forget_days_ahead(today.day);
    if (today.minutes_ahead) arrived.days.try_emplace(day_text(today.day), 0, today.minutes_ahead);
    const std::string end = last_believable_day(today.day);
    StreakState streak = arrived.count_through(end);
    if (!targets.empty() && targets.rbegin()->first > end) // what was set is set
        streak.set_weekly_target(targets.rbegin()->second.target, today.day);
    return streak;
}

StreakState PracticeLog::count_through(const std::string& end) const {
    StreakState streak = before;
    auto change = targets.begin();
    const auto change_targets = [&](const std::string& day, bool is_over) {
        for (; change != targets.end() && change->first <= day; ++change) {
            const u8 target = change->second.target;
            // What the day earns by the easier target stays earned.
            if (!is_over && change->first == day && target > streak.weekly_target) return;
            streak.set_weekly_target(target, *parse_day(change->first));
        }
    };
    std::optional<i32> clock;
    for (const auto& [key, entry] : days) {
        if (key > end) break;
        const Day day = *parse_day(key);
        // Over the date line the calendar springs a day ahead: nobody could have practised on that one.
        if (clock && entry.minutes_ahead && *entry.minutes_ahead - *clock >= half_a_day)
            streak.days.try_emplace(day_text(day - one_day), StreakDay::Rest);
        if (entry.minutes_ahead) clock = entry.minutes_ahead;
        change_targets(key, false);
        for (int session = 0; session < entry.sessions; ++session) streak.record_practice(day);
    }
    change_targets(end, true);
    return streak;
}

} // namespace zorv
