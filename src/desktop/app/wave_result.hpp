#pragma once
// What a finished wave of endless practice pays, and what it tells about the learner.

#include "desktop/api/errors.hpp"
#include "desktop/app/state.hpp"

namespace zorv {

/// A wave that was passed pays for having been a stretch.
void pay_wave(const WaveInfoDto& wave, SessionSummary& summary);

/// The learner's model with this wave in it. It is stored with the attempt, where the next wave finds it.
Result<LearnerState, ApiError> learner_after(AppState& state, const LiveSession& live);

} // namespace zorv
