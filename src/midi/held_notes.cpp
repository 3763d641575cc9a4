/*
 * Tracks by channel which keys and pedals are down and where a controller was moved, and turns
 * what is left into the messages that undo it. Events go through `follow` one at a time; `release`
 * reads and empties the sets under one lock, so that no event slips in between.
 */
#include "midi/held_notes.hpp"

namespace zorv {

namespace {

constexpr u8 reset_controllers = 121; // centres the wheel, too

} // namespace

void HeldNotes::follow(const MidiEvent& event) {
    std::lock_guard lock(mutex_);
    if (event.kind == MidiEvent::Kind::note_on && event.value > 0) {
        notes_.emplace(event.channel, event.number);
    } else if (event.kind == MidiEvent::Kind::note_on || event.kind == MidiEvent::Kind::note_off) {
        // A note on with velocity 0 ends the note, as MIDI has it.
        notes_.erase({event.channel, event.number});
    } else if (event.kind == MidiEvent::Kind::control_change && event.number == 64) {
        if (event.value >= 64)
            pedals_.insert(event.channel);
        else
            pedals_.erase(event.channel);
    } else if (event.kind == MidiEvent::Kind::control_change || event.kind == MidiEvent::Kind::pitch_bend) {
        // The channel stays marked even when the wheel is back at its centre; only `release`
        // clears it.
        turned_.insert(event.channel);
    }
}

std::vector<MidiEvent> HeldNotes::release() {
    std::vector<MidiEvent> events;
    std::lock_guard lock(mutex_);
    pedals_.insert(0);
    for (const auto& [channel, note] : notes_) events.push_back(MidiEvent::note_off(channel, note));
    for (const u8 channel : pedals_) events.push_back(MidiEvent::control_change(channel, 64, 0));
    for (const u8 channel : turned_)
        events.push_back(MidiEvent::control_change(channel, reset_controllers, 0));
    notes_.clear();
    pedals_.clear();
    turned_.clear();
    return events;
}

std::size_t HeldNotes::notes() const {
    std::lock_guard lock(mutex_);
    return notes_.size();
}

bool HeldNotes::sustain() const {
    std::lock_guard lock(mutex_);
    return !pedals_.empty();
}

} // namespace zorv
