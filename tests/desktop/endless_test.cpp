// Endless practice and skill practice, as a learner goes from wave to wave.

#include "desktop/api.hpp"
#include "engine/simulated_player.hpp"
#include "live/session_slot.hpp"
#include "progress/attempt_history.hpp"

namespace zorv {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct ComposedPractice : ApiTest {
    json::Value start(const std::string& source, const std::string& more = "") const {
        return value(
            "POST /api/session/start",
            fmt::format(R"({{"account_id":"{}","source_type":"{}","source_id":"","instrument":"piano",
                                 "passage_seed":{}{}}})",
                        ada, source, ++seed_, more));
    }
    json::Value start_wave(u32 number) const {
        return start("endless_practice", fmt::format(R"(,"wave_index":{})", number));
    }
    json::Value finish() { return value("POST /api/session/finish"); }
    void play_well() {
        state->live.session.with([](LiveSession* live) { play_through(live->session, {}, 1); });
    }
    /// Every note in time but those of the commonest pitch, which is returned.
    u8 leave_one_out() {
        u8 pitch = 0;
        state->live.session.with([&](LiveSession* live) {
            PracticeSession& session = live->session;
            std::map<u8, int> counts;
            for (const NoteEvent& note : session.score()->notes)
                if (++counts[note.pitch_midi] > counts[pitch]) pitch = note.pitch_midi;
            for (const NoteEvent& note : session.score()->notes) {
                session.advance(std::max(note.start_ms - session.playhead_ms(), 0.0));
                if (note.pitch_midi != pitch)
                    session.handle_input({session.playhead_ms(), note.pitch_midi, 80, true});
            }
            session.advance(60'000);
        });
        return pitch;
    }

    const std::string ada = new_account();
    mutable u64 seed_ = 0;
};

TEST_F(ComposedPractice, AWaveAnswersToTheOneBefore) {
    const json::Value first = start_wave(1);
    EXPECT_EQ(first["endless_wave"]["zone_label"], json::Value("85% Flow Zone"));
    EXPECT_EQ(first["backing"]["ppqn"], json::Value(480));
    EXPECT_EQ(first["config"]["pass_threshold_pct"], first["endless_wave"]["recommended_pass_pct"]);
    EXPECT_THAT(*first["score"]["title"].text(),
                AllOf(StartsWith("Wave 1 • "), HasSubstr(*first["endless_wave"]["key_label"].text())));
    play_well();
    EXPECT_EQ(finish()["summary"]["passed"], json::Value(true));

    const json::Value second = start_wave(2);
    EXPECT_GT(second["endless_wave"]["pitch_mu"].number(), first["endless_wave"]["pitch_mu"].number());
    EXPECT_NE(second["score"]["notes"], first["score"]["notes"]);
    const u8 missed = leave_one_out();
    finish();

    const json::Value third = start_wave(3)["endless_wave"];
    EXPECT_LT(third["pitch_mu"].number(), second["endless_wave"]["pitch_mu"].number());
    EXPECT_EQ(third["targeted_pitches"][0], json::Value(missed));
}

TEST_F(ComposedPractice, ALearnerIsKnownAfterALongTimeOnOtherInstruments) {
    start_wave(1);
    play_well();
    finish();
    add_take(ada, "endless_practice", "", 90, R"({"learner":"damaged"})");
    PerformanceAttempt other;
    other.account_id = ada;
    other.mode = "endless_practice";
    other.instrument = "guitar";
    other.recorded_at = now() + std::chrono::hours(1);
    for (int i = 0; i < 301; ++i) EXPECT_TRUE(state->progress.store.insert_attempt(other));
    const auto memory = practice_memory(state->progress.store, ada, InstrumentKind::Piano);
    ASSERT_TRUE(memory->learner);
    EXPECT_EQ(memory->heard.size(), memory->learner->fingerprints.size());
    EXPECT_FALSE(practice_memory(state->progress.store, ada, InstrumentKind::Guitar)->learner);
}

TEST_F(ComposedPractice, AStretchPaysMoreAndOnlyAFinishIsRemembered) {
    start_wave(8);
    ask("POST /api/session/stop");
    EXPECT_TRUE(state->progress.store.list_attempts(ada, {}, 9)->empty());

    json::Value wave = start_wave(8)["endless_wave"];
    // With so few notes, one piece in four is no harder than usual, and none is promised.
    for (int i = 0; i < 10 && wave["stretch"] == json::Value(); ++i) {
        ask("POST /api/session/stop");
        wave = start_wave(8)["endless_wave"];
    }
    ASSERT_EQ(wave["stretch"], json::Value("rhythm"));
    play_well();
    SessionSummary plain;
    state->live.session.with([&](LiveSession* live) { plain = live->session.summary(); });
    const json::Value paid = finish()["summary"];
    EXPECT_EQ(paid["xp_earned"], json::Value(static_cast<u64>(std::round(1.5 * plain.xp_earned))));
    EXPECT_EQ(paid["coins_earned"], json::Value(plain.coins_earned + 3));
    const auto attempts = state->progress.store.list_attempts(ada, {}, 9).value();
    ASSERT_EQ(attempts.size(), 1u);
    EXPECT_THAT(attempts[0].breakdown_json,
                AllOf(HasSubstr(R"("last_was_stretch":true)"),
                      HasSubstr(R"("styles":[")" + std::string(*wave["style"].text()) + R"("])")));
}

TEST_F(ComposedPractice, OnlyAWholeRunByBothHandsTellsTheLevel) {
    const auto evidence_after = [&](const std::string& hands, f64 until) {
        start_wave(8);
        ask("POST /api/session/control", R"({"action":"set_hand","value":")" + hands + "\"}");
        state->live.session.with([&](LiveSession* live) {
            const std::vector<NoteResult> notes = live->session.note_results();
            const f64 end_ms = until * live->session.duration_ms();
            for (const NoteResult& note : notes) {
                if (note.time_ms >= end_ms) break;
                live->session.advance(std::max(note.time_ms - live->session.playhead_ms(), 0.0));
                if (&note - notes.data() > 4)
                    live->session.handle_input({note.time_ms, 30, 80, true});
                else
                    live->session.handle_input({note.time_ms, note.pitch, 80, true});
            }
            if (until >= 1) live->session.advance(60'000);
        });
        const json::Value summary = finish()["summary"];
        EXPECT_EQ(summary["passed"], json::Value(false));
        EXPECT_EQ(summary["coins_earned"], json::Value(0)) << "a stretch pays only who masters it";
        return practice_memory(state->progress.store, ada, InstrumentKind::Piano)->learner->pitch_evidence;
    };
    EXPECT_EQ(evidence_after("both", 0.5), 0u) << "stopped halfway";
    EXPECT_EQ(evidence_after("right_only", 1), 0u) << "with one hand";
    EXPECT_EQ(evidence_after("both", 1), 1u);
    EXPECT_FALSE(practice_memory(state->progress.store, ada, InstrumentKind::Guitar)->learner)
        << "another instrument";
}

TEST_F(ComposedPractice, TheMotifsOfEarlierPiecesAreRemembered) {
    add_take(ada, "competitive", "sight_reading", 90, R"({"fingerprints":[5,3,-1,9]})");
    EXPECT_THAT(practice_memory(state->progress.store, ada, InstrumentKind::Piano)->heard,
                testing::UnorderedElementsAre(3, 5, 9));
}

TEST_F(ComposedPractice, SkillsAreTrainedOnAPieceForTheUnit) {
    const json::Value started = start("skill_practice");
    EXPECT_EQ(started["score"]["title"], json::Value("Skill Practice • Unit 1: Unit 1"));
    EXPECT_EQ(started.find("endless_wave"), nullptr);
    play_well();
    finish();
    EXPECT_THAT(state->progress.store.list_attempts(ada, {}, 1)->front().breakdown_json,
                AllOf(HasSubstr(R"("learner":null)"), Not(HasSubstr(R"("fingerprints":[])"))));
}

} // namespace
} // namespace zorv
