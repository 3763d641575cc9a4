#include "base/random.hpp"
#include "base/text.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

namespace zorv {

namespace {

void save(Connection& db, CompetitiveRating& rating) {
    ensure_account(db, rating.account_id);
    rating.updated_at = now();
    insert(db, rating, overwrite<CompetitiveRating>());
}

void ensure_week(Connection& db, std::string_view account_id, std::string_view instrument,
                 const WeeklyChallengeRow& week) {
    db.execute("INSERT INTO weekly_challenges "
               "(account_id, instrument, week_start, camp, player_mu, best_points, runs, updated_at) "
               "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8) ON CONFLICT DO NOTHING",
               account_id, instrument, week.week_start, week.camp, week.player_mu, week.best_points,
               week.runs, now());
}

} // namespace

DB_TABLE(LeaderboardEntry, "competitive_ratings JOIN accounts ON accounts.id = account_id", account_id, name,
         avatar_id, instrument, mu, rd, vol, matches_played, wins, losses, draws)

std::optional<CompetitiveRating> find_rating(Connection& db, std::string_view account_id,
                                             std::string_view instrument) {
    return db.find<CompetitiveRating>(select<CompetitiveRating>("WHERE account_id = ?1 AND instrument = ?2"),
                                      account_id, instrument);
}

DbResult<CompetitiveRating> Repository::rating_or_default(std::string_view account_id,
                                                          std::string_view instrument) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        if (auto stored = find_rating(db, account_id, instrument)) return *stored;
        CompetitiveRating first;
        first.account_id = account_id;
        first.instrument = instrument;
        save(db, first);
        return first;
    });
}

DbResult<CompetitiveRating> Repository::save_rating(CompetitiveRating rating) {
    return database_->write([&](Connection& db) {
        save(db, rating);
        return rating;
    });
}

DbResult<CompetitiveMatch> Repository::record_match(CompetitiveMatch match, CompetitiveRating rating) {
    if (is_blank(match.id)) match.id = new_uuid();
    return database_->write([&](Connection& db) {
        save(db, rating);
        insert(db, match);
        return match;
    });
}

DbResult<std::vector<CompetitiveMatch>>
Repository::list_matches(std::string_view account_id, std::string_view instrument, std::size_t limit) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        return db.list<CompetitiveMatch>(
            select<CompetitiveMatch>(
                "WHERE account_id = ?1 AND instrument = ?2 ORDER BY played_at DESC LIMIT ?3"),
            account_id, instrument, limit);
    });
}

DbResult<std::vector<LeaderboardEntry>> Repository::leaderboard(std::string_view instrument) {
    return database_->read([&](Connection& db) {
        return db.list<LeaderboardEntry>(
            select<LeaderboardEntry>(
                "WHERE instrument = ?1 ORDER BY mu DESC, wins DESC, matches_played DESC, name"),
            instrument);
    });
}

DbResult<std::vector<WeeklyChallengeRow>> Repository::list_weekly_challenges(std::string_view account_id,
                                                                             std::string_view instrument) {
    return database_->read([&](Connection& db) {
        return db.list<WeeklyChallengeRow>(
            select<WeeklyChallengeRow>("WHERE account_id = ?1 AND instrument = ?2 ORDER BY week_start"),
            account_id, instrument);
    });
}

DbResult<void> Repository::ensure_weekly_challenge(std::string_view account_id, std::string_view instrument,
                                                   const WeeklyChallengeRow& week) {
    return database_->write([&](Connection& db) { ensure_week(db, account_id, instrument, week); });
}

DbResult<void> Repository::record_weekly_run(std::string_view account_id, std::string_view instrument,
                                             const WeeklyChallengeRow& week, u32 points) {
    return database_->write([&](Connection& db) {
        ensure_week(db, account_id, instrument, week);
        db.execute("UPDATE weekly_challenges SET runs = runs + 1, best_points = MAX(best_points, ?4), "
                   "updated_at = ?5 WHERE account_id = ?1 AND instrument = ?2 AND week_start = ?3",
                   account_id, instrument, week.week_start, points, now());
    });
}

} // namespace zorv
