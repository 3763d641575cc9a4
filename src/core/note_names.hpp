#pragma once
// Names for what is sounding: notes, chords, and the note nearest to a frequency.

#include "base/types.hpp"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace zorv {

std::string_view pitch_class_name(u8 pitch); // "C#"; sharps only
std::string midi_note_name(u8 pitch);        // "C#4"; 60 is C4

/// "Am7", or "C/E" with another note than the root in the bass.
std::optional<std::string> name_chord(std::span<const u8> pitches);
/// What follows the root's name if the set (bit k: pitch class k) is a chord on this root; "" for major.
std::optional<std::string_view> chord_quality_suffix(u8 root, u16 pitch_classes);

struct NearestPitch {
    u8 pitch{};
    f64 cents{}; // how far the frequency lies above it
};
NearestPitch frequency_to_midi(f64 hz);
f64 midi_to_frequency(f64 pitch);

} // namespace zorv
