/*
 * Checks how MIDI keyboards and outputs are opened, lost and found again, and what the listener
 * hears of it. Most tests use MidiConnections directly with ScriptedMidi as the ports: they change
 * the ports, call poll() to have the change noticed, and then compare the queued events and the
 * status in MidiShared. The last test goes through MidiManager and plays the on-screen keyboard.
 * Whenever a keyboard vanishes, what is held must be released before its disconnection is
 * reported, or notes would hang.
 */
#include "midi/connections.hpp"
#include "midi/scripted_midi.hpp"

#include <gmock/gmock.h>

namespace zorv {

using testing::ElementsAre;
using testing::IsEmpty;
using E = MidiEvent;

const MidiEvent gone{E::Kind::device_disconnected}, back{E::Kind::device_connected};
const MidiEvent pedal_up = E::control_change(0, 64, 0);
const std::string on_screen(virtual_keyboard_name);

/// The connections without their thread, so that every poll happens when the test says.
struct MidiConnectionsTest : testing::Test {
    /// What the listener got since the last call: "device event".
    std::vector<std::pair<std::string, E>> heard() {
        std::vector<std::pair<std::string, E>> inputs;
        // Empties the queue, so tests also call heard() just to discard what came before the step
        // they examine.
        while (auto input = shared->inputs.try_receive())
            inputs.emplace_back(input->device_name, input->event);
        return inputs;
    }

    const std::shared_ptr<MidiShared> shared = std::make_shared<MidiShared>();
    const std::shared_ptr<ScriptedMidi> ports = std::make_shared<ScriptedMidi>();
    // Declared after shared and ports, because members are initialised in this order and it needs
    // both.
    MidiConnections midi{shared, ports};
};

TEST_F(MidiConnectionsTest, EveryKeyboardIsHeardAsSoonAsItIsPluggedIn) {
    EXPECT_THAT(*midi.auto_connect_inputs(), IsEmpty());
    EXPECT_EQ(shared->status().input_label, on_screen);

    ports->plug_in({"A", "busy", "B", "B"}); // two of the same name count as one
    ports->occupy({"busy"});
    // The busy port is passed over and does not keep the others from being opened.
    midi.poll();
    EXPECT_THAT(heard(), ElementsAre(std::pair("A", back), std::pair("B", back)));
    EXPECT_EQ(shared->status().input_label, "A (+1 more)");

    ports->play("A", {0x90, 60, 100});
    ports->play("B", {0x90, 62, 100, 64, 0});
    EXPECT_EQ(shared->status().held_notes, 2u);
    EXPECT_THAT(heard(),
                ElementsAre(std::pair("A", E::note_on(0, 60, 100)), std::pair("B", E::note_on(0, 62, 100)),
                            std::pair("B", E::note_off(0, 64))));

    ports->plug_in({"A"});
    midi.poll();
    // Held notes are kept for all keyboards together: key 60 was played on A, yet it is released
    // too, under the name of B, which has gone.
    EXPECT_THAT(heard(), ElementsAre(std::pair("B", E::note_off(0, 60)), std::pair("B", E::note_off(0, 62)),
                                     std::pair("B", pedal_up), std::pair("B", gone)));
    EXPECT_THAT(shared->status().inputs, ElementsAre("A"));
    // A loss is reported once, not again at every poll.
    midi.poll();
    EXPECT_THAT(heard(), IsEmpty());
}

TEST_F(MidiConnectionsTest, TheChosenKeyboardIsOpenedAgainWhenItIsBack) {
    ports->plug_in({"A", "K"});
    ASSERT_TRUE(midi.connect_input("K"));
    EXPECT_THAT(shared->status().inputs, ElementsAre("K"));
    heard();

    // The name is not trimmed, so the space makes it an unknown port. Capitals do not matter for
    // this word, as "AUTO" shows below.
    EXPECT_EQ(midi.connect_input(" auto").error(), (MidiError{MidiError::Kind::port_not_found, " auto"}));
    EXPECT_THAT(shared->status().inputs, ElementsAre("K")) << "an unknown name changes nothing";

    ports->plug_in({"A"});
    midi.poll();
    // While the chosen keyboard is away nothing takes its place, neither A nor the keyboard on the
    // screen.
    EXPECT_EQ(shared->status().input_label, std::nullopt);
    ports->plug_in({"A", "K"});
    midi.poll();
    EXPECT_EQ(shared->status().input_label, "K");
    EXPECT_THAT(heard(), ElementsAre(std::pair("K", pedal_up), std::pair("K", gone), std::pair("K", back)));

    ASSERT_TRUE(midi.connect_input(on_screen));
    midi.poll();
    EXPECT_THAT(shared->status().inputs, IsEmpty());
    EXPECT_EQ(shared->status().input_label, on_screen);
    // Choosing another input lets go of the pedal but reports no disconnection, since K is still
    // there.
    EXPECT_THAT(heard(), ElementsAre(std::pair("K", pedal_up)));

    ASSERT_TRUE(midi.connect_input("AUTO"));
    EXPECT_THAT(shared->status().inputs, ElementsAre("A", "K"));
}

TEST_F(MidiConnectionsTest, AKeyboardFromTheSettingsIsWaitedForAlone) {
    ports->plug_in({"Drums", "K"});
    ports->occupy({"K"});
    ASSERT_TRUE(midi.auto_connect_inputs());
    // False means only that K could not be opened now. The wish is remembered: Drums is let go at
    // once or by the next poll, and K is opened as soon as it is free.
    EXPECT_FALSE(midi.prefer_input("K"));
    midi.poll();
    EXPECT_THAT(shared->status().inputs, IsEmpty());
    ports->occupy({});
    midi.poll();
    EXPECT_THAT(shared->status().inputs, ElementsAre("K"));

    ports->plug_in({"Drums"});
    EXPECT_FALSE(midi.prefer_input("Piano"));
    ports->plug_in({"Drums", "K", "Piano"});
    // The newer wish replaces the older one, so K stays closed although it is back as well.
    midi.poll();
    EXPECT_THAT(shared->status().inputs, ElementsAre("Piano"));
}

TEST_F(MidiConnectionsTest, ABentWheelGoesWithItsKeyboard) {
    ports->plug_in({"A"});
    ASSERT_TRUE(midi.auto_connect_inputs());
    // The wheel is bent fully up on channel 1. When the keyboard goes, controller 121, which
    // resets all controllers, must reach that channel, or it would stay out of tune.
    ports->play("A", {0xE1, 127, 127});
    heard();
    ports->plug_in({});
    midi.poll();
    EXPECT_THAT(heard(), ElementsAre(std::pair("A", pedal_up), std::pair("A", E::control_change(1, 121, 0)),
                                     std::pair("A", gone)));
}

TEST_F(MidiConnectionsTest, AKeyboardThatIsGoneForAMomentPlaysOn) {
    ports->plug_in({"A", "B"});
    ASSERT_TRUE(midi.auto_connect_inputs());
    ports->play("A", {0x90, 60, 100});
    heard();

    // The port is in the list again before the next poll, so comparing names would show no change.
    // That one poll must still report both the loss and the return, and open the port anew, or the
    // next note would not be heard.
    ports->replug("A");
    midi.poll();
    EXPECT_THAT(heard(), ElementsAre(std::pair("A", E::note_off(0, 60)), std::pair("A", pedal_up),
                                     std::pair("A", gone), std::pair("A", back)));
    ports->play("A", {0x90, 62, 100});
    EXPECT_THAT(heard(), ElementsAre(std::pair("A", E::note_on(0, 62, 100))));
    midi.poll();
    EXPECT_THAT(heard(), IsEmpty());
}

TEST_F(MidiConnectionsTest, LookingForKeyboardsAnewLetsGoWhatAVanishedOneHeld) {
    ports->plug_in({"A"});
    ASSERT_TRUE(midi.auto_connect_inputs());
    ports->play("A", {0x90, 60, 100});
    ports->plug_in({});
    heard();
    // No poll comes in between: auto_connect_inputs() itself has to notice the loss and release
    // the note.
    EXPECT_THAT(*midi.auto_connect_inputs(), IsEmpty());
    EXPECT_THAT(heard(), ElementsAre(std::pair("A", E::note_off(0, 60)), std::pair("A", pedal_up),
                                     std::pair("A", gone)));
    EXPECT_EQ(shared->status().held_notes, 0u);
}

TEST_F(MidiConnectionsTest, AnOutputFallsSilentBeforeItIsClosed) {
    ports->plug_in_outputs({"X", "busy"});
    ports->occupy({"busy"});
    EXPECT_EQ(shared->send({pedal_up}).error().text(), "no MIDI output port connected");
    ASSERT_TRUE(midi.connect_output("X"));
    // The second event has no bytes, so only the note reaches the port.
    ASSERT_TRUE(shared->send({E::note_on(0, 60, 100), gone}));
    EXPECT_THAT(ports->take_sent(), ElementsAre(ElementsAre(0x90, 60, 100)));

    EXPECT_FALSE(midi.connect_output("Y"));
    EXPECT_EQ(shared->status().output_name, "X") << "an unknown name changes nothing";

    // Unlike an unknown name, a port that exists but cannot be opened costs the old connection: X
    // is silenced and closed first.
    EXPECT_EQ(midi.connect_output("busy").error().text(), "MIDI port connection failed: port is busy");
    EXPECT_EQ(shared->status().output_name, std::nullopt);
    const auto sent = ports->take_sent();
    // Three controllers on each of 16 channels: 64 lifts the pedal, 123 ends the notes and 120
    // cuts off what still sounds.
    ASSERT_EQ(sent.size(), 48u);
    EXPECT_THAT(sent[0], ElementsAre(0xB0, 64, 0));
    EXPECT_THAT(sent[1], ElementsAre(0xB0, 123, 0));
    EXPECT_THAT(sent[47], ElementsAre(0xBF, 120, 0));
}

TEST_F(MidiConnectionsTest, TheChosenOutputIsOpenedAgainWhenItIsBack) {
    const auto plays = [&] {
        midi.poll();
        // Discards what was sent earlier, so that only the note below can count as proof.
        ports->take_sent();
        return shared->send({E::note_on(0, 60, 100)}) && !ports->take_sent().empty();
    };
    // The attempt fails, but the name is remembered and a later poll opens the port.
    EXPECT_FALSE(midi.connect_output("X"));
    EXPECT_FALSE(plays());
    ports->plug_in_outputs({"X"});
    EXPECT_TRUE(plays()) << "it was switched on after the program";

    ports->replug("X");
    EXPECT_TRUE(plays());
    ports->plug_in_outputs({});
    EXPECT_FALSE(plays());
    EXPECT_EQ(shared->status().output_name, std::nullopt);
    ports->plug_in_outputs({"X"});
    EXPECT_TRUE(plays());
    EXPECT_EQ(shared->status().output_name, "X");

    ports->plug_in_outputs({});
    midi.poll();
    // Nothing is open at this moment, so what must be cancelled is the wish to reconnect.
    midi.disconnect_output();
    ports->plug_in_outputs({"X"});
    EXPECT_FALSE(plays()) << "nobody wants it any more";
}

TEST_F(MidiConnectionsTest, WhatAnInstrumentSendsBackIsNoPlaying) {
    ports->plug_in({"A", "B"});
    ports->plug_in_outputs({"A"});
    ASSERT_TRUE(midi.auto_connect_inputs());
    ASSERT_TRUE(midi.connect_output("A"));
    ASSERT_TRUE(shared->send({E::note_on(0, 60, 100)}));
    // Only the port with the output's name can echo, so B is heard at once. Of the two equal notes
    // from A, the first is taken for the echo of the one sent and dropped; the second counts as
    // played.
    for (const auto* port : {"B", "A", "A"}) ports->play(port, {0x90, 60, 100});
    EXPECT_THAT(heard(),
                ElementsAre(std::pair("B", E::note_on(0, 60, 100)), std::pair("A", E::note_on(0, 60, 100))));
}

TEST(MidiManager, TheKeyboardOnTheScreenPlaysLikeAnyOther) {
    const auto ports = std::make_shared<ScriptedMidi>();
    ports->plug_in({"A"});
    MidiManager midi(ports);
    EXPECT_THAT(*midi.auto_connect_inputs(), ElementsAre("A"));
    EXPECT_THAT(*midi.list_inputs(),
                ElementsAre(MidiDeviceDto{0, on_screen, true}, MidiDeviceDto{1, "A", false}));

    // Key 200 wraps to 72, as it does on a real port. Velocity 128 wraps to 0, so that press
    // becomes a note-off and just one note is held.
    midi.press_virtual_key(200, 100);
    midi.press_virtual_key(60, 128); // no velocity is left
    midi.hold_virtual_pedal(true);
    EXPECT_EQ(midi.status().held_notes, 1u);
    midi.release_virtual_keyboard();
    std::vector<E> events;
    u64 last_us = 0;
    while (auto input = midi.next_input()) {
        // Also shows that opening A with auto_connect_inputs() queues no event under its name.
        EXPECT_EQ(input->device_name, on_screen);
        EXPECT_GE(input->timestamp_us, last_us);
        last_us = input->timestamp_us;
        events.push_back(input->event);
    }
    EXPECT_THAT(events, ElementsAre(E::note_on(0, 72, 100), E::note_off(0, 60), E::control_change(0, 64, 127),
                                    E::note_off(0, 72), pedal_up));
}

} // namespace zorv
