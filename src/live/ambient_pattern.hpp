#pragma once
// The background music as it is written: seven pieces of four bars, which follow the learner along the
// course.

#include "base/types.hpp"

#include <array>
#include <span>
#include <vector>

namespace zorv {

/// A voice has one note at a time: the next one ends it, and key 0 is a rest.
struct AmbientNote {
    u8 step, key, velocity;
};
struct AmbientChord {
    u8 step;
    std::array<u8, 3> keys;
    u8 velocity;
};

struct AmbientPattern {
    static constexpr u64 steps = 32; // eighth notes

    f64 steps_per_minute;
    f64 swing; // the first eighth's share of a beat
    std::vector<AmbientNote> lead, bass, drums;
    std::vector<AmbientChord> pad;
};

std::span<const AmbientPattern> ambient_patterns();

} // namespace zorv
