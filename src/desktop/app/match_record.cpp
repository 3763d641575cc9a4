/*
 * Turns a duel into a verdict, a stored match and a changed rating. A session's measures and the
 * rival's run give the verdict, `match_of` packs it into a record without its final ratings, and
 * `record_match` fills those in under a lock and stores the result. `settle_match` takes this road
 * for a session that ends, also one broken off midway. A match counts as begun only when the
 * playhead has reached the first note; before that, leaving costs nothing.
 */
#include "desktop/app/match_record.hpp"

#include "base/random.hpp"
#include "db/repository.hpp"
#include "desktop/app/course_standing.hpp"
#include "desktop/app/session_slot.hpp"
#include "engine/rating.hpp"

#include <algorithm>
#include <mutex>

namespace zorv {

namespace {

bool has_begun(const LiveSession& live) {
    const auto& notes = live.session.note_results();
    return live.started && !notes.empty() && live.session.playhead_ms() >= notes.front().time_ms;
}

// Dereferences the duel and its run without a check, so callers need a session that has both.
MatchVerdict decide(const LiveSession& live, DuelEnding ending) {
    return duel_verdict(live.duel->kind, live.session.duel_measures(), live.duel->run->measures, ending);
}

// Expects the matches from before this one, which is not stored yet and so adds the 1. Loss, Loss,
// Win gives 2 + 1 = 3; a list of losses alone gives its length plus 1.
u32 losses_with_this_one(const std::vector<CompetitiveMatch>& newest_first) {
    const auto other = std::ranges::find_if(newest_first, [](const CompetitiveMatch& match) {
        return match.outcome != json::name(MatchOutcome::Loss);
    });
    return static_cast<u32>(other - newest_first.begin()) + 1;
}

// The score goes into the rating formula, and the member pointer says which tally of the rating
// goes up.
struct Consequence {
    f64 score;
    i32 CompetitiveRating::*count;
};
// Whatever is neither a win nor a draw lands on the loss, so a NoContest must be sorted out before
// the call.
Consequence consequence_of(std::string_view outcome) {
    if (outcome == json::name(MatchOutcome::Win)) return {1, &CompetitiveRating::wins};
    if (outcome == json::name(MatchOutcome::Draw)) return {0.5, &CompetitiveRating::draws};
    return {0, &CompetitiveRating::losses};
}

} // namespace

u32 Duel::rival_points(const PracticeSession& session) const {
    const f64 share = session.finished() ? 1 : run->progress(session.playhead_ms());
    return round_to<u32>(share * duel_points(kind, run->measures).total);
}

std::optional<MatchVerdict> verdict_of(const LiveSession& live) {
    if (!live.duel || !live.duel->run || live.session.config().mode != PracticeMode::Continuous) return {};
    return decide(live, has_begun(live) ? DuelEnding::Played : DuelEnding::Unplayed);
}

PlayedMatch match_of(const LiveSession& live, const SessionSummary& summary, const MatchVerdict& verdict) {
    const Duel& duel = *live.duel;
    const DifficultyProfile& difficulty = live.session.score()->difficulty;
    // The keys have to agree with those of `MatchDetails`, which reads this back.
    const json::Value breakdown{
        {"bot_id", duel.opponent.id}, {"bot_summary", json::to_value(duel.run->summary)},
        {"mode", live.source_id},     {"passage_difficulty_mu", difficulty.rating_mu},
        {"passage_seed", duel.seed},  {"player_summary", json::to_value(summary)},
        {"ranked", live.ranked},      {"verdict", json::to_value(verdict)}};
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
                            .breakdown_json = json::compact(breakdown),
                            .played_at = now()};
    return {std::move(record), duel.opponent.rating_rd, live.ranked};
}

Result<MatchRecordDto, ApiError> record_match(AppState& state, PlayedMatch match) {
    static std::mutex turn; // each match starts from the rating that the one before has left
    const std::scoped_lock lock(turn);
    CompetitiveMatch& record = match.record;
    // From here to the storing, the lock must hold: two matches that read the same rating would
    // each overwrite the other's change.
    CompetitiveRating rating = TRY(state.store.rating_or_default(record.account_id, record.instrument));
    // Without a known rating the one the duel began with is the start.
    if (!is_known(rating)) rating.mu = record.mu_before;
    // Before and after are set alike first, so a match that leaves early shows an unchanged
    // rating.
    record.mu_before = record.mu_after = rating.mu;
    record.rd_before = record.rd_after = rating.rd;
    if (!match.ranked || record.outcome == json::name(MatchOutcome::NoContest)) return match_record(record);

    const auto [score, count] = consequence_of(record.outcome);
    const RatedGame game{record.opponent_mu, match.opponent_rd, score};
    const Rating after = rate({rating.mu, rating.rd, rating.vol}, {&game, 1});
    // Only a loss asks for earlier matches; a win or a draw (0.5) passes 0. This must come before
    // `record_match` of the store, or this loss would be counted twice.
    const u32 losses =
        score > 0
            ? 0
            : losses_with_this_one(TRY(state.store.list_matches(record.account_id, record.instrument, 10)));
    // `hold_tier` still sees the old rating here, for its arguments are read before the
    // assignment.
    rating.mu = record.mu_after = hold_tier(rating.mu, after.mu, losses);
    rating.rd = record.rd_after = after.rd;
    rating.vol = after.vol;
    ++rating.matches_played;
    ++(rating.*count);
    return match_record(TRY(state.store.record_match(std::move(record), std::move(rating))));
}

Result<std::optional<MatchRecordDto>, ApiError> settle_match(AppState& state, const LiveSession* ended) {
    if (!ended || !ended->ranked || !has_begun(*ended)) return std::nullopt;
    const auto verdict =
        decide(*ended, ended->session.finished() ? DuelEnding::Played : DuelEnding::Abandoned);
    auto recorded = record_match(state, match_of(*ended, ended->session.summary(), verdict));
    if (recorded) return std::optional(std::move(*recorded));
    if (recorded.error().status == 404) return std::nullopt; // the account is gone: nobody is left to lose
    return fail(std::move(recorded).error());
}

} // namespace zorv
