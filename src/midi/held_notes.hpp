#pragma once
// The keys and pedals that are down, so that they can be let go when their keyboard is gone. Safe for all
// threads.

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
    std::set<u8> pedals_;               // channels
};

} // namespace zorv
