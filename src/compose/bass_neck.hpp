#pragma once
// The notes that a bass player reaches, and the ways between them.

#include "compose/melody.hpp"

namespace zorv {

struct BassNeck {
    PitchPool pitches; // from the lowest up
    int hand{};        // the fret where it stays; 0: as low as each note can be had

    bool can_reach(int pitch) const;
    /// The pitch of this class that is nearest to another, the lower of two.
    std::optional<int> nearest(int pitch_class, int to) const;
    /// A neighbour of the next root, from the side we come from; of the scale, unless the learner can walk.
    int approach(const Sketch& sketch, PitchClasses scale, int root, int target, Dice& dice) const;
    /// What a line keeps returning to.
    int centre() const;
    std::optional<StringPosition> place_of(int pitch, const GuitarTuning& tuning) const;
};

/// All that the learner has been taught to reach.
BassNeck known_neck(const Sketch& sketch);

/// Who wants more than that finds it up the neck, where everything lies under one hand. A groove drives from
/// below; the contrast to it sings higher up.
struct BassNecks {
    BassNeck verse, contrast;
    const BassNeck& at(const Sketch& sketch, u64 tick) const;
};
BassNecks wanted_necks(const Sketch& sketch);

} // namespace zorv
