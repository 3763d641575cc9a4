#pragma once
// What a keyboard holds: keys, pedals, a bent pitch wheel. All of it must be let go when the keyboard is
// gone. Safe for all threads.

#include "midi/event.hpp"

#include <mutex>
#include <set>
#include <utility>

namespace zorv {

class HeldNotes {
public:
    void follow(const MidiEvent& event);
    /// Returns what lets everything go. At least the pedal of channel 0 is raised.
    std::vector<MidiEvent> release();

    std::size_t notes() const;
    bool sustain() const;

private:
    mutable std::mutex mutex_;
    std::set<std::pair<u8, u8>> notes_; // channel and note
    std::set<u8> pedals_, turned_;      // channels; on those that are turned a wheel or controller was moved
};

} // namespace zorv
