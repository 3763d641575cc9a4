#include "core/instrument.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

TEST(Instruments, AreReadFromText) {
    EXPECT_EQ(parse_instrument(" Guitar\n"), InstrumentKind::Guitar);
    EXPECT_EQ(parse_instrument("drums"), std::nullopt);
    EXPECT_EQ(parse_instrument(""), std::nullopt);
}

TEST(Tunings, FallBackToTheStandardOne) {
    using enum InstrumentKind;
    EXPECT_EQ(tuning_by_id(Guitar, "dadgad").open_midi, (std::vector<u8>{38, 45, 50, 55, 57, 62}));
    EXPECT_EQ(tuning_by_id(Guitar, "DADGAD").id, "standard");
    EXPECT_EQ(tuning_by_id(Bass, "drop_d").id, "bass_standard");
    EXPECT_TRUE(tunings(Piano).empty());

    const GuitarTuning& five = tuning_by_id(Bass, "bass_five_string");
    EXPECT_EQ(tuning_for_open_strings(Bass, five), five);
    EXPECT_EQ(tuning_for_open_strings(Bass, {"x", "X", {40, 45, 50, 55}}).id, "bass_standard");
    EXPECT_EQ(tuning_for_open_strings(Guitar, {"x", "X", {40, 45, 50}}).id, "standard");
}

TEST(Tunings, NumberTheStringsFromTheHighest) {
    const GuitarTuning& standard = default_tuning(InstrumentKind::Guitar);
    EXPECT_EQ(open_midi_for_string(standard, 1), 64);
    EXPECT_EQ(open_midi_for_string(standard, 6), 40);
    EXPECT_EQ(open_midi_for_string(standard, 7), std::nullopt);
    EXPECT_EQ(open_midi_for_string(standard, 0), std::nullopt);
    EXPECT_EQ(lowest_position(standard, 62), (StringPosition{2, 3}));
    EXPECT_EQ(lowest_position(standard, 39), std::nullopt);
    EXPECT_EQ(lowest_position(standard, 80, 12), std::nullopt);
}

} // namespace
} // namespace zorv
