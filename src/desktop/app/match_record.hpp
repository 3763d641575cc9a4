#pragma once
// What a match does to the player's rating, and what is kept of it.

#include "desktop/api/competition.hpp"
#include "desktop/app/state.hpp"
#include "engine/session_summary.hpp"

namespace zorv {

/// Beside the columns of its row, and read as the details of a take are: see take_details.hpp.
struct MatchDetails {
    std::string bot_id;
    SessionSummary bot_summary;
    DuelKind mode{};
    f64 passage_difficulty_mu{};
    u64 passage_seed{};
    SessionSummary player_summary;
    bool ranked{};
    MatchVerdict verdict;
};
JSON_RECORD(MatchDetails, KEY(bot_id), KEY(bot_summary), KEY(mode), KEY(passage_difficulty_mu),
            KEY(passage_seed), KEY(player_summary), KEY(ranked), KEY(verdict))

/// A match as it will be stored, but for the ratings.
struct PlayedMatch {
    CompetitiveMatch record;
    f64 opponent_rd{};
    bool ranked{};
};

/// A ranked match that was won, drawn or lost changes the rating and is kept. All others are only answered.
/// Call it within a step of the store: the match before must have left its rating.
Result<MatchRecordDto, ApiError> record_match(AppState& state, PlayedMatch match);

} // namespace zorv
