#pragma once
// Bramble plays a piece: with the slips of a player of his strength on a day like this, and graded by the
// same session as the learner.

#include "engine/opponents.hpp"
#include "engine/session.hpp"

namespace zorv {

struct RivalRun {
    SessionSummary summary;
    DuelMeasures measures;
    std::vector<f64> played_at_ms; // all notes that it struck, in order

    /// The share of them that have been heard.
    f64 progress(f64 playhead_ms) const;
};

/// The same piece, rival and seed give the same run for ever: a past race is run again, not remembered.
RivalRun simulate_run(const SongScore& score, const Opponent& rival, u64 seed);

} // namespace zorv
