#pragma once
// Chord symbols, and the notes that a chord and its key have for a melody.

#include "band/request.hpp"

#include <string_view>

namespace zorv::band {

/// "Bbmaj7/F", with any usual spelling of the quality; its tick stays 0.
std::optional<BandChord> parse_chord_symbol_with_bass(std::string_view text);

/// Whether a key, or a pitch class, lies in the scale: major or natural minor.
bool in_scale(int key, BandKey scale);
/// Whether it is the chord's bass or one of its tones.
bool is_chord_tone(int key, const BandChord& chord);

/// Semitones from the chord's root up to a scale degree, 2 to 8: the chord's own tone where it has one.
u8 chord_degree_interval(const BandChord& chord, u8 degree, BandKey key);
/// For lines that go up and down. A minor sixth wants to sink: they take the seventh in its place.
u8 line_interval(const BandChord& chord, u8 degree, BandKey key);

/// The tones by their role. A fourth can stand for the third, a sixth for the seventh.
std::optional<u8> third_of(ChordQuality quality);
std::optional<u8> fifth_of(ChordQuality quality);
std::optional<u8> seventh_of(ChordQuality quality);

} // namespace zorv::band
