#pragma once

#include "base/types.hpp"

#include <optional>
#include <string_view>

namespace zorv {

struct KeyRange {
    u8 lowest, highest;
    bool operator==(const KeyRange&) const = default;
};

/// Most keyboards tell their number of keys in their name.
std::optional<KeyRange> guess_keyboard_size(std::string_view port_name);

} // namespace zorv
