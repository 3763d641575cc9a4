/*
 * Drives ScoreBuilder directly and looks at the notes, tempos and controls it leaves in the score.
 * A builder is filled track by track: each add call for a track returns the index that the calls
 * for its notes need. Finally build, called on the moved builder, hands over the finished score.
 * The drum test reads the public score without building it.
 */
#include "curriculum/score_builder.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

using testing::ElementsAre;

ScoreBuilder builder(InstrumentKind instrument = InstrumentKind::Piano, f64 bpm = 120) {
    return {"Title", "Composer", instrument, bpm, {4, 4}, {0, false}};
}

TEST(ScoreBuilder, WritesRunsOneStepAfterTheOther) {
    ScoreBuilder piano = builder();
    const u64 hand = piano.add_right_hand_track();
    // The run starts at 480 and its steps last 480, 240 and 240, so it ends at 1440, the tick
    // where a next run could begin. The rest in the middle adds no note but moves the third one to
    // 480 + 480 + 240 = 1200.
    EXPECT_EQ(piano.add_piano_steps(hand, Hand::Right, 480,
                                    {{{{60, 1}, {64, 3}}, 480}, {{}, 240}, {{{67, 5}}, 240}}, 200, "mf"),
              1440U);
    const SongScore score = std::move(piano).build();
    ASSERT_EQ(score.notes.size(), 3U);
    EXPECT_EQ(score.notes[0].dynamic_marking, "mf");
    EXPECT_FALSE(score.notes[1].dynamic_marking) << "only the first note of the first step";
    EXPECT_EQ(score.notes[2].start_tick, 1200U);
    EXPECT_EQ(score.notes[2].finger, 5);
    // The velocity 200 is cut to MIDI's highest value, 127. The guitar's 0 is raised to 1 below,
    // since MIDI reads a note-on with velocity 0 as a note-off.
    EXPECT_EQ(score.notes[2].velocity, 127);
    EXPECT_EQ(score.tracks[0].note_count, 3U);

    ScoreBuilder guitar = builder(InstrumentKind::Guitar);
    const u64 track = guitar.add_track("Guitar", 0, 24, Hand::Unassigned);
    guitar.add_guitar_steps(track, Hand::Unassigned, 0, {{{}, 480}, {{{1, 3}, {6, 0}}, 480}}, 0, "p");
    const SongScore plucked = std::move(guitar).build();
    // Each pair is string and fret. The two notes start together and come out lowest first: the
    // open sixth string, 40, before fret 3 on the first, 64 + 3 = 67.
    EXPECT_EQ(plucked.notes[0].pitch_midi, 40);
    EXPECT_EQ(plucked.notes[1].pitch_midi, 67);
    EXPECT_EQ(plucked.notes[1].velocity, 1);
    EXPECT_FALSE(plucked.notes[0].dynamic_marking) << "the first step is a rest";
}

TEST(ScoreBuilder, KeepsOneChangeAtATick) {
    ScoreBuilder piano = builder(InstrumentKind::Piano, 10);
    EXPECT_EQ(piano.score.tempo_map.tempos[0].us_per_quarter, 3'000'000U) << "not slower than 20";
    piano.set_tempo(480, 60);
    // The constructor raises a tempo of 10 to 20, but set_tempo takes it as it is: 60,000,000 / 10
    // = 6,000,000 microseconds. At tick 480 the later 90 replaces the 60.
    piano.set_tempo(0, 10);
    piano.set_tempo(480, 90);
    piano.add_pedal(960, 1920, 0);
    piano.add_pedal(960, 20, 1);
    const SongScore score = std::move(piano).build();
    ASSERT_EQ(score.tempo_map.tempos.size(), 2U);
    EXPECT_EQ(score.tempo_map.tempos[0].us_per_quarter, 6'000'000U);
    EXPECT_EQ(score.tempo_map.tempos[1].us_per_quarter, 666'667U);
    std::vector<u64> ticks;
    for (const ControlEvent& control : score.controls) ticks.push_back(control.tick());
    // A pedal is released 30 ticks before its end: 960 + 1920 - 30 = 2850. The second lasts only
    // 20 ticks, so its release is held at its start instead of falling before it.
    EXPECT_THAT(ticks, ElementsAre(960, 960, 960, 2850));
}

TEST(ScoreBuilder, DrumPatterns) {
    // Runs one pattern on a fresh builder and returns how often each key sounds and the start of
    // the last note, which together show the pattern's length and grid.
    const auto drums_in = [](auto write) {
        ScoreBuilder drums = builder();
        write(drums, drums.add_drum_track("Drums"));
        std::map<u8, int> count;
        u64 last = 0;
        for (const NoteEvent& note : drums.score.notes) {
            ++count[note.pitch_midi];
            last = std::max(last, note.start_tick);
            EXPECT_EQ(note.channel, percussion_channel);
        }
        return std::pair(count, last);
    };
    using Drums = std::map<u8, int>;
    // Two bars of three beats: key 42 on each beat, key 36 once a bar, the last at 5 * 480 = 2400.
    // Key 38 appears only in the bar of four beats below.
    EXPECT_EQ(drums_in([](auto& d, u64 t) { d.add_simple_beat(t, 2, 3, 80); }),
              std::pair(Drums({{36, 2}, {42, 6}}), u64{2400}));
    EXPECT_EQ(drums_in([](auto& d, u64 t) { d.add_simple_beat(t, 1, 4, 80); }),
              std::pair(Drums({{36, 1}, {38, 1}, {42, 4}}), u64{1440}));
    EXPECT_EQ(drums_in([](auto& d, u64 t) { d.add_eighth_groove(t, 2, 5); }),
              std::pair(Drums({{36, 8}, {42, 16}, {76, 5}}), u64{3600}));
    // The last start shows triplets: beat 4 begins at 1440, and its third part 320 ticks later, at
    // 1760.
    EXPECT_EQ(drums_in([](auto& d, u64 t) { d.add_ride_pattern(t, 1, 80); }),
              std::pair(Drums({{36, 1}, {42, 2}, {51, 6}}), u64{1760}));
    EXPECT_EQ(drums_in([](auto& d, u64 t) { d.add_kick_hat_pattern(t, 1, 80); }),
              std::pair(Drums({{36, 1}, {38, 1}, {42, 6}}), u64{1200}));
}

} // namespace
} // namespace zorv
