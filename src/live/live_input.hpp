#pragma once
// What the player does. Keyboards, the one on the screen and strings take the same road: a note sounds, goes
// on to the MIDI output, shows as pressed, is recorded, and counts in the running session.

#include "core/instrument.hpp"
#include "engine/session.hpp"
#include "midi/event.hpp"

#include <array>
#include <atomic>
#include <bitset>
#include <mutex>

namespace zorv {

class LiveState;

struct PlayedNote {
    u8 pitch{}, velocity{};
    std::optional<f64> cents{}; // out of tune
    f64 ago_ms = 0;             // strings are heard later than keys
    bool audible = true;        // unless the player hears it already
    bool graded = true;
};

void press(LiveState& state, const PlayedNote& note);
void release(LiveState& state, u8 pitch, f64 ago_ms = 0);
void hold_pedal(LiveState& state, bool down);
/// Anything that comes from a keyboard.
void hear(LiveState& state, const MidiInput& input);

/// The sound of what the player plays.
void set_voice(LiveState& state, u8 program);
/// A session has a voice of its own.
u8 heard_voice(LiveState& state);

struct Recording {
    InstrumentKind instrument{};
    f64 duration_ms{};                    // up to the last event
    std::vector<PlayedInputEvent> events; // timed from the recording's start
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
    /// A key went down or, with velocity 0, up. Returns it as it is recorded.
    PlayedInputEvent follow(u8 pitch, u8 velocity, f64 time_ms, std::optional<f64> cents = {});
    void hold_pedal(bool down);
    /// Pianos that layer two voices send each key on two channels, others on two ports: whether this stroke
    /// is the one that was just heard.
    bool is_heard_already(const MidiInput& stroke);

    /// Drops a recording that is still running.
    void start_recording(std::string account_id, InstrumentKind instrument, f64 now_ms);
    void drop_recording_of(std::string_view account_id);
    /// Without a recording there are no events, and the time since the last one began.
    Recording stop_recording(f64 now_ms);

    std::atomic<f64> latency_ms = 0; // from a struck key until the program hears it, as the player set it
    std::atomic<u8> voice = 0;       // change it with set_voice()

private:
    mutable std::mutex mutex_; // guards all below
    std::bitset<256> pressed_;
    std::array<std::optional<MidiInput>, 128> strokes_; // the last one of each key
    bool sustain_{};
    bool recording_{};
    u64 notes_{};
    std::string recorded_account_;
    InstrumentKind instrument_{};
    f64 started_ms_{};
    std::vector<PlayedInputEvent> events_;
};

} // namespace zorv
