/*
 * Keeps the chord qualities in one table, indexed by the enum, and answers from it in both
 * directions: from a quality to its tones or suffix, and back. The reverse lookups turn a position
 * in the table into a quality, so the rows must stand in the order of the enum.
 */
#include "core/chords.hpp"

#include "base/enum_table.hpp"

#include <algorithm>
#include <array>
#include <iterator>

namespace zorv {

namespace {

struct Row {
    std::string_view suffix;
    std::array<u8, 5> tones; // 0 stands first, and again where nothing is left
};

// clang-format off
constexpr EnumTable<ChordQuality, Row> rows{{
    {"",      {0, 4, 7}},
    {"m",     {0, 3, 7}},
    {"dim",   {0, 3, 6}},
    {"aug",   {0, 4, 8}},
    {"sus2",  {0, 2, 7}},
    {"sus4",  {0, 5, 7}},
    {"5",     {0, 7}},
    {"6",     {0, 4, 7, 9}},
    {"m6",    {0, 3, 7, 9}},
    {"7",     {0, 4, 7, 10}},
    {"maj7",  {0, 4, 7, 11}},
    {"m7",    {0, 3, 7, 10}},
    {"mmaj7", {0, 3, 7, 11}},
    {"m7b5",  {0, 3, 6, 10}},
    {"dim7",  {0, 3, 6, 9}},
    {"7sus4", {0, 5, 7, 10}},
    {"add9",  {0, 2, 4, 7}},
    {"9",     {0, 2, 4, 7, 10}},
    {"maj9",  {0, 2, 4, 7, 11}},
    {"m9",    {0, 2, 3, 7, 10}},
}};

struct Spelling {
    std::string_view suffix;
    ChordQuality quality;
};
using enum ChordQuality;
constexpr Spelling other_spellings[] = {
    {"M", Major},       {"maj", Major},   {"-", Minor},    {"min", Minor},       {"o", Diminished},   {"+", Augmented},
    {"sus", Sus4},      {"M7", Major7},   {"-7", Minor7},  {"min7", Minor7},     {"mM7", MinorMajor7},
    {"o7", Diminished7}, {"7sus", Dominant7Sus4},
};
// clang-format on

constexpr auto tone_sets = [] {
    // Major gives bits 0, 4 and 7, which is 1 + 16 + 128 = 145. The zeros that fill a row only set
    // the root's bit again.
    EnumTable<ChordQuality, u16> sets;
    for (const ChordQuality quality : enum_values<ChordQuality>)
        for (const u8 tone : rows[quality].tones) sets[quality] |= 1 << tone;
    return sets;
}();

} // namespace

std::span<const u8> chord_tones(ChordQuality quality) {
    const auto& tones = rows[quality].tones;
    // The search starts behind the root, itself a 0: a power chord yields two tones, and a full
    // row of five runs to the end. The span points into the static table.
    return {tones.begin(), std::find(tones.begin() + 1, tones.end(), 0)};
}

u16 chord_tone_set(ChordQuality quality) { return tone_sets[quality]; }

std::optional<ChordQuality> find_chord_quality(u16 tone_set) {
    // Only an exact match counts: a missing root or an extra tone finds nothing.
    const auto found = std::ranges::find(tone_sets, tone_set);
    if (found == tone_sets.end()) return {};
    return static_cast<ChordQuality>(found - tone_sets.begin());
}

std::string_view chord_suffix(ChordQuality quality) { return rows[quality].suffix; }

std::optional<ChordQuality> read_chord_suffix(std::string_view suffix) {
    const auto found = std::ranges::find(rows, suffix, &Row::suffix);
    if (found != rows.end()) return static_cast<ChordQuality>(found - rows.begin());
    // Case matters: "m7" was already found in the table as minor, while "M7" is found here as
    // major.
    const auto other = std::ranges::find(other_spellings, suffix, &Spelling::suffix);
    if (other != std::end(other_spellings)) return other->quality;
    return {};
}

} // namespace zorv
