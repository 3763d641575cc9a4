#pragma once
// What a judgement of a pluck against an expected note says, and how strict it is.

#include "base/json/record.hpp"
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

/// How strictly guitar and bass playing is heard.
enum class Forgiveness : u8 { Relaxed, Standard, Strict };
JSON_ENUM(Forgiveness, "relaxed", "standard", "strict")

} // namespace zorv
