#include "store.hpp"

#include <gmock/gmock.h>

using namespace zorv;

namespace {

const Instant noon = *parse_instant("2030-01-31 12:00:00+00:00"); // later than any test runs
constexpr std::chrono::hours hour{1};
const Day today = *parse_day("2025-03-10");

class SyncBundle : public StoreTest {
protected:
    const std::string ada = new_account("Ada");

    AccountSyncBundle exported() { return value_of(store->export_account(ada)); }
    void set_extras(json::Value extras) {
        value_of(
            store->change_settings(ada, [&](AccountSettings& settings) { settings.extra_json = extras; }));
    }
};

} // namespace

TEST_F(SyncBundle, TravelsAsJson) {
    value_of(store->add_rewards(ada, 10, 0, *parse_day("2025-03-01")));
    value_of(store->unlock_lessons(ada, {"lesson"}));
    value_of(store->rating_or_default(ada, "piano"));
    value_of(store->award_achievements(ada, {{"first_note", 25, 15}}));
    value_of(store->purchase_item(ada, "trail", "note_trail", 60));
    AccountSyncBundle bundle = exported();
    bundle.exported_at = noon + std::chrono::microseconds(1);
    const std::string text = json::compact(bundle);
    EXPECT_THAT(text,
                testing::StartsWith(R"({"schema_version":1,"exported_at":"2030-01-31T12:00:00.000001Z",)"
                                    R"("account":{"id":)"));
    EXPECT_THAT(text, testing::HasSubstr(R"("last_practice_date":"2025-03-01")"));
    EXPECT_EQ(json::compact(*json::parse<AccountSyncBundle>(text)), text);

    // Without an offset a time could be any hour.
    const auto read_time = [](std::string_view text) { return json::parse<Instant>(text); };
    EXPECT_EQ(read_time("\"2030-01-31T14:00:00+02:00\"").value(), noon);
    EXPECT_FALSE(read_time("\"2030-01-31T12:00:00\""));

    // A new installation takes it all over.
    const std::string fresh = new_account("Ada");
    AccountSyncBundle merged = value_of(store->import_account(fresh, bundle, today));
    EXPECT_EQ(merged.account.id, fresh);
    EXPECT_EQ(merged.account.xp, 35);
    EXPECT_EQ(merged.lesson_progress.size() + merged.ratings.size() + merged.achievements.size() +
                  merged.shop_unlocks.size(),
              4);
    merged.exported_at = {};
    AccountSyncBundle again = value_of(store->import_account(fresh, bundle, today));
    again.exported_at = {};
    EXPECT_EQ(json::compact(again), json::compact(merged));
}

TEST_F(SyncBundle, OfTheFirstVersionCanStillBeRead) {
    constexpr std::string_view text = R"({"schema_version":1,"exported_at":"2025-03-10T08:00:00Z",
        "account":{"id":"a","name":"Ada","username":null,"avatar_id":"fox","xp":500,"level":2,"coins":60,
            "current_streak":3,"longest_streak":5,"last_practice_date":"2025-03-09","is_admin":false,
            "created_at":"2025-01-01T08:00:00Z","last_active_at":"2025-03-10T08:00:00Z"},
        "settings":{"account_id":"a","primary_instrument":"guitar","experience_level":"beginner",
            "onboarding_completed":true,"midi_input_device":null,"audio_input_device":null,
            "audio_output_device":null,"soundfont_name":null,"audio_latency_ms":0.0,"master_volume":0.85,
            "metronome_volume":0.7,"theme":"dark","extra_json":{},"updated_at":"2025-03-10T08:00:00Z"},
        "lesson_progress":[],"ratings":[],"shop_unlocks":[],"achievements":[]})";
    const auto bundle = json::parse<AccountSyncBundle>(text);
    ASSERT_TRUE(bundle) << bundle.error().text() << ": a new key needs Dflt, or learners can't move";
    EXPECT_EQ(value_of(store->import_account(ada, *bundle, today)).account.xp, 500);
}

TEST_F(SyncBundle, TwoMachinesAgreeOnTheLastWeeklyTarget) {
    for (const bool here_first : {true, false}) {
        const std::string here = new_account("Ada"), there = new_account("Ada");
        const auto wish = [&](const std::string& machine, u8 target) {
            value_of(store->set_streak_prefs(machine, today, target, {}));
        };
        wish(here, 3);
        wish(there, 5);
        wish(there, 7);
        const auto carry = [&](const std::string& from, const std::string& to) {
            value_of(store->import_account(to, value_of(store->export_account(from)), today));
        };
        carry(here_first ? here : there, here_first ? there : here);
        carry(here_first ? there : here, here_first ? here : there);
        for (const std::string& machine : {here, there})
            EXPECT_EQ(value_of(store->streak_for_account(machine, today)).weekly_target, 7);
    }
}

TEST_F(SyncBundle, NeverTakesAnythingAway) {
    value_of(store->add_rewards(ada, 500, 5, *parse_day("2025-03-02")));
    const Account before = exported().account;
    AccountSyncBundle poor = exported();
    poor.account = {};
    poor.account.level = 2;
    poor.account.is_admin = true;
    const Account kept = value_of(store->import_account(ada, poor, today)).account;
    EXPECT_EQ(json::compact(kept), json::compact(before));

    AccountSyncBundle rich = poor;
    rich.account.xp = 2500;
    rich.account.current_streak = 9;
    const Account grown = value_of(store->import_account(ada, rich, today)).account;
    EXPECT_EQ(grown.level, 6);
    EXPECT_EQ(grown.longest_streak, 9);
    EXPECT_EQ(grown.coins, 65);
}

TEST_F(SyncBundle, DaysThatTheOtherMachineCountedAreNotGivenBackAgain) {
    constexpr std::chrono::days days{1};
    for (int day = 8; day > 0; --day) value_of(store->add_rewards(ada, 0, 0, today - (3 + day) * days));
    value_of(store->set_streak_prefs(ada, today - 3 * days, 7, {}));
    AccountSyncBundle elsewhere = exported();
    elsewhere.account.current_streak = 11;
    elsewhere.account.last_practice_date = today - days;
    value_of(store->add_rewards(ada, 0, 0, today)); // here three days seem to be missing
    value_of(store->import_account(ada, elsewhere, today));
    for (int session = 0; session < 3; ++session) value_of(store->add_rewards(ada, 0, 0, today));
    EXPECT_EQ(exported().account.current_streak, 12);
}

TEST_F(SyncBundle, TwoMachinesCountEachDayOfPractice) {
    const std::string elsewhere = new_account("Ada");
    for (int day = 20; day > 0; --day)
        value_of(store->add_rewards(day % 3 ? ada : elsewhere, 0, 0, today - day * std::chrono::days(1)));
    value_of(store->import_account(ada, value_of(store->export_account(elsewhere)), today));
    value_of(store->import_account(elsewhere, exported(), today));
    for (const std::string& machine : {ada, elsewhere})
        EXPECT_EQ(value_of(store->export_account(machine)).account.current_streak, 20);
}

TEST_F(SyncBundle, SettingsFollowTheNewerSideButDevicesStay) {
    set_extras({{"band", 1}, {"midi_output_device", "here"}});
    AccountSyncBundle bundle = exported();
    bundle.settings.theme = "forest";
    bundle.settings.extra_json = {
        {"band", 2}, {"midi_output_device", "there"}, {"onboarding_completed_piano", true}, {"tone", 3}};

    bundle.settings.updated_at -= hour;
    AccountSettings merged = value_of(store->import_account(ada, bundle, today)).settings;
    EXPECT_EQ(merged.theme, "dark");
    EXPECT_EQ(json::compact(merged.extra_json),
              R"({"band":1,"midi_output_device":"here","onboarding_completed_piano":true})");

    bundle.settings.updated_at = noon;
    bundle.settings.extra_json.make_object()["onboarding_completed_piano"] = false;
    merged = value_of(store->import_account(ada, bundle, today)).settings;
    EXPECT_EQ(merged.theme, "forest");
    EXPECT_EQ(merged.updated_at, noon);
    EXPECT_EQ(json::compact(merged.extra_json),
              R"({"band":2,"midi_output_device":"here","onboarding_completed_piano":true,"tone":3})");
}

TEST_F(SyncBundle, SettingsThatNobodyChoseGiveWay) {
    value_of(store->change_settings(ada, [](AccountSettings& row) { row.primary_instrument = "guitar"; }));
    const std::string fresh = new_account("Ada"); // on a new machine, so that its defaults are the newest
    const AccountSyncBundle untouched = value_of(store->export_account(fresh));
    EXPECT_EQ(value_of(store->import_account(ada, untouched, today)).settings.primary_instrument, "guitar");
    EXPECT_EQ(value_of(store->import_account(fresh, exported(), today)).settings.primary_instrument,
              "guitar");
}

TEST_F(SyncBundle, ARatingComesFromTheSideWithMoreMatches) {
    CompetitiveRating stored = value_of(store->rating_or_default(ada, "piano"));
    stored.mu = 1300;
    stored.matches_played = 10;
    stored.wins = 7;
    value_of(store->save_rating(stored));
    const struct {
        i32 matches;
        Instant updated_at;
        f64 mu, merged_mu;
    } cases[] = {{9, noon, 1500, 1300},
                 {10, noon - 999999 * hour, 1500, 1300},
                 {10, noon + hour, 1250, 1250},
                 {12, noon - hour, 1100, 1100}};
    for (const auto& [matches, updated_at, mu, merged_mu] : cases) {
        AccountSyncBundle bundle = exported();
        bundle.ratings = {stored};
        bundle.ratings[0].matches_played = matches;
        bundle.ratings[0].updated_at = updated_at;
        bundle.ratings[0].mu = mu;
        bundle.ratings[0].wins = 1;
        const CompetitiveRating merged = value_of(store->import_account(ada, bundle, today)).ratings.at(0);
        EXPECT_EQ(merged.mu, merged_mu);
        EXPECT_EQ(merged.wins, 7);
    }
}

TEST_F(SyncBundle, AFailureChangesNothing) {
    AccountSyncBundle bundle = exported();
    bundle.account.xp = 1000;
    bundle.ratings.resize(1);
    bundle.ratings[0].instrument = "piano";
    bundle.ratings[0].mu = NAN; // which the table refuses
    EXPECT_FALSE(store->import_account(ada, bundle, today));
    EXPECT_EQ(exported().account.xp, 0);
    EXPECT_EQ(error_of(store->export_account("nobody")), "record not found: account 'nobody'");
}
