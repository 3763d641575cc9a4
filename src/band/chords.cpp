/*
 * Reads chord symbols into a root, a bass and a quality, and tells which notes belong to a chord
 * or a key. Parsing takes the root first, then cuts off a bass after a slash and hands the rest to
 * the suffix reader; if one part fails, the whole result is empty. The lookups keep no state and
 * test bits that count semitones from the tonic or the root.
 */
#include "band/chords.hpp"

#include "base/text.hpp"
#include "curriculum/notation.hpp"

#include <algorithm>

namespace zorv::band {

namespace {

struct Root {
    u8 pitch_class;
    std::string_view rest;
};

std::optional<Root> parse_root(std::string_view text) {
    // The added 12 brings a spelling below C back into range: a semitone of -1 becomes 11.
    const auto name = read_note_name(text, 1);
    if (!name) return {};
    return Root{static_cast<u8>((name->semitone + 12) % 12), name->rest};
}

std::optional<u8> first_tone(ChordQuality quality, u8 low, u8 high) {
    for (const u8 tone : chord_tones(quality))
        if (tone >= low && tone <= high) return tone;
    return {};
}

} // namespace

std::optional<BandChord> parse_chord_symbol_with_bass(std::string_view text) {
    const auto root = parse_root(trim(text));
    if (!root) return {};
    BandChord chord{.root = root->pitch_class};
    std::string_view suffix = root->rest;
    if (const auto slash = split_once(suffix, '/')) {
        const auto bass = parse_root(slash->after);
        // Nothing may follow the bass name, so "C/Gm" is refused.
        if (!bass || !bass->rest.empty()) return {};
        chord.bass = bass->pitch_class;
        suffix = slash->before;
    }
    const auto quality = read_chord_suffix(suffix);
    if (!quality) return {};
    chord.quality = *quality;
    return chord;
}

bool in_scale(int key, BandKey scale) {
    constexpr u16 major = 0b101010110101, minor = 0b010110101101;
    // The sum must not be negative, so a key may lie at most 12 below the tonic.
    return (scale.minor ? minor : major) >> ((key + 12 - scale.tonic) % 12) & 1;
}

bool is_chord_tone(int key, const BandChord& chord) {
    return key % 12 == chord.sounding_bass() ||
           (chord_tone_set(chord.quality) >> ((key + 12 - chord.root) % 12) & 1);
}

std::optional<u8> third_of(ChordQuality quality) { return first_tone(quality, 3, 5); }
std::optional<u8> fifth_of(ChordQuality quality) { return first_tone(quality, 6, 8); }
std::optional<u8> seventh_of(ChordQuality quality) { return first_tone(quality, 9, 11); }

u8 chord_degree_interval(const BandChord& chord, u8 degree, BandKey key) {
    const auto first_in_key = [&](u8 usual, u8 other) {
        // The other interval wins only if the usual one leaves the key and the other does not. The
        // second over E in C major: 4 + 2 is outside, 4 + 1 is inside, so 1.
        return !in_scale(chord.root + usual, key) && in_scale(chord.root + other, key) ? other : usual;
    };
    switch (degree) {
    case 2: return first_in_key(2, 1);
    case 3:
        // Its 2 lies outside the range that third_of searches.
        if (chord.quality == ChordQuality::Sus2) return 2;
        return third_of(chord.quality).value_or(12);
    case 4: return first_in_key(5, 6);
    case 5: return fifth_of(chord.quality).value_or(7);
    case 6: return chord_tone_set(chord.quality) >> 9 & 1 ? 9 : first_in_key(9, 8);
    case 7: return seventh_of(chord.quality).value_or(12);
    case 8: return 12;
    default: return 0;
    }
}

u8 line_interval(const BandChord& chord, u8 degree, BandKey key) {
    constexpr u8 minor_sixth = 8, minor_seventh = 10;
    const u8 interval = chord_degree_interval(chord, degree, key);
    return degree == 6 && interval == minor_sixth ? minor_seventh : interval;
}

} // namespace zorv::band
