#pragma once
// Is what sounds since a pluck the expected note or chord of a guitar? The spectrum since then is compared
// with the one before, so that strings which go on ringing don't count.

#include "guitar/judgement.hpp"
#include "guitar/pluck_spectra.hpp"

namespace zorv {

struct GuitarParams {
    f64 onset_strength_db, sustain_strength_db;
    f64 harmonic_share; // of what is new, on the partials of the note
    f64 cents_tolerance;
    bool lenient_octave; // fundamental and octave are evidence enough
    f64 chord_share;     // of the energy, on the chord's partials
    f64 foreign_peak;    // a strong one, as a share of the strongest, is another note
    f64 most_beside;     // what a note a semitone off may explain, times what the right one does
};
const GuitarParams& guitar_params(Forgiveness forgiveness);

Hearing judge_guitar_note(const PluckSpectra& spectra, const PluckFinder& finder, const PluckRecord& pluck,
                          u8 pitch, const GuitarParams& params);
/// `ringing` are notes that may still sound, newest first.
Hearing judge_guitar_chord(const PluckSpectra& spectra, const PluckFinder& finder, const PluckRecord& pluck,
                           std::span<const u8> pitches, std::span<const u8> ringing,
                           const GuitarParams& params);

} // namespace zorv
