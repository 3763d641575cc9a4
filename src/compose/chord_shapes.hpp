#pragma once
// How a guitarist grips a chord: open shapes as they are taught, then barres, then what another tuning
// allows.

#include "compose/sketch.hpp"

namespace zorv {

/// From the lowest string that sounds upwards; empty where no shape is known.
using ChordShape = std::vector<StringPosition>;

/// By how many semitones the whole guitar is tuned above standard: then all is gripped as ever, and sounds so
/// much higher. None for other tunings.
std::optional<int> semitones_up(const GuitarTuning& tuning);

ChordShape chord_shape(const SketchChord& chord, SkillSet skills, const GuitarTuning& tuning);
/// Root and fifth, and the octave if wanted.
ChordShape power_chord(u8 root, bool with_octave, const GuitarTuning& tuning);

} // namespace zorv
