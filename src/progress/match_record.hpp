#pragma once
// What a match does to the player's rating, and what is kept of it.

#include "db/error.hpp"
#include "db/records.hpp"
#include "engine/duel.hpp"
#include "engine/session_summary.hpp"
#include "progress/state.hpp"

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

struct MatchRecordDto {
    std::string id, account_id;
    InstrumentKind instrument{};
    std::string bot_id, bot_name;
    f64 bot_rating{};
    u64 passage_seed{};
    f64 passage_difficulty_mu{};
    i64 player_score{};
    f64 player_accuracy_pct{};
    i64 bot_score{};
    f64 bot_accuracy_pct{};
    std::string outcome;
    f64 rating_before{}, rating_after{}, rd_before{}, rd_after{};
    std::string breakdown_json, created_at;
};
JSON_RECORD(MatchRecordDto, KEY(id), KEY(account_id), KEY(instrument), KEY(bot_id), KEY(bot_name),
            KEY(bot_rating), KEY(passage_seed), KEY(passage_difficulty_mu), KEY(player_score),
            KEY(player_accuracy_pct), KEY(bot_score), KEY(bot_accuracy_pct), KEY(outcome), KEY(rating_before),
            KEY(rating_after), KEY(rd_before), KEY(rd_after), KEY(breakdown_json), KEY(created_at))
MatchRecordDto match_record(const CompetitiveMatch& match);

/// A match as it will be stored, but for the ratings.
struct PlayedMatch {
    CompetitiveMatch record;
    f64 opponent_rd{};
    bool ranked{};
};

/// A ranked match that was won, drawn or lost changes the rating and is kept. All others are only answered.
/// Call it within a step of the store: the match before must have left its rating.
DbResult<MatchRecordDto> record_match(ProgressState& state, PlayedMatch match);

} // namespace zorv
