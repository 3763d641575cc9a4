#include "perform/moods.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

TEST(Moods, SuitWhatIsKnownOfAPiece) {
    const auto& moods = Moods::built_in();
    ASSERT_TRUE(moods) << moods.error();
    const std::pair<Piece, std::string_view> cases[] = {
        {{.tags = {"beginner", "jazz"}}, "jazz"},
        {{.tags = {"beginner"}, .genre = "Jazz Ballad"}, "jazz"},
        {{.tags = {"beginner"}}, "first"},
        {{.id = "p_u16_l3"}, "baroque"},
        {{.id = "p_u160_l1"}, "any"},
        {{.id = "p_u14_l1", .tags = {"kestrin", "arpeggios"}}, "baroque"},
        {{.title = "Maple Leaf Rag", .composer = "Scott Joplin"}, "ragtime"},
        {{.title = "Pop Goes the Weasel", .composer = "Traditional"}, "folk"},
        {{.title = "Für Elise", .composer = "Ludwig van Beethoven"}, "romantic"},
        {{.genre = "Country", .title = "Blues"}, "folk"},
    };
    for (const auto& [piece, mood] : cases)
        EXPECT_EQ(mood_for(*moods, piece).name, mood) << piece.id << piece.title << piece.genre;
}

TEST(Moods, ChangeTheSoundFromLessonToLesson) {
    const Moods& moods = *Moods::built_in();
    SongScore score;
    const auto tone = [&](u32 order, std::optional<u8> recommended = {}) {
        return tone_for_piece(
            moods, {.unit_id = "p_u0", .order_in_unit = order, .recommended_program = recommended}, score);
    };
    EXPECT_EQ(tone(2, 4), 5);
    EXPECT_EQ(tone(2, 0), 0);
    EXPECT_NE(tone(1), tone(2));
    score.notes.push_back({.pitch_midi = 47});
    EXPECT_EQ(tone_for_piece(moods, {.unit_id = "u0", .order_in_unit = 3, .tags = {"jazz"}}, score), 17)
        << "not the vibraphone, which has no such key";
}

TEST(Moods, AnswerABrokenTextInWords) {
    for (const char* broken : {"p 1", "= a\np 256", "= a\nx", "= a b"})
        EXPECT_FALSE(Moods::read(broken)) << broken;
}

} // namespace
} // namespace zorv
