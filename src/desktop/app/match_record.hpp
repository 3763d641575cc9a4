#pragma once
// How a duel ended, and what it does to the player's rating.

#include "desktop/api/competition.hpp"
#include "desktop/app/state.hpp"

namespace zorv {

struct LiveSession;

/// None without a rival who played, or when the learner did not play in time.
std::optional<MatchVerdict> verdict_of(const LiveSession& live);

/// A match as it will be stored, but for the ratings.
struct PlayedMatch {
    CompetitiveMatch record;
    f64 opponent_rd{};
    bool ranked{};
};
PlayedMatch match_of(const LiveSession& live, const SessionSummary& summary, const MatchVerdict& verdict);

/// A ranked match that was won, drawn or lost changes the rating and is kept. All others are only answered.
Result<MatchRecordDto, ApiError> record_match(AppState& state, PlayedMatch match);

/// For a session that ends without a result. If it was a ranked match, it is decided: by its points when it
/// had come to its end, else it is lost, once the first note was due.
Result<std::optional<MatchRecordDto>, ApiError> settle_match(AppState& state, const LiveSession* ended);

} // namespace zorv
