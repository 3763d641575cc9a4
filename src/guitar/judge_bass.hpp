#pragma once
// Is what sounds since a pluck the expected note of a bass? The note must explain the sound better than all
// that could be mistaken for it: its octaves, its neighbours, lower notes, and strings that go on ringing.

#include "guitar/bass_sound.hpp"
#include "guitar/judgement.hpp"

namespace zorv {

struct BassParams {
    f64 onset_strength_db, repeat_strength_db;
    f64 least_fit;       // share of the sound that the note explains
    f64 octave_margin;   // by which it must fit better than the octave and the twelfth above
    f64 neighbour_ratio; // of what stays unexplained, compared with a neighbour
};
const BassParams& bass_params(Forgiveness forgiveness);

/// `ringing` are notes played before, newest first; `lowest_hz` is what the instrument can sound.
Hearing judge_bass_note(const BassPluck& sound, const PluckRecord& pluck, u8 pitch,
                        std::span<const u8> ringing, f64 lowest_hz, const BassParams& params);

} // namespace zorv
