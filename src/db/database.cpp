/*
 * Runs SQL on one SQLite file through two connections, one that writes and one that reads, and
 * throws failures as DbError. A connection keeps its prepared statements; a Statement borrows one,
 * binds values, steps, reads columns with a check of their stored type, and resets it at the end.
 * A Transaction encloses the work and rolls back in its destructor unless commit was reached. The
 * file is migrated through the writing connection before a Database can serve a call.
 */
#include "db/database.hpp"

#include "base/enum_table.hpp"
#include "db/migrations.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <sqlite3.h>

namespace zorv {

namespace {

DbError sqlite_error(std::string text) { return {.kind = DbError::Kind::Sqlite, .text = std::move(text)}; }

[[noreturn]] void throw_last_error(sqlite3* handle) { throw sqlite_error(sqlite3_errmsg(handle)); }

} // namespace

// SQLite leaves a place without a value NULL and says nothing, so the count must match exactly. A
// place used twice counts once: a text with ?1, ?2 and ?1 again takes two values.
void Statement::expect_values(int count) {
    const int places = sqlite3_bind_parameter_count(statement_);
    if (places != count) throw sqlite_error(fmt::format("{} values given for {} parameters", count, places));
}

Statement::~Statement() {
    // The connection's cache owns the statement, so it is not finalized here. A reset keeps the
    // bound values, hence the second call.
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
}

void Statement::bind(int place, std::nullptr_t) { sqlite3_bind_null(statement_, place); }
void Statement::bind(int place, i64 value) { sqlite3_bind_int64(statement_, place, value); }
void Statement::bind(int place, f64 value) { sqlite3_bind_double(statement_, place, value); }

void Statement::bind(int place, std::string_view value) {
    // A null pointer would be bound as NULL, so a view without data becomes an empty text.
    // SQLITE_TRANSIENT has SQLite copy the bytes, so the view may end right after.
    sqlite3_bind_text64(statement_, place, value.data() ? value.data() : "", value.size(), SQLITE_TRANSIENT,
                        SQLITE_UTF8);
}

void Statement::bind(int place, const json::Value& value) {
    // A column of settings without a value is a mistake of ours, which its NOT NULL catches.
    value.is_null() ? bind(place, nullptr) : bind(place, json::compact(value));
}

bool Statement::step() {
    const int result = sqlite3_step(statement_);
    if (result == SQLITE_ROW) return true;
    if (result != SQLITE_DONE) throw_last_error(sqlite3_db_handle(statement_));
    return false;
}

bool Statement::is_null(int column) { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }

void Statement::unreadable(int column) {
    throw sqlite_error(
        fmt::format("unreadable value in column '{}'", sqlite3_column_name(statement_, column)));
}

i64 Statement::read_integer(int column, Limits limits) {
    // Asked first, because SQLite would otherwise convert silently: the text 'abc' would read as
    // 0.
    if (sqlite3_column_type(statement_, column) != SQLITE_INTEGER) unreadable(column);
    const i64 value = sqlite3_column_int64(statement_, column);
    // A u8 field clamps, so 300 reads as 255 and -1 as 0; an i32 field throws on a value outside
    // its range.
    if (!limits.clamp && (value < limits.low || value > limits.high)) unreadable(column);
    return std::clamp(value, limits.low, limits.high);
}

// The view points into SQLite's memory and ends with the next step or reset, so it must be copied
// or parsed at once.
std::string_view Statement::read_text(int column) {
    if (sqlite3_column_type(statement_, column) != SQLITE_TEXT) unreadable(column);
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return {text, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

void Statement::read(int column, std::string& value) { value = read_text(column); }

void Statement::read(int column, f64& value) {
    const int type = sqlite3_column_type(statement_, column);
    if (type != SQLITE_FLOAT && type != SQLITE_INTEGER) unreadable(column);
    value = sqlite3_column_double(statement_, column);
}

void Statement::read(int column, Instant& value) {
    const auto instant = parse_instant(read_text(column));
    if (!instant) unreadable(column);
    value = *instant;
}

void Statement::read(int column, Day& value) {
    const auto day = parse_day(read_text(column));
    if (!day) unreadable(column);
    value = *day;
}

void Statement::read(int column, json::Value& value) {
    auto parsed = json::parse<json::Value>(read_text(column));
    if (!parsed) unreadable(column);
    value = std::move(*parsed);
}

// statements_ is declared after handle_ and so destroyed before it; sqlite3_close refuses to close
// while a statement is left.
void Connection::Close::operator()(sqlite3* handle) const { sqlite3_close(handle); }
void Connection::Close::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

Connection::Connection(const std::filesystem::path& file) {
    sqlite3* handle = nullptr;
    const int result = sqlite3_open_v2(
        file.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
    handle_.reset(handle);
    if (result != SQLITE_OK) throw_last_error(handle);
    // Others may read or back up the file while we write, and may hold us up for a moment. What was committed
    // outlives this process; a power cut may cost the last seconds, but never the file.
    script("PRAGMA busy_timeout = 5000;"
           "PRAGMA journal_mode = WAL;"
           "PRAGMA synchronous = NORMAL;"
           "PRAGMA cache_size = -32000;" // kB: room for one account's history
           "PRAGMA foreign_keys = ON;");
}

void Connection::script(const char* sql) {
    if (sqlite3_exec(handle_.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK)
        throw_last_error(handle_.get());
}

sqlite3_stmt* Connection::prepare(std::string_view sql) {
    // Equal SQL gives the same statement, so one use must end before the next with the same text
    // begins.
    if (const auto known = statements_.find(sql); known != statements_.end()) return known->second.get();
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v3(handle_.get(), sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                           &statement, nullptr) != SQLITE_OK)
        throw_last_error(handle_.get());
    statements_[std::string(sql)].reset(statement);
    return statement;
}

i64 Connection::changes() const { return sqlite3_changes64(handle_.get()); }

bool Connection::in_transaction() const { return sqlite3_get_autocommit(handle_.get()) == 0; }

// Without an open transaction a SAVEPOINT would start its own, and its RELEASE would commit it.
Transaction::Transaction(Connection& connection, Kind kind) : connection_(connection), kind_(kind) {
    // After some failures SQLite undoes a whole transaction by itself. What is left of it must not count
    // alone.
    if (kind == Kind::Part && !connection.in_transaction())
        throw sqlite_error("an earlier failure has undone this step");
    // A writer is alone from its first look on: nothing that it has checked can change before it writes.
    constexpr EnumTable<Kind, std::string_view> begin{{"BEGIN", "BEGIN IMMEDIATE", "SAVEPOINT part"}};
    connection_.execute(begin[kind]);
}

void Transaction::commit() {
    connection_.execute(kind_ == Kind::Part ? "RELEASE part" : "COMMIT");
    // Stays true when COMMIT throws, so that the destructor still rolls back.
    is_open_ = false;
}

Transaction::~Transaction() {
    if (!is_open_ || !connection_.in_transaction()) return;
    try {
        if (kind_ != Kind::Part) {
            connection_.execute("ROLLBACK");
        } else {
            // ROLLBACK TO undoes the changes but keeps the savepoint, which RELEASE then removes;
            // the outer transaction goes on.
            connection_.execute("ROLLBACK TO part");
            connection_.execute("RELEASE part");
        }
    } catch (const DbError&) {
        // The failure that led here is the one to report.
    }
}

Database::Database(const std::filesystem::path& file)
    : writing_{{}, Connection(file)}, reading_{{}, Connection(file)} {
    migrate(writing_.connection);
}

// Holds the writing lane and marks this thread as its holder, so that read and write called inside
// work run as savepoints on the same connection instead of waiting for a mutex that this thread
// has.
DbResult<void> Database::in_one_step(const std::function<bool()>& work) {
    struct Stepping {
        std::atomic<std::thread::id>& thread;
        // The earlier id is put back at the end, so a nested step leaves the outer one marked.
        const std::thread::id before = thread.exchange(std::this_thread::get_id());
        ~Stepping() { thread = before; }
    };
    return write([&](Connection&) {
        const Stepping stepping{stepping_};
        if (!work()) throw sqlite_error("undone by its own wish");
    });
}

} // namespace zorv
