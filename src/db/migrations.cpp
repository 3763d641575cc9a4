/*
 * Brings a database file up to the current tables by running a fixed list of SQL migrations in
 * order. The table schema_migrations in the file itself records which have run, so migrate can be
 * called at every start and does only what is left. Each pending migration runs in a write
 * transaction of its own together with its record, so the file holds either both or neither. A
 * recorded name that differs from the list stops the run with an error.
 */
#include "db/migrations.hpp"

#include <fmt/format.h>

namespace zorv {

namespace {

// One step of the schema. Only version and name are compared with the file, so an edit to the SQL
// of an entry goes unnoticed in files that have run it, and old and new files would then have
// different tables.
struct Migration {
    // Primary key in schema_migrations, so it must be unique in the list. A second entry with
    // version 8 would find the row of the first and stop on its name.
    int version;
    // Stored with the version and compared letter for letter at each later start; renaming an
    // entry makes migrate fail on files that hold the old name.
    std::string_view name;
    // May hold several statements, since script hands it to sqlite3_exec, but no BEGIN or COMMIT,
    // as migrate has a transaction open around it. Added columns must suit the rows already there:
    // a NOT NULL one needs a default, as is_admin has with 0. The generated columns of version 7
    // are worked out from breakdown_json when read: stars of 300 there gives 255, while stars
    // given as text, or a breakdown that isn't valid JSON, gives 0.
    const char* sql;
};

// Files in the field have run these. A change to the tables is a new migration at the end.
constexpr Migration migrations[] = {
    {1, "V001_initial_schema", R"sql(
CREATE TABLE accounts (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    avatar_id TEXT NOT NULL,
    xp INTEGER NOT NULL DEFAULT 0,
    level INTEGER NOT NULL DEFAULT 1,
    coins INTEGER NOT NULL DEFAULT 0,
    current_streak INTEGER NOT NULL DEFAULT 0,
    longest_streak INTEGER NOT NULL DEFAULT 0,
    last_practice_date TEXT,
    created_at TEXT NOT NULL,
    last_active_at TEXT NOT NULL
);
CREATE TABLE account_settings (
    account_id TEXT PRIMARY KEY REFERENCES accounts(id) ON DELETE CASCADE,
    primary_instrument TEXT NOT NULL DEFAULT 'piano',
    experience_level TEXT NOT NULL DEFAULT 'beginner',
    onboarding_completed INTEGER NOT NULL DEFAULT 0,
    midi_input_device TEXT,
    audio_input_device TEXT,
    audio_output_device TEXT,
    soundfont_name TEXT,
    audio_latency_ms REAL NOT NULL DEFAULT 0.0,
    master_volume REAL NOT NULL DEFAULT 0.85,
    metronome_volume REAL NOT NULL DEFAULT 0.7,
    theme TEXT NOT NULL DEFAULT 'dark',
    extra_json TEXT NOT NULL DEFAULT '{}',
    updated_at TEXT NOT NULL
);
CREATE TABLE lesson_progress (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    lesson_id TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'locked',
    unlocked INTEGER NOT NULL DEFAULT 0,
    completed INTEGER NOT NULL DEFAULT 0,
    best_accuracy REAL NOT NULL DEFAULT 0.0,
    best_score INTEGER NOT NULL DEFAULT 0,
    stars INTEGER NOT NULL DEFAULT 0,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_attempted_at TEXT,
    completed_at TEXT,
    PRIMARY KEY (account_id, lesson_id)
);
CREATE TABLE performance_attempts (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    mode TEXT NOT NULL,
    source_id TEXT NOT NULL,
    instrument TEXT NOT NULL,
    score INTEGER NOT NULL,
    accuracy REAL NOT NULL,
    timing_accuracy REAL NOT NULL,
    pitch_accuracy REAL NOT NULL,
    max_combo INTEGER NOT NULL,
    notes_hit INTEGER NOT NULL,
    notes_total INTEGER NOT NULL,
    xp_earned INTEGER NOT NULL,
    coins_earned INTEGER NOT NULL,
    recording_path TEXT,
    breakdown_json TEXT NOT NULL DEFAULT '{}',
    recorded_at TEXT NOT NULL
);
CREATE INDEX idx_attempts_account_source_time
    ON performance_attempts(account_id, source_id, recorded_at DESC);
CREATE TABLE achievements (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    achievement_id TEXT NOT NULL,
    progress REAL NOT NULL DEFAULT 0.0,
    unlocked_at TEXT NOT NULL,
    PRIMARY KEY (account_id, achievement_id)
);
)sql"},
    {2, "V002_library_and_competitive", R"sql(
CREATE TABLE library_songs (
    id TEXT PRIMARY KEY,
    owner_account_id TEXT REFERENCES accounts(id) ON DELETE CASCADE,
    title TEXT NOT NULL,
    composer TEXT NOT NULL DEFAULT '',
    instrument TEXT NOT NULL,
    difficulty INTEGER NOT NULL DEFAULT 1,
    duration_secs REAL NOT NULL DEFAULT 0.0,
    bpm REAL NOT NULL DEFAULT 120.0,
    source_format TEXT NOT NULL,
    file_path TEXT NOT NULL,
    hand_config_json TEXT NOT NULL DEFAULT '{}',
    metadata_json TEXT NOT NULL DEFAULT '{}',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);
CREATE INDEX idx_library_owner_instrument ON library_songs(owner_account_id, instrument);
CREATE TABLE song_favorites (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    song_id TEXT NOT NULL REFERENCES library_songs(id) ON DELETE CASCADE,
    created_at TEXT NOT NULL,
    PRIMARY KEY (account_id, song_id)
);
CREATE TABLE song_hand_configs (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    song_id TEXT NOT NULL REFERENCES library_songs(id) ON DELETE CASCADE,
    hand_config_json TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (account_id, song_id)
);
CREATE TABLE competitive_ratings (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    instrument TEXT NOT NULL,
    mu REAL NOT NULL DEFAULT 1200.0,
    rd REAL NOT NULL DEFAULT 350.0,
    vol REAL NOT NULL DEFAULT 0.06,
    matches_played INTEGER NOT NULL DEFAULT 0,
    wins INTEGER NOT NULL DEFAULT 0,
    losses INTEGER NOT NULL DEFAULT 0,
    draws INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (account_id, instrument)
);
CREATE TABLE competitive_matches (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    instrument TEXT NOT NULL,
    opponent_name TEXT NOT NULL,
    opponent_is_bot INTEGER NOT NULL,
    opponent_mu REAL NOT NULL,
    difficulty INTEGER NOT NULL,
    player_score INTEGER NOT NULL,
    opponent_score INTEGER NOT NULL,
    player_accuracy REAL NOT NULL,
    opponent_accuracy REAL NOT NULL,
    outcome TEXT NOT NULL,
    mu_before REAL NOT NULL,
    mu_after REAL NOT NULL,
    rd_before REAL NOT NULL,
    rd_after REAL NOT NULL,
    breakdown_json TEXT NOT NULL DEFAULT '{}',
    played_at TEXT NOT NULL
);
CREATE INDEX idx_comp_matches_account_inst_time
    ON competitive_matches(account_id, instrument, played_at DESC);
)sql"},
    {3, "V003_shop", R"sql(
CREATE TABLE shop_unlocks (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    item_id TEXT NOT NULL,
    category TEXT NOT NULL,
    cost_coins INTEGER NOT NULL,
    purchased_at TEXT NOT NULL,
    PRIMARY KEY (account_id, item_id)
);
)sql"},
    {4, "V004_auth_quests_and_crowns", R"sql(
ALTER TABLE accounts ADD COLUMN username TEXT;
ALTER TABLE accounts ADD COLUMN password_salt TEXT;
ALTER TABLE accounts ADD COLUMN password_hash TEXT;
ALTER TABLE accounts ADD COLUMN is_admin INTEGER NOT NULL DEFAULT 0;
CREATE UNIQUE INDEX IF NOT EXISTS idx_accounts_username_lower
    ON accounts(LOWER(username)) WHERE username IS NOT NULL;
ALTER TABLE lesson_progress ADD COLUMN crown_level INTEGER NOT NULL DEFAULT 0;
CREATE TABLE IF NOT EXISTS daily_quests (
    account_id TEXT NOT NULL,
    quest_date TEXT NOT NULL,
    quest_id TEXT NOT NULL,
    title TEXT NOT NULL,
    description TEXT NOT NULL,
    progress INTEGER NOT NULL DEFAULT 0,
    target INTEGER NOT NULL,
    reward_coins INTEGER NOT NULL,
    reward_xp INTEGER NOT NULL,
    claimed INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (account_id, quest_date, quest_id),
    FOREIGN KEY (account_id) REFERENCES accounts(id) ON DELETE CASCADE
);
)sql"},
    {5, "V005_forgiving_streak_and_weekly_challenge", R"sql(
ALTER TABLE accounts ADD COLUMN streak_json TEXT NOT NULL DEFAULT '{}';
CREATE TABLE IF NOT EXISTS weekly_challenges (
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    instrument TEXT NOT NULL,
    week_start TEXT NOT NULL,
    camp INTEGER NOT NULL DEFAULT 0,
    player_mu REAL NOT NULL,
    best_points INTEGER NOT NULL DEFAULT 0,
    runs INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (account_id, instrument, week_start)
);
)sql"},
    {6, "V006_hand_config_difficulty", R"sql(
ALTER TABLE song_hand_configs ADD COLUMN difficulty INTEGER;
ALTER TABLE song_hand_configs ADD COLUMN difficulty_mu REAL;
)sql"},
    {7, "V007_attempt_outcomes", R"sql(
ALTER TABLE performance_attempts ADD COLUMN details TEXT
    AS (IIF(json_valid(breakdown_json), breakdown_json, '{}'));
ALTER TABLE performance_attempts ADD COLUMN passed INTEGER
    AS (IFNULL(json_type(details, '$.passed') = 'true', 0));
ALTER TABLE performance_attempts ADD COLUMN stars INTEGER
    AS (IIF(json_type(details, '$.stars') = 'integer', MIN(MAX(json_extract(details, '$.stars'), 0), 255), 0));
ALTER TABLE performance_attempts ADD COLUMN practice_mode TEXT
    AS (IIF(json_type(details, '$.practice_mode') = 'text', json_extract(details, '$.practice_mode'), ''));
ALTER TABLE performance_attempts ADD COLUMN hand_filter TEXT
    AS (IIF(json_type(details, '$.hand_filter') = 'text', json_extract(details, '$.hand_filter'), ''));
ALTER TABLE performance_attempts ADD COLUMN used_sustain_pedal INTEGER
    AS (IFNULL(json_type(details, '$.used_sustain_pedal') = 'true', 0));
ALTER TABLE performance_attempts ADD COLUMN tempo_factor REAL
    AS (IIF(json_type(details, '$.tempo_factor') IN ('integer', 'real'), json_extract(details, '$.tempo_factor'), 1.0));
ALTER TABLE performance_attempts ADD COLUMN avg_offset_ms REAL
    AS (IIF(json_type(details, '$.avg_offset_ms') IN ('integer', 'real'), json_extract(details, '$.avg_offset_ms'), NULL));
)sql"},
    // What counts of a take after years stands in one index, so that its long breakdown need not be read.
    // Some stores have an older one.
    {8, "V008_ghost_totals", R"sql(
ALTER TABLE performance_attempts ADD COLUMN ghost_total INTEGER
    AS (IIF(json_type(details, '$.ghost.total') = 'integer', json_extract(details, '$.ghost.total'), NULL));
DROP INDEX IF EXISTS idx_attempts_outcomes;
CREATE INDEX idx_attempts_outcomes ON performance_attempts(
    account_id, recorded_at DESC, mode, source_id, instrument, accuracy, max_combo, notes_hit, notes_total,
    passed, stars, practice_mode, hand_filter, used_sustain_pedal, tempo_factor, avg_offset_ms, ghost_total);
)sql"},
};

/// Only a missing row means "not applied": a file that can't be read must not be migrated again.
bool is_applied(Connection& db, const Migration& migration) {
    // Looks for the version alone. With the name in the WHERE clause too, a mismatch would look
    // like a missing row, and the SQL would run again on tables that exist.
    const auto found =
        db.find<std::string>("SELECT name FROM schema_migrations WHERE version = ?1", migration.version);
    // Thrown before a transaction is open, so the file stays as the earlier entries left it and no
    // later one runs.
    if (found && *found != migration.name)
        throw DbError{.kind = DbError::Kind::Migration,
                      .text = fmt::format("migration version {} name mismatch: expected '{}', found '{}'",
                                          migration.version, migration.name, *found)};
    // Past the check above, a row that was found also bears the expected name.
    return found.has_value();
}

} // namespace

// The constructor of Database calls this with its writing connection, so a failure thrown here
// means that no Database comes into being. On a file that is up to date it only reads.
void migrate(Connection& db) {
    // Has to come first, because is_applied reads this table, and a new file doesn't have it. It
    // stands outside the transactions below and is stored at once.
    db.script("CREATE TABLE IF NOT EXISTS schema_migrations "
              "(version INTEGER PRIMARY KEY, name TEXT NOT NULL, applied_at TEXT NOT NULL)");
    // The order of the list matters, since later entries build on earlier ones: version 6 alters
    // song_hand_configs from version 2, and version 8 reads the details column from version 7. A
    // file at version 5 skips five entries and runs 6, 7 and 8.
    for (const Migration& migration : migrations) {
        // Each entry is looked up by itself instead of comparing with the highest version, so a
        // file with rows for 1, 2 and 4 would still get 3.
        if (is_applied(db, migration)) continue;
        // SQLite undoes CREATE and ALTER TABLE like other changes, so a failure halfway leaves no
        // half-made tables. With one transaction for each entry, a failure in version 7 keeps
        // version 6, and the next start goes on from 7.
        Transaction transaction(db);
        // sqlite3_exec stops at the first statement that fails; script then throws, and the record
        // below is never written.
        db.script(migration.sql);
        // Belongs in the same transaction as the SQL. Were it written later, a crash in between
        // would make the next start repeat a CREATE TABLE, which fails on the table that is there.
        // is_applied doesn't look at applied_at.
        db.execute("INSERT INTO schema_migrations (version, name, applied_at) VALUES (?1, ?2, ?3)",
                   migration.version, migration.name, now());
        // Without this the destructor would roll the entry back. The transaction must also end
        // within this turn of the loop, as SQLite refuses a BEGIN inside another.
        transaction.commit();
    }
}

} // namespace zorv
