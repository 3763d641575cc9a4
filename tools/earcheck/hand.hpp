#pragma once
// How a learner's hands play a score: which strings they strike, in what order, and for how long the fingers
// stay.

#include "instrument.hpp"
#include "piece.hpp"

#include <limits>

namespace zorv::earcheck {

struct Stroke {
    std::size_t string; // from the lowest
    u8 pitch;
    Touch touch;
    f64 held_ms; // infinite when the string rings on
};

/// What is struck together.
struct Grip {
    f64 time_ms;
    std::vector<Stroke> strokes; // in the order in which the hand meets the strings
    bool is_strum, is_slow;
    f64 room_ms = std::numeric_limits<f64>::infinity(); // to the nearest other grip
};
std::vector<Grip> grips_of(const SongScore& score, const design::Variant* set);

} // namespace zorv::earcheck
