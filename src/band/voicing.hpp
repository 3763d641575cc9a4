#pragma once
// Which keys a chord is played on: close to those before, away from the learner's, and never muddy.

#include "band/request.hpp"
#include "band/style.hpp"

#include <bitset>

namespace zorv::band {

constexpr u8 lowest_chord_key = 45; // a tone below sounds like a bass

struct VoicingRequest {
    const BandChord& chord;
    Voicing voicing{};
    Register reg{};
    const BandInstrument& instrument;
    std::span<const u8> previous; // what the lane played before; may be empty
    std::span<const KeyRange> avoid;
    f32 centre_shift = 0;
    std::bitset<128> rough{}; // keys that would rub against the learner's
};

/// From the lowest key up. Empty when the instrument cannot play the chord.
std::vector<u8> voice_chord(const VoicingRequest& request);

struct VoicedChord {
    std::vector<u8> keys;  // from the lowest up; none when the instrument cannot play the chord
    std::vector<u8> whole; // also those for which the learner's leave no room
    bool is_among{};       // there was room only among the learner's keys
};

/// A row of chords, each beside the learner's keys if there is room: looking ahead, so that the hand need not
/// leap later. Only the first may name what was played before.
std::vector<VoicedChord> voice_chords(std::span<const VoicingRequest> requests);

/// Whether what is left of a chord no longer sounds like one: a tone and its octave, or tones far apart.
bool is_torn(std::span<const u8> keys);

/// Two telling tones of the chord, for where the learner leaves no room for more. Empty when there is none at
/// all.
std::vector<u8> voice_pair(const VoicingRequest& request);

/// The key of a pitch class that lies best: near the target, well in the instrument's range, and, if there is
/// a choice, away from the learner.
u8 pick_key(u8 pitch_class, f32 target, const BandInstrument& instrument, std::span<const KeyRange> avoid);

bool is_in_any(std::span<const KeyRange> ranges, int key);

} // namespace zorv::band
