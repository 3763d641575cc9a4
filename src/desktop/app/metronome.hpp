#pragma once
// The clicks to play freely to. Lessons have clicks of their own.

#include "desktop/audio/host.hpp"

#include <mutex>

namespace zorv {

class Metronome {
public:
    explicit Metronome(AudioHost& audio) : audio_(audio) {}

    /// Returns the beats per minute, brought into range.
    f64 set(bool enabled, f64 bpm);
    /// Clicks when it is time, and returns when the next click is due. Every new start begins with the first
    /// beat of a bar.
    f64 tick(f64 now_ms, bool may_sound);

private:
    AudioHost& audio_;
    std::mutex mutex_; // guards all below
    bool enabled_ = false;
    f64 bpm_ = 120;
    std::optional<f64> next_ms_; // none: not running
    u64 beat_ = 0;
};

/// Sounds a click, as lessons and free play have it.
void click(AudioHost& audio, bool accent);

} // namespace zorv
