// Settings, lessons, takes, songs and duels of an account.

#include "store.hpp"

#include <gmock/gmock.h>
#include <thread>

using namespace zorv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const Instant monday = *parse_instant("2025-03-03 10:00:00+00:00");
constexpr std::chrono::hours hour{1};

// Gives each test two accounts of its own and helpers that fill in the fields a test does not care
// about. Calls that ought to succeed go through value_of, those whose message is checked through
// error_of.
class AccountData : public StoreTest {
protected:
    // These are created while the fixture is constructed, so whatever new_account needs must be
    // ready once the StoreTest constructor has run.
    const std::string ada = new_account("Ada"), bob = new_account("Bob");

    // Stores under one fixed id and returns what the store made of it, so the merge with the
    // earlier row can be seen. Reading index 0 relies on ada having no other lesson.
    LessonProgress save(LessonProgress lesson) {
        lesson.lesson_id = "lesson";
        value_of(store->save_lesson_progress(ada, {lesson}));
        return value_of(store->list_lesson_progress(ada)).at(0);
    }
    // Leaves mode and accuracy at their defaults, which keeps these takes apart from the library
    // plays in the test of song results.
    PerformanceAttempt take(std::string source, Instant time, std::string breakdown = "{}") {
        PerformanceAttempt attempt;
        attempt.account_id = ada;
        attempt.source_id = std::move(source);
        attempt.breakdown_json = std::move(breakdown);
        attempt.recorded_at = time;
        return value_of(store->insert_attempt(attempt));
    }
    // The id doubles as title, and no owner is set, which makes a seeded song a built-in one;
    // import() adds the owner.
    static LibrarySong song(std::string id, std::string instrument = "piano", i32 difficulty = 1) {
        LibrarySong song;
        song.id = song.title = std::move(id);
        song.instrument = std::move(instrument);
        song.difficulty = difficulty;
        song.created_at = song.updated_at = monday;
        return song;
    }
    void import(std::string id, const std::string& owner) {
        LibrarySong own = song(std::move(id));
        own.owner_account_id = owner;
        value_of(store->import_song(own));
    }
    static std::vector<std::string> ids(const DbResult<std::vector<LibrarySong>>& songs) {
        std::vector<std::string> ids;
        for (const LibrarySong& song : songs.value()) ids.push_back(song.id);
        return ids;
    }
};

} // namespace

TEST_F(AccountData, SettingsChangedByManyAtOnceAreAllKept) {
    const auto count = [&] { return value_of(store->get_settings(ada)).extra_json.object().size(); };
    const std::size_t before = count();
    // Four writers add 50 distinct keys each, so 200 must arrive. If reading and writing back were
    // not one step in change_settings, two writers could start from the same settings and the
    // later would wipe out the other's key, leaving a smaller count.
    std::vector<std::jthread> writers;
    // writer is captured by value because the loop changes it while the threads run.
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([&, writer] {
            for (int i = 0; i < 50; ++i)
                value_of(store->change_settings(ada, [&](AccountSettings& settings) {
                    settings.extra_json.make_object()[fmt::format("{}-{}", writer, i)] = true;
                }));
        });
    // Destroying the jthreads joins them, so the count is taken only after the last write.
    writers.clear();
    EXPECT_EQ(count(), before + 200);
    EXPECT_EQ(error_of(store->change_settings("nobody", [](AccountSettings&) {})),
              "record not found: settings for account 'nobody'");
}

TEST_F(AccountData, LessonsKeepTheBestOfAllTries) {
    value_of(store->unlock_lessons(ada, {"lesson"}));
    EXPECT_EQ(value_of(store->list_lesson_progress(ada)).at(0).status, "unlocked");

    LessonProgress good;
    good.unlocked = good.completed = true;
    good.best_accuracy = 93.5;
    good.stars = 2;
    good.attempts = 1;
    good.last_attempted_at = good.completed_at = monday;
    save(good);

    // Not completed and less accurate, but with a higher score and a later completion time, so
    // each field shows on its own how it is merged.
    LessonProgress weak;
    weak.unlocked = true;
    weak.best_accuracy = 40;
    weak.best_score = 900;
    weak.attempts = 2;
    weak.last_attempted_at = weak.completed_at = monday + hour;
    const LessonProgress kept = save(weak);
    EXPECT_EQ(kept.status, "completed");
    EXPECT_EQ(kept.best_accuracy, 93.5);
    EXPECT_EQ(kept.best_score, 900);
    EXPECT_EQ(kept.stars, 2);
    // attempts is a running total, not an increment: 1 followed by 2 leaves 2, not 3.
    EXPECT_EQ(kept.attempts, 2);
    EXPECT_EQ(kept.last_attempted_at, monday + hour);
    EXPECT_EQ(kept.completed_at, monday);

    value_of(store->unlock_lessons(ada, {"lesson"}));
    EXPECT_EQ(value_of(store->list_lesson_progress(ada)).at(0).status, "completed");
    EXPECT_EQ(error_of(store->list_lesson_progress("nobody")), "record not found: account 'nobody'");
}

// Whatever other programs and older versions have written there.
TEST_F(AccountData, OutcomesReadOnlyWhatABreakdownReallySays) {
    // Stores one take with this breakdown, checks that its text comes back unchanged and renders
    // the parsed fields as one string. The table is emptied afterwards, as index 0 must be the new
    // take in the next call.
    const auto outcome = [&](const char* breakdown) {
        take("song", monday, breakdown);
        const AttemptOutcome read = value_of(store->list_outcomes(ada)).at(0);
        EXPECT_EQ(value_of(store->breakdown(read)), breakdown);
        sql([](Connection& db) { db.script("DELETE FROM performance_attempts"); });
        return fmt::format("{} {} {} {} {} {} {}", read.passed, read.stars, read.practice_mode,
                           read.hand_filter, read.used_sustain_pedal, read.tempo_factor,
                           read.avg_offset_ms.value_or(-1));
    };
    // What remains when no field can be used: the empty practice mode and hand filter account for
    // the three spaces, the tempo factor is 1 and -1 means no offset.
    const std::string nothing = "false 0   false 1 -1";
    EXPECT_EQ(outcome(R"({"passed":true,"stars":2,"practice_mode":"continuous","hand_filter":"both",
                          "used_sustain_pedal":true,"tempo_factor":1.25,"avg_offset_ms":-12})"),
              "true 2 continuous both true 1.25 -12");
    // Each field has the wrong type, or a fraction in the case of stars, and falls back to its
    // default instead of being converted.
    EXPECT_EQ(outcome(R"({"passed":1,"stars":2.5,"practice_mode":3,"hand_filter":null,
                          "used_sustain_pedal":"true","tempo_factor":"2","avg_offset_ms":[]})"),
              nothing);
    // A whole number too large for the field is clamped to 255, whereas the fractional 2.5 above
    // was dropped.
    EXPECT_EQ(outcome(R"({"stars":99999999999999999999})"), "false 255   false 1 -1");
    for (const char* breakdown : {"", "no JSON", "[1]", "null", "{}"}) EXPECT_EQ(outcome(breakdown), nothing);
}

TEST_F(AccountData, TakesAreListedNewestFirst) {
    // The fraction of a second is written only when there is one: the order must not depend on it.
    take("a", monday);
    take("b", monday + std::chrono::milliseconds(5));
    take("a", monday + std::chrono::seconds(1), "no json");
    const auto sources = [&](std::optional<std::string_view> source, std::size_t limit) {
        std::vector<std::string> sources;
        for (const auto& attempt : value_of(store->list_attempts(ada, source, limit)))
            sources.push_back(attempt.source_id);
        return sources;
    };
    // -1 turns into the largest std::size_t, which amounts to no limit.
    EXPECT_THAT(sources({}, -1), ElementsAre("a", "b", "a"));
    EXPECT_THAT(sources({}, 2), ElementsAre("a", "b"));
    EXPECT_THAT(sources("b", 9), ElementsAre("b"));
    EXPECT_EQ(value_of(store->list_attempts(ada, "a", 1)).at(0).breakdown_json, "no json");
}

TEST_F(AccountData, SongsKeepTheirBestWhateverIsPlayedSince) {
    const auto play = [&](std::string song, f64 accuracy, const char* breakdown) {
        PerformanceAttempt attempt;
        attempt.account_id = ada;
        attempt.mode = "library";
        attempt.source_id = std::move(song);
        attempt.accuracy = accuracy;
        attempt.breakdown_json = breakdown;
        attempt.recorded_at = monday;
        value_of(store->insert_attempt(attempt));
    };
    play("song", 96, R"({"stars":2})");
    play("song", 80, R"({"stars":3})");
    // Listening to a demo does not count: its 100 would otherwise beat 96. Accuracy and stars are
    // picked separately, 96 from the first play and 3 from the second.
    play("song", 100, R"({"stars":3,"practice_mode":"demo_listen"})");
    // Many newer takes of another source must not push the song out, as would happen if only the
    // latest takes were read.
    for (int i = 0; i < 2000; ++i) take("lesson", monday + hour);
    const auto results = value_of(store->list_song_results(ada));
    ASSERT_EQ(results.size(), 1);
    EXPECT_EQ(results[0].accuracy, 96);
    EXPECT_EQ(results[0].stars, 3);
}

TEST_F(AccountData, PracticeTimeCountsTheTakesOfADay) {
    // The span includes begin but not end: the take one millisecond before end counts, the one at
    // end does not. 5000000 ms is cut to the limit of 30 minutes per take, so the sum is 90000 +
    // 1800000 = 1890000; a negative, missing or unreadable time adds 0.
    const Instant begin = monday - hour, end = begin + 24 * hour;
    take("a", begin, R"({"played_ms": 90000})");
    take("a", end - std::chrono::milliseconds(1), R"({"played_ms": 5000000})");
    take("a", end, R"({"played_ms": 7})");
    take("a", monday, R"({"played_ms": -5})");
    take("a", monday, "{}");
    take("a", monday, "no json");
    EXPECT_EQ(value_of(store->practice_ms(ada, begin, end)), 90'000 + 1'800'000);
    EXPECT_EQ(value_of(store->practice_ms("nobody", begin, end)), 0);
    // NaN counts as 0, and a fraction is rounded: 1.5 gives 2.
    for (const auto& [ms, clamped] : {std::pair(-5.0, 0), {NAN, 0}, {1.5, 2}, {1e12, 1'800'000}})
        EXPECT_EQ(clamp_practice_ms(ms), clamped);
}

TEST_F(AccountData, AnAccountSeesBuiltInSongsAndItsOwn) {
    value_of(
        store->seed_songs({song("waltz", "piano", 2), song("Air", "both", 2), song("riff", "guitar", 1)}));
    import("mine", ada);
    import("theirs", bob);
    // The order fits difficulty first and title second: mine and riff have 1, Air and waltz have
    // 2.
    EXPECT_THAT(ids(store->list_songs(ada)), ElementsAre("mine", "riff", "Air", "waltz"));
    // The instrument matches whatever its case, and a song for both belongs to piano as well.
    EXPECT_THAT(ids(store->list_songs(ada, "PIANO")), ElementsAre("mine", "Air", "waltz"));
    EXPECT_FALSE(value_of(store->find_song_for_account(ada, "theirs")));
    EXPECT_TRUE(value_of(store->get_song("theirs")));

    EXPECT_TRUE(value_of(store->toggle_favorite(ada, "waltz")));
    // Seeding again renews the difficulty but keeps the first created_at and ada's favorite.
    LibrarySong renewed = song("waltz", "piano", 5);
    renewed.created_at += hour;
    value_of(store->seed_songs({renewed})); // the next start
    EXPECT_EQ(value_of(store->get_song("waltz"))->difficulty, 5);
    EXPECT_EQ(value_of(store->get_song("waltz"))->created_at, monday);
    EXPECT_THAT(ids(store->list_favorite_songs(ada)), ElementsAre("waltz"));
    EXPECT_FALSE(value_of(store->toggle_favorite(ada, "waltz")));
    EXPECT_THAT(ids(store->list_favorite_songs(ada)), IsEmpty());

    const std::string whose = fmt::format("owned by '{}'", bob);
    EXPECT_EQ(error_of(store->delete_song(ada, "waltz")),
              "forbidden operation: cannot delete bundled song 'waltz'");
    EXPECT_THAT(error_of(store->delete_song(ada, "theirs")), testing::EndsWith(whose));
    EXPECT_THAT(error_of(store->save_hand_config(ada, "theirs", {})), testing::EndsWith(whose));
    EXPECT_THAT(error_of(store->toggle_favorite(ada, "theirs")),
                testing::HasSubstr("cannot favorite private song"));
    // An unknown id is no error here, just false, unlike a song that belongs to someone else.
    EXPECT_FALSE(value_of(store->delete_song(ada, "nothing")));
    EXPECT_TRUE(value_of(store->delete_song(ada, "mine")));
}

TEST_F(AccountData, HandConfigurationsAreEachAccountsOwn) {
    value_of(store->seed_songs({song("waltz")}));
    import("mine", ada);
    const json::Value config{{"split_midi", 55}}, none = json::Object{};
    value_of(store->save_hand_config(ada, "waltz", config));
    value_of(store->save_hand_config(ada, "mine", config));
    EXPECT_EQ(value_of(store->list_songs(ada)).at(1).hand_config_json, config);
    EXPECT_EQ(value_of(store->find_song_for_account(ada, "waltz"))->hand_config_json, config);
    // waltz is shared, so ada's choice must not reach bob, who gets an empty object.
    EXPECT_EQ(value_of(store->find_song_for_account(bob, "waltz"))->hand_config_json, none);
    EXPECT_EQ(value_of(store->get_song("mine"))->hand_config_json, config);

    // 7 becomes the difficulty and 1640 the difficulty_mu in the metadata; for the built-in waltz
    // this must not change what bob sees.
    for (const char* id : {"waltz", "mine"}) value_of(store->save_song_difficulty(ada, id, 7, 1640));
    for (const LibrarySong& song : value_of(store->list_songs(ada))) {
        EXPECT_EQ(song.difficulty, 7);
        EXPECT_EQ(song.metadata_json["difficulty_mu"].number(), 1640);
    }
    EXPECT_NE(value_of(store->find_song_for_account(bob, "waltz"))->difficulty, 7);
}

TEST_F(AccountData, RetiredSongsHandOverWhatReferredToThem) {
    value_of(store->seed_songs({song("old-1"), song("old-2"), song("new")}));
    value_of(store->toggle_favorite(ada, "old-1"));
    value_of(store->toggle_favorite(bob, "old-2"));
    value_of(store->save_hand_config(ada, "old-2", {{"split_midi", 50}, {"other", 1}}));
    value_of(store->save_hand_config(ada, "old-1", {{"split_midi", 60}, {"other", 1}})); // chosen last
    // Decides which part of an old configuration moves to the new song, so other is dropped.
    const auto split_only = [](const json::Value& config) {
        return json::Value{{"split_midi", config["split_midi"]}};
    };
    // The second round plays the next start: moving the same references again must succeed and
    // change nothing.
    for (int start = 0; start < 2; ++start)
        value_of(store->move_song_references({{"old-1", "new"}, {"old-2", "new"}}, split_only));
    EXPECT_THAT(ids(store->list_favorite_songs(ada)), ElementsAre("new"));
    EXPECT_THAT(ids(store->list_favorite_songs(bob)), ElementsAre("new"));
    EXPECT_EQ(value_of(store->find_song_for_account(ada, "new"))->hand_config_json,
              json::Value({{"split_midi", 60}}));

    // No song has the id nowhere, so the move fails and ada's favorite stays on new.
    EXPECT_FALSE(store->move_song_references({{"new", "nowhere"}}, split_only));
    EXPECT_THAT(ids(store->list_favorite_songs(ada)), ElementsAre("new"));
}

TEST_F(AccountData, AMatchAndItsRatingAreStoredTogether) {
    CompetitiveRating rating = value_of(store->rating_or_default(ada, "piano"));
    EXPECT_EQ(rating.mu, 1200);
    rating.mu = 1250;
    rating.wins = 1;
    CompetitiveMatch match;
    match.account_id = ada;
    match.instrument = "piano";
    match.outcome = "win";
    match.played_at = monday;
    match = value_of(store->record_match(match, rating));

    rating.mu = 1300;
    // The refused match must take its rating down with it: 1250 stays, not 1300.
    EXPECT_FALSE(store->record_match(match, rating)); // the same match again
    EXPECT_EQ(value_of(store->rating_or_default(ada, "piano")).mu, 1250);
    EXPECT_EQ(value_of(store->list_matches(ada, "piano", 10)).size(), 1);
    EXPECT_EQ(value_of(store->list_matches(ada, "guitar", 10)).size(), 0);

    // All three accounts tie at 1250. Ada, the only one with a recorded match, leads, and Abe
    // precedes Bob although he was saved later, so the order of saving does not decide.
    for (const std::string& name : {bob, new_account("Abe")}) {
        CompetitiveRating equal = value_of(store->rating_or_default(name, "piano"));
        equal.mu = 1250;
        value_of(store->save_rating(equal));
    }
    std::vector<std::string> names;
    for (const LeaderboardEntry& entry : value_of(store->leaderboard("piano"))) names.push_back(entry.name);
    EXPECT_THAT(names, ElementsAre("Ada", "Abe", "Bob"));
}

TEST_F(AccountData, AWeekKeepsWhatItBeganWith) {
    const WeeklyChallengeRow week{"2025-03-03", 2, 1210, 0, 0};
    value_of(store->record_weekly_run(ada, "piano", week, 500));
    // The row has existed since the first run, so camp 4 is not taken over.
    value_of(store->ensure_weekly_challenge(ada, "piano", {"2025-03-03", 4, 1500, 0, 0}));
    value_of(store->record_weekly_run(ada, "piano", week, 300));
    // Stored last but listed first, since the earlier week leads; that is why the checks below use
    // index 1.
    value_of(store->ensure_weekly_challenge(ada, "piano", {"2025-02-24", 1, 1200, 0, 0}));
    const auto weeks = value_of(store->list_weekly_challenges(ada, "piano"));
    ASSERT_EQ(weeks.size(), 2);
    EXPECT_EQ(weeks[1].camp, 2);
    EXPECT_EQ(weeks[1].best_points, 500);
    EXPECT_EQ(weeks[1].runs, 2);
    // Writes values that do not fit straight into the table: camp 300 is read as 255, not wrapped
    // to 44, and runs of -5 as 0.
    sql([](Connection& db) { db.script("UPDATE weekly_challenges SET camp = 300, runs = -5"); });
    EXPECT_EQ(value_of(store->list_weekly_challenges(ada, "piano"))[0].camp, 255);
    EXPECT_EQ(value_of(store->list_weekly_challenges(ada, "piano"))[0].runs, 0);
}
