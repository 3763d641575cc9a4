// Ratings, matches and those to play against.

#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "engine/opponents.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

struct BotDto {
    std::string id, display_name;
    f64 rating_mu{}, timing_sigma_ms{};
    std::string skill_label, bio;
};
JSON_RECORD(BotDto, KEY(id), KEY(display_name), KEY(rating_mu), KEY(timing_sigma_ms), KEY(skill_label),
            KEY(bio))

struct RatingDto {
    std::string account_id;
    InstrumentKind instrument{};
    f64 rating_mu{}, rating_rd{}, volatility{};
    i32 matches_played{}, wins{}, losses{}, draws{};
    f64 peak_rating{};
    std::string updated_at;
};
JSON_RECORD(RatingDto, KEY(account_id), KEY(instrument), KEY(rating_mu), KEY(rating_rd), KEY(volatility),
            KEY(matches_played), KEY(wins), KEY(losses), KEY(draws), KEY(peak_rating), KEY(updated_at))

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

struct LeaderboardRowDto {
    std::string account_id, display_name;
    f64 rating_mu{}, rating_rd{};
    i32 wins{}, losses{};
    bool is_bot{};
};
JSON_RECORD(LeaderboardRowDto, KEY(account_id), KEY(display_name), KEY(rating_mu), KEY(rating_rd), KEY(wins),
            KEY(losses), KEY(is_bot))

struct CompetitiveDto {
    RatingDto rating;
    std::vector<BotDto> bots;
    std::vector<MatchRecordDto> matches;
    std::vector<LeaderboardRowDto> leaderboard;
};
JSON_RECORD(CompetitiveDto, KEY(rating), KEY(bots), KEY(matches), KEY(leaderboard))

std::string_view skill_label(f64 rating) {
    constexpr std::pair<f64, std::string_view> below[] = {{950, "Beginner"},
                                                          {1200, "Early Intermediate"},
                                                          {1400, "Intermediate"},
                                                          {1650, "Club Master"},
                                                          {1850, "Conservatory"}};
    for (const auto& [limit, label] : below)
        if (rating < limit) return label;
    return "Virtuoso";
}

std::vector<BotDto> list_bots() {
    std::vector<BotDto> bots;
    for (const Opponent& bot : opponents())
        bots.push_back({bot.id, bot.display_name, bot.rating_mu, bot.timing_sigma_ms,
                        std::string(skill_label(bot.rating_mu)), bot.bio});
    return bots;
}

Result<std::vector<LeaderboardRowDto>, ApiError> leaderboard(AppState& state, InstrumentKind instrument) {
    std::vector<LeaderboardRowDto> rows;
    for (const LeaderboardEntry& player : TRY(state.store.leaderboard(id(instrument))))
        rows.push_back(
            {player.account_id, player.name, player.mu, player.rd, player.wins, player.losses, false});
    for (const Opponent& bot : opponents())
        rows.push_back({bot.id, bot.display_name, bot.rating_mu, bot.rating_rd, 0, 0, true});
    std::ranges::stable_sort(rows, std::greater{}, &LeaderboardRowDto::rating_mu); // a player before a bot
    return rows;
}

MatchRecordDto match_record(const CompetitiveMatch& match, InstrumentKind instrument) {
    const auto breakdown = json::parse<json::Value>(match.breakdown_json).value_or(json::Value{});
    return {
        .id = match.id,
        .account_id = match.account_id,
        .instrument = instrument,
        .bot_id = std::string(breakdown["bot_id"].text().value_or(match.opponent_name)),
        .bot_name = match.opponent_name,
        .bot_rating = match.opponent_mu,
        .passage_seed = breakdown["passage_seed"].whole().value_or(0),
        .passage_difficulty_mu = breakdown["passage_difficulty_mu"].number().value_or(match.opponent_mu),
        .player_score = match.player_score,
        .player_accuracy_pct = match.player_accuracy,
        .bot_score = match.opponent_score,
        .bot_accuracy_pct = match.opponent_accuracy,
        .outcome = match.outcome,
        .rating_before = match.mu_before,
        .rating_after = match.mu_after,
        .rd_before = match.rd_before,
        .rd_after = match.rd_after,
        .breakdown_json = json::compact(breakdown),
        .created_at = answer_text(match.played_at),
    };
}

Result<CompetitiveDto, ApiError> competitive_profile(AppState& state, const std::string& account_id,
                                                     InstrumentKind instrument) {
    const auto rating = TRY(state.store.rating_or_default(account_id, id(instrument)));
    const auto matches = TRY(state.store.list_matches(account_id, id(instrument), 50));
    f64 peak = std::max(1200.0, rating.mu);
    CompetitiveDto profile;
    for (const CompetitiveMatch& match : matches) {
        peak = std::max({peak, match.mu_before, match.mu_after});
        profile.matches.push_back(match_record(match, instrument));
    }
    profile.rating = {
        .account_id = account_id,
        .instrument = instrument,
        .rating_mu = rating.mu,
        .rating_rd = rating.rd,
        .volatility = rating.vol,
        .matches_played = rating.matches_played,
        .wins = rating.wins,
        .losses = rating.losses,
        .draws = rating.draws,
        .peak_rating = peak,
        .updated_at = answer_text(rating.updated_at),
    };
    profile.bots = list_bots();
    profile.leaderboard = TRY(leaderboard(state, instrument));
    return profile;
}

} // namespace

void add_competition_routes(Router& router, AppState& state) {
    router.get("/api/competitive/bots", [](const Request&) { return list_bots(); });
    router.get<InstrumentFilterQuery>(
        "/api/competitive/leaderboard", [&](const Request&, const InstrumentFilterQuery& query) {
            return leaderboard(state, query.instrument.value_or(InstrumentKind::Piano));
        });
    router.get("/api/competitive/:account_id/:instrument",
               [&](const Request& request) -> Result<CompetitiveDto, ApiError> {
                   const auto instrument = TRY(instrument_param(request.param("instrument")));
                   return competitive_profile(state, request.param("account_id"), instrument);
               });

    // Nobody has raced yet: there is neither a run to race against nor a week to race in.
    router.get("/api/ghosts/:account_id/:instrument",
               [](const Request& request) -> Result<json::Value, ApiError> {
                   TRY(instrument_param(request.param("instrument")));
                   return json::Value(json::Array{});
               });
    router.get("/api/weekly/:account_id/:instrument",
               [](const Request& request) -> Result<json::Value, ApiError> {
                   TRY(instrument_param(request.param("instrument")));
                   return fail(bad_request("no weekly challenge"));
               });
}

} // namespace zorv
