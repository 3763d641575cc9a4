/*
 * Looks for known parts in the lower-cased port name and gives the lowest and highest note; the
 * first row that fits wins, so a name with both 61 and 25 gets 36 to 96.
 */
#include "midi/keyboard_size.hpp"

#include "base/text.hpp"

#include <utility>

namespace zorv {

std::optional<KeyRange> guess_keyboard_size(std::string_view port_name) {
    static constexpr std::pair<std::string_view, KeyRange> sizes[] = {
        {"88", {21, 108}}, {"76", {28, 103}}, {"73", {28, 103}}, {"61", {36, 96}},       {"49", {36, 84}},
        {"37", {48, 84}},  {"32", {48, 79}},  {"25", {48, 72}},  {"mpk mini", {48, 72}},
    };
    const std::string name = lower_ascii(port_name);
    for (const auto& [part, range] : sizes)
        if (name.find(part) != name.npos) return range;
    return {};
}

} // namespace zorv
