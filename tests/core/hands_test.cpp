#include "core/finish.hpp"
#include "core/hands.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;

struct Struck {
    u8 pitch;
    u64 tick = 0;
    u64 track = 0;
    u8 channel = 0;
};

SongScore score_of(const std::vector<Struck>& notes) {
    SongScore score{.ppqn = 480, .tempo_map = make_tempo_map(480, {}, {}, {})};
    for (const Struck& note : notes) {
        while (score.tracks.size() <= note.track) score.tracks.push_back({.index = score.tracks.size()});
        score.notes.push_back({.pitch_midi = note.pitch,
                               .start_tick = note.tick,
                               .duration_ticks = 480,
                               .velocity = 80,
                               .channel = note.channel,
                               .track_idx = note.track});
    }
    finish_score(score);
    return score;
}

/// One letter a note, in score order.
std::string hands(const std::vector<Struck>& notes, const HandAssignmentConfig& config = {}) {
    SongScore score = score_of(notes);
    apply_hand_config(score, config);
    std::string letters;
    for (const NoteEvent& note : score.notes) letters += "LRUA"[static_cast<u8>(note.hand)];
    return letters;
}

TEST(Hands, FollowWhereTheHandsAre) {
    EXPECT_EQ(hands({{76}}), "R");
    EXPECT_EQ(hands({{59}}), "L");
    EXPECT_EQ(hands({{36}, {64}, {67}, {72}}), "LRRR");  // too wide for one hand
    EXPECT_EQ(hands({{50}, {64, 20}, {67, 20}}), "LRR"); // within 30 ticks: struck together
    EXPECT_EQ(hands({{72}, {58, 480}}, {.split_midi = 55}), "RR");
    EXPECT_EQ(hands({{40}, {50}, {60}, {70}, {80}}), "LLRRR"); // no cut leaves an octave each
}

TEST(Hands, TakeTwoTracksAsTwoStaves) {
    EXPECT_EQ(hands({{72, 0, 0}, {48, 0, 1}, {80, 480, 1}, {47, 960, 1}}), "RLLL");
    SongScore score = score_of({{72, 0, 0}, {48, 0, 1}});
    apply_hand_config(score, {});
    EXPECT_EQ(score.tracks[0].default_hand, Hand::Right);
    EXPECT_EQ(score.tracks[1].default_hand, Hand::Left);
}

TEST(Hands, LeavePercussionAndChosenTracksAlone) {
    const HandAssignmentConfig left_second{.track_overrides = {{1, Hand::Left}}};
    EXPECT_EQ(hands({{72, 0, 0}, {36, 0, 0, 9}, {90, 480, 1}}, left_second), "ARL");
    SongScore score = score_of({{36}});
    score.tracks[0].is_percussion = true;
    apply_hand_config(score, {});
    EXPECT_EQ(score.notes[0].hand, Hand::Accompaniment);
    EXPECT_EQ(score.tracks[0].default_hand, Hand::Accompaniment);
    EXPECT_EQ(score.difficulty, DifficultyProfile{});
}

/// "string/fret" of each note, "-" for none.
std::vector<std::string> positions(SongScore score,
                                   const GuitarTuning& tuning = default_tuning(InstrumentKind::Guitar)) {
    assign_string_frets(score, tuning);
    std::vector<std::string> list;
    for (const NoteEvent& note : score.notes)
        list.push_back(note.fret ? std::to_string(*note.string_num) + "/" + std::to_string(*note.fret) : "-");
    return list;
}

TEST(Frets, KeepTheHandStillAndLow) {
    EXPECT_THAT(positions(score_of({{64}})), ElementsAre("1/0"));
    EXPECT_THAT(positions(score_of({{64}, {69}})), ElementsAre("2/5", "1/5")); // not 1/0 with 2/10
    // A G barre chord takes all six strings, each once.
    EXPECT_THAT(positions(score_of({{43}, {50}, {55}, {59}, {62}, {67}})),
                ElementsAre("6/3", "5/5", "4/5", "3/4", "2/3", "1/3"));
    EXPECT_THAT(positions(score_of({{39}, {40}, {90}})), ElementsAre("-", "6/0", "-"));
    // Strummed from string to string it is still one chord.
    EXPECT_THAT(positions(score_of({{43, 0}, {50, 6}, {55, 12}, {59, 18}, {62, 24}, {67, 30}})),
                ElementsAre("6/3", "5/5", "4/5", "3/4", "2/3", "1/3"));
    // The last note decides where the ones before it lie.
    EXPECT_THAT(positions(score_of({{74}, {76, 480}, {79, 960}, {84, 1440}})),
                ElementsAre("2/15", "2/17", "2/20", "1/20"));
}

TEST(Frets, KeepWrittenPositionsThatFit) {
    SongScore score = score_of({{57}});
    score.notes[0].string_num = 3;
    score.notes[0].fret = 2;
    EXPECT_THAT(positions(score), ElementsAre("3/2"));
    score.notes[0].pitch_midi = 58;
    EXPECT_THAT(positions(score), ElementsAre("3/3"));
}

TEST(Frets, NeedStringsAndAPlayedNote) {
    SongScore score = score_of({{64, 0, 0, 9}, {60}});
    score.notes[0].hand = Hand::Accompaniment;
    EXPECT_THAT(positions(score), ElementsAre("-", "-"));
    const SongScore before = score = score_of({{64}});
    assign_string_frets(score, {"none", "None", {}});
    EXPECT_EQ(score, before);
}

} // namespace
} // namespace zorv
