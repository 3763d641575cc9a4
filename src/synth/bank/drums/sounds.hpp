#pragma once
// Percussion is computed from tones, noise and clouds of partials, added to silence one after the other. All
// draw from the one noise of their sound, so their order counts.

#include "synth/bank/instrument.hpp"
#include "synth/bank/noise.hpp"

#include <span>

namespace zorv::bank {

using Layer = std::function<void(std::span<f64> out, f64 sample_rate, Noise& noise)>;

/// A dying sine that glides down to its pitch from `sweep` times as much above it.
Layer tone(f64 hz, f64 amplitude, f64 decay_s, f64 sweep = 0, f64 sweep_s = 1);
Layer noise(f64 low_hz, f64 high_hz, f64 gain, f64 attack_s, f64 decay_s, f64 start_s = 0);
/// Many sines that share out a band, as in metal.
Layer cloud(int count, f64 low_hz, f64 high_hz, f64 amplitude, f64 decay_s, f64 attack_s);

struct DrumSound {
    f64 sample_rate;
    std::size_t length;
    Noise noise;
    std::vector<Layer> layers;
};

constexpr Noise seed(u64 state) { return Noise::from_state(state); }
constexpr Noise silent = Noise(0); // for sounds that draw nothing

/// `level`: of the loudest sample, from 0 to 1.
Sample render(const DrumSound& sound, f64 level);

// The families. Where there is a `key`, it only seeds the noise.
DrumSound snare(f64 tone_level, f64 noise_gain, f64 noise_decay_s);
DrumSound rock_snare(f64 noise_gain);
DrumSound jazz_snare(f64 noise_gain, f64 noise_decay_s);
DrumSound snare_roll();
DrumSound brush_stroke(f64 attack_s, f64 decay_s, f64 tone_level);
DrumSound hand_slap(f64 noise_gain);
DrumSound tom(u8 key, f64 hz);
DrumSound rock_tom(u8 key, f64 hz);
DrumSound synth_tom(f64 hz);
DrumSound analogue_tom(f64 hz);
DrumSound hand_drum(u8 key, f64 hz, f64 decay_s, f64 noise_gain);
DrumSound wood_block(u8 key, f64 hz);
DrumSound hi_hat(f64 length_s, f64 decay_s);
DrumSound synth_hat(f64 length_s, f64 decay_s);
DrumSound analogue_hat(f64 length_s, f64 decay_s);
DrumSound cymbal(u8 key, f64 length_s, f64 low_hz, f64 decay_s);
DrumSound ride(u8 key, f64 bell_level);
DrumSound jazz_ride(u8 key, f64 bell_level);

} // namespace zorv::bank
