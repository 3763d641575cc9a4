// What must hold for the file, whatever happens to the program.

#include "store.hpp"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace zorv;
using testing::ElementsAre;

namespace {

class Storage : public StoreTest {
protected:
    std::vector<std::string> migrations() {
        return sql([](Connection& db) {
            return db.list<std::string>(
                "SELECT version || ' ' || name || ' ' || applied_at FROM schema_migrations "
                "ORDER BY version");
        });
    }
    std::string reopening_fails_with() {
        store.reset();
        return error_of(Repository::open(file));
    }
};

} // namespace

TEST_F(Storage, MigratesOnce) {
    const auto first = migrations();
    EXPECT_FALSE(first.empty());
    reopen();
    EXPECT_EQ(migrations(), first);
}

TEST_F(Storage, ProgramsThatStartAtOnceShareANewFile) {
    for (int round = 0; round < 5; ++round) {
        std::vector<std::jthread> programs;
        for (int i = 0; i < 4; ++i)
            programs.emplace_back([file = folder / fmt::format("new-{}.db", round)] {
                EXPECT_EQ(error_of(Repository::open(file)), "no error");
            });
    }
}

TEST_F(Storage, ANameThatLooksLikeAnAddressIsAFile) {
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(folder);
    value_of(Repository::open("file:memory?mode=memory"));
    EXPECT_TRUE(std::filesystem::exists("file:memory?mode=memory"));
    std::filesystem::current_path(before);
}

TEST_F(Storage, AFileOfAnEarlierVersionKeepsWhatItHolds) {
    PerformanceAttempt take;
    take.account_id = new_account();
    take.mode = "library";
    take.source_id = "song";
    take.breakdown_json = R"({"stars":2,"practice_mode":"continuous"})";
    value_of(store->insert_attempt(take));
    sql([](Connection& db) {
        db.script(
            "DROP INDEX idx_attempts_outcomes; ALTER TABLE performance_attempts DROP COLUMN ghost_total;"
            "CREATE INDEX idx_attempts_outcomes ON performance_attempts(account_id, recorded_at DESC);"
            "DELETE FROM schema_migrations WHERE version = 8");
    });
    reopen();
    EXPECT_EQ(value_of(store->list_song_results(take.account_id)).at(0).stars, 2);
}

TEST_F(Storage, RefusesAFileWithAnotherHistory) {
    sql([](Connection& db) {
        db.script("UPDATE schema_migrations SET name = 'old_name' WHERE version = 2");
    });
    EXPECT_EQ(reopening_fails_with(), "migration error: migration version 2 name mismatch: expected "
                                      "'V002_library_and_competitive', found 'old_name'");
}

TEST_F(Storage, DoesNotMigrateAgainWhatItCannotRead) {
    const std::string id = new_account();
    sql([](Connection& db) { db.script("UPDATE schema_migrations SET name = x'00' WHERE version = 1"); });
    EXPECT_THAT(reopening_fails_with(), testing::HasSubstr("unreadable value in column 'name'"));
    sql([](Connection& db) {
        db.script("UPDATE schema_migrations SET name = 'V001_initial_schema' WHERE version = 1");
    });
    reopen();
    EXPECT_TRUE(value_of(store->get_account(id)));
}

TEST_F(Storage, AFailureInTheMiddleLeavesNoTraceAndNoLock) {
    const std::string id = new_account();
    Database database(file);
    const auto half = database.write([&](Connection& db) {
        db.execute("UPDATE accounts SET coins = 0 WHERE id = ?1", id);
        db.execute("UPDATE accounts SET name = NULL WHERE id = ?1", id);
    });
    EXPECT_EQ(error_of(half), "sqlite error: NOT NULL constraint failed: accounts.name");
    EXPECT_EQ(error_of(database.write([](Connection& db) { db.execute("SELECT ?1, ?2", 1); })),
              "sqlite error: 1 values given for 2 parameters");

    EXPECT_THROW(
        (void)store->change_settings(id, [](AccountSettings&) { throw std::runtime_error("our mistake"); }),
        std::runtime_error);
    EXPECT_EQ(value_of(store->add_rewards(id, 0, 1, {})).coins, 61);
}

TEST_F(Storage, SeveralCallsAreOneStep) {
    const std::string id = new_account();
    const auto coins = [&] { return value_of(store->get_account(id))->coins; };
    const auto pay = [&] { return store->add_rewards(id, 0, 5, {}); };
    const auto refuse = [&]() -> DbResult<void> {
        TRY(pay());
        EXPECT_EQ(coins(), 65) << "a step sees what it has written";
        std::jthread([&] { EXPECT_EQ(coins(), 60) << "and nobody else does"; });
        return fail(DbError{.text = "changed my mind"});
    };
    EXPECT_EQ(store->in_one_step(refuse).error().text, "changed my mind");
    EXPECT_EQ(coins(), 60);
    EXPECT_TRUE(store->in_one_step([&]() -> DbResult<void> {
        TRY(pay());
        EXPECT_FALSE(store->add_rewards("nobody", 0, 5, {})); // a failure that does not matter
        TRY(pay());
        return {};
    }));
    EXPECT_EQ(coins(), 70);
}

/// As SQLite does it by itself when the disk is full.
TEST_F(Storage, NothingOfAStepCountsAloneAfterItWasUndone) {
    const std::string id = new_account();
    sql([](Connection& db) {
        db.script("CREATE TRIGGER full BEFORE INSERT ON performance_attempts "
                  "BEGIN SELECT RAISE(ROLLBACK, 'disk is full'); END");
    });
    PerformanceAttempt attempt;
    attempt.account_id = id;
    const auto stored = store->in_one_step([&]() -> DbResult<void> {
        TRY(store->add_rewards(id, 0, 5, {}));
        EXPECT_FALSE(store->insert_attempt(attempt)); // and goes on
        EXPECT_FALSE(store->add_rewards(id, 0, 5, {}));
        return {};
    });
    EXPECT_FALSE(stored);
    EXPECT_EQ(value_of(store->get_account(id))->coins, 60);
}

// A child process writes and says after each answer what it was told; it is killed while it writes on.
TEST_F(Storage, NothingThatWasAnsweredIsLostWhenTheProcessIsKilled) {
    const std::string id = new_account();
    store.reset();
    i64 coins = 60;
    for (int round = 0; round < 20; ++round) {
        int answers[2];
        ASSERT_EQ(pipe(answers), 0);
        const pid_t writer = fork();
        if (writer == 0) {
            const auto own = Repository::open(file);
            for (;;) {
                PerformanceAttempt attempt;
                attempt.account_id = id;
                const auto stored = (*own)->insert_attempt(attempt);
                const auto paid = (*own)->add_rewards(id, 0, 1, Day{});
                if (!stored || !paid || write(answers[1], &paid->coins, sizeof paid->coins) < 0) _exit(1);
            }
        }
        close(answers[1]);
        i64 answered = 0;
        for (int i = 0; i < 40 + round; ++i) ASSERT_EQ(read(answers[0], &answered, sizeof answered), 8);
        std::this_thread::sleep_for(std::chrono::microseconds(round * 37)); // somewhere within the next write
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        while (read(answers[0], &answered, sizeof answered) == 8) {
        }
        close(answers[0]);

        reopen();
        coins = value_of(store->get_account(id))->coins;
        const i64 attempts = static_cast<i64>(value_of(store->list_attempts(id, {}, 100'000)).size());
        EXPECT_GE(coins, answered);
        EXPECT_LE(coins, answered + 1);
        // Each coin follows its attempt.
        EXPECT_GE(attempts, coins - 60);
        EXPECT_LE(attempts, coins - 60 + round + 1);
        EXPECT_EQ(sql([](Connection& db) { return *db.find<std::string>("PRAGMA integrity_check"); }), "ok");
        store.reset();
    }
    EXPECT_GT(coins, 1000);
}
