#include "core/finish.hpp"
#include "core/parts.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using enum InstrumentKind;
using testing::ElementsAre;

struct Track {
    std::string name;
    u8 program;
    std::vector<std::vector<u8>> strokes; // a quarter note each
    bool has_two_staves = false;
};

SongScore score_of(const std::vector<Track>& tracks) {
    SongScore score{.ppqn = 480, .tempo_map = make_tempo_map(480, {}, {}, {})};
    for (const Track& track : tracks) {
        const u64 index = score.tracks.size();
        const u8 channel = static_cast<u8>(index);
        score.tracks.push_back(
            {.index = index, .name = track.name, .channel = channel, .program = track.program});
        for (u64 tick = 0; const auto& stroke : track.strokes) {
            for (const u8 pitch : stroke)
                score.notes.push_back({.pitch_midi = pitch,
                                       .start_tick = tick,
                                       .duration_ticks = 480,
                                       .velocity = 80,
                                       .channel = channel,
                                       .track_idx = index,
                                       .hand = !track.has_two_staves ? Hand::Unassigned
                                               : pitch < 60          ? Hand::Left
                                                                     : Hand::Right});
            tick += 480;
        }
    }
    finish_score(score);
    return score;
}

const std::vector<std::vector<u8>> tune{{64}, {67}, {69}}, low{{28}, {33}, {31}},
    chords{{50, 57, 62}, {45, 52, 57}}, both_hands{{40, 64, 67}, {45, 60, 64}, {43, 59, 62}},
    flute{{88}, {91}, {96}};

TEST(Parts, GiveEachLearnerTheirOwn) {
    const SongScore band = score_of(
        {{"Voice", 52, tune}, {"Keys", 4, both_hands}, {"Lead Guitar", 0, chords}, {"Bass Guitar", 0, low}});
    EXPECT_THAT(choose_parts(band, Guitar), ElementsAre(2));
    EXPECT_THAT(choose_parts(band, Bass), ElementsAre(3));
    EXPECT_THAT(choose_parts(band, Piano), ElementsAre(1));
    EXPECT_THAT(choose_parts(score_of({{"Voice", 0, tune}, {"Harp", 46, both_hands, true}}), Piano),
                ElementsAre(1));
}

TEST(Parts, KeepTogetherWhatOnePersonPlays) {
    // A track for each hand, whatever their names; a hymn; a study for guitar in two voices.
    const SongScore minuet = score_of({{"Melody", 0, tune}, {"Bass", 0, chords}});
    EXPECT_THAT(choose_parts(minuet, Piano), ElementsAre(0, 1));
    EXPECT_THAT(choose_parts(minuet, Guitar), ElementsAre(0, 1));
    // Two pianos are two people, and nobody strikes six strings and a tune.
    const SongScore duet = score_of({{"", 0, both_hands}, {"", 0, {{40, 64}, {45, 64}}}});
    EXPECT_THAT(choose_parts(duet, Piano), ElementsAre(0));
    SongScore staves = duet; // of one instrument, whose left hand reaches far
    staves.tracks[1].channel = 0;
    EXPECT_THAT(choose_parts(staves, Piano), ElementsAre(0, 1));
    const SongScore guitars =
        score_of({{"", 25, {{40, 47, 52, 56, 59, 64}, {45, 52, 57}}}, {"", 25, {{76}, {74}}}});
    EXPECT_THAT(choose_parts(guitars, Guitar), ElementsAre(0));
}

TEST(Parts, KeepStringPlayersOnTheirNeck) {
    const SongScore duo = score_of({{"Flute", 73, flute}, {"Bassoon", 70, {{40}, {43}}}});
    EXPECT_THAT(choose_parts(duo, Bass), ElementsAre(1));
    EXPECT_THAT(choose_parts(duo, Guitar), ElementsAre(1));
    // A file may tell a fret without its string, also of a note that no string has.
    SongScore guitars = score_of({{"Guitar", 25, {{64}, {67}, {100}}}, {"Guitar", 25, chords}});
    std::ranges::find(guitars.notes, 100, &NoteEvent::pitch_midi)->fret = 3;
    EXPECT_THAT(choose_parts(guitars, Guitar), ElementsAre(0, 1));
}

TEST(Parts, TellHowTheirStringsAreTuned) {
    const auto tuning = [](std::vector<u8> in_file, InstrumentKind instrument,
                           std::optional<NoteEvent> written = {}) {
        SongScore score;
        score.tuning.open_midi = std::move(in_file);
        std::vector<const NoteEvent*> notes;
        if (written) notes.push_back(&*written);
        return tuning_for(score, notes, instrument).id;
    };
    const std::vector<u8> drop_d{38, 45, 50, 55, 59, 64}, low_bass{26, 33, 38, 43};
    EXPECT_EQ(tuning(drop_d, Guitar), "drop_d");
    EXPECT_EQ(tuning({36, 43, 48, 55, 60, 64}, Guitar), "custom");
    EXPECT_EQ(tuning(low_bass, Guitar), "standard"); // another player's
    EXPECT_EQ(tuning(drop_d, Bass), "bass_standard");
    EXPECT_EQ(tuning(drop_d, Bass, NoteEvent{.pitch_midi = 28, .string_num = 4, .fret = 2}), "bass_drop_d");
    EXPECT_EQ(tuning({}, Bass, NoteEvent{.pitch_midi = 24, .string_num = 5, .fret = 1}), "bass_five_string");
    EXPECT_EQ(tuning({}, Guitar, NoteEvent{.pitch_midi = 64, .string_num = 5, .fret = 1}), "standard");
}

} // namespace
} // namespace zorv
