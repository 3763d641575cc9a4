#pragma once
// How a voice likes to go on from note to note.

#include "compose/sketch.hpp"

namespace zorv {

/// A step counts places of the scale, up or down.
class Voice {
public:
    explicit Voice(const Sketch& sketch);

    int widest() const { return widest_; } // step
    /// How gladly it takes a step after the last one.
    f64 likes(int step, int last_step) const;
    /// What it stumbles over: a tritone, a seventh, a step that is wide as a third.
    bool stumbles_over(int semitones, int step) const;

private:
    std::array<f64, 6> by_distance_; // 0 repeats the note
    int widest_ = 1;
    bool has_gaps_; // a scale of five notes
};

/// From 0 to 1: where even simple tunes came out too hard, the next ones stay closer together.
f64 calm_of(const Sketch& sketch);

} // namespace zorv
