/*
 * Builds percussion by adding decaying sines and filtered noise into one buffer and scaling the
 * result to 16-bit points. tone, noise and cloud only pack their arguments into closures; the work
 * starts when render calls them in list order with the shared buffer and its own copy of the
 * sound's Noise. The family functions only choose the numbers of a DrumSound. Because render
 * scales to the loudest sample, the amplitudes within a sound count relative to one another, not
 * as final loudness.
 */
#include "synth/bank/drums/sounds.hpp"

#include "base/biquad.hpp"
#include "base/numbers.hpp"
#include "synth/bank/sine.hpp"

#include <algorithm>

namespace zorv::bank {

static constexpr f64 pi = std::numbers::pi;

Layer tone(f64 hz, f64 amplitude, f64 decay_s, f64 sweep, f64 sweep_s) {
    return [=](std::span<f64> out, f64 rate, Noise&) {
        // exp(-1 / (seconds * rate)) is the factor per sample that brings a level down to 1/e,
        // about 37 %, after that many seconds.
        const f64 decay = std::exp(-1 / (decay_s * rate)), onset = std::exp(-1 / (0.0006 * rate));
        const f64 step = 2 * pi * hz / rate;
        if (sweep == 0) return add_struck(out, {amplitude, 0, step}, decay, onset);
        const f64 settling = std::exp(-1 / (sweep_s * rate));
        // The pitch glides, so the phase is summed sample by sample to stay continuous. With hz
        // 172 and sweep 0.35 it starts at 232.2 Hz, and after sweep_s it is still 12.9 % above
        // 172.
        f64 phase = 0, above = sweep, level = amplitude, missing = 1;
        for (f64& sample : out) {
            sample += (1 - missing) * level * std::sin(phase);
            phase += step * (1 + above);
            above *= settling;
            level *= decay;
            missing *= onset;
        }
    };
}

Layer noise(f64 low_hz, f64 high_hz, f64 gain, f64 attack_s, f64 decay_s, f64 start_s) {
    return [=](std::span<f64> out, f64 rate, Noise& noise) {
        auto low = Biquad::high_pass(low_hz, 0.7, rate), high = Biquad::low_pass(high_hz, 0.7, rate);
        const auto first = saturate<std::size_t>(start_s * rate);
        const f64 decay = std::exp(-1 / (decay_s * rate)), onset = std::exp(-1 / (attack_s * rate));
        // A start of 0.052 s at 44100 Hz is 2293.2 samples, so level and missing begin at the
        // values the envelope has at the whole sample. attack_s and decay_s must be above 0, since
        // 0 / 0 here would turn the layer into NaN.
        const f64 late_s = first / rate - start_s; // the start falls between two samples
        f64 level = gain * std::exp(-late_s / decay_s), missing = std::exp(-late_s / attack_s);
        // One draw per sample up to the end of the buffer, so a new length for a sound also
        // changes what its later noise layers draw. A start beyond the end adds and draws nothing.
        for (std::size_t i = first; i < out.size(); ++i) {
            out[i] += level * high(low(noise.swing())) * (1 - missing);
            level *= decay;
            missing *= onset;
        }
    };
}

Layer cloud(int count, f64 low_hz, f64 high_hz, f64 amplitude, f64 decay_s, f64 attack_s) {
    return [=](std::span<f64> out, f64 rate, Noise& noise) {
        const f64 onset = std::exp(-1 / (attack_s * rate));
        for (int i = 0; i < count; ++i) {
            const f64 place = (noise.unit() + i) / count; // even steps of pitch, jittered
            // Dividing by the root of count keeps the power of the sum about the same however many
            // partials share the band.
            const f64 level = amplitude / std::sqrt(count) * (noise.unit() + 0.5);
            // High partials die sooner: the first factor falls from 1.15 at the bottom of the band
            // to 0.4 at the top.
            const f64 lasts_s = decay_s * (1.15 - 0.75 * place) * (0.7 + 0.6 * noise.unit());
            // Equal steps of place are equal ratios of pitch: between 3200 and 14000 Hz, place 0.5
            // gives 6693 Hz.
            const f64 hz = low_hz * std::pow(high_hz / low_hz, place);
            add_struck(out, {level, noise.phase(), 2 * pi * hz / rate}, std::exp(-1 / (lasts_s * rate)),
                       onset);
        }
    };
}

Sample render(const DrumSound& sound, f64 level) {
    std::vector<f64> samples(sound.length);
    // A copy, so that the sound stays as it was and renders the same again.
    Noise noise = sound.noise;
    for (const Layer& layer : sound.layers) layer(samples, sound.sample_rate, noise);

    auto rumble = Biquad::high_pass(22, 0.7, sound.sample_rate);
    for (f64& x : samples) x = rumble(x);
    // The last quarter fades along half a cosine, from factor 1 towards 0, so the sample does not
    // end in a click. Under four samples fade is 0 and the loop, with its division, is skipped.
    const std::size_t fade = samples.size() / 4;
    for (std::size_t i = 0; i < fade; ++i)
        samples[samples.size() - fade + i] *= 0.5 + 0.5 * std::cos(pi * i / fade);

    // Measured after the fade, so the peak is that of the finished sound. The floor keeps silence
    // from dividing by zero.
    f64 loudest = 1e-9;
    for (const f64 x : samples) loudest = std::max(loudest, std::abs(x));
    Sample sample{.rate = saturate<u32>(sound.sample_rate)};
    sample.points.reserve(samples.size());
    for (const f64 x : samples) sample.points.push_back(round_to<i16>(x * level / loudest * 32767));
    return sample;
}

// ---- families

DrumSound snare(f64 tone_level, f64 noise_gain, f64 noise_decay_s) {
    return {44100,
            14994,
            seed(0xa93120788760e63a),
            {tone(186, tone_level, 0.055, 0.25, 0.012), tone(332, 0.6 * tone_level, 0.035, 0.15, 0.012),
             noise(1400, 11000, noise_gain, 0.0005, noise_decay_s),
             noise(250, 1600, 0.5 * noise_gain, 0.0005, 0.45 * noise_decay_s)}};
}

DrumSound rock_snare(f64 noise_gain) {
    return {44100,
            24255,
            seed(0x5efe643ec7cde605),
            {tone(172, 1.2, 0.085, 0.35, 0.012), tone(296, 0.6, 0.06, 0.2, 0.012),
             noise(1200, 11000, noise_gain, 0.0004, 0.075), noise(400, 5000, 0.3, 0.01, 0.17, 0.006)}};
}

DrumSound jazz_snare(f64 noise_gain, f64 noise_decay_s) {
    return {44100,
            17640,
            seed(0x15ed9aaf12f11fa7),
            {tone(224, 0.9, 0.065, 0.12, 0.012), tone(402, 0.5, 0.045, 0.1, 0.012),
             noise(1800, 10000, noise_gain, 0.0005, noise_decay_s)}};
}

DrumSound snare_roll() {
    DrumSound roll = {44100,
                      19845,
                      seed(0x8b108a8d82d18ed7),
                      {tone(205, 0.5, 0.06, 0.1, 0.01), noise(1500, 11000, 1, 0.0005, 0.06)}};
    // Five weaker strokes follow 52 ms apart, from level 0.47 down to 0.15. The last comes at 260
    // ms, before the closing fade begins near 337 ms.
    for (int k = 1; k <= 5; ++k)
        roll.layers.push_back(noise(1500, 10000, 0.55 - 0.08 * k, 0.001, 0.035, 0.052 * k));
    return roll;
}

DrumSound brush_stroke(f64 attack_s, f64 decay_s, f64 tone_level) {
    return {44100,
            14112,
            seed(0x317b1ea327751e1b),
            {noise(800, 10500, 1, attack_s, decay_s), tone(205, tone_level, 0.05),
             tone(372, 0.5 * tone_level, 0.035)}};
}

DrumSound hand_slap(f64 noise_gain) {
    return {32000,
            8960,
            seed(0xdaca5fe6c8a517a2),
            {tone(246, 0.6, 0.035), tone(410, 0.3, 0.02), noise(1300, 11000, noise_gain, 0.0005, 0.045)}};
}

DrumSound tom(u8 key, f64 hz) {
    return {22050,
            12127,
            Noise(key),
            {tone(hz, 1, 0.16, 0.45, 0.03), tone(1.59 * hz, 0.35, 0.07, 0.3, 0.03),
             noise(300, 5000, 0.22, 0.0005, 0.012)}};
}

DrumSound rock_tom(u8 key, f64 hz) {
    return {22050,
            18742,
            Noise(static_cast<u8>(key + 100)),
            {tone(hz, 1, 0.26, 0.55, 0.035), tone(1.55 * hz, 0.35, 0.11, 0.3, 0.03),
             noise(400, 7000, 0.3, 0.0004, 0.012)}};
}

// No layer draws, so silent will do. The glide starts at 2.4 times hz here and at 1.35 times in
// analogue_tom.
DrumSound synth_tom(f64 hz) { return {22050, 13230, silent, {tone(hz, 1, 0.16, 1.4, 0.05)}}; }
DrumSound analogue_tom(f64 hz) { return {22050, 13230, silent, {tone(hz, 1, 0.16, 0.35, 0.05)}}; }

DrumSound hand_drum(u8 key, f64 hz, f64 decay_s, f64 noise_gain) {
    return {32000,
            12800,
            Noise(key),
            {tone(hz, 1, decay_s, 0.1, 0.015), tone(2.2 * hz, 0.3, 0.3 * decay_s),
             noise(900, 7000, noise_gain, 0.0004, 0.01)}};
}

DrumSound wood_block(u8 key, f64 hz) {
    return {44100,
            5292,
            Noise(key),
            {tone(hz, 1, 0.02), tone(2.54 * hz, 0.45, 0.009), noise(1500, 9000, 0.25, 0.0002, 0.0015)}};
}

static std::size_t length(f64 seconds, f64 rate) { return saturate<std::size_t>(seconds * rate); }

// The cloud comes first and draws the same number of values whatever the length, so short and long
// hats get the same pitches.
DrumSound hi_hat(f64 length_s, f64 decay_s) {
    return {44100,
            length(length_s, 44100),
            seed(0xffc95a9a5fa6fdc4),
            {cloud(46, 3200, 14000, 1, decay_s, 0.0004), noise(6500, 15000, 0.8, 0.0003, 0.8 * decay_s)}};
}

DrumSound synth_hat(f64 length_s, f64 decay_s) {
    return {
        44100, length(length_s, 44100), seed(0xc9315261aebfe2ff), {noise(8000, 15500, 1, 0.0002, decay_s)}};
}

DrumSound analogue_hat(f64 length_s, f64 decay_s) {
    return {44100,
            length(length_s, 44100),
            seed(0xc9315261aebfe2ff),
            {cloud(7, 5200, 12500, 1, decay_s, 0.0003), noise(7000, 13000, 0.25, 0.0003, decay_s)}};
}

DrumSound cymbal(u8 key, f64 length_s, f64 low_hz, f64 decay_s) {
    return {32000,
            length(length_s, 32000),
            Noise(key),
            {cloud(70, low_hz, 12500, 1, decay_s, 0.002), noise(3500, 12500, 0.7, 0.002, 0.6 * decay_s)}};
}

DrumSound ride(u8 key, f64 bell_level) {
    return {32000,
            36800,
            Noise(key),
            {cloud(50, 1500, 12500, 0.8, 0.5, 0.0008), tone(1180, bell_level, 0.22),
             tone(2790, 0.7 * bell_level, 0.16), noise(5000, 12500, 0.5, 0.0003, 0.02)}};
}

DrumSound jazz_ride(u8 key, f64 bell_level) {
    return {32000,
            54400,
            Noise(key + 400u),
            {cloud(64, 480, 11000, 0.75, 0.75, 0.001), tone(905, bell_level, 0.3),
             tone(2130, 0.6 * bell_level, 0.2), noise(3800, 11000, 0.75, 0.0003, 0.016)}};
}

} // namespace zorv::bank
