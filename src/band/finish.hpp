#pragma once
// The last passes over the band's notes: not too many, not too even, and at the right level.

#include "band/notes.hpp"

namespace zorv::band {

/// Keeps each bar within what its density allows: the weightiest strokes stay. Sorts the notes by tick.
void thin_out(Ensemble& ensemble);

/// Plays a note as a person would: a little early or late, a little louder or softer.
BandEvent humanise_note(const BandNote& note, const Ensemble& ensemble);

std::vector<VolumeChange> channel_volumes(const Ensemble& ensemble);

/// The volume of a channel at a level in dB. The synthesiser squares it.
u8 volume_at(f32 db, const BandRequest& request);
/// What the request takes off every level.
f32 reduction_db(const BandRequest& request);

} // namespace zorv::band
