#pragma once
// The chords that each style is fond of, as Roman numerals: "I vi IV/V I" is four bars.

#include "compose/sketch.hpp"

#include <string_view>

namespace zorv {

struct RomanChord {
    u8 above_tonic{}; // semitones
    ChordQuality quality{};
    bool operator==(const RomanChord&) const = default;
};
/// Lower case is minor; a "b" in front lowers it; "7", "maj7", "h7" (half-diminished) and "o" may follow.
RomanChord read_roman_chord(std::string_view text, bool minor);

/// The keys in which some songs of this style go with a newcomer's few notes. Empty for all others.
std::vector<Key> newcomers_keys(PracticeStyle style, const PieceRequest& request);

/// One text for each bar: a chord, or two parted by "/".
std::vector<std::string_view> choose_bars(std::span<const PhrasePlan> phrases, PracticeStyle style, Key key,
                                          const PieceRequest& request, Dice& dice);

} // namespace zorv
