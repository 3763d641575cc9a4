#pragma once
// Those to play against, and the matches with them, as several answers show them.

#include "compose/weekly.hpp"
#include "desktop/api/errors.hpp"

namespace zorv {

class AppState;

struct BotDto {
    std::string id, display_name;
    f64 rating_mu{}, timing_sigma_ms{};
    std::string skill_label, bio;
};
JSON_RECORD(BotDto, KEY(id), KEY(display_name), KEY(rating_mu), KEY(timing_sigma_ms), KEY(skill_label),
            KEY(bio))
BotDto bot_dto(const Opponent& bot);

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

/// The weekly race of a player, today.
Result<WeeklyContext, ApiError> weekly_context(AppState& state, std::string_view account_id,
                                               InstrumentKind instrument);

} // namespace zorv
