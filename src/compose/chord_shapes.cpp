/*
 * Finds strings and frets for a chord. chord_shape asks semitones_up whether standard tuning was
 * moved as a whole; if so, it moves the root back and searches the open shapes, then the barres.
 * For other tunings find_shape searches the neck itself. power_chord works from the pitches of the
 * strings in either case. An empty shape means that nothing fitted, and callers have to expect it.
 */
#include "compose/chord_shapes.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum ChordQuality;

constexpr i8 x = -1;             // silent
using Frets = std::array<i8, 6>; // from the lowest string up

// A row counts only for a player with the skill in `taught`; `root` is a pitch class with C as 0.
struct OpenShape {
    ChordQuality quality;
    Skill taught;
    u8 root;
    Frets frets;
};
// clang-format off
constexpr OpenShape open_shapes[] = {
    {Minor,     Skill::ChordEm,  4,  {0, 2, 2, 0, 0, 0}},
    {Minor,     Skill::ChordAm,  9,  {x, 0, 2, 2, 1, 0}},
    {Major,     Skill::ChordD,   2,  {x, x, 0, 2, 3, 2}},
    {Major,     Skill::ChordC,   0,  {x, 3, 2, 0, 1, 0}},
    {Major,     Skill::ChordG,   7,  {3, 2, 0, 0, 0, 3}},
    {Major,     Skill::ChordE,   4,  {0, 2, 2, 1, 0, 0}},
    {Major,     Skill::ChordA,   9,  {x, 0, 2, 2, 2, 0}},
    {Minor,     Skill::ChordDm,  2,  {x, x, 0, 2, 3, 1}},
    {Major,     Skill::ChordF,   5,  {x, x, 3, 2, 1, 1}},
    {Dominant7, Skill::Sevenths, 0,  {x, 3, 2, 3, 1, 0}},
    {Dominant7, Skill::Sevenths, 7,  {3, 2, 0, 0, 0, 1}},
    {Dominant7, Skill::Sevenths, 2,  {x, x, 0, 2, 1, 2}},
    {Dominant7, Skill::Sevenths, 9,  {x, 0, 2, 0, 2, 0}},
    {Dominant7, Skill::Sevenths, 4,  {0, 2, 0, 1, 0, 0}},
    {Dominant7, Skill::Sevenths, 11, {x, 2, 1, 2, 0, 2}},
    {Minor7,    Skill::Sevenths, 9,  {x, 0, 2, 0, 1, 0}},
    {Minor7,    Skill::Sevenths, 4,  {0, 2, 0, 0, 0, 0}},
    {Minor7,    Skill::Sevenths, 2,  {x, x, 0, 2, 1, 1}},
    {Major7,    Skill::Sevenths, 0,  {x, 3, 2, 0, 0, 0}},
    {Major7,    Skill::Sevenths, 5,  {x, x, 3, 2, 1, 0}},
    {Major7,    Skill::Sevenths, 9,  {x, 0, 2, 1, 2, 0}},
    {Major7,    Skill::Sevenths, 2,  {x, x, 0, 2, 2, 2}},
    {Major7,    Skill::Sevenths, 7,  {3, x, 0, 0, 0, 2}},
};

constexpr u8 e_string = 40, a_string = 45;
struct BarreShape {
    u8 open; // the string of the root
    ChordQuality quality;
    Frets frets; // above the barre
};
constexpr BarreShape barre_shapes[] = {
    {e_string, Major,           {0, 2, 2, 1, 0, 0}},
    {e_string, Minor,           {0, 2, 2, 0, 0, 0}},
    {e_string, Dominant7,       {0, 2, 0, 1, 0, 0}},
    {e_string, Minor7,          {0, 2, 0, 0, 0, 0}},
    {a_string, Major,           {x, 0, 2, 2, 2, 0}},
    {a_string, Minor,           {x, 0, 2, 2, 1, 0}},
    {a_string, Dominant7,       {x, 0, 2, 0, 2, 0}},
    {a_string, Minor7,          {x, 0, 2, 0, 1, 0}},
    {a_string, Major7,          {x, 0, 2, 1, 2, 0}},
    {a_string, HalfDiminished7, {x, 0, 1, 0, 1, x}},
};
// clang-format on

ChordShape shape_of(const Frets& frets, int barre) {
    // Silent strings are left out. {x, 0, 2, 2, 1, 0} with a barre at 3 gives frets 3, 5, 5, 4, 3
    // on strings 5 to 1.
    ChordShape shape;
    for (std::size_t i = 0; i < frets.size(); ++i)
        if (frets[i] != x) shape.push_back({static_cast<u8>(6 - i), static_cast<u8>(frets[i] + barre)});
    return shape;
}

// Leaves out the seventh. Triads come back unchanged, so for them the second search merely repeats
// the first.
ChordQuality simpler(ChordQuality quality) {
    switch (quality) {
    case Dominant7:
    case Major7: return Major;
    case Minor7: return Minor;
    case HalfDiminished7: return Diminished;
    default: return quality;
    }
}

ChordShape open_shape(u8 root, ChordQuality quality, SkillSet skills) {
    for (const OpenShape& shape : open_shapes)
        if (shape.root == root && shape.quality == quality && skills.has(shape.taught))
            return shape_of(shape.frets, 0);
    return {};
}

ChordShape barre_shape(u8 root, ChordQuality quality) {
    const BarreShape* best = nullptr;
    int lowest = 10;
    for (const BarreShape& shape : barre_shapes) {
        // For F, root 5, the low string gives 25 % 12 = 1 and the next one 20 % 12 = 8, so fret 1
        // wins. 0 would be no barre, and `lowest` keeps all below fret 10.
        const int barre = (root + 60 - shape.open) % 12;
        if (shape.quality != quality || barre == 0 || barre >= lowest) continue;
        best = &shape;
        lowest = barre;
    }
    return best ? shape_of(best->frets, lowest) : ChordShape{};
}

/// Four fingers and the first three frets.
ChordShape find_shape(const SketchChord& chord, const GuitarTuning& tuning) {
    const auto& open = tuning.open_midi;
    const auto string_number = [&](std::size_t i) { return static_cast<u8>(open.size() - i); };
    // Leaves room for three strings. The first one with the root within three frets decides: if
    // its grip fails, no other is tried.
    for (std::size_t root = 0; root + 2 < open.size(); ++root) {
        const int root_fret = (chord.root + 120 - open[root]) % 12;
        if (root_fret > 3) continue;
        ChordShape shape = {{string_number(root), static_cast<u8>(root_fret)}};
        int fingers = root_fret > 0;
        for (std::size_t i = root + 1; i < open.size(); ++i) {
            // With the lowest string at 38 and the others as in standard tuning, D major becomes
            // 0, 0, 0, 2, 3, 2.
            int fret = 0;
            while (fret <= 3 && !holds(chord.tones, open[i] + fret)) ++fret;
            // No gaps: the first string without a chord tone in reach, or in need of a fifth
            // finger, ends the grip.
            if (fret > 3 || (fret > 0 && fingers == 4)) break;
            fingers += fret > 0;
            shape.push_back({string_number(i), static_cast<u8>(fret)});
        }
        return shape.size() >= 3 ? shape : ChordShape{};
    }
    return {};
}

} // namespace

std::optional<int> semitones_up(const GuitarTuning& tuning) {
    const auto& open = tuning.open_midi;
    const auto& standard = default_tuning(InstrumentKind::Guitar).open_midi;
    if (open.empty()) return {};
    // The lowest string sets the distance, and the others must agree with it. A semitone down
    // gives -1.
    const int up = open.front() - standard.front();
    const auto is_moved = [&](u8 pitch, u8 usual) { return pitch == usual + up; };
    return std::ranges::equal(open, standard, is_moved) ? std::optional(up) : std::nullopt;
}

ChordShape chord_shape(const SketchChord& chord, SkillSet skills, const GuitarTuning& tuning) {
    const auto up = semitones_up(tuning);
    if (!up) return find_shape(chord, tuning);
    // The root as the fingers know it: on a guitar two semitones down, D is gripped as E, (2 + 120
    // + 2) % 12 = 4.
    const auto root = static_cast<u8>((chord.root + 120 - *up) % 12);
    // A simplified open shape goes before an exact barre: who knows ChordF gets a plain F for F7.
    for (const ChordQuality quality : {chord.quality, simpler(chord.quality)})
        if (auto shape = open_shape(root, quality, skills); !shape.empty()) return shape;
    if (!skills.has(Skill::Barre)) return {};
    for (const ChordQuality quality : {chord.quality, simpler(chord.quality)})
        if (auto shape = barre_shape(root, quality); !shape.empty()) return shape;
    return {};
}

ChordShape power_chord(u8 root, bool with_octave, const GuitarTuning& tuning) {
    const auto& open = tuning.open_midi;
    ChordShape best;
    // Tries both low strings and keeps the lower fret: in standard tuning C lies at 8 or 3, so it
    // becomes 3, 5, 5.
    for (std::size_t j = 0; j < 2 && j + 2 < open.size(); ++j) {
        const int fret = (root + 120 - open[j]) % 12;
        if (fret >= 10) continue;
        ChordShape shape = {{static_cast<u8>(open.size() - j), static_cast<u8>(fret)}};
        for (const int above : {7, 12}) {
            if (above == 12 && !with_octave) continue;
            const std::size_t string = j + shape.size();
            const int other = open[j] + fret + above - open[string];
            // A note out of reach ends the try, and `is_whole` then drops the unfinished shape.
            if (other < 0 || other > 12 || std::abs(other - fret) > 3) break;
            shape.push_back({static_cast<u8>(open.size() - string), static_cast<u8>(other)});
        }
        const bool is_whole = shape.size() == (with_octave ? 3u : 2u);
        if (is_whole && (best.empty() || fret < best.front().fret)) best = std::move(shape);
    }
    return best;
}

} // namespace zorv
