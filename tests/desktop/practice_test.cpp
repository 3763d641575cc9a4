// From the start of a lesson to what it brings.

#include "core/midi_file.hpp"
#include "desktop/api.hpp"
#include "engine/pieces.hpp"
#include "engine/simulated_player.hpp"
#include "live/live_input.hpp"
#include "live/session_slot.hpp"
#include "perform/moods.hpp"
#include "progress/course_standing.hpp"
#include "progress/practice_record.hpp"

#include <future>

namespace zorv {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct Practice : ApiTest {
    Practice() {
        const SongScore score = test::piece({{0, 60}, {1000, 62}, {2000, 64}, {3000, 65}});
        EXPECT_TRUE(write_file(folder / small_score, json::compact(score)));
    }

    std::string start(const std::string& source, const std::string& id, const std::string& more = "") const {
        return ask(
            "POST /api/session/start",
            fmt::format(R"({{"account_id":"{}","source_type":"{}","source_id":"{}","instrument":"piano"{}}})",
                        ada, source, id, more));
    }
    std::string control(const std::string& action, const std::string& value = "null") const {
        return ask("POST /api/session/control",
                   fmt::format(R"({{"action":"{}","value":{}}})", action, value));
    }
    /// Plays a lesson well, or only listens to how the time passes, and returns the result.
    json::Value play(const std::string& lesson, bool well = true, const std::string& more = "") {
        EXPECT_THAT(start("lesson", lesson, more), StartsWith("200"));
        EXPECT_THAT(control("play"), StartsWith("200"));
        state->live.session.with([&](LiveSession* live) {
            if (well) return play_through(live->session, {}, 1);
            live->session.advance(60'000);
        });
        return value("POST /api/session/finish");
    }

    /// All that the store knows of the learner.
    std::string record() {
        AccountSyncBundle bundle = state->progress.store.export_account(ada).value();
        bundle.exported_at = {};
        return fmt::format("{} {} {}", json::compact(bundle), ask("GET /api/quests/" + ada),
                           state->progress.store.list_attempts(ada, {}, 9)->size());
    }

    const std::string demo = R"(,"config":{"mode":"demo_listen","hand_filter":"both","tempo_factor":1,
        "metronome_enabled":true,"count_in_bars":0,"accompaniment_enabled":true,"pass_threshold_pct":75,
        "wait_leeway_ms":300})";
    std::string ada = new_account();
};

TEST_F(Practice, ALessonWellPlayedPaysAndOpensTheNext) {
    EXPECT_THAT(start("lesson", "u1_l2"), StartsWith("403"));
    const std::string started = start("lesson", "u1_l1");
    EXPECT_THAT(started, AllOf(StartsWith(R"(200 {"session_id":")"), HasSubstr(R"("score":{"title")"),
                               HasSubstr(R"("pass_threshold_pct":80.0)"),
                               HasSubstr(R"("variant":0,"activity":{"activity":"discover")"),
                               HasSubstr(R"("performance":{"duration_ms":4000.0,"count_in":{"bars":0)")));
    EXPECT_THAT(ask("GET /api/telemetry"), AllOf(HasSubstr(R"("source_id":"u1_l1")"),
                                                 HasSubstr(R"("is_playing":false,"is_paused":false)")));

    const json::Value result = play("u1_l1");
    EXPECT_EQ(result["summary"]["stars"], json::Value(3));
    EXPECT_EQ(result["newly_unlocked_lessons"], json::Value(json::Array{"Lesson u1_l2"}));
    EXPECT_EQ(result["newly_unlocked_achievements"][0], json::Value("First Resonance"));
    EXPECT_EQ(result["failed_tries"], json::Value(0));
    EXPECT_EQ(result.find("replay"), nullptr);
    EXPECT_EQ(result["account"]["current_streak_days"], json::Value(1));
    EXPECT_GT(result["account"]["coins"].whole(), 60U);
    EXPECT_EQ(value("GET /api/quests/" + ada)[2]["progress"], json::Value(1));
    EXPECT_EQ(ask("POST /api/session/finish"), R"(400 {"error":"no active session to finish"})");

    EXPECT_EQ(play("u1_l2")["newly_unlocked_lessons"], json::Value(json::Array{"Lesson u3_l1"}))
        << "the trail goes on, past an optional unit";
    EXPECT_THAT(ask("GET /api/curriculum/piano?account_id=" + ada),
                HasSubstr(R"("lesson_id":"u3_l1","status":"unlocked")"))
        << "the next unit";
}

TEST_F(Practice, WhatCannotBeStoredWholeChangesNothingAndPaysLater) {
    const json::Value expected = play("u1_l1");
    ada = new_account("Eve");
    start("lesson", "u1_l1");
    control("play");
    state->live.session.with([](LiveSession* live) { play_through(live->session, {}, 1); });
    const std::string before = record();
    for (const char* table :
         {"performance_attempts", "lesson_progress", "accounts", "daily_quests", "achievements"}) {
        block(table);
        EXPECT_EQ(ask("POST /api/session/finish"),
                  fmt::format(R"(500 {{"error":"sqlite error: no room for {}"}})", table));
        unblock(table);
        EXPECT_EQ(record(), before) << table;
    }
    const json::Value result = value("POST /api/session/finish");
    for (const char* part : {"summary", "newly_unlocked_lessons", "newly_unlocked_achievements", "activity"})
        EXPECT_EQ(result[part], expected[part]);
    EXPECT_EQ(result["account"]["coins"], expected["account"]["coins"]);
    EXPECT_EQ(result["account"]["xp_total"], expected["account"]["xp_total"]);
    EXPECT_EQ(state->progress.store.list_attempts(ada, {}, 9)->size(), 1u);
    EXPECT_THAT(ask("POST /api/session/finish"), StartsWith("400"));
}

TEST_F(Practice, TheStoreFindsWhatATakeTells) {
    PracticeRun run{.account_id = ada, .source_type = "library", .source_id = "free", .summary = {}};
    run.config = {
        .mode = PracticeMode::WaitForNotes, .hand_filter = HandFilter::LeftOnly, .tempo_factor = 1.25};
    run.used_sustain_pedal = run.summary.passed = true;
    run.summary.stars = 2;
    run.summary.avg_offset_ms = -3.5;
    run.details = SessionDetails{.played_ms = 90'000};
    ASSERT_TRUE(record_practice(state->progress, run));
    const AttemptOutcome found = state->progress.store.list_outcomes(ada)->front();
    EXPECT_EQ(found.practice_mode, "wait_for_notes");
    EXPECT_EQ(found.hand_filter, "left_only");
    EXPECT_EQ(found.tempo_factor, 1.25);
    EXPECT_TRUE(found.used_sustain_pedal);
    EXPECT_TRUE(found.passed);
    EXPECT_EQ(found.stars, 2);
    EXPECT_EQ(found.avg_offset_ms, -3.5);
    EXPECT_EQ(
        state->progress.store.practice_ms(ada, now() - std::chrono::hours(1), now() + std::chrono::hours(1))
            .value(),
        90'000);
}

TEST_F(Practice, AReplayPaysLessUnlessItIsBetter) {
    const json::Value first = play("u1_l1");
    const json::Value again = play("u1_l1");
    EXPECT_EQ(again["replay"]["improved"], json::Value(false));
    EXPECT_EQ(again["replay"]["xp_withheld"], first["summary"]["xp_earned"]);
    EXPECT_EQ(again["summary"]["xp_earned"], json::Value(0));
    EXPECT_EQ(again["summary"]["coins_earned"], json::Value(*first["summary"]["coins_earned"].whole() / 2));
    EXPECT_EQ(again["newly_unlocked_achievements"], json::Value(json::Array{}));
    EXPECT_EQ(again["account"]["xp_total"], first["account"]["xp_total"]);
}

TEST_F(Practice, ATryGivesWhatItWasWorthAndTakesNothing) {
    const auto standing_after = [&](f64 accuracy_pct) {
        value(
            "POST /api/challenges/complete",
            fmt::format(
                R"({{"account_id":"{}","lesson_id":"u1_l1","instrument":"piano","accuracy_pct":{},"notes_hit":{},"notes_total":9}})",
                ada, accuracy_pct, accuracy_pct > 0 ? 9 : 0));
        const json::Value lesson = value("GET /api/curriculum/piano?account_id=" + ada)["progress"]["u1_l1"];
        const json::Value quests = value("GET /api/quests/" + ada);
        return fmt::format("{}, crown {}, {} stars, {} days; quests {} {}", *lesson["status"].text(),
                           *lesson["crown_level"].whole(), *lesson["best_stars"].whole(),
                           *value("GET /api/streak/" + ada)["current"].whole(),
                           *quests[1]["progress"].whole(), *quests[2]["progress"].whole());
    };
    EXPECT_EQ(standing_after(0), "unlocked, crown 0, 0 stars, 0 days; quests 0 0") << "nobody played";
    EXPECT_EQ(standing_after(60), "unlocked, crown 0, 0 stars, 1 days; quests 0 0");
    EXPECT_EQ(standing_after(87), "completed, crown 1, 1 stars, 1 days; quests 1 0");
    EXPECT_EQ(standing_after(95), "completed, crown 2, 2 stars, 1 days; quests 2 1");
    EXPECT_EQ(standing_after(0), "completed, crown 2, 2 stars, 1 days; quests 2 1");
}

TEST_F(Practice, APlacementIsNoTake) {
    value("POST /api/accounts/" + ada + "/placement",
          R"({"instrument":"piano","target_unit_order":3,"assessed_rating_mu":1700})");
    const json::Value first = play("u1_l1");
    EXPECT_EQ(first.find("replay"), nullptr);
    EXPECT_GT(first["summary"]["xp_earned"].whole(), 0U);
    EXPECT_THAT(json::compact(first["newly_unlocked_achievements"]), Not(HasSubstr("Rising Contender")))
        << "no match was played";
    EXPECT_NE(play("u1_l1").find("replay"), nullptr);
}

TEST_F(Practice, WhoListensHasNotPlayedBadly) {
    const auto form = [&] {
        return course_standing(state->progress, ada, InstrumentKind::Piano).value().recent_form;
    };
    play("u1_l1");
    const f64 before = form();
    play("u1_l1", false, demo);
    EXPECT_EQ(form(), before);
}

TEST_F(Practice, CountsFailedTriesButNoDemonstration) {
    EXPECT_EQ(play("u1_l1", false)["failed_tries"], json::Value(1));
    EXPECT_EQ(play("u1_l1", false, demo)["failed_tries"], json::Value(1));
    EXPECT_EQ(play("u1_l1", false)["failed_tries"], json::Value(2));
    EXPECT_THAT(start("lesson", "u1_l1"), HasSubstr(R"("variant":0,)")) << "the same set until it is passed";
    EXPECT_EQ(play("u1_l1")["failed_tries"], json::Value(0));
    EXPECT_THAT(start("lesson", "u1_l1"), HasSubstr(R"("variant":1,)"));
    EXPECT_EQ(value("GET /api/curriculum/piano")["progress"]["u1_l1"]["attempts_count"], json::Value(3));

    const auto attempts = state->progress.store.list_attempts(ada, "u1_l1", 1).value();
    EXPECT_THAT(attempts[0].breakdown_json,
                AllOf(HasSubstr(R"("fingerprints":[],"ghost":null,"hand_filter":"both")"),
                      HasSubstr(R"("variant":0,"weak_measures":[]})")));
}

TEST_F(Practice, ALessonIsPassedByItsOwnRule) {
    LessonDesign& design = *const_cast<LessonDef*>(state->progress.courses.find_lesson("u1_l1"))->design;
    design.success.metric = SuccessMetric::Silence;
    design.variants[0].stops = {{250, 750}, {1250, 750}};
    const auto finish = [&](f64 length_ms) {
        start("lesson", "u1_l1");
        control("play");
        for (int beat = 0; beat < 4; ++beat) {
            const auto pass = [&](f64 ms) {
                state->live.session.with([&](LiveSession* live) {
                    SessionEvents due;
                    live->advance(ms, due);
                });
            };
            const u8 key = std::array<u8, 4>{60, 62, 64, 65}[beat];
            press(state->live, {key, 80});
            pass(length_ms);
            release(state->live, key);
            pass(1000 - length_ms);
        }
        return value("POST /api/session/finish");
    };
    const json::Value rung = finish(990);
    EXPECT_EQ(rung["summary"]["accuracy_pct"], json::Value(100.0)) << "every note was right";
    EXPECT_EQ(rung["summary"]["passed"], json::Value(false));
    EXPECT_EQ(rung["newly_unlocked_lessons"], json::Value(json::Array{}));
    EXPECT_EQ(rung["activity"]["state"]["parts"][0]["ok"], json::Value(0));
    const json::Value kept = finish(200);
    EXPECT_EQ(kept["summary"]["passed"], json::Value(true));
    EXPECT_EQ(kept["summary"]["stars"], json::Value(3));
}

TEST_F(Practice, AnOlderLessonIsPassedByItsGoal) {
    EXPECT_THAT(start("lesson", "g_u1_l1"), HasSubstr(R"("pass_threshold_pct":70.0)"));
}

TEST_F(Practice, AnImproviserIsPaidWithoutAWrittenNote) {
    PracticeRun answers;
    answers.account_id = ada;
    answers.source_type = "lesson";
    answers.source_id = "u1_l1";
    answers.summary.xp_earned = 40;
    const auto result = record_practice(state->progress, std::move(answers));
    ASSERT_TRUE(result);
    EXPECT_EQ(result->account.xp_total, 40);
    EXPECT_EQ(result->account.current_streak_days, 1);
}

TEST_F(Practice, ASongWithoutABandGetsOneByItsTags) {
    LibrarySong song;
    song.id = "older";
    song.instrument = "piano";
    song.source_format = "midi";
    song.file_path = "older.mid";
    song.metadata_json = {{"genre", "Folk & World"}, {"tags", json::Array{"folk", "ballad"}}};
    ASSERT_TRUE(state->progress.store.seed_songs({song}));
    const SongScore score = test::piece({{0, 60}, {1000, 64}, {2000, 67}, {3000, 60}});
    ASSERT_TRUE(write_file(folder / song.file_path, write_midi_bytes(score).value()));
    EXPECT_THAT(start("library", song.id), StartsWith("200"));
    const auto& ballads = (*Moods::built_in())["nocturne"].styles[MetreClass::Common];
    state->live.session.with(
        [&](LiveSession* live) { EXPECT_THAT(ballads, Contains(live->conductor.performance().style_id)); });
}

TEST_F(Practice, FreePlayIsNoResult) {
    EXPECT_THAT(start("freeplay", ""), HasSubstr(R"("title":"Freeplay Session")"));
    const json::Value result = value("POST /api/session/finish");
    EXPECT_EQ(result["account"]["coins"], json::Value(60));
    EXPECT_EQ(result.find("failed_tries"), nullptr);
    EXPECT_TRUE(state->progress.store.list_attempts(ada, {}, 9).value().empty());
}

TEST_F(Practice, RefusesWhatCannotBePlayed) {
    const std::pair<std::string, const char*> refused[] = {
        {start("Lesson", "u1_l1"), R"(400 {"error":"unknown session source_type 'Lesson'"})"},
        {start("competitive", ""), R"(400 {"error":"unknown duel mode ''"})"},
        {start("lesson", "none"), R"(404 {"error":"lesson 'none' not found"})"},
        {start("lesson", "u1_l2"),
         R"(403 {"error":"lesson 'u1_l2' is locked; complete prerequisites first"})"},
        {start("library", "none"), R"(404 {"error":"library song 'none' not found"})"},
        {start("library", "ancestor"),
         R"(403 {"error":"song 'Song heir' requires purchasing in the Reward Shop (500 Coins))"},
        {start("lesson", "u1_l1", R"(,"config":{})"), "422 "},
        {start("lesson", "u1_l1", R"(,"match_setup":{"mode":"memory_duel","opponent":{"kind":"relative"}})"),
         "422 "},
        {ask("POST /api/session/start",
             R"({"account_id":"x","source_type":"lesson","source_id":"u1_l1","instrument":"piano"})"),
         R"(404 {"error":"account 'x'"})"},
        {control("dance"), R"(400 {"error":"no active session"})"},
    };
    for (const auto& [answer, expected] : refused) EXPECT_THAT(answer, StartsWith(expected));
    EXPECT_EQ(ask("POST /api/session/stop"), R"(200 {"competitive_result":null,"ok":true})");
    EXPECT_THAT(start("library", "free", R"(,"match_setup":{"mode":"memory_duel"})"), StartsWith("200"));
}

TEST_F(Practice, ChangesTheRunningSession) {
    struct Case {
        const char *action, *value, *answer;
    };
    const Case cases[] = {
        {"pause", "null", R"("is_paused":true,"is_playing":false)"},
        {"resume", "null", R"("is_paused":false,"is_playing":true)"},
        {"restart", "true", R"("is_paused":false,"is_playing":false)"},
        {"restart", "false", R"("is_playing":true)"},
        {"seek", "1500", R"("playhead_ms":1500.0)"},
        {"seek", "\"1500\"", "seek requires numeric 'value' (ms)"},
        {"set_tempo", "3", R"("tempo_factor":1.5)"},
        {"set_tempo", "null", "set_tempo requires numeric 'value'"},
        {"set_loop", "[-50,2000]", R"("loop_range_ms":[0.0,2000.0])"},
        {"set_loop", "[1000,1005]", R"("loop_range_ms":null)"},
        {"set_loop", "[1000]", "set_loop 'value' must be [start_ms, end_ms] or null"},
        {"set_mode", "\"wait_for_notes\"", R"("mode":"wait_for_notes")"},
        {"set_mode", "\"both\"", "invalid PracticeMode"},
        {"set_mode", "null", "set_mode requires 'value'"},
        {"set_hand", R"({"right_only":null})", R"("hand_filter":"right_only")"},
        {"set_hand_filter", "3", "invalid HandFilter"},
        {"set_count_in", "900", R"("count_in_bars":4)"},
        {"set_count_in", "2.0", "set_count_in requires u8 'value'"},
        {"set_metronome", "false", R"("metronome_enabled":false)"},
        {"set_accompaniment", "0", "set_accompaniment requires bool 'value'"},
        {"Play", "null", "unknown session control action 'Play'"},
    };
    start("lesson", "u1_l1");
    for (const Case& c : cases) {
        const bool refused = std::string_view(c.answer).find('"') == std::string_view::npos;
        EXPECT_THAT(control(c.action, c.value),
                    AllOf(StartsWith(refused ? "400" : "200"), HasSubstr(c.answer)))
            << c.action << " " << c.value;
    }

    control("restart", "true");
    state->live.session.with([](LiveSession* live) { live->ranked = true; });
    EXPECT_THAT(control("set_metronome", "true"), StartsWith("200"));
    EXPECT_THAT(control("play"), StartsWith("200"));
    for (const char* unfair : {"set_metronome", "restart", "seek", "dance"})
        EXPECT_THAT(control(unfair, "true"),
                    HasSubstr(fmt::format("'{}' is not available in a ranked match", unfair)));
}

TEST_F(Practice, TwoWhoFinishASessionAtOnceArePaidOnce) {
    for (std::size_t round = 1; round <= 20; ++round) {
        start("library", "free");
        const auto finish = [&] { return ask("POST /api/session/finish").substr(0, 3); };
        auto second = std::async(std::launch::async, finish);
        const std::string one = finish();
        EXPECT_THAT((std::array{one, second.get()}), testing::UnorderedElementsAre("200", "400"));
        EXPECT_EQ(state->progress.store.list_attempts(ada, {}, 99)->size(), round);
    }
}

TEST_F(Practice, TwoClicksOnDonePayALessonOnce) {
    for (int round = 0; round < 30; ++round) {
        const std::string take = fmt::format(
            R"({{"account_id":"{}","lesson_id":"u1_l1","instrument":"piano","accuracy_pct":100,"notes_hit":9,"notes_total":9}})",
            new_account());
        const auto done = [&] { return value("POST /api/challenges/complete", take); };
        auto second = std::async(std::launch::async, done);
        const json::Value one = done(), other = second.get();
        EXPECT_NE(one.find("replay") == nullptr, other.find("replay") == nullptr);
    }
}

TEST_F(Practice, CountsAsFarAsThereAreNumbers) {
    constexpr i32 most = std::numeric_limits<i32>::max(); // as a bundle from elsewhere may say
    LessonProgress row;
    row.lesson_id = "u1_l1";
    row.unlocked = true;
    row.attempts = row.crown_level = most;
    ASSERT_TRUE(state->progress.store.save_lesson_progress(ada, {row}));
    value("POST /api/challenges/complete",
          fmt::format(R"({{"account_id":"{}","lesson_id":"u1_l1","instrument":"piano","accuracy_pct":90,)"
                      R"("notes_hit":9,"notes_total":9}})",
                      ada));
    EXPECT_EQ(value("GET /api/curriculum/piano?account_id=" + ada)["progress"]["u1_l1"]["attempts_count"],
              json::Value(most));
}

TEST_F(Practice, GradesChallengesThatTheInterfaceRuns) {
    struct Case {
        const char* reported;
        u64 stars, score, coins;
        f64 timing;
    };
    const Case cases[] = {
        {R"("accuracy_pct":100,"notes_hit":0,"notes_total":9)", 0, 0, 0, 0},
        {R"("accuracy_pct":69.9,"notes_hit":7,"notes_total":9)", 0, 489, 0, 69.9},
        {R"("accuracy_pct":70,"notes_hit":7,"notes_total":9,"avg_reaction_ms":400)", 1, 490, 5, 90},
        {R"("accuracy_pct":150,"notes_hit":18446744073709551615,"notes_total":0)", 3, 4294967295, 3, 100},
    };
    for (const auto& [reported, stars, score, coins, timing] : cases) {
        const json::Value result =
            value("POST /api/challenges/complete",
                  fmt::format(R"({{"account_id":"{}","lesson_id":"u1_l1","instrument":"bass",{}}})", ada,
                              reported));
        const json::Value& summary = result["summary"];
        EXPECT_EQ(summary["stars"], json::Value(stars)) << reported;
        EXPECT_EQ(summary["total_score"], json::Value(score)) << reported;
        EXPECT_EQ(summary["coins_earned"], json::Value(coins)) << reported;
        EXPECT_EQ(summary["timing_score_pct"], json::Value(timing)) << reported;
    }
    EXPECT_EQ(state->progress.store.list_attempts(ada, "u1_l1", 1).value()[0].instrument, "piano");
    EXPECT_THAT(
        ask("POST /api/challenges/complete", fmt::format(R"(["{}","u3_l2","piano","",100,1,1])", ada)),
        StartsWith("403"));
}

} // namespace
} // namespace zorv
