#pragma once
// What the speakers get. Commands come from any thread and reach the audio thread through a queue; nothing
// that runs there waits, locks or allocates.

#include "live/audio/guitar_monitor.hpp"
#include "synth/channel_state.hpp"
#include "synth/soundfont_synth.hpp"

#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace zorv {

struct Sources {
    std::shared_ptr<SoundFontSynth> synth;
    std::shared_ptr<SampleQueue> guitar; // null without one
    u32 guitar_rate = 48000;
};

class Mixer {
public:
    explicit Mixer(u32 sample_rate) : sample_rate_(sample_rate) {}

    /// From any thread, in the order of the calls. Without a device notes pass unheard, and how the channels
    /// are set is kept for the next one.
    void send(const SynthCommand& command);

    // Of the thread that owns the device:

    void set_synth(std::shared_ptr<SoundFontSynth> synth);
    void set_guitar(std::shared_ptr<SampleQueue> samples, u32 sample_rate);
    /// When a stream has started and after it has ended.
    void start();
    void stop();
    /// Frees what the audio thread has replaced.
    void tidy();
    /// The audio thread has not taken its commands for so long that some are lost: start again.
    bool is_jammed() const { return jammed_; }

    /// Writes left and right in turn. Called by the audio thread.
    void render(f32* stereo, int frames);

    GuitarMonitor monitor;

private:
    /// A command, or what to play from now on.
    struct Order {
        SynthCommand command;
        const Sources* sources = nullptr;
    };

    void replace(const std::function<void(Sources&)>& change);
    void push(const Order& order);
    void push_channel_state();

    const u32 sample_rate_;

    std::mutex mutex_; // among those who send; guards the next lines and the entrance of the queue
    ChannelState channels_;
    bool is_playing_ = false;
    std::atomic<bool> jammed_ = false;

    boost::lockfree::spsc_queue<Order, boost::lockfree::capacity<16384>> orders_;

    std::deque<std::unique_ptr<const Sources>> sources_; // of the owner; the last one is wanted
    std::atomic<const Sources*> playing_ = nullptr;      // written by the audio thread
};

} // namespace zorv
