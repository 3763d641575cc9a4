#include "core/difficulty.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

struct Played {
    u8 pitch;
    f64 start;
    f64 duration = 500;
    Hand hand = Hand::Unassigned;
};

DifficultyProfile profile(const std::vector<Played>& played, f64 duration_ms = 1000) {
    std::vector<NoteEvent> notes;
    for (const Played& note : played)
        notes.push_back({.pitch_midi = note.pitch,
                         .start_ms = note.start,
                         .duration_ms = note.duration,
                         .hand = note.hand});
    return score_difficulty_profile(notes, duration_ms);
}

TEST(Difficulty, OfNothingToPlayIsTheDefault) {
    EXPECT_EQ(profile({}), DifficultyProfile{});
    EXPECT_EQ(profile({{60, 0}}, 0), DifficultyProfile{});
    EXPECT_EQ(profile({{60, 0, 500, Hand::Accompaniment}}), DifficultyProfile{});
}

TEST(Difficulty, OfASingleNote) {
    const DifficultyProfile white = profile({{60, 0}});
    EXPECT_DOUBLE_EQ(white.sub_scores.rhythm, 0.055);
    EXPECT_EQ(white.notes_per_second, 1);
    EXPECT_DOUBLE_EQ(white.rating_mu, 828);
    EXPECT_EQ(white.label, "Beginner I");
    EXPECT_DOUBLE_EQ(profile({{61, 0}}).rating_mu, 884);
}

TEST(Difficulty, CountsWhatSoundsTogether) {
    // A held bass note sounds at the third onset though it began long before; onsets 20 ms apart are one.
    const auto parts = profile({{40, 0, 900}, {60, 20, 100}, {64, 300, 100}, {67, 600, 100}}).sub_scores;
    EXPECT_DOUBLE_EQ(parts.polyphony, 0.65 * (1 / 4.5) + 0.35 / 6);
    EXPECT_EQ(profile({{60, 0, 30}, {62, 30, 30}}).sub_scores.polyphony, 0);
}

TEST(Difficulty, ComparesTheHands) {
    using enum Hand;
    EXPECT_DOUBLE_EQ(profile({{40, 0, 100, Left}, {60, 0, 100, Right}}).sub_scores.hand_independence, 0.45);
    EXPECT_DOUBLE_EQ(profile({{59, 0}, {60, 500}}).sub_scores.hand_independence, 1);
    EXPECT_EQ(profile({{60, 0}, {72, 500}}).sub_scores.hand_independence, 0);
}

TEST(Difficulty, MeasuresJumpsAndSpans) {
    // Chords 60+67 and 72+79 in one hand: a jump of 12, spans of 7.
    const auto parts = profile({{60, 0}, {67, 0}, {72, 500}, {79, 500}}).sub_scores;
    EXPECT_DOUBLE_EQ(parts.ergonomics, 0.5 + 0.3 * 7 / 12);
}

} // namespace
} // namespace zorv
