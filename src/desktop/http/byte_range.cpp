#include "desktop/http/byte_range.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>
#include <limits>

namespace zorv {

namespace {

/// None when it is no number. One that is too large lies behind the end of every file.
std::optional<u64> read_position(std::string_view digits) {
    u64 position{};
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), position);
    if (digits.empty() || end != digits.end()) return {};
    return error == std::errc{} ? position : std::numeric_limits<u64>::max();
}

} // namespace

Response cut_to_range(Response whole, std::string_view range) {
    whole.headers.emplace_back("Accept-Ranges", "bytes");
    const auto unit = split_once(range, '=');
    const auto ends = unit ? split_once(unit->after, '-') : std::nullopt;
    if (!ends || !equal_ignoring_case(unit->before, "bytes")) return whole;
    const auto from = read_position(ends->before), to = read_position(ends->after);
    const bool is_tail = ends->before.empty() && to;                  // "-500": the last 500 bytes
    const bool is_part = from && (ends->after.empty() || to >= from); // "500-" or "500-999"
    if (!is_tail && !is_part) return whole;

    const u64 size = whole.body.size();
    const u64 first = is_tail ? size - std::min(*to, size) : *from;
    if (first >= size) return {416, "", "", {{"Content-Range", fmt::format("bytes */{}", size)}}};
    const u64 last = is_tail ? size - 1 : std::min(to.value_or(size), size - 1);
    whole.status = 206;
    whole.headers.emplace_back("Content-Range", fmt::format("bytes {}-{}/{}", first, last, size));
    whole.body = whole.body.substr(first, last - first + 1);
    return whole;
}

} // namespace zorv
