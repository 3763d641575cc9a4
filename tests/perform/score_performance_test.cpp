#include "perform/score_performance.hpp"

#include "curriculum/lesson_sample.hpp"
#include "perform/practice.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using E = SessionEvent;

constexpr SessionConfig demo{
    .mode = PracticeMode::DemoListen, .metronome_enabled = false, .count_in_bars = 0};

E on(u8 pitch, u8 channel = 0) { return {E::NoteOn, channel, pitch, 80}; }
E off(u8 pitch, u8 channel = 0) { return {E::NoteOff, channel, pitch}; }

/// A score as it stands, heard step by step.
struct Heard : test::Practice {
    Heard(const SongScore& score, const SessionConfig& config)
        : Practice(score, config, perform_score(score)) {}

    /// Without the volumes and places that channels get.
    SessionEvents after(f64 ms) {
        SessionEvents events = advance(ms);
        std::erase_if(events, [](const E& event) {
            return event.kind == E::Controller && (event.data1 == 7 || event.data1 == 10);
        });
        return events;
    }
    std::string clicks_until(f64 time_ms) {
        std::string clicks;
        for (const E& event : advance(time_ms - session.playhead_ms()))
            if (event.kind == E::Click) clicks += event.channel ? '1' : '.';
        return clicks;
    }
};

TEST(ScorePerformance, ChangesThePedalBetweenTwoHarmonies) {
    SongScore score = test::piece({{0, 60, 1000}, {1000, 62, 1000}});
    score.controls = {SustainPedal{1000, 1000, 0, 0, false}, SustainPedal{1000, 1000, 0, 127, true}};
    Heard practice(score, demo);
    practice.advance(900);
    EXPECT_THAT(practice.after(200),
                ElementsAre(off(60), E{E::Controller, 0, 64, 0}, E{E::Controller, 0, 64, 127}, on(62)));
    practice.advance(2000);
    EXPECT_FALSE(practice.ears.sustained) << "the learner goes on playing";
}

// The pedal is pressed anew just when the old chord ends, which no rounding may turn round.
TEST(ScorePerformance, AChordUnderThePedalIsSilentInTheNextBar) {
    const Sample sample = compile_sample("[A] 8\nrh [C4_E]w | [D4_F]w | %*6\nped 1\nch C *8", "tempo 67");
    for (const f64 step_ms : {1.0, 16.7, 300.0, 100'000.0}) {
        Heard practice(sample.score, demo);
        std::set<u8> keys, ringing; // held down; left to the pedal
        bool pedal = false;
        while (!practice.session.finished())
            for (const E& event : practice.after(step_ms))
                if (event.kind == E::NoteOn) {
                    EXPECT_THAT(ringing, IsEmpty()) << "in steps of " << step_ms;
                    keys.insert(event.data1);
                } else if (event.kind == E::NoteOff) {
                    keys.erase(event.data1);
                    if (pedal) ringing.insert(event.data1);
                } else if (event.kind == E::Controller) {
                    pedal = event.data2 >= 64;
                    if (!pedal) ringing.clear();
                }
        EXPECT_THAT(keys, IsEmpty());
    }
}

TEST(ScorePerformance, HoldsALongNoteUnderAShortOneOfTheSameKey) {
    Heard practice(test::piece({{0, 60, 1000}, {200, 60, 100}, {1000, 60, 100}}), demo);
    practice.advance(300);
    EXPECT_THAT(practice.after(699), IsEmpty());
    EXPECT_THAT(practice.after(51), ElementsAre(off(60), on(60)));
}

// A file gives one channel to two parts, and one of them another voice on the way.
TEST(ScorePerformance, GivesEachPartItsVoice) {
    const Hand band = Hand::Accompaniment;
    SongScore score = test::piece({{0, 72},
                                   {100, 40, 50, band, 3},
                                   {200, 55, 50, band, 3},
                                   {600, 41, 50, band, 3},
                                   {700, 42, 50, band, 3}});
    score.tracks = {{.index = 0}, {.index = 1, .program = 33}, {.index = 2, .program = 48}};
    for (const u64 bass : {1, 3, 4}) score.notes[bass].track_idx = 1;
    score.notes[2].track_idx = 2;
    Heard practice(score, {.metronome_enabled = false, .count_in_bars = 0});
    const auto voice = [](u8 program) { return E{E::Program, 3, program}; };
    EXPECT_THAT(practice.after(120), testing::IsSupersetOf({voice(33), on(40, 3)}));
    EXPECT_THAT(practice.after(100), ElementsAre(off(40, 3), voice(48), on(55, 3)));
    practice.session.seek(650);
    EXPECT_THAT(practice.after(60), testing::IsSupersetOf({E{E::AllNotesOff}, voice(33), on(42, 3)}));
}

TEST(ScorePerformance, CountsInByTheMetronome) {
    SessionConfig config{.count_in_bars = 2};
    const SongScore score = test::piece({{0, 60}, {8000, 60}});
    Heard practice(score, config);
    EXPECT_EQ(practice.clicks_until(-1), "1...1...");
    EXPECT_EQ(practice.clicks_until(1999), "1...");

    // Before a later start the clock must run through the count-in too, even at a free pace.
    config.mode = PracticeMode::WaitForNotes;
    config.free_pace = true;
    Heard later(score, config);
    later.session.set_start_position(8000);
    EXPECT_EQ(later.clicks_until(9000), "1...1...");
    later.play_awaited();
    EXPECT_EQ(later.clicks_until(8100), "1") << "the bar begins when it is struck";

    config.metronome_enabled = false;
    EXPECT_EQ(Heard(score, config).clicks_until(0), "");
}

TEST(ScorePerformance, CountsTheMissingBeatsBeforeAnUpbeat) {
    SongScore score = test::piece({{0, 60}, {750, 62}, {2750, 64}});
    score.tempo_map = make_tempo_map(500, {}, {{0, 4, 4}, {750, 4, 4}}, {}); // a beat and a half
    score.measures = score.tempo_map.measures(3000);
    Heard practice(score, {});
    EXPECT_EQ(practice.session.playhead_ms(), -3250);
    EXPECT_EQ(practice.clicks_until(0), "1...1..");
    EXPECT_EQ(practice.clicks_until(749), ".") << "the fourth beat, in the middle of the upbeat";
    EXPECT_EQ(practice.clicks_until(2749), "1...");
}

TEST(ScorePerformance, AtAFreePaceTheOthersFollowThePlayer) {
    const Hand band = Hand::Accompaniment;
    Heard practice(test::piece({{0, 60},
                                {0, 36, 400, band, 2},
                                {500, 38, 100, band, 2},
                                {800, 40, 100, band, 2},
                                {1000, 62},
                                {1000, 43, 900, band, 2},
                                {2000, 64}}),
                   {.mode = PracticeMode::WaitForNotes,
                    .metronome_enabled = false,
                    .count_in_bars = 0,
                    .free_pace = true});
    const auto strike = [&](u8 pitch) {
        for (const bool down : {true, false}) practice.session.handle_input({0, pitch, 80, down});
    };
    practice.advance(5000);
    EXPECT_THAT(practice.ears.struck, IsEmpty());
    strike(60);
    EXPECT_THAT(practice.after(2), ElementsAre(on(36, 2)));
    EXPECT_EQ(practice.session.playhead_ms(), 1000) << "the next step shows at once";
    EXPECT_THAT(practice.after(550), ElementsAre(off(36, 2), on(38, 2))) << "what lies between comes in time";
    strike(62);
    EXPECT_THAT(practice.after(2), ElementsAre(off(38, 2), on(43, 2))) << "or is left out";
    EXPECT_THAT(practice.after(5000), ElementsAre(off(43, 2)));
}

TEST(ScorePerformance, LeavesTheAccompanimentToTheLearnersWish) {
    const SongScore score =
        test::piece({{0, 72}, {0, 48, 200, Hand::Left}, {0, 36, 200, Hand::Accompaniment, 2}});
    for (const auto& [mode, wished, struck] : {std::tuple(PracticeMode::Continuous, true, 2),
                                               {PracticeMode::WaitForNotes, true, 2},
                                               {PracticeMode::Continuous, false, 0},
                                               {PracticeMode::DemoListen, false, 3}}) {
        Heard practice(score, {.mode = mode,
                               .hand_filter = HandFilter::RightOnly,
                               .metronome_enabled = false,
                               .count_in_bars = 0,
                               .accompaniment_enabled = wished});
        practice.advance(10);
        EXPECT_EQ(practice.ears.struck.size(), struck) << json::name(mode) << wished;
    }
}

} // namespace
} // namespace zorv
