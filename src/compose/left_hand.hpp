#pragma once
// What a pianist's left hand does with a chord.

#include "compose/sketch.hpp"

namespace zorv {

using Voicing = std::vector<u8>; // ascending

/// With a `previous` voicing, the inversion that is nearest to it. Its lowest note rather leaves out the note
/// that the tune sings, if that is told.
Voicing voice_chord(const SketchChord& chord, bool with_seventh, const Voicing* previous,
                    std::optional<u8> sung = {});

enum class Texture : u8 {
    HeldRoot,
    RootAndFifth,
    OpenFifth,
    BrokenQuarters,
    Block,
    AlbertiBass,
    OomPah,
    BrokenEighths,
    BoomChick,
    Shuffle,
    Dotted,
    Walking,
    ScaleWalk,
    Stride,
    RollingTenths,
    RootAndFifths, // in three
    RockingFifth,  // in six
    LeadingOn,     // a held root, and on the last beat a step to the next one
    Boogie,        // in quarters up to the sixth
    Waltz,         // an oom-pah whose chords never growl
};

struct Stroke {
    u64 start{}, duration{}; // ticks from the start of the chord
    Voicing pitches;
};
/// Where single bass notes lie: the roots from the lowest key on, their fifths up to the highest.
struct BassRange {
    u8 lowest = 41, highest = 64;
};
/// The roots of a key's usual chords around its tonic, so that a hand hardly has to move.
BassRange around_tonic(u8 tonic);

/// `scale` is what a scale walk goes through.
std::vector<Stroke> accompany(Texture texture, const SketchChord& chord, const SketchChord& next,
                              const Voicing& voicing, PitchClasses scale, BassRange range = {});

} // namespace zorv
