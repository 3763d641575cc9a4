#include "engine/pieces.hpp"
#include "perform/evaluate.hpp"
#include "perform/grade.hpp"
#include "perform/judge_echo.hpp"
#include "perform/judge_free.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

struct Key {
    f64 time_ms{};
    int pitch{};
    f64 length_ms = 200;
};
using Keys = std::vector<Key>;

/// Plays these keys in time, to the end.
PracticeSession played(const SongScore& score, const Keys& keys, const ActivityPlan& plan = {},
                       HandFilter hands = HandFilter::Both, f64 tempo = 1) {
    PracticeSession session(score, {.hand_filter = hands, .tempo_factor = tempo, .count_in_bars = 0});
    prepare(session, plan);
    std::vector<PlayedInputEvent> events;
    for (const auto& [time_ms, pitch, length_ms] : keys) {
        events.push_back({time_ms, static_cast<u8>(pitch), 80, true});
        events.push_back({time_ms + length_ms, static_cast<u8>(pitch), 0, false});
    }
    std::ranges::stable_sort(events, {}, &PlayedInputEvent::timestamp_ms);
    for (const PlayedInputEvent& event : events) {
        session.advance((event.timestamp_ms - session.playhead_ms()) / tempo);
        session.handle_input(event);
    }
    session.advance(60'000);
    return session;
}

const std::vector<f64> bars{0, 2000, 4000, 6000, 8000};

TEST(Judges, HearWhetherACallWasAnswered) {
    const SongScore melody = test::piece({{2000, 60}, {2500, 62}, {3000, 64}, {3500, 65}});
    const SongScore chords = test::piece({{2000, 60}, {2000, 64}, {3000, 62}, {3000, 65}});
    Keys forearm;
    for (int key = 55; key < 70; ++key) forearm.push_back({2000, key}), forearm.push_back({3000, key});
    struct Case {
        const char* name;
        const SongScore& score;
        Keys keys;
        bool timed;
        MarkState state;
        std::optional<MarkHint> hint;
    };
    using enum MarkState;
    using enum MarkHint;
    const Case cases[] = {
        {"note for note", melody, {{2010, 60}, {2480, 62}, {3050, 64}, {3490, 65}}, true, Ok, {}},
        {"in its own time", melody, {{2200, 60}, {2400, 62}, {2900, 64}, {3800, 65}}, false, Ok, {}},
        {"one left out", melody, {{2010, 60}, {2480, 62}, {3490, 65}}, false, Close, Slip},
        {"the shape alone",
         melody,
         {{2010, 62}, {2480, 64}, {3050, 65}, {3490, 67}},
         false,
         Close,
         WrongNote},
        {"upside down", melody, {{2010, 65}, {2480, 64}, {3050, 62}, {3490, 60}}, false, Missed, WrongShape},
        {"late", melody, {{2300, 60}, {2800, 62}, {3300, 64}, {3800, 65}}, true, Missed, StartedLate},
        {"nothing", melody, {}, false, Missed, NothingPlayed},
        {"chords", chords, {{2010, 60}, {2015, 64}, {3010, 62}, {3020, 65}}, false, Ok, {}},
        {"a forearm", chords, forearm, false, Missed, WrongNote},
    };
    for (const Case& c : cases) {
        ActivityPlan plan;
        plan.rules.timed = c.timed;
        plan.echoes = {{{0, 2000}, {2000, 4000}, {0, 1, 2, 3}}};
        const PracticeSession session = played(c.score, c.keys);
        const EchoResult result = judge_echo(plan, Take(session, -1e9, true), plan.echoes[0]);
        EXPECT_EQ(result.state, c.state) << c.name;
        EXPECT_EQ(result.hint, c.hint) << c.name;
    }
}

TEST(Judges, TakeTheWordsOfAGoalAsItsRules) {
    // Free from 2000 to 6000, then a written G.
    const SongScore score = test::piece({{1000, 60}, {6000, 67}});
    const Keys tune{{2050, 60, 400}, {2500, 64, 400}, {3000, 67, 900}, {4000, 60, 400}, {5000, 64, 300}};
    const auto with = [&](Key key) {
        Keys keys = tune;
        keys.push_back(key);
        return keys;
    };
    struct Case {
        std::string goal;
        Keys keys;
        std::optional<MarkHint> hint;
    };
    using enum MarkHint;
    const Case cases[] = {
        {"Play!", tune, {}},
        {"Play!", {}, NothingPlayed},
        {"Play!", {{2050, 61}, {2500, 63}, {3000, 66}}, OtherKeys},
        {"Play!", {{2900, 60}, {3500, 64}, {4000, 67, 900}}, StartedLate},
        {"Play!", {{2050, 60, 3000}}, FewNotes},
        {"One Note is enough.", {{2050, 60}}, {}},
        {"Play!", {{2050, 60}, {2500, 64}}, TooShort},
        {"Use three different keys.", tune, {}},
        {"Use 4 different keys.", tune, MoreKeys},
        {"Leave a rest.", tune, {}},
        {"Leave a rest.", {{2050, 60, 900}, {3000, 64, 900}, {4000, 60, 900}, {5000, 64, 900}}, NoRest},
        {"Land on E.", tune, {}},
        {"End on C or F#, gently", tune, Ending},
        {"E at the end!", with({5930, 67}), {}}, // the written G, a little early
        {"End on E", with({5900, 60}), Ending},
    };
    for (const Case& c : cases) {
        ActivityPlan plan;
        plan.rules.metric = SuccessMetric::Answers;
        plan.rules.window_ms = 400;
        plan.beat_ms = 500;
        plan.bar_starts_ms = bars;
        plan.free = {{2000, 6000, {0, 4, 7}, c.goal}};
        const PracticeSession session = played(score, c.keys, plan);
        EXPECT_EQ(judge_free_window(plan, Take(session, -1e9, true), plan.free[0]), c.hint) << c.goal;
    }
}

TEST(Judges, ASilenceIsKeptOnlyAfterANote) {
    const SongScore score = test::piece({{0, 60, 900}, {2000, 62, 900}, {4000, 64, 900}});
    ActivityPlan plan;
    plan.rules.metric = SuccessMetric::Silence;
    plan.rules.target_pct = 100;
    plan.stops = {{1000, 2000}, {3000, 4000}};
    plan.bar_starts_ms = bars;
    struct Case {
        const char* name;
        Keys keys;
        u64 kept;
    };
    const Case cases[] = {
        {"well", {{20, 60, 950}, {1850, 62, 1100}, {4000, 64, 900}}, 2},
        {"through the silences", {{0, 60, 2000}, {2000, 62, 2000}, {4000, 64, 900}}, 0},
        {"not at all", {}, 0},
    };
    for (const Case& c : cases) {
        const PracticeSession session = played(score, c.keys, plan);
        const TakeGrade grade = grade_take(plan, session);
        EXPECT_EQ(grade.state.parts.front().ok, c.kept) << c.name;
        EXPECT_EQ(grade.passed, c.kept == 2) << c.name;
        EXPECT_EQ(summary_of(session, grade).passed, grade.passed) << "whatever its notes are worth";
    }
}

TEST(Judges, HearALegatoAtAnySpeed) {
    const SongScore score = test::piece(
        {{0, 60, 1000}, {1000, 48, 1000, Hand::Left}, {2000, 62, 1000}, {3000, 50, 1000, Hand::Left}});
    ActivityPlan plan;
    plan.rules.metric = SuccessMetric::Notes;
    for (const f64 tempo : {1.0, 0.5})
        for (const f64 held : {0.85, 0.5}) {
            Keys keys;
            for (const NoteEvent& note : score.notes)
                keys.push_back({note.start_ms, note.pitch_midi, held * note.duration_ms});
            const ActivityStatus state =
                evaluate_activity(plan, played(score, keys, plan, HandFilter::Both, tempo), true);
            const auto handover = std::ranges::find(state.parts, PartKind::Handover, &PartProgress::kind);
            ASSERT_NE(handover, state.parts.end());
            EXPECT_EQ(handover->ok, held > 0.8 ? 3u : 0u) << "at " << tempo;
        }
}

TEST(Judges, ALongNoteIsHeldNearlyToItsEnd) {
    const SongScore score = test::piece({{0, 60, 1000}, {2000, 62, 2000}});
    ActivityPlan plan;
    plan.rules.metric = SuccessMetric::Hold;
    plan.rules.target_pct = 100;
    plan.beat_ms = 500;
    for (const f64 held : {0.9, 0.6}) {
        const Keys keys{{0, 60, held * 1000}, {2000, 62, held * 2000}};
        EXPECT_EQ(grade_take(plan, played(score, keys, plan)).passed, held > 0.8) << held;
    }
}

TEST(Judges, AnAnswerByEarIsHiddenUntilItWasGiven) {
    const SongScore score = test::piece({{2000, 60}, {3000, 62}, {5000, 64}});
    ActivityPlan plan;
    plan.echoes = {{{0, 2000}, {2000, 4000}, {0, 1}}};
    PracticeSession session(score, {.count_in_bars = 0});
    const auto hidden = [&] { return evaluate_activity(plan, session, false).hidden_note_ids; };
    session.advance(3500);
    EXPECT_EQ(hidden(), (std::vector<u32>{0, 1}));
    session.advance(1000);
    EXPECT_EQ(hidden(), std::vector<u32>());
}

// A rule of time cannot be met while the clock waits, nor a rule of notes by trying all keys.
TEST(Judges, NobodyPassesByWaitingOrGuessing) {
    const SongScore score = test::piece({{0, 60}, {500, 62}, {1000, 64}, {1500, 65}});
    const auto is_passed = [&](SuccessMetric metric, PracticeMode mode, std::vector<bool> takes) {
        ActivityPlan plan;
        plan.rules.metric = metric;
        plan.rules.target_pct = 80;
        PracticeSession session(score, {.mode = mode, .count_in_bars = 0});
        const auto strike = [&](int key) {
            session.handle_input({session.playhead_ms(), static_cast<u8>(key), 80, true});
            session.handle_input({session.playhead_ms(), static_cast<u8>(key), 0, false});
        };
        for (const bool guesses : takes) {
            session.restart();
            for (const NoteEvent& note : score.notes) {
                session.advance(note.start_ms - session.playhead_ms() + 1);
                if (guesses) strike(note.pitch_midi + 1);
                strike(note.pitch_midi);
            }
            session.advance(60'000);
        }
        return grade_take(plan, session).passed;
    };
    const auto waits = PracticeMode::WaitForNotes, runs = PracticeMode::Continuous;
    EXPECT_TRUE(is_passed(SuccessMetric::Notes, waits, {false}));
    EXPECT_FALSE(is_passed(SuccessMetric::Notes, waits, {true})) << "by guessing";
    EXPECT_TRUE(is_passed(SuccessMetric::Notes, waits, {true, false})) << "a new start is a new start";
    EXPECT_TRUE(is_passed(SuccessMetric::Pulse, runs, {false}));
    EXPECT_FALSE(is_passed(SuccessMetric::Pulse, waits, {false})) << "by being waited for";
    for (const SuccessMetric metric : {SuccessMetric::Notes, SuccessMetric::Pulse})
        EXPECT_FALSE(is_passed(metric, runs, {true})) << "with as many wrong notes as right ones";
}

TEST(Story, IsToldWhileTheLearnerListens) {
    SongScore score;
    for (u32 bar = 0; bar < 8; ++bar) score.measures.push_back({.number = bar + 1, .start_ms = 2000.0 * bar});
    LessonDesign design;
    design.story = {{"bramble", design::Moment::During, "Look at me."}};
    Performance performance;
    performance.duration_ms = 16'000;
    performance.tracks.resize(2);
    performance.tracks[1].role = TrackRole::Rival;
    for (u32 beat = 0; beat < 32; ++beat) // Bramble has the third bar and the fourth
        performance.notes.push_back(
            {.track = beat / 8 == 1 ? u16{1} : u16{0}, .start_ms = 500.0 * beat, .note_id = {}});
    const auto told_ms = [&] { return plan_activity(design, score, performance, 0).rules.story[0].at_ms; };
    EXPECT_EQ(told_ms(), 4000);
    performance.cues = {{.at_ms = 4000, .text = "My turn!", .speaker = {}}};
    EXPECT_EQ(told_ms(), 8000) << "in the middle: Bramble has said something already";
}

/// Sections of 2000 ms with four notes each; Bramble plays the second one.
struct Concert : testing::Test {
    Concert() {
        std::vector<test::Note> notes;
        for (int i = 0; i < 16; ++i)
            if (i / 4 != 1) notes.push_back({500.0 * i, 60 + i % 4});
        score = test::piece(notes);
        using enum design::ConcertPart;
        plan.rules.metric = SuccessMetric::BeatRival;
        plan.bar_starts_ms = bars;
        plan.rival.emplace(PlannedRival{{{2000, 1}, {2500, 0.5}}, {.timing = 700, .total = 700}});
        plan.sections = {{"You", You, 1, 0, 2000},
                         {"He", Bramble, 2, 2000, 4000},
                         {"Both", Together, 3, 4000, 6000},
                         {"End", Finale, 4, 6000, 8000}};
        plan.duration_ms = 8000;
    }
    Keys keys(f64 late_ms, f64 from_ms = 0, f64 until_ms = 8000) const {
        Keys keys;
        for (const NoteEvent& note : score.notes)
            if (note.start_ms >= from_ms && note.start_ms < until_ms)
                keys.push_back({note.start_ms + late_ms, note.pitch_midi});
        return keys;
    }

    SongScore score;
    ActivityPlan plan;
};

TEST_F(Concert, IsWonByPoints) {
    EXPECT_EQ(grade_take(plan, played(score, keys(10))).stars, 2) << "917 against 700";
    EXPECT_EQ(grade_take(plan, played(score, keys(36))).verdict->outcome, MatchOutcome::Draw);
    EXPECT_EQ(grade_take(plan, played(score, keys(80))).verdict->outcome, MatchOutcome::Loss);
    const TakeGrade silent = grade_take(plan, played(score, {}));
    EXPECT_EQ(silent.verdict->outcome, MatchOutcome::NoContest);
    EXPECT_FALSE(silent.checkpoint);
}

TEST_F(Concert, MeetsAWeakerRivalAfterEachOfFiveLosses) {
    LessonDesign design;
    design.success.metric = SuccessMetric::BeatRival;
    Performance performance;
    performance.tracks.resize(1);
    performance.tracks[0].role = TrackRole::Rival;
    for (const f64 start_ms : {2000.0, 2500.0})
        performance.notes.push_back({.start_ms = start_ms, .note_id = {}});
    const auto rival = [&](u32 losses) {
        return plan_activity(design, score, performance, losses).rival->points.total;
    };
    for (u32 losses = 0; losses < 5; ++losses) EXPECT_GT(rival(losses), rival(losses + 1));
    EXPECT_EQ(rival(5), rival(50)) << "he still plays";
}

TEST_F(Concert, GoesOnFromTheSectionThatFailed) {
    Keys first = keys(0, 0, 4000);
    std::ranges::copy(keys(110, 4000), std::back_inserter(first));
    const TakeGrade lost = grade_take(plan, played(score, first));
    ASSERT_EQ(lost.verdict->outcome, MatchOutcome::Loss);
    ASSERT_TRUE(lost.checkpoint);
    EXPECT_EQ(lost.checkpoint->section, 1U) << "with the rival's part before it";
    EXPECT_EQ(lost.checkpoint->banked.notes, 4U);

    ActivityPlan again = plan;
    Checkpoint forged = *lost.checkpoint;
    forged.banked.quality = 1e9;
    EXPECT_FALSE(resume(again, forged));
    ASSERT_TRUE(resume(again, *lost.checkpoint));
    const PracticeSession session = played(score, keys(20, 4000), again);
    const TakeGrade won = grade_take(again, session);
    EXPECT_EQ(won.verdict->outcome, MatchOutcome::Win);
    EXPECT_EQ(won.state.player_points->timing, 889U) << "four notes on time, eight 20 ms late";
    EXPECT_TRUE(won.state.sections[0].banked);
}

TEST_F(Concert, KeepsWhatWasWonThroughEveryTry) {
    const auto spoiled_from = [&](f64 ms) {
        Keys all = keys(0, 0, ms);
        std::ranges::copy(keys(110, ms), std::back_inserter(all));
        return all;
    };
    const auto first = grade_take(plan, played(score, spoiled_from(4000))).checkpoint;
    ASSERT_TRUE(first);
    ActivityPlan again = plan;
    ASSERT_TRUE(resume(again, *first));
    const auto second = grade_take(again, played(score, spoiled_from(6000), again)).checkpoint;
    ASSERT_TRUE(second);
    EXPECT_EQ(second->banked.notes, 8U) << "of both tries";
    ActivityPlan last = plan;
    ASSERT_TRUE(resume(last, *second));
    const TakeGrade won = grade_take(last, played(score, keys(0, 6000), last));
    EXPECT_EQ(won.verdict->outcome, MatchOutcome::Win);
    EXPECT_EQ(won.state.player_points->total, 1000U) << "all twelve notes on time";

    EXPECT_EQ(grade_take(plan, played(score, keys(0), plan, HandFilter::RightOnly)).verdict->outcome,
              MatchOutcome::NoContest)
        << "with one hand";
}

} // namespace
} // namespace zorv
