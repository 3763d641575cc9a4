#pragma once
// Lets the player hear the guitar or bass that is plugged in, through a small amplifier: noise gate, a tone
// for each kind of guitar, and the volume.

#include "base/types.hpp"

#include <atomic>
#include <boost/lockfree/spsc_queue.hpp>
#include <memory>

namespace zorv {

/// Mono samples on their way from the thread that records to the one that plays.
using SampleQueue = boost::lockfree::spsc_queue<f32, boost::lockfree::capacity<16384>>;

struct MonitorSettings {
    bool enabled = true;
    f32 gain = 0.85f;  // 0 to 2
    f32 gate_db = -50; // -65 to -18
    u8 program = 27;   // General MIDI
};

} // namespace zorv
