#pragma once
// What is compared when two play the same piece.

#include "base/json/json.hpp"
#include "base/types.hpp"

namespace zorv {

struct MatchPoints {
    u32 pitch{};
    u32 timing{};
    u32 flow{};
    u32 total{}; // the sum of the other three
};
JSON_RECORD(MatchPoints, KEY(pitch), KEY(timing), KEY(flow), KEY(total))

} // namespace zorv
