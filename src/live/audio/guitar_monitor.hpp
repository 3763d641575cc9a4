#pragma once
// Lets the player hear the guitar or bass that is plugged in, through a small amplifier: a noise gate, a tone
// for each kind of guitar, and the volume.

#include "base/types.hpp"

#include <atomic>
#include <boost/lockfree/spsc_queue.hpp>

namespace zorv {

/// Mono samples on their way from the thread that records to the one that plays.
using SampleQueue = boost::lockfree::spsc_queue<f32, boost::lockfree::capacity<16384>>;

struct MonitorSettings {
    bool enabled = true;
    f32 gain = 0.85f;  // 0 to 2
    f32 gate_db = -50; // -65 to -18
    u8 program = 27;   // General MIDI
};

class GuitarMonitor {
public:
    /// From any thread. Values are held within their limits.
    void set(const MonitorSettings& settings);

    /// Adds what has been recorded to both channels. Called by the audio thread.
    void mix(SampleQueue& input, u32 input_rate, f32* stereo, int frames, u32 output_rate);

private:
    f32 next_sample(SampleQueue& input, f32 step);
    f32 gate(f32 sample, f32 threshold);
    f32 amplify(f32 sample, int program, u32 output_rate);

    std::atomic<bool> enabled_ = true;
    std::atomic<f32> gain_ = 0.85f, gate_db_ = -50.0f;
    std::atomic<u8> program_ = 27;

    f32 phase_ = 1, previous_ = 0, current_ = 0; // between two recorded samples
    f32 dc_in_ = 0, dc_out_ = 0, envelope_ = 0;
    f32 high_pass_in_ = 0, high_pass_out_ = 0, low_pass_1_ = 0, low_pass_2_ = 0;
};

} // namespace zorv
