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
    std::span<const KeyRange> avoid{}; // the learner's
    std::bitset<128> taken{};          // what will be left out when the chord is played
    f32 centre_shift = 0;
};

/// The keys of a row of chords for one hand, each from the lowest up; none for a chord that the instrument
/// cannot play. The hand looks ahead for a place beside the learner's where it can stay. For a moment it
/// rather plays two tones, or among the learner's keys, than leap there and back.
std::vector<std::vector<u8>> voice_chords(std::span<const VoicingRequest> requests,
                                          std::span<const u8> before = {});

/// The key of a pitch class that lies best: near the target, well in the instrument's range, and, if there is
/// a choice, away from the learner.
u8 pick_key(u8 pitch_class, f32 target, const BandInstrument& instrument, std::span<const KeyRange> avoid);

bool is_in_any(std::span<const KeyRange> ranges, int key);

} // namespace zorv::band
