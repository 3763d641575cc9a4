#pragma once
// Reads styles from their recipes. content/band/README.md tells how they are written.

#include "band/style.hpp"
#include "base/result.hpp"

namespace zorv::band {

/// The styles of one file in its order, or all its errors, a line each.
Result<std::vector<Style>, std::string> parse_backing_recipes(std::string_view text,
                                                              std::string_view file = "styles.txt");

} // namespace zorv::band
