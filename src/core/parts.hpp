#pragma once
// Whose is a track? A band's song, a quartet or a study in two voices gives each learner a part to play.

#include "core/score.hpp"

#include <set>

namespace zorv {

bool is_guitar_track(const TrackInfo& track); // a bass guitar too
bool is_bass_track(const TrackInfo& track);

/// The tracks that one person with this instrument plays, by index. All others are accompaniment.
std::set<u64> choose_parts(const SongScore& score, InstrumentKind instrument);

/// How the strings are tuned for these notes: as their written positions show, else as the file says, if the
/// instrument can be tuned so.
GuitarTuning tuning_for(const SongScore& score, const std::vector<const NoteEvent*>& notes,
                        InstrumentKind instrument);

} // namespace zorv
