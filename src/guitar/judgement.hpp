#pragma once
// What a judgement of a pluck against an expected note says, and how strict it is.

#include "engine/leniency.hpp"
#include "guitar/onsets.hpp"

namespace zorv {

enum class Verdict {
    positive,
    undecided, // ask again when there is more sound
    negative,  // something else was played
};

struct Hearing {
    Verdict verdict = Verdict::undecided;
    f64 cents = 0; // how far the note was out of tune
};

} // namespace zorv
