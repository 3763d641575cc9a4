#include "db/passwords.hpp"
#include "store.hpp"

#include <gmock/gmock.h>

using namespace zorv;

namespace {

class Accounts : public StoreTest {
protected:
    void set_password(const std::string& id, const StoredPassword& password) {
        sql([&](Connection& db) {
            db.execute("UPDATE accounts SET password_salt = ?1, password_hash = ?2 WHERE id = ?3",
                       password.salt, password.hash, id);
        });
    }
    StoredPassword password_of(const std::string& id) {
        return sql([&](Connection& db) {
            const auto [salt, hash] = *db.find<std::tuple<std::string, std::string>>(
                "SELECT password_salt, password_hash FROM accounts WHERE id = ?1", id);
            return StoredPassword{salt, hash};
        });
    }
};

} // namespace

TEST_F(Accounts, ComeWithCoinsAndSettingsAndSurviveAReopening) {
    const Account ada = value_of(store->create_account("  Ada ", " "));
    reopen();
    const Account stored = value_of(store->get_account(ada.id)).value();
    EXPECT_EQ(stored.name, "Ada");
    EXPECT_EQ(stored.avatar_id, "wolverine");
    EXPECT_EQ(stored.coins, 60);
    EXPECT_EQ(stored.created_at, ada.created_at);
    EXPECT_EQ(value_of(store->get_settings(ada.id)).theme, "dark");
    EXPECT_EQ(error_of(store->create_account("\u00a0", "")), "invalid input: account name cannot be empty");
}

TEST_F(Accounts, AreListedByLastActivity) {
    const std::string ada = new_account("Ada"), bob = new_account("Bob");
    value_of(store->touch_account(ada));
    const auto accounts = value_of(store->list_accounts());
    ASSERT_EQ(accounts.size(), 2);
    EXPECT_EQ(accounts[0].id, ada);
    EXPECT_EQ(error_of(store->touch_account("nobody")), "record not found: account 'nobody'");
}

TEST_F(Accounts, RegistrationChecksNameAndPassword) {
    value_of(store->register_account(" Bob_1 ", " ab ", "", ""));
    const std::string bad_name =
        "invalid input: username must be 2-32 characters using letters, digits, '_' or '-'";
    const std::string bad_password = "invalid input: password must be at least 4 characters";
    const struct {
        std::string name, password, error;
    } cases[] = {
        {"b", "secret", bad_name},
        {std::string(33, 'b'), "secret", bad_name},
        {"b.b", "secret", bad_name},
        {"bób", "secret", bad_name},
        {"bert", "    ", bad_password},
        {"bert", "abc", bad_password},
        {"bOB_1", "secret", "invalid input: username 'bOB_1' is already taken"},
    };
    for (const auto& [name, password, error] : cases)
        EXPECT_EQ(error_of(store->register_account(name, password, "", "")), error) << name;

    EXPECT_EQ(value_of(store->login("BOB_1", " ab ")).name, "Bob_1");
    const std::string refused = "forbidden operation: invalid username or password";
    EXPECT_EQ(error_of(store->login("bob_1", "ab")), refused);
    EXPECT_EQ(error_of(store->login("nobody", "secret")), refused);
    new_account();
    EXPECT_EQ(error_of(store->login("", "")), refused);
}

TEST_F(Accounts, PasswordsOfEarlierVersionsAreRenewedAtLogin) {
    const std::string id = value_of(store->register_account("ada", "secret", "", "")).id;
    const StoredPassword earlier[] = {
        // SHA-256 over salt and password, then 10,000 times over salt, counter and the last result
        {"00112233445566778899aabbccddeeff",
         "c527ff773a10bb6cd4c95dc8b5c53f61f0db9ef78ae7ef707c7ce690064f7122"},
        {"00112233445566778899aabbccddeeff",
         "pbkdf2-sha256$1000$588372775fb38b5711b6f36b465e293dc7b793e008550ee8a10bb26a8e7f85b8"},
    };
    for (const StoredPassword& password : earlier) {
        set_password(id, password);
        EXPECT_FALSE(store->login("ada", "Secret"));
        EXPECT_EQ(password_of(id).hash, password.hash);
        EXPECT_TRUE(store->login("ada", "secret"));
        EXPECT_THAT(password_of(id).hash, testing::StartsWith("pbkdf2-sha256$600000$"));
        EXPECT_NE(password_of(id).salt, password.salt);
        EXPECT_TRUE(store->login("ada", "secret"));
    }
    for (const char* broken : {"pbkdf2-sha256$0$00", "pbkdf2-sha256$-5$00", "pbkdf2-sha256$", "", "zz"})
        EXPECT_FALSE(verify_password("secret", {"00", broken})) << broken;
    EXPECT_FALSE(verify_password("secret", {"001", earlier[0].hash}));
}

TEST_F(Accounts, ChangeTheirPassword) {
    const std::string id = value_of(store->register_account("ada", "secret", "", "")).id;
    EXPECT_EQ(error_of(store->change_password(id, "wrong", "better")),
              "forbidden operation: invalid current password");
    EXPECT_EQ(error_of(store->change_password(id, "secret", "abc")),
              "invalid input: new password must be at least 4 characters");
    EXPECT_EQ(error_of(store->change_password(new_account(), "secret", "better")),
              "forbidden operation: account does not have password authentication configured");
    EXPECT_TRUE(store->change_password(id, "secret", "better"));
    EXPECT_FALSE(store->login("ada", "secret"));
    EXPECT_TRUE(store->login("ada", "better"));
}

TEST_F(Accounts, DeletionTakesEverythingAlongAndNamesTheFiles) {
    const std::string ada = new_account("Ada"), bob = new_account("Bob");
    LibrarySong song;
    song.id = "mine";
    song.owner_account_id = ada;
    song.file_path = "imports/mine.mid";
    value_of(store->import_song(song));
    value_of(store->unlock_lessons(ada, {"lesson-1"}));
    value_of(store->ensure_daily_quests(ada, Day{}));

    EXPECT_THAT(value_of(store->delete_account(ada)).value(), testing::ElementsAre("imports/mine.mid"));
    EXPECT_FALSE(value_of(store->delete_account(ada)).has_value());
    EXPECT_FALSE(value_of(store->get_song("mine")).has_value());
    const auto left_behind = sql([](Connection& db) {
        return db.list<std::string>(
            "SELECT t.name FROM sqlite_master t JOIN pragma_table_info(t.name) c ON c.name = 'account_id' "
            "LEFT JOIN pragma_foreign_key_list(t.name) f ON f.\"from\" = c.name AND f.on_delete = 'CASCADE' "
            "WHERE t.type = 'table' AND f.id IS NULL");
    });
    EXPECT_THAT(left_behind, testing::IsEmpty()) << "tables that keep what belonged to nobody any more";
    EXPECT_EQ(sql([&](Connection& db) {
                  return *db.find<i64>("SELECT COUNT(*) FROM lesson_progress WHERE account_id = ?1", ada);
              }),
              0);
    EXPECT_TRUE(value_of(store->get_account(bob)));
}
