#pragma once
// The chord qualities that lessons, practice pieces and the band share: how they are written, and what
// sounds.

#include "base/types.hpp"

#include <optional>
#include <span>
#include <string_view>

namespace zorv {

enum class ChordQuality : u8 {
    Major,
    Minor,
    Diminished,
    Augmented,
    Sus2,
    Sus4,
    Power,
    Sixth,
    MinorSixth,
    Dominant7,
    Major7,
    Minor7,
    MinorMajor7,
    HalfDiminished7,
    Diminished7,
    Dominant7Sus4,
    Add9,
    Dominant9,
    Major9,
    Minor9
};
/// Semitones above the root, ascending. Ninths stand inside the octave, as 2.
std::span<const u8> chord_tones(ChordQuality quality);
/// The same as a set: bit k for k semitones above the root.
u16 chord_tone_set(ChordQuality quality);
/// Which quality sounds like this set.
std::optional<ChordQuality> find_chord_quality(u16 tone_set);

/// The suffix behind the root, as lessons write it: "m7b5".
std::string_view chord_suffix(ChordQuality quality);
/// Any usual spelling: "maj7" and "M7" are one chord.
std::optional<ChordQuality> read_chord_suffix(std::string_view suffix);

} // namespace zorv
