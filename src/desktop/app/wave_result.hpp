#pragma once
// What a finished wave of endless practice pays, and what it tells about the learner.

#include "compose/learner.hpp"
#include "compose/wave.hpp"
#include "desktop/api/errors.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/state.hpp"
#include "engine/session_summary.hpp"

namespace zorv {

/// A wave that was passed pays for having been a stretch.
void pay_wave(const WaveInfoDto& wave, SessionSummary& summary);

/// The learner's model with this wave in it. It is stored with the attempt, where the next wave finds it.
Result<LearnerState, ApiError> learner_after(AppState& state, const LiveSession& live);

} // namespace zorv
