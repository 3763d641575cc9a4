#include "core/note_names.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace zorv {
namespace {

std::string chord(std::vector<u8> pitches) { return name_chord(pitches).value_or("none"); }

TEST(Chords, AreNamedFromTheBassUp) {
    EXPECT_EQ(chord({60, 64, 67}), "C");
    EXPECT_EQ(chord({57, 60, 64, 67}), "Am7"); // not C6
    EXPECT_EQ(chord({79, 60, 76, 72}), "C");
    EXPECT_EQ(chord({64, 67, 72}), "C/E");
    EXPECT_EQ(chord({67, 72, 74, 77}), "G7sus4");
    EXPECT_EQ(chord({60, 67}), "none");
    EXPECT_EQ(chord({60, 61, 62}), "none");
    EXPECT_EQ(chord({}), "none");
}

TEST(Notes, AreNamedWithOctave) {
    EXPECT_EQ(midi_note_name(61), "C#4");
    EXPECT_EQ(midi_note_name(11), "B-1");
    EXPECT_EQ(midi_note_name(127), "G9");
}

TEST(Notes, AreFoundFromAFrequency) {
    EXPECT_EQ(frequency_to_midi(440).pitch, 69);
    EXPECT_EQ(frequency_to_midi(440).cents, 0);
    EXPECT_NEAR(frequency_to_midi(450).cents, 38.9, 0.1);
    EXPECT_EQ(frequency_to_midi(20'000).pitch, 127);
    EXPECT_GT(frequency_to_midi(20'000).cents, 50);
    for (const f64 silence : {0.0, -1.0, std::numeric_limits<f64>::quiet_NaN()})
        EXPECT_EQ(frequency_to_midi(silence).pitch, 0);
}

} // namespace
} // namespace zorv
