#pragma once
// The notes that a bass player reaches, and the ways between them.

#include "compose/melody.hpp"

namespace zorv {

struct BassNeck {
    PitchPool pitches; // from the lowest up

    bool can_reach(int pitch) const;
    /// The pitch of this class that is nearest to another, the lower of two.
    std::optional<int> nearest(int pitch_class, int to) const;
    /// A neighbour of the next root, from the side we come from; of the scale, unless the learner can walk.
    int approach(const Sketch& sketch, PitchClasses scale, int root, int target, Dice& dice) const;
};

/// All that the learner has been taught to reach.
BassNeck known_neck(const Sketch& sketch);
/// What lies under a hand that stays at a fret.
BassNeck neck_under_hand(const GuitarTuning& tuning, int fret);

} // namespace zorv
