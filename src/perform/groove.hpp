#pragma once
// Drum grooves to play freely to, in place of the metronome's clicks.

#include "base/types.hpp"

#include <optional>
#include <string_view>
#include <vector>

namespace zorv {

struct DrumHit {
    u8 key{}, velocity{};
};
using GrooveStep = std::vector<DrumHit>;

/// Eight bars of four beats; the last is a fill.
struct MetronomeGroove {
    std::vector<GrooveStep> steps;
    u32 steps_per_beat{};
    u8 kit{}; // program of the drum channel
};

/// rock, funk, shuffle, swing, brushes, bossa, electronic or handdrums.
std::optional<MetronomeGroove> metronome_groove(std::string_view name);

} // namespace zorv
