// Ratings, matches, ghosts, the weekly race and those to play against.

#include "desktop/api/competition.hpp"

#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "progress/attempt_history.hpp"
#include "progress/course_standing.hpp"
#include "progress/match_record.hpp"
#include "progress/settings.hpp"
#include "progress/weekly_context.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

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

struct LeaderboardRowDto {
    std::string account_id, display_name;
    f64 rating_mu{}, rating_rd{};
    i32 wins{}, losses{};
    bool is_bot{};
};
JSON_RECORD(LeaderboardRowDto, KEY(account_id), KEY(display_name), KEY(rating_mu), KEY(rating_rd), KEY(wins),
            KEY(losses), KEY(is_bot))

struct GhostSummaryDto {
    std::string source_type, source_id;
    u32 total{};
    std::string recorded_at;
};
JSON_RECORD(GhostSummaryDto, KEY(source_type), KEY(source_id), KEY(total), KEY(recorded_at))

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
    for (const Opponent& bot : opponents()) bots.push_back(bot_dto(bot));
    return bots;
}

Result<std::vector<LeaderboardRowDto>, ApiError> leaderboard(ProgressState& state,
                                                             InstrumentKind instrument) {
    std::vector<LeaderboardRowDto> rows;
    for (const LeaderboardEntry& player : TRY(state.store.leaderboard(id(instrument)))) {
        const CompetitiveRating rating{
            player.account_id,     player.instrument, player.mu,     player.rd,    player.vol,
            player.matches_played, player.wins,       player.losses, player.draws, {}};
        rows.push_back({player.account_id, player.name, TRY(match_mu(state, rating)), player.rd, player.wins,
                        player.losses, false});
    }
    for (const Opponent& bot : opponents())
        rows.push_back({bot.id, bot.display_name, bot.rating_mu, bot.rating_rd, 0, 0, true});
    std::ranges::stable_sort(rows, std::greater{}, &LeaderboardRowDto::rating_mu); // a player before a bot
    return rows;
}

Result<CompetitiveDto, ApiError> competitive_profile(ProgressState& state, const std::string& account_id,
                                                     InstrumentKind instrument) {
    auto rating = TRY(state.store.rating_or_default(account_id, id(instrument)));
    rating.mu = TRY(match_mu(state, rating));
    const auto matches = TRY(state.store.list_matches(account_id, id(instrument), 50));
    f64 peak = rating.mu;
    CompetitiveDto profile;
    for (const CompetitiveMatch& match : matches) {
        peak = std::max({peak, match.mu_before, match.mu_after});
        profile.matches.push_back(match_record(match));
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

Result<std::vector<GhostSummaryDto>, ApiError>
list_ghosts(ProgressState& state, const std::string& account_id, InstrumentKind instrument) {
    std::vector<GhostSummaryDto> ghosts;
    for (const DuelKind kind : enum_values<DuelKind>)
        if (const auto ghost = TRY(best_ghost(state.store, account_id, instrument, kind)))
            ghosts.push_back(
                {ghost->run.source_type, ghost->run.source_id, ghost->run.total, ghost->run.recorded_at});
    return ghosts;
}

/// Whoever looks at a week has begun it: camp and level stay as they are now.
Result<WeeklyDto, ApiError> show_week(ProgressState& state, const std::string& account_id,
                                      InstrumentKind instrument) {
    WeeklyDto week = weekly_race(TRY(weekly_context(state, account_id, instrument)));
    const auto& [monday, camp, player_mu, best, runs] = week.row;
    TRY(state.store.ensure_weekly_challenge(account_id, id(instrument),
                                            {monday, camp, player_mu, best, runs}));
    return week;
}

} // namespace

BotDto bot_dto(const Opponent& bot) {
    return {
        bot.id, bot.display_name, bot.rating_mu, bot.timing_sigma_ms, std::string(skill_label(bot.rating_mu)),
        bot.bio};
}

void add_competition_routes(Router& router, ProgressState& state) {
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

    router.get("/api/ghosts/:account_id/:instrument",
               [&](const Request& request) -> Result<std::vector<GhostSummaryDto>, ApiError> {
                   const auto instrument = TRY(instrument_param(request.param("instrument")));
                   return list_ghosts(state, request.param("account_id"), instrument);
               });
    router.get("/api/weekly/:account_id/:instrument",
               [&](const Request& request) -> Result<WeeklyDto, ApiError> {
                   const auto instrument = TRY(instrument_param(request.param("instrument")));
                   return show_week(state, request.param("account_id"), instrument);
               });
}

} // namespace zorv
