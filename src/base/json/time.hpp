#pragma once
// Days and times in JSON: 2025-03-01 and 2025-03-01T14:05:09.123Z. A time without an offset could mean any
// hour.

#include "base/json/record.hpp"
#include "base/time.hpp"

namespace zorv::json {

template <> struct TextForm<Day> {
    static std::optional<Day> parse(std::string_view text) { return parse_day(text); }
    static std::string text(Day day) { return day_text(day); }
};

template <> struct TextForm<Instant> {
    static std::optional<Instant> parse(std::string_view text) {
        const bool has_offset = text.find_first_of("Zz+-", day_text({}).size()) != text.npos;
        return has_offset ? parse_instant(text) : std::nullopt;
    }
    static std::string text(Instant instant) { return bundle_text(instant); }
};

} // namespace zorv::json
