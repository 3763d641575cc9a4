// Practice on pieces that are composed for the learner: the next wave of endless practice, and a piece that
// trains what the current unit of the course has taught.

#include "base/dice.hpp"
#include "compose/duel_piece.hpp"
#include "compose/wave.hpp"
#include "desktop/api/session_openers.hpp"
#include "progress/attempt_history.hpp"
#include "progress/course_standing.hpp"

namespace zorv {

Opened open_endless_practice(ProgressState& state, const Wish& wish) {
    const auto& [account, settings, request, seed] = wish;
    const CourseStanding standing = TRY(course_standing(state, account.id, request.instrument));
    PracticeMemory memory = TRY(practice_memory(state.store, account.id, request.instrument));
    const WaveRequest wanted{
        .instrument = request.instrument,
        .tuning = own_tuning(settings, request.instrument),
        .rating = standing.skill_mu - standing.recent_form, // the learner's model has a form of its own
        .seed = seed,
        .number = request.wave_index.value_or(1),
        .focus = parse_focus(request.practice_focus.value_or(request.source_id)),
        .learned_skills = standing.learned_skills,
        .learner = std::move(memory.learner),
        .also_heard = std::move(memory.heard),
        .recent_accuracies = request.recent_accuracies.value_or(std::vector<f64>{}),
        .weak_pitches = request.weak_pitches.value_or(std::vector<u8>{}),
    };

    Wave wave = plan_wave(wanted);
    SessionConfig config = request.config;
    config.pass_threshold_pct = wave.info.recommended_pass_pct;
    auto live = open(wish, std::move(wave.piece.score), request.instrument, config);
    live->wave = std::move(wave.info);
    live->backing = std::move(wave.piece.backing);
    try_to_accompany(*live, wish, PracticePiece{*live->backing});
    return live;
}

Opened open_skill_practice(ProgressState& state, const Wish& wish) {
    const auto& [account, settings, request, seed] = wish;
    const CourseStanding standing = TRY(course_standing(state, account.id, request.instrument));
    const auto kind = parse_duel_kind(request.source_id).value_or(DuelKind::SightReading);
    const DuelPieceRequest wanted{
        .instrument = request.instrument,
        .kind = kind,
        .tuning = own_tuning(settings, request.instrument),
        .learned_skills = standing.learned_skills,
        .target_mu = standing.skill_mu,
        .seed = mix_seeds({seed, static_cast<u64>(kind), 0}), // as for a duel of no consequence
    };
    const auto memory = TRY(practice_memory(state.store, account.id, request.instrument));
    ComposedPiece piece = compose_duel_piece(wanted, memory.heard);
    piece.score.title =
        fmt::format("Skill Practice • Unit {}: {}", standing.place.unit_number, standing.place.unit_title);
    SessionConfig config = request.config;
    if (rules_of(kind).call_must_sound) config.accompaniment_enabled = true;
    auto live = open(wish, std::move(piece.score), request.instrument, config);
    live->backing = std::move(piece.backing);
    try_to_accompany(*live, wish, PracticePiece{*live->backing});
    return live;
}

} // namespace zorv
