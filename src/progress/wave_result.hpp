#pragma once
// What a finished wave of endless practice pays, and what it tells about the learner.

#include "compose/learner.hpp"
#include "compose/wave.hpp"
#include "db/error.hpp"
#include "progress/state.hpp"

namespace zorv {

/// A wave that was passed pays for having been a stretch.
void pay_wave(const WaveInfoDto& wave, SessionSummary& summary);

struct PlayedWave {
    PracticeStyle style{};
    bool was_stretch{};
    std::vector<u64> fingerprints;
    struct Evidence {
        PieceDifficulty difficulty;
        WaveEvidence run;
    };
    std::optional<Evidence> evidence; // only a whole run by both hands says how good the learner is
};
PlayedWave played_wave(const WaveInfoDto& wave, const PracticeSession& session);

/// The learner's model with this wave in it. It is stored with the attempt, where the next wave finds it.
DbResult<LearnerState> learner_after(ProgressState& state, std::string_view account_id,
                                     InstrumentKind instrument, const PlayedWave& wave);

} // namespace zorv
