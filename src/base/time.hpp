#pragma once
// Points in time are UTC, days are calendar days without a place: the caller says whose day it is.

#include "base/types.hpp"

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace zorv {

using Instant = std::chrono::sys_time<std::chrono::nanoseconds>;
using Day = std::chrono::sys_days;

Instant now();

// The fraction has 0, 3, 6 or 9 digits: the fewest that hold it.
std::string store_text(Instant instant);  // 2025-03-01 14:05:09.123+00:00, orders as text
std::string answer_text(Instant instant); // 2025-03-01T14:05:09.123+00:00
std::string bundle_text(Instant instant); // 2025-03-01T14:05:09.123Z
/// Reads all three forms, any offset, and no offset as UTC.
std::optional<Instant> parse_instant(std::string_view text);

Day utc_day(Instant instant);
std::string day_text(Day day); // 2025-03-01
std::optional<Day> parse_day(std::string_view text);

/// The learner's own day, with the time zone of the clock that showed it, where that is known.
struct WallDay {
    Day day;
    std::optional<i32> minutes_ahead; // of UTC

    WallDay(Day day, std::optional<i32> minutes_ahead = {}) : day(day), minutes_ahead(minutes_ahead) {}
};
WallDay wall_day(Instant instant);

struct IsoWeek {
    int year;
    int week; // 1 to 53
    bool operator==(const IsoWeek&) const = default;
};
IsoWeek iso_week(Day day);
/// 0 is Monday.
int weekday_from_monday(Day day);

} // namespace zorv
