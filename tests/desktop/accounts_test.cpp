#include "desktop/api.hpp"
#include "midi/manager.hpp"
#include "progress/active_account.hpp"
#include "progress/takes.hpp"

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct Accounts : ApiTest {
    std::string registered(const std::string& username) const {
        return text(value("POST /api/auth/register",
                          fmt::format(R"({{"username":"{}","password":"secret"}})", username))["id"]);
    }
    std::string active() const { return state->progress.active_account.id().value_or("none"); }
};

TEST_F(Accounts, ComeGoAndStayActive) {
    EXPECT_EQ(ask("GET /api/accounts"), "200 []");
    const std::string ada = new_account(), bob = new_account("Bob");
    EXPECT_EQ(active(), ada);
    EXPECT_THAT(ask("POST /api/accounts/" + bob + "/select"), StartsWith("200"));
    EXPECT_EQ(active(), bob);
    EXPECT_EQ(text(value("GET /api/accounts")[0]["display_name"]), "Bob") << "the last one selected";
    EXPECT_TRUE(state->progress.takes.add({.meta = {}, .account_id = bob, .events = {}}));
    EXPECT_EQ(ask("DELETE /api/accounts/" + bob), R"(200 {"deleted":true})");
    EXPECT_EQ(active(), "none");
    EXPECT_TRUE(std::filesystem::is_empty(paths.recordings_dir())) << "what Bob recorded is gone too";
    EXPECT_EQ(ask("DELETE /api/accounts/" + bob),
              fmt::format(R"(404 {{"error":"account '{}' not found"}})", bob));
    EXPECT_EQ(ask("POST /api/accounts/x/select"), R"(404 {"error":"account 'x'"})");
}

TEST_F(Accounts, WithAPasswordOpenOnlyWithIt) {
    const std::string ada = registered("ada");
    state->progress.active_account.forget(ada); // as after another start
    for (const std::string& request :
         {"POST /api/accounts/" + ada + "/select", "DELETE /api/accounts/" + ada})
        EXPECT_THAT(ask(request), StartsWith("403")) << request;
    state->progress.active_account.select(ada); // the last used one
    EXPECT_THAT(ask("POST /api/accounts/" + ada + "/select"), StartsWith("200"));
    EXPECT_THAT(ask("DELETE /api/accounts/" + ada), StartsWith("403"));
    EXPECT_EQ(ask("POST /api/auth/login", R"({"username":"ada","password":"guess"})"),
              R"(401 {"error":"invalid username or password"})");
    EXPECT_THAT(ask("POST /api/auth/login", R"({"username":" ADA ","password":"secret"})"),
                StartsWith("200"));
    EXPECT_EQ(active(), ada);
    new_account("Bob");
    EXPECT_THAT(ask("POST /api/accounts/" + ada + "/select"), StartsWith("200"));

    EXPECT_EQ(ask("POST /api/auth/register", R"({"username":"Ada","password":"secret"})"),
              R"(409 {"error":"username 'Ada' is already taken"})");
    EXPECT_THAT(ask("POST /api/auth/register", R"({"username":"a","password":"secret"})"), StartsWith("400"));
    EXPECT_EQ(ask("POST /api/accounts/" + ada + "/password",
                  R"({"current_password":"secret","new_password":"better"})"),
              R"(200 {"ok":true})");
    EXPECT_THAT(ask("POST /api/accounts/" + ada + "/password",
                    R"({"current_password":"secret","new_password":"worse"})"),
                StartsWith("403"));
}

TEST_F(Accounts, AreTheLastUsedOneOnlyWhenChosen) {
    const std::string ada = new_account();
    const auto last_used = [&] { return text(value("GET /api/accounts")[0]["id"]); };
    const std::string bob = registered("bob");
    EXPECT_EQ(last_used(), ada);
    value("POST /api/challenges/complete",
          fmt::format(R"({{"account_id":"{}","lesson_id":"u1_l1","instrument":"piano","accuracy_pct":100,)"
                      R"("notes_hit":9,"notes_total":9}})",
                      bob));
    EXPECT_EQ(last_used(), ada) << "anybody can do that without Bob's password";
}

TEST_F(Accounts, ChangeSettingsKeyByKey) {
    const std::string address = "/api/accounts/" + new_account() + "/settings";
    const auto change = [&](const std::string& body) { return ask("PUT " + address, body); };
    EXPECT_THAT(change(R"({"color_theme":"light","account_id":"x","mascot_outfit":"tuxedo"})"),
                HasSubstr(R"("color_theme":"light")"));
    EXPECT_THAT(change(R"({"keyboard_range_start":21,"midi_input_device":"Grand","unknown":1})"),
                AllOf(HasSubstr(R"("color_theme":"light")"), HasSubstr(R"("keyboard_size_calibrated":true)"),
                      HasSubstr(R"("midi_input_device":null)")))
        << "not chosen by hand";
    EXPECT_THAT(ask("GET " + address), HasSubstr(R"("keyboard_range_start":21)"));
    EXPECT_EQ(text(value("GET /api/accounts")[0]["mascot_outfit"]), "tuxedo");

    midi->plug_in({"Stage 88"});
    EXPECT_TRUE(state->live.midi.auto_connect_inputs());
    EXPECT_THAT(ask("GET " + address), HasSubstr(R"("keyboard_range_start":21)"));
    change(R"({"keyboard_size_calibrated":false,"keyboard_range_end":70})");
    EXPECT_THAT(ask("GET " + address), HasSubstr(R"("keyboard_range_end":108)")) << "guessed";

    const std::pair<const char*, const char*> refused[] = {
        {"[]", R"(400 {"error":"settings payload must be a JSON object"})"},
        {R"({"noise_gate_db":"loud"})", R"(400 {"error":"invalid settings payload: )"},
        {R"({"keyboard_range_end":256})", R"(400 {"error":"invalid settings payload: )"},
        {R"({"soundfont_path":"/etc/passwd"})",
         R"(400 {"error":"soundfont_path must point to an existing .sf2 file"})"},
    };
    const std::string before = ask("GET " + address);
    for (const auto& [body, answer] : refused) EXPECT_THAT(change(body), StartsWith(answer)) << body;
    EXPECT_EQ(ask("GET " + address), before);
}

TEST_F(Accounts, TravelAsABundle) {
    const std::string ada = new_account(), bob = new_account("Bob");
    value("POST /api/accounts/" + ada + "/placement", R"({"instrument":"piano","target_unit_order":2})");
    const std::string bundle = ask("GET /api/accounts/" + ada + "/sync-bundle").substr(4);
    const json::Value merged = value("POST /api/accounts/" + bob + "/sync-bundle", bundle);
    EXPECT_EQ(text(merged["account"]["name"]), "Bob");
    EXPECT_THAT(json::compact(merged["lesson_progress"]),
                HasSubstr(R"("lesson_id":"u1_l1","stars":2,"status":"completed")"));
    EXPECT_EQ(ask("POST /api/accounts/x/sync-bundle", bundle), R"(404 {"error":"account 'x'"})");
}

TEST_F(Accounts, HaveQuestsAndAStreak) {
    // Where it is another day than in Greenwich.
    const bool is_morning = now() - utc_day(now()) < std::chrono::hours(12);
    ::setenv("TZ", is_morning ? "WEST12" : "EAST-12", 1);
    const Day today = wall_day(now()).day;
    ASSERT_NE(today, utc_day(now()));

    const std::string ada = new_account();
    const json::Value quests = value("GET /api/quests/" + ada);
    ASSERT_EQ(quests.array().size(), 3);
    EXPECT_EQ(text(quests[0]["quest_date"]), day_text(today));
    state->progress.store.advance_quests(ada, today, {.precise = true}).value();
    const std::string claim = "POST /api/quests/" + ada + "/q_precision_88/claim";
    EXPECT_EQ(value(claim)["account"]["coins"], json::Value(75));
    EXPECT_THAT(ask(claim), StartsWith("400"));

    EXPECT_EQ(value("PUT /api/streak/" + ada, R"({"weekly_target":6,"pressure":false})")["weekly_target"],
              json::Value(5));
    EXPECT_EQ(value("PUT /api/streak/" + ada, "{}")["pressure"], json::Value(false));
    EXPECT_EQ(value("PUT /api/streak/" + ada, R"({"pressure":null})")["pressure"], json::Value(true));

    add_take(ada, "lesson", "u1_l1", 90, R"({"played_ms":90000})");
    EXPECT_EQ(ask("GET /api/practice-today/" + ada),
              fmt::format(R"(200 {{"date":"{}","practice_ms":90000}})", day_text(today)));

    state->progress.store.add_rewards(ada, 0, 0, today - std::chrono::days(30)).value();
    EXPECT_EQ(value("GET /api/accounts")[0]["current_streak_days"], json::Value(0)) << "it broke long ago";
    ::unsetenv("TZ");
}

} // namespace
} // namespace zorv
