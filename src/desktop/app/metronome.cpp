/*
 * Keeps a beat by being asked: each `tick` clicks if one is due and tells the caller when to come
 * back, or infinity while it is silent.
 */
#include "desktop/app/metronome.hpp"

#include "base/numbers.hpp"
#include "core/score.hpp"

#include <limits>

namespace zorv {

void click(AudioHost& audio, bool accent) {
    constexpr u8 high_woodblock = 76, low_woodblock = 77;
    audio.send(accent ? SynthCommand::note_on(percussion_channel, high_woodblock, 112)
                      : SynthCommand::note_on(percussion_channel, low_woodblock, 88));
}

f64 Metronome::set(bool enabled, f64 bpm) {
    std::lock_guard lock(mutex_);
    enabled_ = enabled;
    bpm_ = clamp_finite(bpm, 30.0, 260.0, 120.0);
    return bpm_;
}

f64 Metronome::tick(f64 now_ms, bool may_sound) {
    std::lock_guard lock(mutex_);
    if (!enabled_ || !may_sound) {
        next_ms_.reset();
        return std::numeric_limits<f64>::infinity();
    }
    // The first tick after a silence clicks at once, accented.
    if (!next_ms_) {
        next_ms_ = now_ms;
        beat_ = 0;
    }
    if (now_ms < *next_ms_) return *next_ms_;
    click(audio_, beat_++ % 4 == 0);
    // Counted from the due time, not from now, so small delays don't add up: at 120 a click due at
    // 1000 and sounded at 1010 is followed by one at 1500.
    const f64 beat_ms = 60'000 / bpm_;
    *next_ms_ += beat_ms;
    if (*next_ms_ <= now_ms) next_ms_ = now_ms + beat_ms; // never a burst of late clicks
    return *next_ms_;
}

} // namespace zorv
