#pragma once
// What a composed piece may ask of its player. The names of a course's skills say where these are taught.

#include "base/types.hpp"

#include <initializer_list>

namespace zorv {

enum class Skill : u8 {
    // All instruments: rhythm, keys and harmony.
    Eighths,
    DottedQuarters,
    Syncopation,
    Sixteenths,
    Swing,
    ThreeFour,
    SixEight,
    Skips, // in a melody, beyond steps
    MinorKeys,
    MoreKeys, // one sharp or flat and a few more
    AllKeys,
    Sevenths,
    BluesScale,
    Bossa,
    // Piano.
    WhiteKeys, // the right hand at C; without it there are black keys only
    LeftHand,
    HandsTogether,
    CScale, // a hand that moves beyond five notes
    Triads,
    Alberti,
    Inversions,
    TwoVoices,
    Stride,
    LeftOctaves,
    // Strings.
    Fretted,    // beyond open strings
    LowStrings, // melodies on all strings of the guitar
    ChordEm,
    ChordD,
    ChordA,
    ChordE,
    ChordG,
    ChordAm,
    ChordC,
    ChordDm,
    ChordF,
    Arpeggio,
    PowerChords,
    Positions, // up to the ninth fret
    Barre,
    HighNeck,
    // Bass lines.
    Fifths,
    Octaves,
    Approaches, // a last note that leads to the next chord
    Walking,
    ShortNotes,
};

class SkillSet {
public:
    constexpr SkillSet() = default;
    constexpr SkillSet(std::initializer_list<Skill> skills) {
        for (const Skill skill : skills) bits_ |= bit(skill);
    }
    constexpr bool has(Skill skill) const { return bits_ & bit(skill); }
    constexpr bool has_all(SkillSet skills) const { return (skills.bits_ & ~bits_) == 0; }
    constexpr SkillSet& operator|=(SkillSet other) { return bits_ |= other.bits_, *this; }
    constexpr SkillSet& operator&=(SkillSet other) { return bits_ &= other.bits_, *this; }
    constexpr bool operator==(const SkillSet&) const = default;

private:
    static constexpr u64 bit(Skill skill) { return u64{1} << static_cast<u8>(skill); }

    u64 bits_{};
};

} // namespace zorv
