#pragma once
// What is heard of a guitar or bass, from the first sample to the grade. "zorv-guitar-dsp" does all of it: it
// analyses 5 ms of sound, asks the session what to play next, and plays what it has found. While the player
// has a piano, an open input is a microphone that hears it: what sounds like strings is then for the tuner
// only.

#include "guitar/analyser.hpp"
#include "guitar/matcher.hpp"
#include "live/audio/guitar_monitor.hpp"
#include "live/telemetry.hpp"

#include <atomic>
#include <mutex>

namespace zorv {

class LiveState;

/// So late a string's note is known, about: an expected one is not missed before.
constexpr f64 string_latency_ms = 100;

struct StringSettings {
    InstrumentKind instrument{};
    GuitarConfig guitar;
    GuitarTuning bass_tuning = default_tuning(InstrumentKind::Bass);
    Forgiveness forgiveness = Forgiveness::Standard;
};

class Strings {
public:
    explicit Strings(LiveState& state) : state_(state) {}

    /// The next 5 ms. True while a note sounds. Test sounds, which are not live, pass faster than they would
    /// be played. Called by one thread.
    bool hear(std::span<const f32, string_hop> samples, bool live);

    // From any thread:

    void change(const std::function<void(StringSettings&)>& change);
    GuitarTuner tuner() const;
    std::vector<f32> recent_levels() const; // of the last 64 hops, in dB, oldest first

    /// How the player hears the instrument from the speakers.
    void set_monitor(const MonitorSettings& settings);
    MonitorSettings monitor() const;

    std::atomic<f32> gate_db = -52; // what is quieter is no playing

private:
    void follow_settings();
    void follow_instrument(InstrumentKind played);
    void show(const GuitarDetection& now);
    void play(const MatcherEvent& event, const GuitarDetection& now, bool live, bool graded);
    void release_all(f64 ago_ms = 0);
    void send_monitor();

    LiveState& state_;

    // Of the thread that hears:
    std::optional<GuitarDsp> analyser_{std::in_place};
    StringMatcher matcher_;
    StringSettings settings_;
    std::vector<u8> held_;

    mutable std::mutex mutex_; // guards all below
    StringSettings wanted_;
    MonitorSettings monitor_;
    bool is_changed_ = false;
    bool has_strings_ = true; // and no piano; only the thread that hears changes it
    GuitarTuner tuner_;
    std::vector<f32> levels_;
};

} // namespace zorv
