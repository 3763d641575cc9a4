/*
 * Checks how piano fingers are chosen, judged and repaired. Short chords are turned into notes by
 * `hand_notes`; `assign_piano_fingers` then fingers them afresh, `check_piano_fingering` lists
 * faults, and `settle_piano_fingers` keeps playable fingers and fills in the others. Fingers count
 * from 1 for the thumb to 5, and 0 stands for none in the expected lists.
 */
#include "engine/fingering.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

struct Played {
    std::vector<u8> keys;
    // May be shorter than `keys`; the keys left over get no finger.
    std::vector<u8> fingers; // as the score brings them, or none
};

/// Chords of 500 ms, one after the other, with a gap between them.
std::vector<NoteEvent> hand_notes(Hand hand, const std::vector<Played>& chords, f64 gap_ms = 0) {
    std::vector<NoteEvent> notes;
    for (std::size_t i = 0; i < chords.size(); ++i)
        for (std::size_t j = 0; j < chords[i].keys.size(); ++j) {
            NoteEvent& note = notes.emplace_back();
            note.pitch_midi = chords[i].keys[j];
            note.start_tick = 480 * i;
            note.start_ms = 500.0 * static_cast<f64>(i);
            // The gap shortens the note and leaves the start times alone: with a gap of 100 a note
            // lasts 400 ms and the next still begins at 500.
            note.duration_ms = 500 - gap_ms;
            note.hand = hand;
            if (j < chords[i].fingers.size()) note.finger = chords[i].fingers[j];
        }
    return notes;
}

std::vector<int> fingers(const std::vector<NoteEvent>& notes) {
    std::vector<int> all;
    for (const NoteEvent& note : notes) all.push_back(note.finger.value_or(0));
    return all;
}

std::vector<int> assigned(Hand hand, const std::vector<Played>& chords) {
    auto notes = hand_notes(hand, chords);
    assign_piano_fingers(notes);
    return fingers(notes);
}

using Fingers = std::vector<int>;

TEST(Fingering, AStillHandLiesOnFiveWhiteKeys) {
    EXPECT_EQ(assigned(Hand::Right, {{{60}, {}}, {{62}, {}}, {{64}, {}}, {{65}, {}}, {{67}, {}}}),
              (Fingers{1, 2, 3, 4, 5}));
    EXPECT_EQ(assigned(Hand::Left, {{{60}, {}}, {{62}, {}}, {{64}, {}}, {{65}, {}}, {{67}, {}}}),
              (Fingers{5, 4, 3, 2, 1}));
    // Only the outer keys are played, yet the fingers are those of a hand resting on the five
    // white keys between them.
    EXPECT_EQ(assigned(Hand::Right, {{{55}, {}}, {{62}, {}}}), (Fingers{1, 5})) << "from G";
    EXPECT_EQ(assigned(Hand::Right, {{{64}, {}}, {{71}, {}}}), (Fingers{1, 5})) << "from E";
}

TEST(Fingering, AScalePassesTheThumbUnder) {
    std::vector<Played> scale;
    for (const u8 key : {60, 62, 64, 65, 67, 69, 71, 72}) scale.push_back({{key}, {}});
    // After the third finger the thumb goes under to 65, which leaves enough fingers to reach 72.
    EXPECT_EQ(assigned(Hand::Right, scale), (Fingers{1, 2, 3, 1, 2, 3, 4, 5}));
}

TEST(Fingering, ChordsAreHeldAsHandsAreBuilt) {
    EXPECT_EQ(assigned(Hand::Right, {{{61, 65, 68}, {}}}), (Fingers{2, 4, 5})) << "no thumb on a black key";
    const auto octave = assigned(Hand::Left, {{{37, 49}, {}}});
    EXPECT_EQ(octave, (Fingers{5, 1}));
    // `Fingers(6)` is six zeros: a chord with too many keys gets no fingers at all, not five and a
    // gap.
    EXPECT_EQ(assigned(Hand::Right, {{{60, 61, 62, 63, 64, 65}, {}}}), Fingers(6))
        << "six keys have no fingers";
}

TEST(Fingering, FindsWhatAHandCannotDo) {
    struct Case {
        std::vector<Played> chords;
        f64 gap_ms;
        // Each fault names the index of its note, counted through all chords.
        std::vector<FingeringFault> faults;
    };
    // Several cases come in pairs around a limit. The same finger may move from 60 to 61 after a
    // gap of 150 ms but not after 100, and the thumb may take black 61 when black 63 follows, but
    // not before white 64.
    const Case cases[] = {
        {{{{60}, {}}}, 0, {{0, "no finger"}}},
        {{{{60, 64}, {3, 1}}}, 0, {{1, "a chord the hand cannot hold"}}},
        {{{{60, 67}, {2, 3}}}, 0, {{1, "a chord the hand cannot hold"}}},
        {{{{60, 67}, {2, 4}}}, 0, {{1, "a needless stretch"}}},
        {{{{60}, {2}}, {{61}, {2}}}, 100, {{1, "one finger slides to the next key"}}},
        {{{{60}, {2}}, {{61}, {2}}}, 150, {}},
        {{{{60}, {3}}, {{67}, {4}}}, 0, {{1, "a stretch"}}},
        {{{{60}, {1}}, {{62}, {2}}, {{60}, {2}}}, 200, {{2, "a still hand changes the finger of a key"}}},
        {{{{61}, {1}}, {{64}, {3}}}, 0, {{0, "thumb on a black key"}}},
        {{{{61}, {1}}, {{63}, {2}}}, 0, {}},
    };
    for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(
            check_piano_fingering(hand_notes(Hand::Right, cases[i].chords, cases[i].gap_ms), Hand::Right),
            cases[i].faults)
            << "case " << i;
}

TEST(Fingering, KeepsWhatIsSoundAndMendsTheRest) {
    const auto settled = [](const std::vector<Played>& chords) {
        auto notes = hand_notes(Hand::Right, chords);
        settle_piano_fingers(notes);
        return fingers(notes);
    };
    EXPECT_EQ(settled({{{60}, {2}}, {{62}, {3}}}), (Fingers{2, 3})) << "unusual, but it can be played";
    // The new finger continues from the given ones; a fresh choice would begin with the thumb.
    EXPECT_EQ(settled({{{60}, {2}}, {{62}, {3}}, {{64}, {}}}), (Fingers{2, 3, 4}));
    EXPECT_EQ(settled({{{60}, {}}, {{62}, {}}}), (Fingers{1, 2}));

    // Notes of the accompaniment belong to neither hand and stay without a finger.
    auto accompaniment = hand_notes(Hand::Accompaniment, {{{60}, {}}});
    settle_piano_fingers(accompaniment);
    EXPECT_EQ(fingers(accompaniment), Fingers{0});
}

} // namespace
} // namespace zorv
