/*
 * Checks the way from raw MIDI bytes to events and back, the bookkeeping of held notes, and the
 * guess of a keyboard's range from its name. The parser cases are a table: each gives the
 * deliveries as they arrive and the events that must come out.
 */
#include "midi/event.hpp"
#include "midi/held_notes.hpp"
#include "midi/keyboard_size.hpp"

#include <gmock/gmock.h>

namespace zorv {

using testing::ElementsAre;
using testing::IsEmpty;
using E = MidiEvent;
using Bytes = std::vector<u8>;

TEST(MidiParser, ReadsWhatKeyboardsSend) {
    struct Case {
        const char* what;
        std::vector<Bytes> deliveries;
        std::vector<E> events;
    };
    // A status holds for later data, even in the next delivery, until a system message such as
    // 0xF6 ends it; clock bytes do not disturb it. Half a message is dropped at the end of its
    // delivery, but an open system exclusive continues into the next one until 0xF7 or another
    // status. A note-on with velocity 0 becomes a note-off. Bends put the low seven bits first and
    // are centred on 8192: 0, 0x40 gives 64 * 128 - 8192 = 0.
    const Case cases[] = {
        {"a repeated status is left out",
         {{0x90, 60, 100, 62, 90}},
         {E::note_on(0, 60, 100), E::note_on(0, 62, 90)}},
        {"also in the next delivery",
         {{0x91, 60, 100}, {60, 0}},
         {E::note_on(1, 60, 100), E::note_off(1, 60)}},
        {"clock ticks stand anywhere", {{0x90, 0xF8, 60, 0xFE, 100}}, {E::note_on(0, 60, 100)}},
        {"a message cut in two is lost", {{0x90, 60}, {100}, {0x80, 60, 5}}, {E::note_off(0, 60)}},
        {"data without a status", {{60, 100}}, {}},
        {"system messages end the repetition", {{0x90, 60, 100, 0xF6, 62, 100}}, {E::note_on(0, 60, 100)}},
        {"whatever a system exclusive holds",
         {{0xF0, 1, 0x90, 60, 1, 0xF7, 0x90, 61, 2}},
         {E::note_on(0, 61, 2)}},
        {"an endless one", {{0xF0, 1, 2}, {3, 0xC1, 4}}, {E::program_change(1, 4)}},
        {"a status where data should be", {{0x90, 0x80, 60, 0}}, {E::note_off(0, 60)}},
        {"song position", {{0xF2, 1, 2, 0xB3, 64, 127}}, {E::control_change(3, 64, 127)}},
        {"bends",
         {{0xE0, 0, 0x40, 0x7F, 0x7F, 0, 0}},
         {E::pitch_bend(0, 0), E::pitch_bend(0, 8191), E::pitch_bend(0, -8192)}},
        {"pressure is nothing to us",
         {{0xA0, 60, 10, 0xD0, 10, 0xC5, 3, 4}},
         {E::program_change(5, 3), E::program_change(5, 4)}},
    };
    for (const auto& [what, deliveries, expected] : cases) {
        // New for each case, so that no status leaks into the next, but kept for all deliveries of
        // one case.
        MidiParser parser;
        std::vector<E> events;
        for (const auto& bytes : deliveries)
            for (const auto& event : parser.parse(bytes)) events.push_back(event);
        EXPECT_EQ(events, expected) << what;
    }
}

TEST(MidiEvent, IsSentWithinSevenBits) {
    // Channel 17 wraps to 1, and key 200 loses its top bit: 200 - 128 = 72. Bends are limited
    // instead, so 9000 is sent as 8191, the highest.
    EXPECT_THAT(E::note_on(17, 200, 255).bytes(), ElementsAre(0x91, 72, 127));
    EXPECT_THAT(E::note_off(3, 60).bytes(), ElementsAre(0x83, 60, 0));
    EXPECT_THAT(E::program_change(2, 5).bytes(), ElementsAre(0xC2, 5));
    EXPECT_THAT(E::pitch_bend(0, 9000).bytes(), ElementsAre(0xE0, 0x7F, 0x7F));
    EXPECT_THAT(E::pitch_bend(0, -9000).bytes(), ElementsAre(0xE0, 0, 0));
    EXPECT_THAT(E{E::Kind::device_connected}.bytes(), IsEmpty());
}

TEST(HeldNotes, AreReleasedInOrderAndOnlyOnce) {
    HeldNotes held;
    // Velocity 0 releases key 65, and a pedal value counts as down from 64 on, so 63 on channel 0
    // is up. Three notes and the pedal of channel 1 remain.
    for (const auto& event :
         {E::note_on(1, 60, 9), E::note_on(0, 64, 9), E::note_on(0, 62, 9), E::note_on(0, 65, 9),
          E::control_change(1, 64, 64), E::note_on(0, 65, 0), E::control_change(0, 64, 63)})
        held.follow(event);
    EXPECT_EQ(held.notes(), 3u);
    EXPECT_TRUE(held.sustain());
    // Sorted by channel and key, not by time, with the pedals last. Channel 0 gets its pedal-up
    // even if its pedal was never down, which is why a second release still sends one.
    EXPECT_THAT(held.release(), ElementsAre(E::note_off(0, 62), E::note_off(0, 64), E::note_off(1, 60),
                                            E::control_change(0, 64, 0), E::control_change(1, 64, 0)));
    EXPECT_THAT(held.release(), ElementsAre(E::control_change(0, 64, 0)));
}

TEST(KeyboardSize, IsReadFromTheName) {
    // Both ends belong to the range: 36 to 96 are 61 keys. The last digits do not simply decide:
    // 7325 gives 76 keys, not 25.
    EXPECT_EQ(guess_keyboard_size("Keystation 61 MK3"), (KeyRange{36, 96}));
    EXPECT_EQ(guess_keyboard_size("Model 7325"), (KeyRange{28, 103}));
    EXPECT_EQ(guess_keyboard_size("Mini Keys MPK MINI"), (KeyRange{48, 72}));
    EXPECT_EQ(guess_keyboard_size("Keyboard"), std::nullopt);
}

} // namespace zorv
