#include "base/time.hpp"

#include "base/numbers.hpp"
#include "base/platform.hpp"

#include <fmt/format.h>

namespace zorv {

using namespace std::chrono;

namespace {

std::string clock_text(Instant instant, char between, std::string_view zone) {
    const Day day = floor<days>(instant);
    const hh_mm_ss time{instant - day};
    std::string text = fmt::format("{}{}{:02}:{:02}:{:02}", day_text(day), between, time.hours().count(),
                                   time.minutes().count(), time.seconds().count());
    const auto fraction = time.subseconds().count();
    if (fraction % 1000 != 0)
        text += fmt::format(".{:09}", fraction);
    else if (fraction % 1'000'000 != 0)
        text += fmt::format(".{:06}", fraction / 1000);
    else if (fraction != 0)
        text += fmt::format(".{:03}", fraction / 1'000'000);
    return text.append(zone);
}

/// Takes exactly `digits` digits off the text.
std::optional<int> take_number(std::string_view& text, std::size_t digits) {
    if (text.size() < digits || text[0] < '0' || text[0] > '9') return {};
    const auto number = parse_number<int>(text.substr(0, digits));
    text.remove_prefix(digits);
    return number;
}

bool take(std::string_view& text, std::string_view any_of) {
    if (text.empty() || any_of.find(text[0]) == any_of.npos) return false;
    text.remove_prefix(1);
    return true;
}

std::optional<Day> take_day(std::string_view& text) {
    const auto year = take_number(text, 4);
    if (!year || !take(text, "-")) return {};
    const auto month = take_number(text, 2);
    if (!month || !take(text, "-")) return {};
    const auto day = take_number(text, 2);
    if (!day) return {};
    const year_month_day date{std::chrono::year(*year), std::chrono::month(unsigned(*month)),
                              std::chrono::day(unsigned(*day))};
    if (!date.ok()) return {};
    return Day(date);
}

std::optional<nanoseconds> take_fraction(std::string_view& text) {
    i64 value = 0, unit = 100'000'000;
    bool any = false;
    for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1), any = true) {
        value += (text[0] - '0') * unit; // digits beyond the ninth add nothing
        unit /= 10;
    }
    if (!any) return {};
    return nanoseconds(value);
}

std::optional<minutes> take_offset(std::string_view& text) {
    if (text.empty()) return minutes(0);
    if (take(text, "Zz")) return minutes(0);
    const bool west = text[0] == '-';
    if (!take(text, "+-")) return {};
    const auto hour = take_number(text, 2);
    take(text, ":");
    const auto minute = take_number(text, 2);
    if (!hour || !minute || *hour > 23 || *minute > 59) return {};
    const minutes offset = hours(*hour) + minutes(*minute);
    return west ? -offset : offset;
}

} // namespace

Instant now() { return time_point_cast<nanoseconds>(system_clock::now()); }

std::string store_text(Instant instant) { return clock_text(instant, ' ', "+00:00"); }
std::string answer_text(Instant instant) { return clock_text(instant, 'T', "+00:00"); }
std::string bundle_text(Instant instant) { return clock_text(instant, 'T', "Z"); }

std::optional<Instant> parse_instant(std::string_view text) {
    const auto day = take_day(text);
    if (!day || !take(text, " Tt")) return {};
    const auto hour = take_number(text, 2);
    if (!hour || !take(text, ":")) return {};
    const auto minute = take_number(text, 2);
    if (!minute || !take(text, ":")) return {};
    const auto second = take_number(text, 2);
    if (!second || *hour > 23 || *minute > 59 || *second > 60) return {};
    nanoseconds fraction{0};
    if (take(text, ".")) {
        const auto read = take_fraction(text);
        if (!read) return {};
        fraction = *read;
    }
    const auto offset = take_offset(text);
    if (!offset || !text.empty()) return {};
    // Nanoseconds since 1970 hold the years 1678 to 2261.
    const year_month_day date(*day);
    if (date.year() < year(1678) || date.year() > year(2261)) return {};
    return Instant(*day) + hours(*hour) + minutes(*minute) + seconds(*second) + fraction - *offset;
}

Day utc_day(Instant instant) { return floor<days>(instant); }

WallDay wall_day(Instant instant) {
    const auto offset = platform::local_offset(floor<seconds>(instant));
    return {floor<days>(instant + offset), saturate<i32>(floor<minutes>(offset).count())};
}

std::string day_text(Day day) {
    const year_month_day date(day);
    return fmt::format("{:04}-{:02}-{:02}", int(date.year()), unsigned(date.month()), unsigned(date.day()));
}

std::optional<Day> parse_day(std::string_view text) {
    const auto day = take_day(text);
    return text.empty() ? day : std::nullopt;
}

int weekday_from_monday(Day day) { return int(weekday(day).iso_encoding()) - 1; }

IsoWeek iso_week(Day day) {
    // A week belongs to the year that holds its Thursday.
    const Day thursday = day + days(3 - weekday_from_monday(day));
    const year year = year_month_day(thursday).year();
    return {int(year), int((thursday - Day(year / January / 1)).count()) / 7 + 1};
}

} // namespace zorv
