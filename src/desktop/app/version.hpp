#pragma once

#include <string_view>

namespace zorv {

constexpr std::string_view app_version = "1.0.0";

} // namespace zorv
