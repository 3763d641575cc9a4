#pragma once
// The ways to play a lane, a file each: every one turns the lane's hits into notes.

#include "band/notes.hpp"

namespace zorv::band {

using LanePlayer = void(const LanePart& part);

LanePlayer play_drums, play_bass, play_chords, play_drone, play_guide, play_riff;

/// What the lane plays in the last bar, instead of its pattern.
void play_ending(const LanePart& part, const PlanBar& bar);

} // namespace zorv::band
