#pragma once
// How the music goes by, as a practice session tells it to whoever plays along.

#include "base/types.hpp"

#include <vector>

namespace zorv {

struct Passage {
    enum Kind : u8 {
        Jump,    // to another place, or back to the same: what sounded is over
        CountIn, // counted to the beginning of the music: negative
        Music,   // played in time, both ends included
        Leap,    // ahead, to a learner who was faster: what lies between is left out
    };

    Kind kind{};
    f64 from_ms{}, to_ms{}; // in the score

    bool operator==(const Passage&) const = default;
};

using Passages = std::vector<Passage>;

} // namespace zorv
