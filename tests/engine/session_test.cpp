#include "engine/accompaniment.hpp"
#include "engine/pieces.hpp"
#include "engine/session.hpp"
#include "engine/simulated_player.hpp"

#include <gmock/gmock.h>

#include <set>

namespace zorv {
namespace {

using testing::_;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using enum NoteGrade;

constexpr SessionConfig running{.metronome_enabled = false, .count_in_bars = 0};
constexpr SessionConfig with(PracticeMode mode, SessionConfig config = running) {
    config.mode = mode;
    return config;
}
constexpr SessionConfig waiting = with(PracticeMode::WaitForNotes);
constexpr SessionConfig looping(f64 start_ms, f64 end_ms, SessionConfig config = running) {
    config.loop_range_ms = {start_ms, end_ms};
    return config;
}

/// A session with somebody at the keyboard.
struct Practice : PracticeSession {
    using PracticeSession::PracticeSession;

    Practice& until(f64 time_ms) {
        advance((time_ms - playhead_ms()) / config().tempo_factor);
        return *this;
    }
    Practice& press(int pitch, f64 latency_ms = 0) { return send(pitch, 80, latency_ms); }
    Practice& release(int pitch) { return send(pitch, 0, 0); }
    Practice& strike(int pitch) { return press(pitch).release(pitch); }
    Practice& pedal(bool down) { return foot(down).release(0); }
    /// Of which the next key tells.
    Practice& foot(bool down) {
        pedal_ = down;
        return *this;
    }
    std::vector<NoteGrade> grades() const {
        std::vector<NoteGrade> grades;
        for (const NoteResult& note : note_results()) grades.push_back(note.grade);
        return grades;
    }

private:
    bool pedal_ = false;

    Practice& send(int pitch, u8 velocity, f64 latency_ms) {
        handle_input({.timestamp_ms = std::max(playhead_ms(), 0.0),
                      .pitch_midi = static_cast<u8>(pitch),
                      .velocity = velocity,
                      .is_note_on = true,
                      .sustain_down = pedal_},
                     latency_ms);
        return *this;
    }
};

TEST(PracticeSession, GradesByDistanceWhileTheClockRuns) {
    struct Case {
        f64 played_ms, latency_ms, tempo;
        NoteGrade grade;
        u64 wrong;
    };
    for (const auto& [played_ms, latency_ms, tempo, grade, wrong] : {
             Case{1045, 0, 1, Perfect, 0},
             {955, 0, 1, Perfect, 0},
             {1046, 0, 1, Good, 0},
             {890, 0, 1, Good, 0},
             {1150, 0, 1, Late, 0},
             {850, 0, 1, Early, 0},
             {1181, 0, 1, Missed, 1},
             {819, 0, 1, Pending, 1},
             {1250, 600, 0.5, Perfect, 0}, // 500 at most count, and half of that is score time
             {1300, 200, 1, Good, 0},      // not missed before it could be heard
             {1400, 200, 1, Missed, 1},
             {1100, 100, 0.5, Good, 0},
             {1150, 100, 1.5, Perfect, 0},
             {1040, -40, 1, Good, 0},
         }) {
        SCOPED_TRACE(played_ms);
        SessionConfig config = running;
        config.tempo_factor = tempo;
        Practice practice(test::piece({{1000, 60}, {3000, 62}}), config);
        practice.expect_latency(latency_ms);
        practice.until(played_ms).press(60, latency_ms);
        EXPECT_EQ(practice.grades().front(), grade);
        EXPECT_EQ(practice.wrong_notes(), wrong);
    }
}

TEST(PracticeSession, WaitsAtTheEndForWhatIsHeardLate) {
    Practice practice(test::piece({{1000, 60, 100}}), running);
    practice.expect_latency(100);
    EXPECT_THAT(practice.until(1270).press(60, 100).grades(), ElementsAre(Late));
}

TEST(PracticeSession, MissesWhatIsNotPlayedInTime) {
    for (const auto& [instrument, tempo, last_ms] : {std::tuple{InstrumentKind::Piano, 1.0, 1180.0},
                                                     {InstrumentKind::Piano, 1.5, 1180.0},
                                                     {InstrumentKind::Guitar, 1.0, 1330.0},
                                                     {InstrumentKind::Bass, 0.5, 1255.0}}) {
        SessionConfig config = running;
        config.tempo_factor = tempo;
        Practice practice(test::piece({{1000, 40}, {5000, 40}}, instrument), config);
        EXPECT_THAT(practice.until(last_ms).grades(), ElementsAre(Pending, Pending));
        EXPECT_THAT(practice.until(last_ms + 0.1).grades(), ElementsAre(Missed, Pending));
    }
}

TEST(PracticeSession, GivesAPressToTheFirstNoteCloseEnough) {
    for (const auto& [played_ms, first, second] :
         {std::tuple{1090.0, Good, Pending}, {1120.0, Pending, Perfect}, {1010.0, Perfect, Pending}}) {
        Practice practice(test::piece({{1000, 60}, {1150, 60}}), running);
        EXPECT_THAT(practice.until(played_ms).strike(60).grades(), ElementsAre(first, second)) << played_ms;
    }
    Practice practice(test::piece({{1000, 60}, {1150, 60}}), running);
    practice.until(1090).strike(60).until(1100).strike(60).until(1110).strike(
        60); // the third has no note left
    EXPECT_THAT(practice.grades(), ElementsAre(Good, Good));
    EXPECT_EQ(practice.wrong_notes(), 1u);
    EXPECT_EQ(practice.combo(), 0u);
    EXPECT_EQ(practice.best_combo(), 2u);
}

TEST(PracticeSession, GradesEveryNoteOfAKeyThatHandsShare) {
    for (const PracticeMode mode : {PracticeMode::Continuous, PracticeMode::WaitForNotes}) {
        Practice practice(test::piece({{1000, 60}, {1000, 60, 900, Hand::Left}, {1000, 48}, {1200, 60}}),
                          with(mode));
        practice.until(1000).press(60).press(48);
        EXPECT_THAT(practice.grades(), ElementsAre(Perfect, Perfect, Perfect, Pending));
        EXPECT_EQ(practice.combo(), 3u);
    }
}

TEST(PracticeSession, AsksOnlyForTheChosenHand) {
    using test::Note;
    SongScore score = test::piece({{0, 72, 200, Hand::Right},
                                   {0, 50, 200, Hand::Left},
                                   {500, 59, 200, Hand::Unassigned},
                                   {500, 60, 200, Hand::Unassigned},
                                   {1000, 64, 200, Hand::Accompaniment},
                                   {1000, 38, 200, Hand::Right, percussion_channel}});
    const auto pitches = [&](HandFilter hands) {
        std::vector<int> pitches;
        for (const NoteResult& note : notes_to_play(score, hands)) pitches.push_back(note.pitch);
        return pitches;
    };
    EXPECT_THAT(pitches(HandFilter::Both), ElementsAre(50, 72, 59, 60));
    EXPECT_THAT(pitches(HandFilter::RightOnly), ElementsAre(72, 60));
    EXPECT_THAT(pitches(HandFilter::LeftOnly), ElementsAre(50, 59));
    score.tracks[0].default_hand = Hand::Left;
    EXPECT_THAT(pitches(HandFilter::RightOnly), ElementsAre(72));
    score.tracks[0].is_percussion = true;
    EXPECT_THAT(pitches(HandFilter::Both), IsEmpty());

    // The other hand's notes are played for the learner: playing them too is wrong.
    SessionConfig config = running;
    config.hand_filter = HandFilter::RightOnly;
    Practice practice(test::piece({{1000, 72}, {1000, 50, 200, Hand::Left}, {1000, 72, 100, Hand::Left}}),
                      config);
    practice.until(1000).press(72).press(50);
    EXPECT_EQ(practice.wrong_notes(), 1u);
}

TEST(PracticeSession, WaitsForTheWholeChord) {
    Practice practice(test::piece({{2000, 60}, {2010, 64}, {2020, 67}, {3000, 72}}), waiting);
    practice.until(1900).press(60).press(64).release(64).until(2500);
    EXPECT_TRUE(practice.waiting());
    EXPECT_EQ(practice.playhead_ms(), 2000);
    EXPECT_THAT(practice.status().waiting_pitches, ElementsAre(60, 64, 67));

    practice.press(67).press(61); // one is wrong
    EXPECT_TRUE(practice.waiting());
    practice.press(64);
    EXPECT_FALSE(practice.waiting());
    EXPECT_THAT(practice.grades(), ElementsAre(Late, Late, Late, Pending)); // 500 ms waited
    EXPECT_THAT(practice.note_results(),
                testing::Contains(testing::Field(&NoteResult::wrong_attempts, 1)).Times(3));
    EXPECT_EQ(practice.until(2990).playhead_ms(), 2990);
}

TEST(PracticeSession, AGraceNoteMayBeOverWhenItsMainNoteComes) {
    for (const auto& [struck_ms, grade] : {std::pair(1026, Perfect), {1400, Pending}}) {
        Practice practice(test::piece({{1000, 70, 26}, {1026, 60}, {1026, 69}}), waiting);
        practice.until(1000).strike(70);
        practice.advance(struck_ms - 1000);
        practice.press(60).press(69);
        EXPECT_EQ(practice.grades().back(), grade) << "chords are held, not played one by one";
    }
}

// Whoever is faster than written takes the clock along. A string that still rings must not do so.
TEST(PracticeSession, TakesANoteStruckBeforeItsStep) {
    for (const auto& [instrument, struck_ms, grade] : {std::tuple{InstrumentKind::Piano, 1960.0, Perfect},
                                                       {InstrumentKind::Piano, 1900.0, Good},
                                                       {InstrumentKind::Piano, 900.0, Early},
                                                       {InstrumentKind::Guitar, 1750.0, Early},
                                                       {InstrumentKind::Guitar, 1650.0, Pending}}) {
        Practice practice(test::piece({{2000, 60}, {3000, 62}}, instrument), waiting);
        practice.until(struck_ms).strike(60);
        EXPECT_EQ(practice.grades().front(), grade) << struck_ms;
        EXPECT_EQ(practice.playhead_ms(), grade == Pending ? struck_ms : 2000);
        EXPECT_EQ(practice.wrong_notes(), grade == Pending ? 1u : 0u);
    }
}

TEST(PracticeSession, KnowsHowAChordMayBeRolled) {
    struct Case {
        f64 each_ms, held_ms;
        bool pedal;
        NoteGrade grade;
    };
    for (const auto& [each_ms, held_ms, pedal, grade] : {Case{100, 90, false, Late},
                                                         {400, 1000, false, Late},
                                                         {400, 90, true, Late},
                                                         {400, 90, false, Pending}}) {
        Practice practice(test::piece({{0, 60}, {0, 64}, {0, 67}, {2000, 72}}), waiting);
        practice.advance(1);
        practice.pedal(pedal);
        for (const int pitch : {60, 64, 67}) {
            practice.press(pitch).advance(std::min(held_ms, each_ms));
            if (held_ms >= each_ms) continue;
            practice.release(pitch).advance(each_ms - held_ms);
        }
        EXPECT_EQ(practice.grades().front(), grade) << each_ms << (pedal ? " with pedal" : "");
    }
}

// What was struck for the next step while this one lacked a key counts, if it was the other hand's hurry.
TEST(PracticeSession, KeepsWhatAnEarlyHandStruckForTheNextStep) {
    for (const auto& [late_ms, grade] : {std::pair(100, Good), {600, Pending}}) {
        Practice practice(test::piece({{0, 48}, {0, 60}, {100, 60}, {200, 60}}), waiting);
        practice.advance(1);
        practice.strike(60).strike(60).advance(late_ms);
        practice.strike(48);
        EXPECT_THAT(practice.grades(), ElementsAre(_, _, grade, Pending));
    }
}

TEST(PracticeSession, MeasuresTheWaitInWallTime) {
    SessionConfig config = waiting;
    config.tempo_factor = 0.5;
    Practice practice(test::piece({{1000, 60}}), config);
    practice.until(1000);
    for (int i = 0; i < 10; ++i) practice.advance(10);
    Practice heard_late = practice, heard_very_late = practice;
    practice.press(60);
    EXPECT_DOUBLE_EQ(*practice.note_results()[0].offset_ms, 100);
    EXPECT_THAT(practice.grades(), ElementsAre(Good));
    EXPECT_DOUBLE_EQ(*heard_late.press(60, 70).note_results()[0].offset_ms, 30);
    EXPECT_DOUBLE_EQ(*heard_very_late.press(60, 120).note_results()[0].offset_ms, 0);
}

// A learner repeats bar 2 of 4. Nothing outside it may hold the clock, take a note or count as missed.
TEST(PracticeSession, PractisesALoopInEveryMode) {
    const SongScore score = test::piece({{0, 60}, {1000, 62}, {2000, 64}, {3000, 65}, {4000, 67}});
    Practice learner(score, looping(2000, 4000, waiting));
    for (int round = 0; round < 3; ++round) {
        learner.until(3900);
        EXPECT_EQ(learner.playhead_ms(), 2000);
        EXPECT_THAT(learner.status().waiting_pitches, ElementsAre(64));
        learner.strike(64).until(3000).strike(65).until(4000);
        EXPECT_EQ(learner.playhead_ms(), 2000) << "wrapped";
    }
    EXPECT_EQ(learner.wrong_notes(), 0u);

    Practice player(score, looping(2000, 4000));
    for (int round = 0; round < 3; ++round) {
        player.until(2000).strike(64).until(3020).strike(65).until(3900);
        EXPECT_THAT(player.grades(), ElementsAre(Pending, Pending, Perfect, Perfect, Pending));
        player.until(4000);
    }
    EXPECT_EQ(player.best_combo(), 6u);

    // Going on behind the loop.
    player.set_loop({});
    player.until(6000);
    EXPECT_THAT(player.grades(), ElementsAre(Pending, Pending, Missed, Missed, Missed));
}

TEST(PracticeSession, RepeatsALoopAsFastAsThePlayerLikes) {
    SessionConfig config = looping(2000, 6000, waiting);
    config.free_pace = true;
    Practice practice(test::piece({{3000, 64}, {4000, 65}, {5000, 67}, {6000, 69}}), config);
    for (int round = 0; round < 3; ++round)
        for (const int pitch : {64, 65, 67}) {
            practice.advance(10);
            practice.strike(pitch);
        }
    practice.advance(10);
    EXPECT_EQ(practice.combo(), 9u);
    EXPECT_EQ(practice.wrong_notes(), 0u);
}

TEST(PracticeSession, TakesALoopsFirstNoteStruckBeforeItWraps) {
    for (const PracticeMode mode : {PracticeMode::Continuous, PracticeMode::WaitForNotes}) {
        // The bar behind the loop begins with the same note, which is not asked for.
        Practice practice(test::piece({{2000, 64}, {3000, 65}, {4000, 64}}), looping(2000, 4000, with(mode)));
        practice.until(2000).strike(64).until(3000).strike(65).until(3970).strike(64);
        practice.advance(40);
        EXPECT_THAT(practice.grades(), ElementsAre(Perfect, Pending, Pending));
        EXPECT_DOUBLE_EQ(*practice.note_results()[0].offset_ms, -30);
        EXPECT_EQ(practice.wrong_notes(), 0u);
        EXPECT_EQ(practice.combo(), 3u);
    }
}

TEST(PracticeSession, ForgivesALoopsLastNoteHeardAfterItWrapped) {
    Practice practice(test::piece({{2000, 64}, {3950, 65}}), looping(2000, 4000));
    practice.until(2000).strike(64).until(4000).until(2030).strike(65);
    EXPECT_EQ(practice.wrong_notes(), 0u);
    practice.until(2200).strike(65);
    EXPECT_EQ(practice.wrong_notes(), 1u);
    practice.seek(1000); // where there was no round yet
    practice.strike(65);
    EXPECT_EQ(practice.wrong_notes(), 2u);
}

TEST(PracticeSession, PlaysOnlyFromWhereThePlayerWent) {
    const SongScore score = test::piece({{0, 60}, {1000, 62}, {2000, 64}, {3000, 65}});
    Practice player(score, running);
    player.until(0.1).press(60);
    player.seek(2000);
    player.until(2100).press(62); // skipped, so no longer there to be hit
    EXPECT_THAT(player.grades(), ElementsAre(Perfect, Pending, Pending, Pending));
    EXPECT_EQ(player.wrong_notes(), 1u);
    player.until(2500);
    EXPECT_THAT(player.grades(), ElementsAre(Perfect, Pending, Missed, Pending));
    EXPECT_EQ(player.summary().notes_missed, 3u);
    player.seek(1000);
    player.until(1010).press(62);
    EXPECT_THAT(player.grades(), ElementsAre(Perfect, Perfect, Pending, Pending));

    Practice learner(score, waiting);
    learner.seek(1500);
    EXPECT_EQ(learner.until(9000).playhead_ms(), 2000);

    player.seek(1e9);
    EXPECT_EQ(player.playhead_ms(), player.duration_ms());
    player.seek(NAN);
    EXPECT_EQ(player.playhead_ms(), 0);
}

TEST(PracticeSession, RestartsCleanAtItsStartPosition) {
    Practice practice(test::piece({{0, 60}, {2000, 62}, {4000, 64}}), running);
    practice.until(10).press(60).press(99);
    practice.set_start_position(2000);
    EXPECT_THAT(practice.grades(), ElementsAre(Missed, Pending, Pending));
    EXPECT_EQ(practice.playhead_ms(), 2000);
    EXPECT_EQ(practice.wrong_notes() + practice.best_combo() + practice.input_log().size(), 0u);
    practice.until(2000.5).press(62).until(4000).press(64).until(5000);
    EXPECT_TRUE(practice.finished());
    EXPECT_EQ(practice.combo(), 2u);
}

// What the learner reads at the end, from a take with one of each mistake.
TEST(PracticeSession, AddsUpWhatWasPlayed) {
    std::vector<test::Note> notes;
    for (int i = 0; i < 12; ++i) notes.push_back({500.0 * i, 60 + i, 400});
    for (const f64 threshold_pct : {87, 88}) {
        SessionConfig quick = running;
        quick.tempo_factor = 1.25;
        quick.pass_threshold_pct = threshold_pct;
        Practice player(test::piece(notes), quick);
        const auto play = [&] {
            for (int i = 0; i < 12; ++i) {
                player.until(500.0 * i + (i == 2 ? 70 : 0.1));
                if (i == 5) continue;
                player.handle_input({player.playhead_ms(), static_cast<u8>(60 + i), 110, true});
                if (i == 8) player.press(30);
                player.until(500.0 * i + 400).release(60 + i);
            }
            player.until(9000);
        };
        play();
        const SessionSummary summary = player.summary();
        EXPECT_NEAR(summary.accuracy_pct, 100 * 10.9 / 12.5, 1e-9);
        EXPECT_NEAR(player.status().accuracy_pct, summary.accuracy_pct, 1e-9) << "as shown while playing";
        EXPECT_EQ(
            std::tuple(summary.notes_missed, summary.notes_wrong, summary.max_combo, summary.current_combo),
            std::tuple(1u, 1u, 5u, 3u));
        const bool passed = threshold_pct < 87.2;
        EXPECT_EQ(std::tuple(summary.passed, summary.stars), std::tuple(passed, passed ? 1 : 0));
        EXPECT_EQ(summary.xp_earned, passed ? 71u : 24u) << "with 7.5 for the tempo";
        EXPECT_NEAR(summary.dynamics_score_pct, 100 * 11 / 12.0 * (1 - 15 / 85.0), 1e-9);

        player.seek(3000);
        EXPECT_EQ(player.input_log().size(), 10u) << "what lies ahead has not been played";
        player.restart();
        play();
        EXPECT_EQ(player.summary(), summary) << "a new start is a new start";
    }
}

TEST(PracticeSession, CountsInBeforeItsStart) {
    SessionConfig config{.count_in_bars = 2};
    Practice practice(test::piece({{0, 60}, {8000, 60}}), config);
    EXPECT_EQ(practice.playhead_ms(), -4000);
    EXPECT_TRUE(practice.until(-3000).counting_in());

    // Before a later start the clock must run through the count-in too, even at a free pace.
    config.mode = PracticeMode::WaitForNotes;
    config.free_pace = true;
    Practice later(test::piece({{0, 60}, {8000, 60}}), config);
    later.set_start_position(8000);
    EXPECT_EQ(later.until(5000).playhead_ms(), 5000);
    EXPECT_TRUE(later.until(9000).waiting());
}

TEST(PracticeSession, LetsFingersLookForTheirKeysDuringTheCountIn) {
    for (const auto& [mode, last_ms] :
         {std::pair{PracticeMode::Continuous, -180.0}, {PracticeMode::WaitForNotes, -300.0}}) {
        Practice practice(test::piece({{0, 60}}), with(mode, {}));
        practice.until(-1500).strike(60).until(last_ms - 1).strike(60).strike(61);
        EXPECT_EQ(practice.wrong_notes(), 0u);
        practice.until(last_ms + 1).strike(61);
        EXPECT_EQ(practice.wrong_notes(), 1u);
    }
}

TEST(PracticeSession, FreeBarsTakeTheirTimeAtAnyPace) {
    SessionConfig config = waiting;
    config.free_pace = true;
    Practice practice(test::piece({{0, 60}, {6000, 64}}), config);
    practice.set_free_regions({{2000, 4000}});
    practice.until(0.1).press(60);
    EXPECT_EQ(practice.until(3000).playhead_ms(), 3000);
    practice.press(90);
    EXPECT_EQ(practice.wrong_notes(), 0u);
    EXPECT_EQ(practice.until(4000).until(4001).playhead_ms(), 6000);
}

TEST(PracticeSession, ALoopsFreeBarMayBeginBeforeItWraps) {
    for (const auto& [struck_ms, wrong] : {std::pair(3950, 0u), {3500, 1u}}) {
        Practice practice(test::piece({{3000, 64}}), looping(1000, 4000));
        practice.set_free_regions({{1000, 2000}});
        practice.until(3000).strike(64).until(struck_ms).strike(90);
        EXPECT_EQ(practice.wrong_notes(), wrong);
    }
}

TEST(PracticeSession, ForgivesWhatAStrumBringsWithIt) {
    const std::vector<test::Note> chord{{1000, 40}, {1000, 47}, {1000, 52}, {5000, 40}};
    for (const bool guitar : {true, false}) {
        Practice practice(test::piece(chord, guitar ? InstrumentKind::Guitar : InstrumentKind::Piano),
                          running);
        practice.until(900).press(55).until(1000).press(40).until(1010).press(47); // a string too many
        practice.until(1020).press(52).until(1100).press(40);                      // and one again
        EXPECT_THAT(practice.grades(), ElementsAre(Perfect, Perfect, Perfect, Pending));
        EXPECT_EQ(practice.wrong_notes(), guitar ? 0u : 2u);
        practice.until(2000).press(40);
        EXPECT_EQ(practice.wrong_notes(), guitar ? 1u : 3u);
    }

    Practice tune(test::piece({{1000, 40}, {2500, 45}}, InstrumentKind::Guitar), running);
    tune.until(1000).press(40).until(2500).press(45).until(2600).press(40);
    EXPECT_EQ(tune.wrong_notes(), 0u) << "the string before sounds along";

    Practice slow(test::piece(chord, InstrumentKind::Guitar), waiting);
    slow.until(600).strike(40).until(800).strike(47).until(1000).strike(52);
    EXPECT_FALSE(slow.waiting()) << "slow hands strum, too";
    Practice learner(test::piece(chord, InstrumentKind::Guitar), waiting);
    learner.until(600).strike(40).until(800).strike(47).until(1100).strike(52);
    EXPECT_TRUE(learner.waiting()) << "the first string was struck too long ago";
    learner.strike(40).strike(47);
    EXPECT_FALSE(learner.waiting());
}

TEST(PracticeSession, TellsAListenerWhatToExpect) {
    Practice practice(
        test::piece({{1000, 40}, {1010, 47}, {1100, 45}, {1150, 50}, {1160, 40}}, InstrumentKind::Guitar),
        running);
    EXPECT_THAT(practice.until(800).upcoming_steps(170), IsEmpty());
    const auto steps = practice.until(990).upcoming_steps(170);
    ASSERT_EQ(steps.size(), 3u);
    EXPECT_THAT(steps[0].pitches, ElementsAre(40, 47));
    EXPECT_EQ(steps[1].time_ms, 1100);
    EXPECT_THAT(steps[2].pitches, ElementsAre(40, 50));
    EXPECT_THAT(Practice(test::piece({{0, 60}}), running).upcoming_steps(170), IsEmpty());
}

TEST(PracticeSession, KnowsWhenASoundEnded) {
    Practice practice(test::piece({{0, 60, 400}, {500, 62, 400}}), running);
    practice.until(0.1).press(60).until(300).release(60).until(500).press(62).pedal(true);
    practice.until(700).release(62);
    EXPECT_EQ(practice.note_results()[0].released_at_ms, 300);
    EXPECT_EQ(practice.note_results()[1].released_at_ms, std::nullopt);
    Practice again = practice;
    EXPECT_EQ(practice.until(690).pedal(false).note_results()[1].released_at_ms, 700);
    EXPECT_EQ(again.foot(false).press(64).note_results()[1].released_at_ms, 700);
}

TEST(PracticeSession, NeverFindsFaultWithAListener) {
    Practice practice(test::piece({{0, 60}, {1000, 64}}), with(PracticeMode::DemoListen));
    practice.until(700).press(99).until(9000);
    EXPECT_TRUE(practice.finished());
    EXPECT_EQ(practice.wrong_notes(), 0u);
    EXPECT_THAT(practice.summary().weak_measures, IsEmpty()) << "listening is no weakness";
}

TEST(PracticeSession, TellsThoseWhoPlayAlongWhereTheMusicIs) {
    const auto is = [](Passage::Kind kind, f64 from_ms, f64 to_ms) {
        return testing::AllOf(testing::Field(&Passage::kind, kind),
                              testing::Field(&Passage::from_ms, testing::DoubleNear(from_ms, 1e-5)),
                              testing::Field(&Passage::to_ms, testing::DoubleNear(to_ms, 1e-5)));
    };
    using enum Passage::Kind;
    Practice practice(test::piece({{0, 60}, {1000, 62}, {8000, 64}}), looping(1000, 1500, {}));
    const auto passages = [&] {
        Passages passages;
        practice.take_passages(passages);
        return passages;
    };
    practice.until(900).until(1100);
    EXPECT_THAT(passages(), ElementsAre(is(CountIn, -2000, 0), is(Music, 1000, 1100)));
    practice.until(1600);
    EXPECT_THAT(passages(), ElementsAre(is(Music, 1100, 1500), is(Jump, 1500, 1000), is(Music, 1000, 1100)));
    practice.seek(500);
    practice.until(600);
    EXPECT_THAT(passages(), ElementsAre(is(Jump, 1100, 500), is(Music, 500, 600)));

    SessionConfig config = waiting;
    config.free_pace = true;
    practice.restart(config);
    practice.advance(10);
    practice.strike(60).advance(10);
    practice.strike(62).advance(10);
    EXPECT_THAT(passages(),
                ElementsAre(is(Jump, 0, 0), is(Music, 0, 10), is(Leap, 10, 1000), is(Music, 1000, 1010)));

    practice.restart(waiting); // in which the next note may come before its time
    practice.advance(10);
    practice.strike(60).advance(960);
    practice.strike(62).advance(10);
    practice.strike(64).advance(10);
    EXPECT_THAT(passages(),
                ElementsAre(is(Jump, 0, 0), is(Music, 0, 1010), is(Leap, 1010, 8000), is(Music, 8000, 8010)));
}

// An imported song has bass and flute on the piano's channels 0 and 1. The voice of the bass changes on its
// way.
TEST(Accompaniment, LeavesThePlayersChannelsWithVoiceAndPedal) {
    const Hand band = Hand::Accompaniment;
    SongScore song = test::piece({{0, 72},
                                  {0, 48, 200, Hand::Left, 1},
                                  {10, 36, 200, band},
                                  {20, 79, 200, band, 1},
                                  {30, 55, 200, band, 2},
                                  {40, 40, 200, band, percussion_channel}});
    song.tracks = {{.index = 0, .program = 0}, {.index = 1, .program = 33}, {.index = 2, .program = 73}};
    song.notes[2].track_idx = 1;
    song.notes[3].track_idx = 2;
    song.controls = {SustainPedal{0, 0, 0, 127, true}, ProgramChange{5, 5, 0, 4}};
    const auto score = std::make_shared<const SongScore>(song);
    const auto moved = with_own_channels(score, 0);
    std::vector<int> channels;
    for (const NoteEvent& note : moved->notes) channels.push_back(note.channel);
    EXPECT_THAT(channels, ElementsAre(0, 1, 3, 4, 2, percussion_channel));
    EXPECT_THAT(moved->controls, ElementsAre(ControlEvent(ProgramChange{0, 0, 3, 33}),
                                             ControlEvent(ProgramChange{0, 0, 4, 73}),
                                             ControlEvent(SustainPedal{0, 0, 3, 127, true}), song.controls[0],
                                             song.controls[1]));
    EXPECT_EQ(with_own_channels(moved, 0), moved) << "nothing is in the way";

    // Where the player has no notes, but is heard: all that was there goes.
    for (NoteEvent& note : song.notes) note.hand = note.channel == 0 ? band : note.hand;
    for (TrackInfo& track : song.tracks) track.program = 33;
    EXPECT_THAT(with_own_channels(std::make_shared<const SongScore>(song), 0)->controls,
                testing::Contains(ControlEvent(ProgramChange{5, 5, 3, 4})));
}

TEST(PracticeSession, BringsSettingsIntoTheirRange) {
    const SessionConfig odd{
        .tempo_factor = 3, .pass_threshold_pct = NAN, .loop_range_ms = {{-50, 400}}, .wait_leeway_ms = -5};
    const SessionConfig config = normalised(odd);
    EXPECT_EQ(std::tuple(config.tempo_factor, config.pass_threshold_pct, config.wait_leeway_ms),
              std::tuple(1.5, 75, 0));
    EXPECT_EQ(config.loop_range_ms, std::pair(0.0, 400.0));
    EXPECT_EQ(valid_loop({{100, 105}}), std::nullopt);
    EXPECT_EQ(valid_loop({{100, INFINITY}}), std::nullopt);

    const std::string_view text = R"({"mode":"wait_for_notes","hand_filter":"both","metronome_enabled":true,
        "count_in_bars":1,"accompaniment_enabled":true,"pass_threshold_pct":75,"wait_leeway_ms":300)";
    EXPECT_THAT(json::parse<SessionConfig>(std::string(text) + "}").error().text(),
                testing::HasSubstr("missing field `tempo_factor`"));
    const auto read =
        json::parse<SessionConfig>(std::string(text) + R"(,"tempo_factor":1,"loop_range_ms":[1,2000]})");
    EXPECT_EQ(read->loop_range_ms, std::pair(1.0, 2000.0));
    EXPECT_FALSE(read->free_pace);
}

// Whatever a learner does, in whatever order: a grade once given stays until the clock goes back over it, the
// counts agree with the notes, and at the end nothing is left open.
TEST(PracticeSession, HoldsItsPromisesUnderAnySequenceOfControls) {
    for (u64 seed = 0; seed < 400; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937_64 random(seed);
        const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
        const auto score = std::make_shared<const SongScore>(test::random_piece(seed, 30));
        Practice practice(score, running);
        Passages passages;
        for (int step = 0; step < 300; ++step) {
            const std::vector<NoteGrade> before = practice.grades();
            const f64 somewhere_ms = pick(-100, static_cast<int>(practice.duration_ms()) + 100);
            bool jumped = false;
            switch (pick(0, 40)) {
            case 0: practice.seek(somewhere_ms), jumped = true; break;
            case 1: practice.set_tempo_factor(pick(1, 20) / 10.0); break;
            case 2: practice.set_loop({{somewhere_ms, somewhere_ms + pick(0, 5000)}}), jumped = true; break;
            case 3: practice.set_loop({}), jumped = true; break;
            case 4: practice.pedal(pick(0, 1)); break;
            case 5: practice.set_free_regions({{somewhere_ms, somewhere_ms + 1000}}); break;
            case 6: practice.set_accompaniment(pick(0, 1)); break;
            case 7:
                pick(0, 1) ? practice.restart() : practice.set_start_position(somewhere_ms);
                jumped = true;
                break;
            case 8: {
                SessionConfig config = practice.config();
                config.mode = static_cast<PracticeMode>(pick(0, 2));
                config.hand_filter = static_cast<HandFilter>(pick(0, 2));
                config.count_in_bars = static_cast<u8>(pick(0, 2));
                config.free_pace = pick(0, 1);
                practice = Practice(score, config);
                jumped = true;
                break;
            }
            default:
                if (const auto& notes = practice.note_results(); pick(0, 2) && !notes.empty()) {
                    const auto next = std::ranges::find(notes, Pending, &NoteResult::grade);
                    const int pitch = next == notes.end() ? pick(0, 127) : next->pitch + (pick(0, 9) ? 0 : 1);
                    pick(0, 3) ? practice.press(pitch, pick(-50, 100)) : practice.release(pitch);
                } else {
                    practice.advance(pick(0, 20) ? pick(1, 300) : pick(1, 20000));
                }
            }
            practice.take_passages(passages);
            jumped |= std::ranges::count(passages, Passage::Jump, &Passage::kind) > 0;

            std::array<u64, 6> counts{};
            const std::vector<NoteGrade> grades = practice.grades();
            for (u64 i = 0; i < grades.size(); ++i) {
                ++counts[static_cast<u8>(grades[i])];
                ASSERT_TRUE(jumped || before[i] == Pending || grades[i] == before[i]) << "note " << i;
            }
            const SessionStatus status = practice.status();
            ASSERT_EQ(status.missed, counts[5]);
            ASSERT_EQ(status.hits, counts[1] + counts[2] + counts[3] + counts[4]);
            ASSERT_TRUE(status.accuracy_pct >= 0 && status.accuracy_pct <= 100) << status.accuracy_pct;
            ASSERT_LE(practice.summary().total_score, 200 * grades.size());
        }

        SessionConfig config = practice.config();
        config.mode = PracticeMode::Continuous;
        config.loop_range_ms.reset();
        Practice last(score, config);
        last.until(last.duration_ms() / 2);
        last.until(last.duration_ms() + 1);
        ASSERT_TRUE(last.finished());
        ASSERT_THAT(last.grades(), Each(Missed));

        practice.set_loop({});
        for (int i = 0; i < 1000 && !practice.finished(); ++i) {
            for (const u8 pitch : practice.status().waiting_pitches) practice.press(pitch);
            practice.advance(500);
        }
        ASSERT_TRUE(practice.finished());
    }
}

TEST(PracticeSession, GradesAHumanFairly) {
    struct Case {
        PlayerHabits habits;
        f64 least_pct, most_pct;
    };
    for (const auto& [habits, least_pct, most_pct] :
         {Case{{}, 100, 100},
          {{.spread_ms = 15}, 99, 100},
          {{.late_ms = 20, .spread_ms = 30}, 93, 100},
          {{.late_ms = 60, .spread_ms = 20, .wrong_share = 0.05}, 83, 95}}) {
        for (const PracticeMode mode : {PracticeMode::Continuous, PracticeMode::WaitForNotes}) {
            f64 sum_pct = 0;
            for (u64 seed = 0; seed < 1000; ++seed) {
                SessionConfig config = with(mode);
                config.tempo_factor = std::array{0.5, 1.0, 1.5}[seed % 3];
                PracticeSession session(test::random_piece(seed), config);
                play_through(session, habits, seed);
                ASSERT_TRUE(session.finished()) << seed;
                const f64 accuracy_pct = session.summary().accuracy_pct;
                ASSERT_GE(accuracy_pct, least_pct - 15) << "piece " << seed;
                sum_pct += accuracy_pct;
            }
            EXPECT_GE(sum_pct / 1000, least_pct);
            EXPECT_LE(sum_pct / 1000, most_pct);
        }
    }
}

// Chords of up to four keys, held and short notes.
TEST(PracticeSession, LetsPianistsThroughWhateverTheirHabits) {
    for (u64 seed = 0; seed < 300; ++seed)
        EXPECT_EQ(complaint_of_pianists(std::make_shared<const SongScore>(test::random_piece(seed))),
                  std::nullopt)
            << "piece " << seed;
}

// Two hands that share and repeat few keys, fast and short: as real music does here and there.
TEST(PracticeSession, TakesNoNoteFromASteadyPlayer) {
    for (u64 seed = 0; seed < 200; ++seed) {
        std::mt19937_64 random(seed);
        const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
        std::vector<test::Note> notes;
        for (f64 time_ms = 0; notes.size() < 100; time_ms += pick(2, 8) * 30)
            for (int i = pick(1, 5); i > 0; --i)
                notes.push_back(
                    {time_ms, pick(60, 64), pick(1, 20) * 30.0, i % 2 ? Hand::Left : Hand::Right});
        const SongScore score = test::piece(notes, static_cast<InstrumentKind>(seed % 3));
        for (const f64 late_ms : {0, -80, 80})
            for (const bool waits : {false, true})
                for (const bool free_pace : {false, true}) {
                    SessionConfig config = waits ? waiting : running;
                    config.free_pace = free_pace;
                    PracticeSession session(score, config);
                    play_through(session, {.late_ms = late_ms}, seed);
                    ASSERT_TRUE(session.finished());
                    const SessionSummary summary = session.summary();
                    ASSERT_EQ(summary.notes_missed + summary.notes_wrong, 0u)
                        << "piece " << seed << " at " << late_ms << (waits ? " waiting" : "");
                    ASSERT_TRUE(late_ms != 0 || summary.accuracy_pct == 100) << "piece " << seed;
                }
    }
}

} // namespace
} // namespace zorv
