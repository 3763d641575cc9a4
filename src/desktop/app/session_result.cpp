#include "desktop/app/session_result.hpp"

#include "base/random.hpp"
#include "db/repository.hpp"
#include "engine/piece_difficulty.hpp"
#include "live/session_slot.hpp"
#include "perform/grade.hpp"

namespace zorv {

namespace {

bool has_begun(const LiveSession& live) {
    const auto& notes = live.session.note_results();
    return live.started && !notes.empty() && live.session.playhead_ms() >= notes.front().time_ms;
}

MatchVerdict decide(const LiveSession& live, DuelEnding ending) {
    return duel_verdict(live.duel->kind, live.session.duel_measures(), live.duel->run->measures, ending);
}

/// None without a rival who played, or when the learner did not play in time.
std::optional<MatchVerdict> verdict_of(const LiveSession& live) {
    if (!live.duel || !live.duel->run || live.session.config().mode != PracticeMode::Continuous) return {};
    return decide(live, has_begun(live) ? DuelEnding::Played : DuelEnding::Unplayed);
}

PlayedMatch match_of(const LiveSession& live, const SessionSummary& summary, const MatchVerdict& verdict) {
    const Duel& duel = *live.duel;
    const DifficultyProfile& difficulty = live.session.score()->difficulty;
    const MatchDetails details{.bot_id = duel.opponent.id,
                               .bot_summary = duel.run->summary,
                               .mode = duel.kind,
                               .passage_difficulty_mu = difficulty.rating_mu,
                               .passage_seed = duel.seed,
                               .player_summary = summary,
                               .ranked = live.ranked,
                               .verdict = verdict};
    CompetitiveMatch record{.id = new_uuid(),
                            .account_id = live.account_id,
                            .instrument = std::string(id(live.instrument)),
                            .opponent_name = duel.opponent.display_name,
                            .opponent_mu = duel.opponent.rating_mu,
                            .difficulty = difficulty.tier,
                            .player_score = verdict.player.total,
                            .opponent_score = verdict.rival.total,
                            .player_accuracy = summary.accuracy_pct,
                            .opponent_accuracy = duel.run->summary.accuracy_pct,
                            .outcome = std::string(json::name(verdict.outcome)),
                            .mu_before = duel.player_mu,
                            .breakdown_json = json::compact(json::to_value(details)),
                            .played_at = now()};
    return {std::move(record), duel.opponent.rating_rd, live.ranked};
}

/// A whole run on a piece that can be composed again.
std::optional<StoredGhost> ghost_of(const LiveSession& live) {
    const PracticeSession& session = live.session;
    const bool is_run = session.finished() && session.config().mode == PracticeMode::Continuous &&
                        !session.input_log().empty();
    if (!live.duel || !live.duel->recipe || !is_run) return {};
    ScoreTimeline run = session.score_timeline();
    return StoredGhost{run.total, static_cast<f64>(run.step_ms), std::move(run.scores), *live.duel->recipe};
}

SessionDetails details_of(const LiveSession& live) {
    const std::chrono::duration<f64, std::milli> played = std::chrono::steady_clock::now() - live.opened_at;
    SessionDetails details{
        .ghost = ghost_of(live), .played_ms = clamp_practice_ms(played.count()), .variant = live.variant};
    if (live.backing) details.fingerprints = motif_fingerprints(*live.session.score());
    return details;
}

} // namespace

SessionResult result_of(const LiveSession& live) {
    std::optional<TakeGrade> grade;
    if (live.plan) grade = grade_take(*live.plan, live.session);
    const auto verdict = grade && grade->verdict ? grade->verdict : verdict_of(live);

    SessionDetails details = details_of(live);
    if (grade) details.parts = grade->state.parts;
    if (verdict) details.rival_outcome = verdict->outcome;
    PracticeRun run{.account_id = live.account_id,
                    .source_type = live.source_type,
                    .source_id = live.source_id,
                    .instrument = live.instrument,
                    .config = live.session.config(),
                    .used_sustain_pedal = live.used_sustain_pedal,
                    .summary = grade ? summary_of(live.session, *grade) : live.session.summary(),
                    .details = std::move(details),
                    .tone_program = live.tone_program};
    if (live.wave) {
        pay_wave(*live.wave, run.summary);
        run.wave = played_wave(*live.wave, live.session);
    }
    if (verdict && live.source_type == "competitive") run.match = match_of(live, run.summary, *verdict);
    if (verdict && verdict->outcome != MatchOutcome::NoContest && live.duel && live.duel->week)
        run.weekly = {*live.duel->week, verdict->player.total};
    if (grade) run.tune = grade->kept;
    return {live.free_play, std::move(run), std::move(grade), verdict};
}

std::optional<PlayedMatch> match_left_behind(const LiveSession& live) {
    if (!live.ranked || !has_begun(live)) return {};
    const auto verdict = decide(live, live.session.finished() ? DuelEnding::Played : DuelEnding::Abandoned);
    return match_of(live, live.session.summary(), verdict);
}

} // namespace zorv
