/*
 * Turns a finished wave into its reward and into an updated learner model. played_wave() condenses
 * the session, and learner_after() adds that to the model last stored for the account and
 * instrument.
 */
#include "progress/wave_result.hpp"

#include "base/numbers.hpp"
#include "progress/attempt_history.hpp"
#include "progress/course_standing.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

constexpr u32 stretch_coins = 3;

bool is_evidence(const PracticeSession& session) {
    const SessionConfig& config = session.config();
    return session.finished() && config.mode != PracticeMode::DemoListen &&
           config.hand_filter == HandFilter::Both && !session.input_log().empty();
}

/// A faster tempo makes the rhythm harder, and the notes half as much.
PieceDifficulty difficulty_as_played(const PracticeSession& session) {
    // Tempo 2 is one octave, so +200 pitch and +400 rhythm; tempo 0.5 takes the same away. The
    // lower bound also keeps log2 from a tempo of 0.
    const f64 octaves = std::log2(std::clamp(session.config().tempo_factor, 0.25, 2.0));
    const PieceDifficulty written = piece_difficulty(*session.score());
    return {written.pitch + 200 * octaves, written.rhythm + 400 * octaves};
}

} // namespace

void pay_wave(const WaveInfoDto& wave, SessionSummary& summary) {
    if (!summary.passed) return;
    // A failed wave returns above with its summary unchanged; a passed stretch adds three coins.
    summary.xp_earned = round_to<u32>(wave.xp_multiplier * summary.xp_earned);
    if (wave.is_stretch_challenge) summary.coins_earned = add_saturating(summary.coins_earned, stretch_coins);
}

PlayedWave played_wave(const WaveInfoDto& wave, const PracticeSession& session) {
    PlayedWave played{wave.style, wave.is_stretch_challenge, motif_fingerprints(*session.score()), {}};
    if (is_evidence(session)) played.evidence = {difficulty_as_played(session), evidence_of(session)};
    return played;
}

DbResult<LearnerState> learner_after(ProgressState& state, std::string_view account_id,
                                     InstrumentKind instrument, const PlayedWave& wave) {
    LearnerState learner =
        TRY(practice_memory(state.store, account_id, instrument)).learner.value_or(LearnerState{});
    // Without evidence the skill estimate is left alone, but the wave's motifs and style are still
    // remembered, so that later waves can take them into account.
    if (const auto& evidence = wave.evidence) {
        const CourseStanding standing = TRY(course_standing(state, account_id, instrument));
        learner.record(standing.skill_mu - standing.recent_form, evidence->difficulty, evidence->run);
    }
    learner.remember(wave.fingerprints, wave.style, wave.was_stretch);
    return learner;
}

} // namespace zorv
