#include "live/metronome.hpp"

#include "base/numbers.hpp"
#include "core/score.hpp"

#include <limits>

namespace zorv {

void click(AudioHost& audio, bool accent) {
    constexpr u8 high_woodblock = 76, low_woodblock = 77;
    audio.send(accent ? SynthCommand::note_on(percussion_channel, high_woodblock, 112)
                      : SynthCommand::note_on(percussion_channel, low_woodblock, 88));
}

f64 Metronome::set(bool enabled, f64 bpm, std::optional<MetronomeGroove> groove) {
    std::lock_guard lock(mutex_);
    enabled_ = enabled;
    bpm_ = clamp_finite(bpm, 30.0, 260.0, 120.0);
    if (groove || groove_) next_ms_.reset();
    groove_ = std::move(groove);
    return bpm_;
}

f64 Metronome::tick(f64 now_ms, bool may_sound) {
    std::lock_guard lock(mutex_);
    const bool sounds = enabled_ && may_sound;
    if (!sounds || !groove_) rest_kit();
    if (!sounds) {
        next_ms_.reset();
        return std::numeric_limits<f64>::infinity();
    }
    if (!next_ms_) {
        next_ms_ = now_ms;
        step_ = 0;
    }
    if (now_ms < *next_ms_) return *next_ms_;
    const f64 length_ms = play_step();
    *next_ms_ += length_ms;
    if (*next_ms_ <= now_ms) next_ms_ = now_ms + length_ms; // never a burst of late clicks
    return *next_ms_;
}

f64 Metronome::play_step() {
    const f64 beat_ms = 60'000 / bpm_;
    if (!groove_) {
        click(audio_, step_++ % 4 == 0);
        return beat_ms;
    }
    const std::size_t step = step_++ % groove_->steps.size();
    if (step == 0) {
        audio_.send(SynthCommand::program_change(percussion_channel, groove_->kit));
        kit_is_set_ = true;
    }
    for (const auto& [key, velocity] : groove_->steps[step])
        audio_.send(SynthCommand::note_on(percussion_channel, key, velocity));
    return beat_ms / groove_->steps_per_beat;
}

/// Songs without a kit of their own expect the standard one.
void Metronome::rest_kit() {
    if (std::exchange(kit_is_set_, false)) audio_.send(SynthCommand::program_change(percussion_channel, 0));
}

} // namespace zorv
