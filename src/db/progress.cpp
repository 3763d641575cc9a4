/*
 * Keeps lesson progress and graded takes, and works out results from them, such as the best of a
 * song or the time practised. Saving and unlocking lessons both go through merge_lesson, which
 * reads the stored row and writes back the better of both sides within the caller's write. Several
 * queries pick takes by rowid in a subquery first and read the full rows afterwards. breakdown and
 * practice_ms do without the account check that the other Repository methods here make.
 */
#include "base/numbers.hpp"
#include "base/random.hpp"
#include "base/text.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

// 1,800,000 ms. The sum in practice_ms and clamp_practice_ms share it, so that a take counts the
// same in both.
constexpr i64 longest_take_ms = 30 * 60 * 1000;

/// None is no time at all. (For the later one std::max does.)
std::optional<Instant> earlier(std::optional<Instant> a, std::optional<Instant> b) {
    // An empty optional orders before any value, so std::min alone would return none although one
    // side has a time.
    return a && b ? std::min(a, b) : a ? a : b;
}

} // namespace

// Must run inside a write, as it reads the stored row and then replaces it. Merging the same row
// twice changes nothing, because flags are joined with "or" and numbers take the larger side.
void merge_lesson(Connection& db, std::string_view account_id, LessonProgress row) {
    row.account_id = account_id;
    const auto stored = db.find<LessonProgress>(
        select<LessonProgress>("WHERE account_id = ?1 AND lesson_id = ?2"), account_id, row.lesson_id);
    if (stored) {
        row.unlocked |= stored->unlocked;
        row.completed |= stored->completed;
        row.best_accuracy = std::max(row.best_accuracy, stored->best_accuracy);
        row.best_score = std::max(row.best_score, stored->best_score);
        row.stars = std::max(row.stars, stored->stars);
        row.crown_level = std::max(row.crown_level, stored->crown_level);
        // The larger count, not the sum: 5 stored and 7 new give 7, since the new row may already
        // include the stored attempts.
        row.attempts = std::max(row.attempts, stored->attempts);
        row.last_attempted_at = std::max(row.last_attempted_at, stored->last_attempted_at);
        row.completed_at = earlier(row.completed_at, stored->completed_at);
    }
    // Worked out from the merged flags, so the status that came with the row is ignored. Completed
    // wins even when the lesson is not marked as unlocked.
    row.status = row.completed ? "completed" : row.unlocked ? "unlocked" : "locked";
    insert(db, row, overwrite<LessonProgress>());
}

DbResult<std::vector<LessonProgress>> Repository::list_lesson_progress(std::string_view account_id) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        return db.list<LessonProgress>(select<LessonProgress>("WHERE account_id = ?1 ORDER BY lesson_id"),
                                       account_id);
    });
}

DbResult<void> Repository::save_lesson_progress(std::string_view account_id,
                                                const std::vector<LessonProgress>& rows) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        // A lesson that is listed twice is merged twice, the second time with what the first has
        // stored.
        for (const LessonProgress& row : rows) merge_lesson(db, account_id, row);
    });
}

DbResult<void> Repository::unlock_lessons(std::string_view account_id,
                                          const std::vector<std::string>& lesson_ids) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        // Apart from the flag this row holds only zeros and empty times, which lose each
        // comparison in merge_lesson. A lesson stored as completed with 3 stars keeps both, and
        // its status stays "completed".
        LessonProgress lesson;
        lesson.unlocked = true;
        for (const std::string& id : lesson_ids) {
            lesson.lesson_id = id;
            merge_lesson(db, account_id, lesson);
        }
    });
}

DbResult<PerformanceAttempt> Repository::insert_attempt(PerformanceAttempt attempt) {
    // Filled in before the insert, so the attempt that is returned carries the id it was stored
    // under.
    if (is_blank(attempt.id)) attempt.id = new_uuid();
    return database_->write([&](Connection& db) {
        ensure_account(db, attempt.account_id);
        insert(db, attempt);
        return std::move(attempt);
    });
}

DbResult<std::vector<PerformanceAttempt>> Repository::list_attempts(std::string_view account_id,
                                                                    std::optional<std::string_view> source_id,
                                                                    std::size_t limit) {
    // A source_id of none is bound as NULL and switches that filter off. The order is given twice:
    // inside it decides which takes fall within the limit, outside it sorts the result, as IN
    // promises no order. SQLite reads a negative LIMIT as no limit, so a huge size must not wrap
    // around on its way to i64.
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        // Sorted by the index alone, before the long rows are read.
        return db.list<PerformanceAttempt>(
            select<PerformanceAttempt>("WHERE rowid IN (SELECT rowid FROM performance_attempts WHERE "
                                       "account_id = ?1 AND (?2 IS NULL OR source_id = ?2) "
                                       "ORDER BY recorded_at DESC LIMIT ?3) ORDER BY recorded_at DESC"),
            account_id, source_id, saturate<i64>(limit));
    });
}

DbResult<std::vector<AttemptOutcome>> Repository::list_outcomes(std::string_view account_id,
                                                                std::size_t limit) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        return db.list<AttemptOutcome>(
            select<AttemptOutcome>("WHERE account_id = ?1 ORDER BY recorded_at DESC LIMIT ?2"), account_id,
            saturate<i64>(limit));
    });
}

DbResult<std::vector<SongResult>> Repository::list_song_results(std::string_view account_id) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        // The two maxima are independent: takes with 98 % and 2 stars and with 91 % and 3 stars
        // give 98 % and 3 stars. INDEXED BY makes the query fail when the index is gone or cannot
        // serve it, so a change to idx_attempts_outcomes has to consider this text too.
        return db.list<SongResult>(
            "SELECT source_id, MAX(accuracy), MAX(stars) FROM performance_attempts INDEXED BY "
            "idx_attempts_outcomes WHERE account_id = ?1 AND mode = 'library' AND "
            "practice_mode <> 'demo_listen' GROUP BY source_id",
            account_id);
    });
}

DbResult<std::optional<std::string>> Repository::breakdown(const AttemptOutcome& take) {
    return database_->read([&](Connection& db) {
        // The rowid comes from an earlier listing; when no row has it any more, the result is
        // none.
        return db.find<std::string>("SELECT breakdown_json FROM performance_attempts WHERE rowid = ?1",
                                    take.rowid);
    });
}

DbResult<std::optional<PerformanceAttempt>> Repository::best_race(std::string_view account_id,
                                                                  std::string_view source_id,
                                                                  std::string_view instrument, i64 place) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        // The limit of 300 applies before takes without a ghost_total are dropped, so fewer may
        // compete. With totals 900, 950 and 950, place 0 is the newer 950, place 1 the older one
        // and place 2 the 900. Past the last place the subquery is NULL, which equals no rowid,
        // and the result is none.
        return db.find<PerformanceAttempt>(
            select<PerformanceAttempt>(
                "WHERE rowid = (SELECT rowid FROM (SELECT rowid, recorded_at, ghost_total "
                "FROM performance_attempts INDEXED BY idx_attempts_outcomes WHERE account_id = ?1 AND "
                "mode = 'competitive' AND source_id = ?2 AND instrument = ?3 ORDER BY recorded_at DESC LIMIT "
                "300) "
                "WHERE ghost_total IS NOT NULL ORDER BY ghost_total DESC, recorded_at DESC LIMIT 1 "
                "OFFSET ?4)"),
            account_id, source_id, instrument, place);
    });
}

DbResult<std::optional<PerformanceAttempt>> Repository::latest_take(std::string_view account_id,
                                                                    std::string_view mode,
                                                                    std::string_view instrument, i64 place) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        return db.find<PerformanceAttempt>(
            select<PerformanceAttempt>(
                "WHERE rowid = (SELECT rowid FROM performance_attempts INDEXED BY idx_attempts_outcomes "
                "WHERE account_id = ?1 AND mode = ?2 AND instrument = ?3 ORDER BY recorded_at DESC LIMIT 1 "
                "OFFSET ?4)"),
            account_id, mode, instrument, place);
    });
}

DbResult<i64> Repository::practice_ms(std::string_view account_id, Instant from, Instant to) {
    return database_->read([&](Connection& db) {
        // The span includes `from` but not `to`, so adjoining spans count no take twice. Played
        // times of 2,400,000, -5 and a missing one add up to 1,800,000 + 0 + 0. Rows whose
        // breakdown is not valid JSON are left out, because json_extract would fail the whole
        // query on them. A sum without GROUP BY yields one row even when nothing matches, so the
        // result can be dereferenced; the outer IFNULL makes it 0.
        return *db.find<i64>(R"sql(
            SELECT IFNULL(SUM(MAX(0, MIN(?4, CAST(IFNULL(json_extract(breakdown_json, '$.played_ms'), 0) AS INTEGER)))), 0)
            FROM performance_attempts
            WHERE account_id = ?1 AND recorded_at >= ?2 AND recorded_at < ?3 AND json_valid(breakdown_json))sql",
                             account_id, from, to, longest_take_ms);
    });
}

i64 clamp_practice_ms(f64 ms) {
    // NaN and infinity have no whole number to round to and count as 0. Otherwise -3 gives 0 and
    // 2,000,000 gives 1,800,000.
    return std::isfinite(ms) ? std::clamp<i64>(round_to<i64>(ms), 0, longest_take_ms) : 0;
}

} // namespace zorv
