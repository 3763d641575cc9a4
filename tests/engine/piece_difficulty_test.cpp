#include "engine/piece_difficulty.hpp"

#include "engine/pieces.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using test::Note;
using test::piece;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(PieceDifficulty, GrowsWithWhatIsHarder) {
    std::vector<Note> slow, fast, syncopated, wide, both;
    for (int i = 0; i < 16; ++i) {
        const int step = 60 + 2 * (i % 4);
        slow.push_back({1000.0 * i, step, 900});
        fast.push_back({250.0 * i, step, 240});
        syncopated.push_back({1000.0 * i + 250, step, 900});
        wide.push_back({1000.0 * i, 60 + 7 * (i % 4), 900});
        both.push_back({1000.0 * i, step, 900});
        both.push_back({1000.0 * i + 500, 45, 900, Hand::Left});
    }
    const PieceDifficulty easy = piece_difficulty(piece(slow));
    EXPECT_GT(piece_difficulty(piece(fast)).rhythm, easy.rhythm + 200);
    EXPECT_GT(piece_difficulty(piece(syncopated)).rhythm, easy.rhythm + 200);
    EXPECT_GT(piece_difficulty(piece(wide)).pitch, easy.pitch + 100);
    EXPECT_GT(piece_difficulty(piece(both)).pitch, easy.pitch + 100);
    const PieceDifficulty nothing = piece_difficulty(piece({}));
    EXPECT_EQ(nothing.pitch, 800);
    EXPECT_EQ(nothing.rhythm, 800);
}

TEST(PlayedPart, LeadsWithTheHandThatHasTheTune) {
    const SongScore score = piece({{0, 72},
                                   {0, 48, 200, Hand::Left},
                                   {500, 74},
                                   {500, 76}, // first bar: right
                                   {2000, 72},
                                   {2000, 50, 200, Hand::Left},
                                   {2500, 52, 200, Hand::Left},
                                   {4000, 80, 200, Hand::Accompaniment}});
    std::vector<int> pitches;
    for (const NoteEvent* note : PlayedPart(score).lead) pitches.push_back(note->pitch_midi);
    EXPECT_THAT(pitches, ElementsAre(72, 76, 50, 52));
}

TEST(MotifFingerprints, KnowATuneInEveryKey) {
    const std::vector<Note> tune = {{0, 60}, {500, 62}, {4000, 64}};
    std::vector<Note> higher = tune, other_end = tune;
    for (Note& note : higher) note.pitch += 5;
    other_end.back().pitch = 65;
    const auto prints = motif_fingerprints(piece(tune));
    ASSERT_EQ(prints.size(), 2u); // the whole piece and its first two bars
    EXPECT_EQ(motif_fingerprints(piece(higher)), prints);
    EXPECT_NE(motif_fingerprints(piece(other_end))[0], prints[0]);
    EXPECT_EQ(motif_fingerprints(piece(other_end))[1], prints[1]);
    EXPECT_EQ(motif_fingerprints(piece({{0, 60}})).size(), 1u);
    EXPECT_THAT(motif_fingerprints(piece({})), IsEmpty());
}

} // namespace
} // namespace zorv
