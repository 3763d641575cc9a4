#pragma once
// What the player does. Keyboards, the one on the screen and strings take the same road: a note sounds, goes
// on to the MIDI output, shows as pressed, is recorded, and counts in the running session.

#include "core/instrument.hpp"
#include "engine/session.hpp"

#include <atomic>
#include <bitset>
#include <mutex>

namespace zorv {

class AppState;

void press(AppState& state, u8 pitch, u8 velocity);
void release(AppState& state, u8 pitch);
void hold_pedal(AppState& state, bool down);

/// What was played since a recording began, timed from there.
struct Recording {
    InstrumentKind instrument{};
    f64 duration_ms{};
    std::vector<PlayedInputEvent> events;
};

struct HeldInput {
    std::vector<u8> pitches; // ascending
    bool sustain{};
    bool recording{};
    u64 recorded_notes{};
};

class LiveInput {
public:
    HeldInput held() const;
    /// The keys count as up, whatever the fingers do.
    void let_go();

    /// Drops a recording that is still running.
    void start_recording(InstrumentKind instrument, f64 now_ms);
    /// Without a recording there are no events, and the time since the last one began.
    Recording stop_recording(f64 now_ms);

    std::atomic<f64> latency_ms = 0; ///< how late the player hears the program and is heard by it

    /// Notes what is played, by the one road above.
    void note(f64 now_ms, PlayedInputEvent event);

private:
    mutable std::mutex mutex_; // guards all below
    std::bitset<128> pressed_;
    bool sustain_{};
    bool recording_{};
    InstrumentKind instrument_{};
    f64 started_ms_{};
    std::vector<PlayedInputEvent> events_;
    u64 notes_{};
};

} // namespace zorv
