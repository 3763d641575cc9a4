/*
 * Checks how chord symbols become a root, a quality and an optional bass, and how a scale degree
 * becomes a distance in semitones above the chord's root. Pitch classes count from C as 0, and a
 * key is written as a minor flag and its tonic.
 */
#include "band/chords.hpp"

#include <gtest/gtest.h>

using namespace zorv;
using namespace zorv::band;
using enum ChordQuality;

// Accidentals wrap around the octave: Cb is 0 - 1, so 11, and B# is 11 + 1, so 0. Outer white
// space is dropped, even a no-break space.
TEST(BandChords, ReadsSymbols) {
    constexpr std::optional<u8> none;
    const struct {
        const char* text;
        u8 root;
        ChordQuality quality;
        std::optional<u8> bass;
    } chords[] = {
        {"C", 0, Major, none},           {"CM", 0, Major, none},         {"Cmaj", 0, Major, none},
        {"F#m7", 6, Minor7, none},       {"Bbmaj7/F", 10, Major7, 5},    {"Eb7sus4", 3, Dominant7Sus4, none},
        {" Am7\u00a0", 9, Minor7, none}, {"Cb/B#", 11, Major, 0},        {"A-7", 9, Minor7, none},
        {"Bo7", 11, Diminished7, none},  {"EmM7", 4, MinorMajor7, none}, {"G+", 7, Augmented, none},
    };
    for (const auto& [text, root, quality, bass] : chords) {
        const auto chord = parse_chord_symbol_with_bass(text);
        ASSERT_TRUE(chord) << text;
        EXPECT_EQ(chord->root, root) << text;
        EXPECT_EQ(chord->quality, quality) << text;
        EXPECT_EQ(chord->bass, bass) << text;
    }
    for (const char* text : {"", "c", "H7", "C7/Bm", "Cmaj7 /E", "Cmaj13", "A m7", "C/E/G", "C/", "Cbb"})
        EXPECT_FALSE(parse_chord_symbol_with_bass(text)) << text;
}

// The chord decides first: a sixth is 9 over MinorSixth even in C minor. Otherwise the key does:
// over C the fourth in G major is F sharp, 6. A third or seventh that the chord lacks may become
// the octave, 12.
TEST(BandChords, DegreesFollowTheChordThenTheKey) {
    const BandKey c_major, c_minor{true, 0};
    const struct {
        ChordQuality quality;
        u8 degree;
        BandKey key;
        u8 interval;
    } cases[] = {
        {Major, 6, c_major, 9},   {Major, 6, c_minor, 8},    {MinorSixth, 6, c_minor, 9},
        {Power, 3, c_major, 12},  {Major, 7, c_major, 12},   {Sus2, 3, c_major, 2},
        {Sus4, 3, c_major, 5},    {Sixth, 7, c_major, 9},    {Augmented, 5, c_major, 8},
        {Major, 2, {true, 4}, 2}, {Major, 2, {false, 8}, 1}, {Major, 4, {false, 7}, 6},
    };
    for (const auto& [quality, degree, key, interval] : cases)
        EXPECT_EQ(chord_degree_interval({.quality = quality}, degree, key), interval)
            << int(quality) << " degree " << int(degree);
    // The scale of C minor has its sixth at 8; a line takes 10 instead.
    EXPECT_EQ(line_interval({.quality = Minor}, 6, c_minor), 10) << "a line does not rest on a minor sixth";
}
