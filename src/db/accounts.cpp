/*
 * Creates, finds, signs in and deletes accounts. Passwords are hashed and verified between the
 * database calls, not inside them, so a stored password can change after it was read;
 * replace_password therefore writes only over the one that was checked. Helpers that take a
 * Connection run inside a read or write and throw a DbError to give up, while the Repository
 * methods return their errors.
 */
#include "base/random.hpp"
#include "base/text.hpp"
#include "db/passwords.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <algorithm>

namespace zorv {

namespace {

DbError no_account(std::string_view id) { return not_found(fmt::format("account '{}'", id)); }
// One text for an unknown name, an account without a password and a wrong password, so the answer
// doesn't tell which it was.
DbError wrong_login() { return forbidden("invalid username or password"); }

// Plain ASCII only, which also keeps the comparison by LOWER in the queries below reliable.
bool is_username(std::string_view name) {
    const auto allowed = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
               c == '-';
    };
    return name.size() >= 2 && name.size() <= 32 && std::ranges::all_of(name, allowed);
}

bool is_password(std::string_view password) { return !is_blank(password) && count_chars(password) >= 4; }

Account new_account(std::string_view name, std::string_view avatar_id) {
    Account account;
    account.id = new_uuid();
    account.name = trim(name);
    account.avatar_id = is_blank(avatar_id) ? "wolverine" : trim(avatar_id);
    // Both get the same moment from a single call, so a fresh account shows no activity after its
    // creation.
    account.created_at = account.last_active_at = now();
    return account;
}

// Both ways of creating an account come through here, so each starts with a settings row written
// in the same call.
void insert_account(Connection& db, const Account& account) {
    insert(db, account);
    AccountSettings settings;
    settings.account_id = account.id;
    settings.updated_at = account.created_at;
    settings.extra_json = json::Object{{std::string(monitor_is_renewed), true}};
    insert(db, settings);
}

/// The password as stored; none for an account without one.
using Login = std::tuple<std::string, std::optional<std::string>, std::optional<std::string>>;

std::optional<StoredPassword> password_of(const Login& login) {
    const auto& [id, salt, hash] = login;
    // Salt and hash count only together; with one of them missing the account is treated as having
    // no password.
    if (!salt || !hash) return {};
    return StoredPassword{*salt, *hash};
}

/// Only over the password that was checked: one changed meanwhile by someone else stays. True when written.
bool replace_password(Connection& db, std::string_view id, const StoredPassword& checked,
                      const StoredPassword& wanted) {
    // If the hash in the row is no longer the checked one, the WHERE matches nothing, no row
    // changes and the result is false.
    return db.execute("UPDATE accounts SET password_salt = ?1, password_hash = ?2 "
                      "WHERE id = ?3 AND password_hash = ?4",
                      wanted.salt, wanted.hash, id, checked.hash) > 0;
}

// An unknown id updates no row and raises no error by itself; require_account is what throws then.
Account mark_active(Connection& db, std::string_view id) {
    db.execute("UPDATE accounts SET last_active_at = ?1 WHERE id = ?2", now(), id);
    return require_account(db, id);
}

} // namespace

void ensure_account(Connection& db, std::string_view id) {
    if (!db.exists("SELECT 1 FROM accounts WHERE id = ?1", id)) throw no_account(id);
}

Account require_account(Connection& db, std::string_view id) {
    auto account = db.find<Account>(select<Account>("WHERE id = ?1"), id);
    if (!account) throw no_account(id);
    return std::move(*account);
}

DbResult<std::vector<Account>> Repository::list_accounts() {
    return database_->read([](Connection& db) {
        return db.list<Account>(select<Account>("ORDER BY last_active_at DESC, created_at"));
    });
}

// An unknown id is an empty optional here and not an error, unlike in require_account.
DbResult<std::optional<Account>> Repository::get_account(std::string_view id) {
    return database_->read(
        [&](Connection& db) { return db.find<Account>(select<Account>("WHERE id = ?1"), id); });
}

DbResult<Account> Repository::create_account(std::string_view name, std::string_view avatar_id) {
    if (is_blank(name)) return fail(invalid_input("account name cannot be empty"));
    const Account account = new_account(name, avatar_id);
    return database_->write([&](Connection& db) {
        insert_account(db, account);
        return account;
    });
}

DbResult<Account> Repository::register_account(std::string_view username, std::string_view password,
                                               std::string_view name, std::string_view avatar_id) {
    // Trimmed before the check, so spaces around the name are forgiven but spaces inside are not.
    username = trim(username);
    if (!is_username(username))
        return fail(invalid_input("username must be 2-32 characters using letters, digits, '_' or '-'"));
    if (!is_password(password)) return fail(invalid_input("password must be at least 4 characters"));
    const StoredPassword stored = hash_password(password);
    // Without a display name the username takes its place.
    Account account = new_account(is_blank(name) ? username : name, avatar_id);
    account.username = username;
    return database_->write([&](Connection& db) {
        // Looked up in the same write that inserts. Case is ignored, so "Fox" can't be registered
        // beside "fox", though the account keeps the spelling it was given.
        if (db.exists("SELECT 1 FROM accounts WHERE LOWER(username) = LOWER(?1)", username))
            throw DbError{.kind = DbError::Kind::NameTaken,
                          .text = fmt::format("username '{}' is already taken", username)};
        insert_account(db, account);
        // The Account object carries no password, so salt and hash are added to the new row
        // separately.
        db.execute("UPDATE accounts SET password_salt = ?1, password_hash = ?2 WHERE id = ?3", stored.salt,
                   stored.hash, account.id);
        return account;
    });
}

DbResult<Account> Repository::login(std::string_view username, std::string_view password) {
    const auto login = TRY(database_->read([&](Connection& db) {
        return db.find<Login>("SELECT id, password_salt, password_hash FROM accounts "
                              "WHERE LOWER(username) = LOWER(?1)",
                              trim(username));
    }));
    const auto stored = login ? password_of(*login) : std::nullopt;
    if (!stored || !verify_password(password, *stored)) return fail(wrong_login());

    std::optional<StoredPassword> renewed;
    // The plain password is at hand only now, just after it was verified, so this is where one
    // stored in an outdated form can be hashed anew.
    if (!is_current(*stored)) renewed = hash_password(password);
    return database_->write([&](Connection& db) {
        const std::string& id = std::get<0>(*login);
        // The result is ignored: if the password was changed since the read, that newer one stays.
        if (renewed) replace_password(db, id, *stored, *renewed);
        return mark_active(db, id);
    });
}

DbResult<void> Repository::change_password(std::string_view id, std::string_view current,
                                           std::string_view wanted) {
    if (!is_password(wanted)) return fail(invalid_input("new password must be at least 4 characters"));
    const auto login = TRY(database_->read([&](Connection& db) {
        return db.find<Login>("SELECT id, password_salt, password_hash FROM accounts WHERE id = ?1", id);
    }));
    if (!login) return fail(no_account(id));
    const auto stored = password_of(*login);
    if (!stored) return fail(forbidden("account does not have password authentication configured"));
    if (!verify_password(current, *stored)) return fail(forbidden("invalid current password"));

    const StoredPassword renewed = hash_password(wanted);
    return database_->write([&](Connection& db) {
        // Nothing written means that the password changed or the account vanished after the check,
        // so what was verified no longer holds.
        if (!replace_password(db, id, *stored, renewed)) throw forbidden("invalid current password");
        mark_active(db, id);
    });
}

DbResult<Account> Repository::touch_account(std::string_view id) {
    return database_->write([&](Connection& db) { return mark_active(db, id); });
}

// Empty when there was no such account, which differs from an empty list for an account without
// songs. The files are not touched here; the caller gets their paths.
DbResult<std::optional<std::vector<std::string>>> Repository::delete_account(std::string_view id) {
    return database_->write([&](Connection& db) -> std::optional<std::vector<std::string>> {
        // Read before the account is deleted, while the song rows can still be found by their
        // owner.
        auto files =
            db.list<std::string>("SELECT file_path FROM library_songs WHERE owner_account_id = ?1", id);
        if (db.execute("DELETE FROM accounts WHERE id = ?1", id) == 0) return {};
        return files;
    });
}

} // namespace zorv
