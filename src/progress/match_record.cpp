#include "progress/match_record.hpp"

#include "base/numbers.hpp"
#include "db/repository.hpp"
#include "engine/rating.hpp"
#include "progress/course_standing.hpp"

#include <algorithm>

namespace zorv {

namespace {

u32 losses_with_this_one(const std::vector<CompetitiveMatch>& newest_first) {
    const auto other = std::ranges::find_if(newest_first, [](const CompetitiveMatch& match) {
        return match.outcome != json::name(MatchOutcome::Loss);
    });
    return static_cast<u32>(other - newest_first.begin()) + 1;
}

struct Consequence {
    f64 score;
    i32 CompetitiveRating::*count;
};
Consequence consequence_of(std::string_view outcome) {
    if (outcome == json::name(MatchOutcome::Win)) return {1, &CompetitiveRating::wins};
    if (outcome == json::name(MatchOutcome::Draw)) return {0.5, &CompetitiveRating::draws};
    return {0, &CompetitiveRating::losses};
}

} // namespace

MatchRecordDto match_record(const CompetitiveMatch& match) {
    const auto detail = [&](auto member) { return json::parse_member(match.breakdown_json, member); };
    return {
        .id = match.id,
        .account_id = match.account_id,
        .instrument = parse_instrument(match.instrument).value_or(InstrumentKind::Piano),
        .bot_id = detail(&MatchDetails::bot_id).value_or(match.opponent_name),
        .bot_name = match.opponent_name,
        .bot_rating = match.opponent_mu,
        .passage_seed = detail(&MatchDetails::passage_seed).value_or(0),
        .passage_difficulty_mu = detail(&MatchDetails::passage_difficulty_mu).value_or(match.opponent_mu),
        .player_score = match.player_score,
        .player_accuracy_pct = match.player_accuracy,
        .bot_score = match.opponent_score,
        .bot_accuracy_pct = match.opponent_accuracy,
        .outcome = match.outcome,
        .rating_before = match.mu_before,
        .rating_after = match.mu_after,
        .rd_before = match.rd_before,
        .rd_after = match.rd_after,
        .breakdown_json =
            json::compact(json::parse<json::Value>(match.breakdown_json).value_or(json::Value{})),
        .created_at = answer_text(match.played_at),
    };
}

DbResult<MatchRecordDto> record_match(ProgressState& state, PlayedMatch match) {
    CompetitiveMatch& record = match.record;
    CompetitiveRating rating = TRY(state.store.rating_or_default(record.account_id, record.instrument));
    if (!is_known(rating)) rating.mu = record.mu_before;
    record.mu_before = record.mu_after = rating.mu;
    record.rd_before = record.rd_after = rating.rd;
    if (!match.ranked || record.outcome == json::name(MatchOutcome::NoContest)) return match_record(record);

    const auto [score, count] = consequence_of(record.outcome);
    const RatedGame game{record.opponent_mu, match.opponent_rd, score};
    const Rating after = rate({rating.mu, rating.rd, rating.vol}, {&game, 1});
    const u32 losses =
        score > 0
            ? 0
            : losses_with_this_one(TRY(state.store.list_matches(record.account_id, record.instrument, 10)));
    rating.mu = record.mu_after = hold_tier(rating.mu, after.mu, losses);
    rating.rd = record.rd_after = after.rd;
    rating.vol = after.vol;
    for (i32* const counter : {&rating.matches_played, &(rating.*count)})
        *counter = add_saturating(*counter, 1);
    return match_record(TRY(state.store.record_match(std::move(record), std::move(rating))));
}

} // namespace zorv
