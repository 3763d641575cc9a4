/*
 * Checks a table that is indexed by the values of an enum, some of it at compile time.
 */
#include "base/enum_table.hpp"

#include <gtest/gtest.h>

#include <numeric>

namespace zorv {
namespace {

enum class Season : u8 { Spring, Summer, Autumn, Winter };
struct Weather {
    int degrees;
    std::string_view sky;
};
constexpr EnumTable<Season, Weather> weather{{{14, "mixed"}, {27, "blue"}, {12, "grey"}, {1, "white"}}};

static_assert(enum_count<Season> == 4 && enum_values<Season>.back() == Season::Winter);

TEST(EnumTable, HasARowForEachValue) {
    EXPECT_EQ(weather[Season::Autumn].sky, "grey");
    // Rows without given contents must start at 0, or the sum below would not be 1.
    EnumTable<Season, int> counts;
    ++counts[Season::Winter];
    EXPECT_EQ(std::accumulate(counts.begin(), counts.end(), 0), 1);
}

} // namespace
} // namespace zorv
