#pragma once
// Live playing, as its threads and all handlers share it: what the learner plays, what sounds, and what the
// interface sees of both. The parts are only named here: a file includes the headers of those that it uses.

#include "base/types.hpp"

#include <atomic>
#include <memory>

namespace zorv {

class AmbientPlayer;
class AudioHost;
class GuitarInput;
class LiveInput;
class Metronome;
class MidiDevices;
class MidiManager;
class SessionSlot;
class Strings;
class TelemetryFeed;
struct TelemetryFrame;

class LiveState {
    struct Parts;
    const std::unique_ptr<Parts> parts_;

public:
    LiveState(std::unique_ptr<AudioHost> audio, std::shared_ptr<MidiDevices> midi);
    ~LiveState();

    AudioHost& audio;
    MidiManager& midi;
    SessionSlot& session;
    LiveInput& input;
    Metronome& metronome;
    AmbientPlayer& music;
    TelemetryFeed& telemetry;
    Strings& strings;

    /// The time that sessions run by.
    f64 clock_ms() const;
    TelemetryFrame telemetry_frame();

    /// The scheduler sleeps while nothing sounds and nobody looks. Whoever changes that wakes it; after each
    /// request that may change something the router does.
    void wake_scheduler();
    /// Ends the scheduler.
    void stop();
    bool is_stopping() const { return stopping_; }

private:
    std::atomic<bool> stopping_ = false;
    // Its sound goes to `strings`, and so to all of the above: it ends first.
    const std::unique_ptr<GuitarInput> guitar_input_;

public:
    GuitarInput& guitar_input;
};

} // namespace zorv
