// Lessons that the interface runs by itself, as quizzes and ear training: it reports what the learner got
// right.

#include "base/numbers.hpp"
#include "desktop/api/routes.hpp"
#include "progress/lessons.hpp"
#include "progress/practice_record.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct CompleteChallengeRequest {
    std::string account_id, lesson_id;
    InstrumentKind instrument{};
    std::string format;
    f64 accuracy_pct{};
    u64 notes_hit{}, notes_total{};
    std::optional<f64> avg_reaction_ms;
};
JSON_RECORD(CompleteChallengeRequest, KEY(account_id), KEY(lesson_id), KEY(instrument), KEY(format, Dflt),
            KEY(accuracy_pct), KEY(notes_hit), KEY(notes_total), KEY(avg_reaction_ms, Dflt))

void reward(SessionSummary& summary, const LessonDef& lesson) {
    summary.stars = summary.accuracy_pct >= 96 ? 3 : summary.accuracy_pct >= 88 ? 2 : 1;
    summary.duration_score_pct = summary.dynamics_score_pct = 100;
    summary.xp_earned = add_saturating(lesson.xp_reward, 10U * summary.stars);
    summary.coins_earned = summary.stars + std::clamp(lesson.coin_reward / 4, 4U, 18U);
}

SessionSummary grade(const CompleteChallengeRequest& request, const LessonDef& lesson) {
    const f64 accuracy = clamp_finite(request.accuracy_pct, 0.0, 100.0, 0.0);
    const f64 reaction_ms = std::max(request.avg_reaction_ms.value_or(0), 0.0);
    const u64 hits = request.notes_hit;
    SessionSummary summary{
        .total_target_notes = std::max(request.notes_total, hits),
        .notes_perfect = hits,
        .accuracy_pct = accuracy,
        .duration_score_pct = accuracy,
        .dynamics_score_pct = accuracy,
        .total_score = round_to<u32>(accuracy * static_cast<f64>(hits)),
        .passed = hits > 0 && accuracy >= lesson.pass_threshold_pct,
        .avg_offset_ms = reaction_ms,
        .max_combo = saturate<u32>(hits),
        .current_combo = saturate<u32>(hits),
    };
    summary.notes_missed = summary.total_target_notes - hits;
    if (hits > 0)
        summary.timing_score_pct = reaction_ms > 0 ? 100 - std::min(reaction_ms / 40, 35.0) : accuracy;
    if (summary.passed) reward(summary, lesson);
    return summary;
}

Result<FinishSessionDto, ApiError> complete_challenge(ProgressState& state,
                                                      const CompleteChallengeRequest& request) {
    const Account account = TRY(require_account(state, request.account_id));
    const LessonDef& lesson = *TRY(find_open_lesson(state, account, request.lesson_id));
    SessionSummary summary = grade(request, lesson);
    ChallengeDetails details{summary.avg_offset_ms, request.format, request.instrument};
    return record_practice(state, {.account_id = account.id,
                                   .source_type = "lesson",
                                   .source_id = lesson.id,
                                   .instrument = lesson.instrument,
                                   .summary = std::move(summary),
                                   .details = std::move(details)});
}

} // namespace

void add_challenge_routes(Router& router, ProgressState& state) {
    router.post<CompleteChallengeRequest>("/api/challenges/complete",
                                          [&](const Request&, const CompleteChallengeRequest& request) {
                                              return complete_challenge(state, request);
                                          });
}

} // namespace zorv
