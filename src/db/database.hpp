#pragma once
// SQLite as the store uses it: prepared statements, typed values in and out, transactions.
//
// Within this package a failure is thrown as a DbError, so that the rules read as what they are.
// Database::read and Database::write turn it into a result: nothing leaves the package by exception.

#include "base/json/json.hpp"
#include "base/time.hpp"
#include "base/types.hpp"
#include "db/error.hpp"

#include <atomic>
#include <filesystem>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <tuple>
#include <type_traits>
#include <unordered_map>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace zorv {

/// Table and columns of a record. See tables.hpp.
template <class Row> struct Table;

template <class Row>
concept Record = requires {
    Table<Row>::columns;
};

/// A statement in use. It goes back to the connection reset, whatever happens.
class Statement {
public:
    template <class... Values>
    explicit Statement(sqlite3_stmt* statement, const Values&... values) : statement_(statement) {
        expect_values(sizeof...(Values));
        int place = 0;
        (bind(++place, values), ...);
    }
    ~Statement();
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

    /// Whether there is a row.
    bool step();

    // A column that does not hold what its field can is an error, but unsigned fields take the nearest value.
    void read(int column, std::string& value);
    void read(int column, f64& value);
    void read(int column, Instant& value);
    void read(int column, Day& value);
    void read(int column, json::Value& value);
    void read(int column, std::integral auto& value) {
        value = static_cast<std::remove_reference_t<decltype(value)>>(read_integer(column, limits(value)));
    }
    template <class T> void read(int column, std::optional<T>& value) {
        if (is_null(column)) return value.reset();
        read(column, value.emplace());
    }
    /// A record, a tuple or a single value.
    template <class Row> void read_row(Row& row) {
        if constexpr (Record<Row>)
            read_all(Table<Row>::fields(row));
        else if constexpr (requires { std::tuple_size<Row>::value; })
            std::apply([&](auto&... fields) { read_all(std::tie(fields...)); }, row);
        else
            read(0, row);
    }

private:
    void expect_values(int count);
    void bind(int place, std::nullptr_t);
    void bind(int place, i64 value);
    void bind(int place, f64 value);
    void bind(int place, std::string_view value);
    void bind(int place, Instant value) { bind(place, std::string_view(store_text(value))); }
    void bind(int place, Day value) { bind(place, std::string_view(day_text(value))); }
    void bind(int place, const json::Value& value);
    void bind(int place, const std::string& value) { bind(place, std::string_view(value)); }
    void bind(int place, const char* value) { bind(place, std::string_view(value)); }
    void bind(int place, std::integral auto value) { bind(place, static_cast<i64>(value)); }
    template <class T> void bind(int place, const std::optional<T>& value) {
        value ? bind(place, *value) : bind(place, nullptr);
    }

    struct Limits {
        i64 low, high;
        bool clamp;
    };
    template <class T> static constexpr Limits limits(T) {
        if constexpr (std::is_same_v<T, i64>)
            return {std::numeric_limits<i64>::min(), std::numeric_limits<i64>::max(), false};
        else
            return {std::numeric_limits<T>::min(), std::numeric_limits<T>::max(), std::is_unsigned_v<T>};
    }
    template <class... Fields> void read_all(std::tuple<Fields&...> fields) {
        int column = 0;
        std::apply([&](auto&... field) { (read(column++, field), ...); }, fields);
    }
    bool is_null(int column);
    i64 read_integer(int column, Limits limits);
    std::string_view read_text(int column);
    [[noreturn]] void unreadable(int column);

    sqlite3_stmt* statement_;
};

/// A connection to the file, for one thread at a time. Whoever is given one has it alone.
class Connection {
public:
    explicit Connection(const std::filesystem::path& file); // absolute

    /// Several statements without values.
    void script(const char* sql);

    /// Returns how many rows it changed.
    template <class... Values> i64 execute(std::string_view sql, const Values&... values) {
        Statement(prepare(sql), values...).step();
        return changes();
    }
    /// The first row, as a record, a tuple or a single value.
    template <class Row, class... Values>
    std::optional<Row> find(std::string_view sql, const Values&... values) {
        Statement statement(prepare(sql), values...);
        std::optional<Row> row;
        if (statement.step()) statement.read_row(row.emplace());
        return row;
    }
    template <class Row, class... Values>
    std::vector<Row> list(std::string_view sql, const Values&... values) {
        Statement statement(prepare(sql), values...);
        std::vector<Row> rows;
        while (statement.step()) statement.read_row(rows.emplace_back());
        return rows;
    }
    template <class... Values> bool exists(std::string_view sql, const Values&... values) {
        return Statement(prepare(sql), values...).step();
    }

    bool in_transaction() const;

private:
    sqlite3_stmt* prepare(std::string_view sql);
    i64 changes() const;

    struct Close {
        void operator()(sqlite3* handle) const;
        void operator()(sqlite3_stmt* statement) const;
    };
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    std::unique_ptr<sqlite3, Close> handle_;
    std::unordered_map<std::string, std::unique_ptr<sqlite3_stmt, Close>, Hash, std::equal_to<>> statements_;
};

/// Undone at its end unless committed.
class Transaction {
public:
    enum class Kind : u8 { Read, Write, Part }; // part of one that has begun and decides for good
    explicit Transaction(Connection& connection, Kind kind = Kind::Write);
    ~Transaction();
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;
    void commit();

private:
    Connection& connection_;
    const Kind kind_;
    bool is_open_ = true;
};

/// The file, up to date. Reading goes on while something is written, and sees what was there before.
class Database {
public:
    explicit Database(const std::filesystem::path& file);

    template <class Work> auto read(Work&& work) {
        if (is_in_step()) return run(writing_.connection, Transaction::Kind::Part, work);
        std::lock_guard hold(reading_.mutex);
        return run(reading_.connection, Transaction::Kind::Read, work);
    }
    /// All of the work is stored, or nothing.
    template <class Work> auto write(Work&& work) {
        if (is_in_step()) return run(writing_.connection, Transaction::Kind::Part, work);
        std::lock_guard hold(writing_.mutex);
        return run(writing_.connection, Transaction::Kind::Write, work);
    }
    /// Whatever this thread reads and writes until `work` returns is one step. False undoes it.
    DbResult<void> in_one_step(const std::function<bool()>& work);

private:
    struct Lane {
        std::mutex mutex;
        Connection connection;
    };

    bool is_in_step() const { return stepping_ == std::this_thread::get_id(); }

    template <class Work, class Value = std::invoke_result_t<Work&, Connection&>>
    static DbResult<Value> run(Connection& connection, Transaction::Kind kind, Work& work) {
        try {
            Transaction transaction(connection, kind);
            if constexpr (std::is_void_v<Value>) {
                work(connection);
                transaction.commit();
                return {};
            } else {
                Value value = work(connection);
                transaction.commit();
                return value;
            }
        } catch (DbError& error) {
            return fail(std::move(error));
        }
    }

    Lane writing_, reading_;
    std::atomic<std::thread::id> stepping_; // the thread that holds the writing lane for several calls
};

} // namespace zorv
