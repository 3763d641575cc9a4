/*
 * Stores songs, favorites and hand configurations, and decides by owner what an account may do
 * with a song. A song without an owner is built in and shared, so an account's own settings for it
 * go to a row of song_hand_configs, and view_as lays that row over the song when it is read for
 * the account. The SQL of a method runs inside one read or write of the database, where a thrown
 * DbError undoes the work and becomes the result.
 */
#include "base/text.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <algorithm>

namespace zorv {

/// An account's own way to play a song that it does not own.
struct HandConfig {
    std::string account_id;
    std::string song_id;
    json::Value hand_config_json;
    Instant updated_at;
    // Empty until save_song_difficulty has rated the song for this account; view_as then leaves
    // the song's own value.
    std::optional<i32> difficulty; // with these hands
    std::optional<f64> difficulty_mu;
};
DB_TABLE(HandConfig, "song_hand_configs", account_id, song_id, hand_config_json, updated_at, difficulty,
         difficulty_mu)

namespace {

DbError no_song(std::string_view id) { return not_found(fmt::format("song '{}'", id)); }
DbError blank_id() { return invalid_input("song id cannot be empty"); }

/// The account's own hand configuration takes the place of the song's.
void view_as(Connection& db, std::string_view account_id, LibrarySong& song) {
    auto own = db.find<HandConfig>(select<HandConfig>("WHERE account_id = ?1 AND song_id = ?2"), account_id,
                                   song.id);
    // No row means that the account has set nothing of its own, and the song stays as stored.
    if (!own) return;
    song.hand_config_json = std::move(own->hand_config_json);
    song.updated_at = own->updated_at;
    // A song of difficulty 3 stays at 3 while the own row is unrated, and shows 5 once that row
    // holds 5.
    song.difficulty = own->difficulty.value_or(song.difficulty);
    // The same key that save_song_difficulty writes for an owned song, so a reader finds the value
    // in one place for both.
    if (own->difficulty_mu) song.metadata_json.make_object()["difficulty_mu"] = *own->difficulty_mu;
}

std::vector<LibrarySong> view_as(Connection& db, std::string_view account_id,
                                 std::vector<LibrarySong> songs) {
    for (LibrarySong& song : songs) view_as(db, account_id, song);
    return songs;
}

std::optional<LibrarySong> find_song(Connection& db, std::string_view id) {
    return db.find<LibrarySong>(select<LibrarySong>("WHERE id = ?1"), id);
}

/// The owner of a song, none for a built-in one; nothing when there is no such song.
std::optional<std::optional<std::string>> owner_of(Connection& db, std::string_view song_id) {
    // A NULL owner leaves the inner optional empty, a missing row the outer one. Callers must test
    // the outer before they look at *owner.
    return db.find<std::optional<std::string>>("SELECT owner_account_id FROM library_songs WHERE id = ?1",
                                               song_id);
}

} // namespace

DbResult<std::vector<LibrarySong>> Repository::list_songs(std::string_view account_id,
                                                          std::optional<std::string_view> instrument) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        // Without an instrument ?2 is NULL and the filter falls away. With 'Piano' it keeps songs
        // marked piano or both, in upper or lower case.
        auto songs =
            view_as(db, account_id,
                    db.list<LibrarySong>(
                        select<LibrarySong>("WHERE (owner_account_id IS NULL OR owner_account_id = ?1) "
                                            "AND (?2 IS NULL OR LOWER(instrument) IN (LOWER(?2), 'both')) "
                                            "ORDER BY title"),
                        account_id, instrument));
        // SQL sees only the stored difficulty, so the sort has to wait for view_as. Being stable,
        // it keeps the order by title among songs of equal difficulty.
        std::ranges::stable_sort(songs, {}, &LibrarySong::difficulty); // the account's own
        return songs;
    });
}

DbResult<std::optional<LibrarySong>> Repository::find_song_for_account(std::string_view account_id,
                                                                       std::string_view song_id) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        auto song = find_song(db, song_id);
        // A song without an owner counts as the caller's own here, so only another account's song
        // is dropped. The caller can't tell that from an unknown id.
        if (song && song->owner_account_id.value_or(std::string(account_id)) != account_id) song.reset();
        if (song) view_as(db, account_id, *song);
        return song;
    });
}

// Gives the row as stored, whoever owns it, without an account's hand configuration laid over it.
DbResult<std::optional<LibrarySong>> Repository::get_song(std::string_view song_id) {
    return database_->read([&](Connection& db) { return find_song(db, song_id); });
}

DbResult<void> Repository::seed_songs(const std::vector<LibrarySong>& songs) {
    return database_->write([&](Connection& db) {
        for (LibrarySong song : songs) {
            // A blank id undoes the whole seeding, including the songs stored before it.
            if (is_blank(song.id)) throw blank_id();
            song.owner_account_id.reset();
            song.updated_at = now();
            // In an upsert a bare column name means the row already there, and SQLite takes the
            // last assignment to a column. So a song seeded again keeps its first created_at.
            insert(db, song, overwrite<LibrarySong>() + ", created_at = created_at");
        }
    });
}

// The row goes in first and keep_file runs while the transaction is still open: a failed insert
// never reaches keep_file, and a failed keep_file takes the row back.
DbResult<LibrarySong>
Repository::import_song(const LibrarySong& song,
                        const std::function<Result<void, std::error_code>()>& keep_file) {
    if (!song.owner_account_id) return fail(invalid_input("imported song must have owner_account_id set"));
    if (is_blank(song.id)) return fail(blank_id());
    return database_->write([&](Connection& db) {
        ensure_account(db, *song.owner_account_id);
        insert(db, song);
        if (keep_file)
            if (const auto kept = keep_file(); !kept)
                throw DbError{.kind = DbError::Kind::Io, .text = kept.error().message()};
        return song;
    });
}

DbResult<bool> Repository::delete_song(std::string_view account_id, std::string_view song_id) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        const auto owner = owner_of(db, song_id);
        // An unknown song is no error, only false; a song that is built in or someone else's is
        // refused.
        if (!owner) return false;
        if (!*owner) throw forbidden(fmt::format("cannot delete bundled song '{}'", song_id));
        if (**owner != account_id)
            throw forbidden(fmt::format("account '{}' cannot delete song '{}' owned by '{}'", account_id,
                                        song_id, **owner));
        // Favorites and hand configurations of the song go with it through ON DELETE CASCADE,
        // which works only while the connection has foreign_keys on.
        db.execute("DELETE FROM library_songs WHERE id = ?1", song_id);
        return true;
    });
}

DbResult<std::vector<LibrarySong>> Repository::list_favorite_songs(std::string_view account_id) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        std::vector<LibrarySong> songs;
        // The join lets through only ids that have a song, and the transaction sees one state of
        // the file, so find_song can be dereferenced without a test.
        for (const auto& id : db.list<std::string>(
                 "SELECT song_id FROM song_favorites JOIN library_songs ON id = song_id "
                 "WHERE account_id = ?1 AND (owner_account_id IS NULL OR owner_account_id = ?1) "
                 "ORDER BY song_favorites.created_at DESC, title",
                 account_id))
            songs.push_back(*find_song(db, id));
        return view_as(db, account_id, std::move(songs));
    });
}

DbResult<bool> Repository::toggle_favorite(std::string_view account_id, std::string_view song_id) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        const auto owner = owner_of(db, song_id);
        if (!owner) throw no_song(song_id);
        if (*owner && **owner != account_id)
            throw forbidden(
                fmt::format("account '{}' cannot favorite private song '{}'", account_id, song_id));
        // The delete is also the test: it changes one row if the song was a favorite, and the
        // answer is false. With no row changed, the insert below makes it one.
        if (db.execute("DELETE FROM song_favorites WHERE account_id = ?1 AND song_id = ?2", account_id,
                       song_id))
            return false;
        db.execute("INSERT INTO song_favorites (account_id, song_id, created_at) VALUES (?1, ?2, ?3)",
                   account_id, song_id, now());
        return true;
    });
}

DbResult<void> Repository::save_hand_config(std::string_view account_id, std::string_view song_id,
                                            const json::Value& config) {
    return database_->write([&](Connection& db) {
        ensure_account(db, account_id);
        const auto owner = owner_of(db, song_id);
        if (!owner) throw no_song(song_id);
        // The two empty fields are the difficulties: a new configuration has not been rated yet.
        if (!*owner)
            insert(db, HandConfig{std::string(account_id), std::string(song_id), config, now(), {}, {}},
                   overwrite<HandConfig>());
        else if (**owner == account_id)
            db.execute("UPDATE library_songs SET hand_config_json = ?1, updated_at = ?2 WHERE id = ?3",
                       config, now(), song_id);
        else
            throw forbidden(fmt::format("account '{}' cannot modify song '{}' owned by '{}'", account_id,
                                        song_id, **owner));
    });
}

// The WHERE clauses sort out where the rating belongs. For a built-in song the owner is NULL and
// equals no account, so only the account's hand configuration can match. If neither update finds a
// row, nothing is stored and the call still succeeds.
DbResult<void> Repository::save_song_difficulty(std::string_view account_id, std::string_view song_id,
                                                i32 tier, f64 mu) {
    return database_->write([&](Connection& db) {
        db.execute("UPDATE library_songs SET difficulty = ?1, "
                   "metadata_json = json_set(metadata_json, '$.difficulty_mu', ?2) "
                   "WHERE id = ?3 AND owner_account_id = ?4",
                   tier, mu, song_id, account_id);
        db.execute("UPDATE song_hand_configs SET difficulty = ?1, difficulty_mu = ?2 "
                   "WHERE song_id = ?3 AND account_id = ?4",
                   tier, mu, song_id, account_id);
    });
}

DbResult<void>
Repository::move_song_references(const std::vector<SongMove>& moves,
                                 const std::function<json::Value(const json::Value&)>& convert) {
    return database_->write([&](Connection& db) {
        std::vector<HandConfig> carried;
        for (const auto& [from, to] : moves) {
            // An account that already likes the new song keeps that entry. DO NOTHING covers
            // duplicates but not foreign keys, so a favorite moved to a song that doesn't exist
            // fails and undoes all moves.
            db.execute("INSERT INTO song_favorites (account_id, song_id, created_at) "
                       "SELECT account_id, ?2, created_at FROM song_favorites WHERE song_id = ?1 "
                       "ON CONFLICT DO NOTHING",
                       from, to);
            db.execute("DELETE FROM song_favorites WHERE song_id = ?1", from);
            // Copies are gathered over all moves before one is inserted, since the choice between
            // them needs the whole set.
            for (HandConfig& config : db.list<HandConfig>(select<HandConfig>("WHERE song_id = ?1"), from)) {
                config.song_id = to;
                config.difficulty.reset(); // was that of the old song
                config.difficulty_mu.reset();
                carried.push_back(std::move(config));
            }
        }
        // Several old songs may lead to one new song: the configuration chosen last comes first and stays.
        std::ranges::stable_sort(carried, std::greater{}, &HandConfig::updated_at);
        // With copies from 10:00 and 12:00 for one account and song, the later goes in and the
        // earlier meets the primary key and is dropped. A configuration that the account already
        // had for the new song wins over both.
        for (HandConfig& config : carried) {
            config.hand_config_json = convert(config.hand_config_json);
            insert(db, config, "ON CONFLICT DO NOTHING");
        }
    });
}

} // namespace zorv
