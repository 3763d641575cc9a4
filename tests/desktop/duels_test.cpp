// Matches as a learner plays them, from the wish to the leaderboard.

#include "desktop/api.hpp"
#include "engine/simulated_player.hpp"
#include "live/session_slot.hpp"
#include "live/telemetry.hpp"
#include "progress/match_record.hpp"
#include "progress/takes.hpp"

namespace zorv {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

struct Duels : ApiTest {
    json::Value start(const std::string& more) const {
        return value(
            "POST /api/session/start",
            fmt::format(R"({{"account_id":"{}","source_type":"competitive","source_id":"sight_reading",
                                     "instrument":"piano","passage_seed":7{}}})",
                        ada, more));
    }
    json::Value start_ranked(const std::string& bot = "barnaby_bot") const {
        return start(fmt::format(R"(,"ranked":true,"bot_id":"{}")", bot));
    }
    void play() const { value("POST /api/session/control", R"({"action":"play"})"); }
    void play_well() {
        play();
        state->live.session.with([](LiveSession* live) { play_through(live->session, {}, 1); });
    }
    /// Listens without playing a note.
    void wait(f64 ms) {
        state->live.session.with([&](LiveSession* live) { live->session.advance(ms); });
    }
    json::Value finish() const { return value("POST /api/session/finish"); }
    json::Value stop(const std::string& how = "") const {
        return value("POST /api/session/stop" + how)["competitive_result"];
    }
    f64 shown_rating() const {
        return *value("GET /api/competitive/" + ada + "/piano")["rating"]["rating_mu"].number();
    }
    CompetitiveRating rating() { return state->progress.store.rating_or_default(ada, "piano").value(); }
    std::size_t matches() { return state->progress.store.list_matches(ada, "piano", 99)->size(); }

    const std::string ada = new_account();
};

TEST_F(Duels, ARankedWinCountsEverywhereAtOnce) {
    const f64 before = shown_rating();
    EXPECT_EQ(before, 900) << "what the course tells about a newcomer";
    const json::Value started = start_ranked();
    EXPECT_EQ(started["ranked"], json::Value(true));
    EXPECT_EQ(started["bot"]["display_name"], json::Value("[BOT] Half-Asleep Bramble"));
    EXPECT_EQ(started["match_rules"]["draw_margin"], json::Value(8));
    EXPECT_THAT(*started["score"]["title"].text(), StartsWith("Sight-Reading Duel: "));
    EXPECT_EQ(state->live.telemetry_frame().bot_live_score, 0u);

    play_well();
    const TelemetryFrame frame = state->live.telemetry_frame();
    const json::Value result = finish();
    const json::Value& verdict = result["match_verdict"];
    const json::Value& match = result["competitive_result"];
    EXPECT_EQ(verdict["outcome"], json::Value("win"));
    EXPECT_EQ(verdict["player"]["total"], json::Value(*frame.player_live_score));
    EXPECT_EQ(verdict["rival"]["total"], json::Value(*frame.bot_live_score));
    EXPECT_EQ(match["player_score"], verdict["player"]["total"]);
    EXPECT_THAT(json::compact(result["newly_unlocked_achievements"]), HasSubstr("Sight-Read Victor"));
    EXPECT_EQ(match["rating_before"], json::Value(before));
    EXPECT_GT(shown_rating(), before);
    EXPECT_EQ(match["rating_after"], json::Value(shown_rating()));
    EXPECT_EQ(rating().wins, 1);
    const json::Value profile = value("GET /api/competitive/" + ada + "/piano");
    EXPECT_EQ(profile["matches"][0], match);
    EXPECT_THAT(state->progress.store.list_attempts(ada, {}, 1)->front().breakdown_json,
                AllOf(HasSubstr(R"("rival_outcome":"win")"), HasSubstr(R"("ghost":null)")));
}

TEST_F(Duels, AnAssessmentIsWhereTheRatingBegins) {
    value("POST /api/accounts/" + ada + "/placement",
          R"({"instrument":"piano","target_unit_order":3,"assessed_rating_mu":1700})");
    EXPECT_EQ(shown_rating(), 1700);
    start_ranked();
    play_well();
    EXPECT_EQ(finish()["competitive_result"]["rating_before"], json::Value(1700.0));
}

TEST_F(Duels, WhoLeavesHasLostOnce) {
    const std::function<void()> ways_to_leave[] = {
        [&] { EXPECT_EQ(stop()["outcome"], json::Value("loss")); },
        [&] { start(""); },
        [&] {
            const auto take = state->progress.takes.add({.meta = {}, .account_id = ada, .events = {}});
            ask("POST /api/freeplay/takes/" + take->id + "/replay");
        },
    };
    for (std::size_t lost = 0; const auto& leave : ways_to_leave) {
        start_ranked();
        play();
        wait(8'000);
        state->live.session.with([](LiveSession* live) { ASSERT_FALSE(live->session.finished()); });
        leave();
        EXPECT_EQ(matches(), ++lost);
        EXPECT_EQ(rating().losses, static_cast<i32>(lost));
        EXPECT_EQ(stop(), json::Value());
        EXPECT_EQ(matches(), lost);
    }
}

TEST_F(Duels, WhoLeavesWhileAheadHasLostToo) {
    start_ranked();
    play();
    state->live.session.with([](LiveSession* live) {
        const PracticeSession& session = live->session;
        for (const NoteResult& note : std::vector(session.note_results())) {
            if (note.step == session.note_results().back().step) break; // all but the last
            live->session.advance((note.time_ms - session.playhead_ms()) / session.config().tempo_factor);
            live->session.handle_input({note.time_ms, note.pitch, note.velocity, true});
        }
    });
    EXPECT_EQ(stop()["outcome"], json::Value("loss"));
}

// The level that was reached is held against two losses in a row, not against three, however many matches
// came before.
TEST_F(Duels, TheThirdLossInARowCosts) {
    CompetitiveRating first = rating();
    first.mu = 1101;
    ASSERT_TRUE(state->progress.store.save_rating(first));
    const auto record = [&](MatchOutcome outcome) {
        CompetitiveMatch match;
        match.account_id = ada;
        match.instrument = "piano";
        match.opponent_name = "Bramble";
        match.opponent_mu = rating().mu;
        match.outcome = json::name(outcome);
        match.played_at = now() + std::chrono::minutes(matches());
        EXPECT_TRUE(record_match(state->progress, {std::move(match), 350, true}));
        return rating().mu;
    };
    for (int i = 0; i < 12; ++i) EXPECT_NEAR(record(MatchOutcome::Draw), 1101, 1e-6) << "against an equal";
    EXPECT_EQ(record(MatchOutcome::Loss), 1100);
    EXPECT_EQ(record(MatchOutcome::Loss), 1100);
    EXPECT_LT(record(MatchOutcome::Loss), 1100);
    EXPECT_EQ(value("GET /api/competitive/" + ada + "/piano")["matches"][0]["outcome"], json::Value("loss"));
    const f64 earned = rating().mu;
    start_ranked();
    EXPECT_EQ(rating().mu, earned) << "not what the course would tell";
}

TEST_F(Duels, AMatchStaysUntilItIsStored) {
    const char* ways_to_end[] = {"finish", "stop", "start"};
    for (int ended = 0; const std::string way : ways_to_end) {
        const auto end = [&] {
            return way == "start"
                       ? ask("POST /api/session/start",
                             R"({"account_id":")" + ada +
                                 R"(","source_type":"freeplay","source_id":"","instrument":"piano"})")
                       : ask("POST /api/session/" + way);
        };
        const json::Value match = start_ranked();
        play_well();
        for (const char* table : {"competitive_ratings", "competitive_matches"}) {
            block(table);
            EXPECT_THAT(end(), StartsWith("500")) << way;
            unblock(table);
            EXPECT_EQ(state->live.telemetry_frame().session_id, *match["session_id"].text());
            EXPECT_EQ(rating().wins, ended);
        }
        EXPECT_THAT(end(), StartsWith("200"));
        EXPECT_EQ(rating().wins, ++ended);
        EXPECT_EQ(matches(), static_cast<std::size_t>(ended));
    }
}

TEST_F(Duels, NobodyLosesWhatHasNotBegunOrWasCutOff) {
    start_ranked();
    EXPECT_EQ(stop(), json::Value());
    start_ranked();
    play();
    wait(100); // of the count-in
    EXPECT_EQ(stop(), json::Value());
    start_ranked();
    play();
    wait(8'000);
    EXPECT_EQ(stop("?reason=disconnected"), json::Value());
    start_ranked();
    const json::Value result = finish();
    EXPECT_EQ(result["match_verdict"]["outcome"], json::Value("no_contest"));
    EXPECT_EQ(result["competitive_result"]["outcome"], json::Value("no_contest"));
    EXPECT_EQ(matches(), 0u);
}

TEST_F(Duels, AMatchPlayedToItsEndIsNotForfeited) {
    start_ranked();
    play_well();
    start(""); // the interface was in a hurry
    EXPECT_EQ(rating().wins, 1);
}

TEST_F(Duels, ADeletedPlayerStopsNobodyElse) {
    start_ranked();
    play();
    wait(8'000);
    EXPECT_TRUE(state->progress.store.delete_account(ada));
    const std::string bob = new_account("Bob");
    EXPECT_THAT(ask("POST /api/session/start",
                    R"({"account_id":")" + bob +
                        R"(","source_type":"freeplay","source_id":"","instrument":"piano"})"),
                StartsWith("200"));
}

TEST_F(Duels, ThePlayersBestRunComesBackAsAGhost) {
    EXPECT_EQ(ask("GET /api/ghosts/" + ada + "/piano"), "200 []");
    const json::Value first = start("");
    play_well();
    const json::Value practice = finish();
    EXPECT_EQ(practice["competitive_result"]["rating_after"],
              practice["competitive_result"]["rating_before"]);
    EXPECT_EQ(matches(), 0u);
    start(R"(,"practice_difficulty":"easy")");
    play();
    wait(600'000);
    finish(); // a run without a note is no ghost
    add_take(ada, "competitive", "sight_reading", 100,
             R"({"ghost":{"total":99999,"scores":[-1]}})"); // damaged

    const json::Value ghosts = value("GET /api/ghosts/" + ada + "/piano");
    ASSERT_EQ(ghosts.array().size(), 1u);
    const json::Value race = start(R"(,"ghost":true)");
    EXPECT_EQ(race["ghost"]["total"], ghosts[0]["total"]);
    EXPECT_EQ(race["score"], first["score"]);
    EXPECT_EQ(start(R"(,"ghost":true,"ranked":true)").find("ghost"), nullptr);
}

TEST_F(Duels, AWeeklyRunIsRacedAgainstTheGhostOfTheTable) {
    const std::string address = "GET /api/weekly/" + ada + "/piano";
    const json::Value before = value(address);
    EXPECT_EQ(before["last_week"], json::Value());
    const json::Value started =
        start(R"(,"match_setup":{"mode":"sight_reading","stakes":"ranked","weekly":true})");
    EXPECT_EQ(started["ranked"], json::Value(false));
    EXPECT_EQ(started["score"]["title"], before["piece_title"]);
    play_well();
    const json::Value verdict = finish()["match_verdict"];
    const json::Value after = value(address);
    EXPECT_EQ(after["your_best"], verdict["player"]["total"]);
    EXPECT_EQ(after["runs"], json::Value(1));
    EXPECT_EQ(after["place"], json::Value(1));
    for (const json::Value& racer : after["racers"].array())
        if (racer["id"] == started["bot"]["id"]) {
            EXPECT_EQ(racer["points"], verdict["rival"]["total"]);
        }
    EXPECT_EQ(matches(), 0u);
}

TEST_F(Duels, RefusesWhomItDoesNotKnow) {
    const auto refuse = [&](const std::string& more) {
        return ask("POST /api/session/start", R"({"account_id":")" + ada +
                                                  R"(","source_type":"competitive","instrument":"piano",)" +
                                                  more + "}");
    };
    EXPECT_EQ(refuse(R"("source_id":"speed_run")"), R"(400 {"error":"unknown duel mode 'speed_run'"})");
    EXPECT_EQ(refuse(R"("source_id":"sight_duel","bot_id":"bramble_x")"),
              R"(404 {"error":"opponent not found"})");
}

} // namespace
} // namespace zorv
