#pragma once
// The clicks to play freely to, or a drummer in their place. Lessons have clicks of their own.

#include "live/audio/host.hpp"
#include "perform/groove.hpp"

#include <mutex>

namespace zorv {

class Metronome {
public:
    explicit Metronome(AudioHost& audio) : audio_(audio) {}

    /// Returns the beats per minute, brought into range. A groove begins with its first bar, also one that
    /// plays already.
    f64 set(bool enabled, f64 bpm, std::optional<MetronomeGroove> groove = {});
    /// Sounds what is due, and returns when something is due again. Every new start begins with the first
    /// beat of a bar.
    f64 tick(f64 now_ms, bool may_sound);

private:
    f64 play_step(); // returns its length in ms
    void rest_kit();

    AudioHost& audio_;
    std::mutex mutex_; // guards all below
    bool enabled_ = false;
    f64 bpm_ = 120;
    std::optional<MetronomeGroove> groove_;
    std::optional<f64> next_ms_; // none: not running
    u64 step_ = 0;               // beats without a groove
    bool kit_is_set_ = false;    // the drum channel plays with a groove's kit
};

/// Sounds a click, as lessons and free play have it.
void click(AudioHost& audio, bool accent);

} // namespace zorv
