/*
 * Renders a recipe into a head and a loop. Timing fixes the loop's length first, and the partials
 * are then tuned to fit it; with a drive curve they are computed at a higher rate, bent and
 * filtered down. Bursts and breaths are added afterwards, so the curve never touches them, and all
 * of them draw from one noise in turn.
 */
#include "synth/bank/recipe.hpp"

#include "base/biquad.hpp"
#include "base/numbers.hpp"
#include "synth/bank/noise.hpp"
#include "synth/bank/sine.hpp"

#include <algorithm>
#include <numbers>
#include <numeric>
#include <span>

namespace zorv::bank {

namespace {

constexpr f64 pi = std::numbers::pi;

struct Timing {
    std::size_t head, loop, total;
    f64 settle_s; // the partials stand still from here on, a little before the loop
    f64 bin;      // frequencies that are multiples of it fit the loop

    explicit Timing(const Recipe& r) {
        // At least one period, even for a very short loop. At 22050 Hz, 0.4 s of 110 Hz is 44
        // periods or 8820 samples, and `bin` is 2.5 Hz.
        const f64 periods = std::max(std::round(r.loop_length_s * r.fundamental_hz), 1.0);
        loop = round_to<std::size_t>(periods * r.sample_rate / r.fundamental_hz);
        head = saturate<std::size_t>(r.sample_rate * r.loop_start_s);
        total = head + loop;
        // The 12 ms lead applies to loops that start after 60 ms; earlier ones settle at 80% of
        // the head.
        settle_s = std::max(0.8 * r.loop_start_s, r.loop_start_s - 0.012);
        bin = r.sample_rate / static_cast<f64>(loop);
    }
};

void add_partials(std::span<f64> out, const Recipe& recipe, const Timing& timing, int oversampling) {
    const f64 rate = oversampling * recipe.sample_rate;
    const std::size_t settle = std::min(saturate<std::size_t>(rate * timing.settle_s), out.size());
    f64 loudest = 0;
    for (const Partial& p : recipe.partials) loudest = std::max(loudest, std::abs(p.amplitude));

    for (const Partial& p : recipe.partials) {
        // Whole cycles per loop make the end meet the start. With a bin of 2.5 Hz, 441 Hz becomes
        // 440, and one detune bin makes it 442.5.
        const f64 hz = (std::round(p.hz / timing.bin) + p.detune_bins) * timing.bin;
        // Skips what lies too near half the output rate, even when oversampling, and what is some
        // 96 dB below the loudest partial.
        if (!(hz > 0) || hz > 0.46 * recipe.sample_rate || std::abs(p.amplitude) < 1.5e-5 * loudest) continue;
        const f64 step = 2 * pi * hz / rate;
        // Only the decay beyond the player's fade is rendered; a partial that decays more slowly
        // than the fade rises here instead.
        const f64 decay = std::exp(-(p.decay_db_s - recipe.fade_db_s) * std::numbers::ln10 / 20 / rate);
        const f64 onset = std::exp(-1 / (rate * p.attack_s));
        // How far the swell has come when the partials settle. Dividing by it brings the struck
        // part to full level where the steady part takes over, whose phase carries on from the
        // same sample.
        const f64 reached = 1 - std::exp(-timing.settle_s / p.attack_s);
        add_struck(out.first(settle), {p.amplitude * decay / reached, p.phase, step}, decay, onset);
        add_steady(out.subspan(settle),
                   {p.amplitude * std::pow(decay, settle), p.phase + settle * step, step});
    }
}

/// Every `factor`th sample of the low-passed input; `margin` samples lie before and after the note in it.
std::vector<f64> decimate(const std::vector<f64>& in, int factor, int margin, std::size_t count) {
    std::vector<f64> taps;
    for (int d = -margin; d <= margin; ++d) {
        const f64 cutoff = 0.45 / factor;
        // The middle tap is the limit of the formula, which would divide zero by zero there.
        const f64 ideal = d ? std::sin(2 * pi * cutoff * d) / (pi * d) : 2 * cutoff;
        const f64 turn = pi * d / (margin + 1);
        taps.push_back(ideal * (0.42 + 0.5 * std::cos(turn) + 0.08 * std::cos(2 * turn)));
    }
    // Taps that sum to 1 leave a constant input at its level.
    const f64 sum = std::accumulate(taps.begin(), taps.end(), 0.0);
    for (f64& tap : taps) tap /= sum;

    std::vector<f64> out(count);
    // The middle tap falls on input i * factor + margin, which is where output sample i lies.
    for (std::size_t i = 0; i < count; ++i)
        out[i] = std::transform_reduce(taps.begin(), taps.end(), in.begin() + i * factor, 0.0);
    return out;
}

std::vector<f64> render_driven(const Recipe& recipe, const Timing& timing, const Drive& drive) {
    // The filter reaches 24 output samples to either side. The steady partials run on through the
    // rear margin, so the end of the loop is filtered like its inside.
    const int margin = 24 * drive.oversampling;
    std::vector<f64> samples(drive.oversampling * timing.total + 2 * margin);
    add_partials(std::span(samples).subspan(margin), recipe, timing, drive.oversampling);
    for (f64& x : samples) x = drive.curve(x * drive.gain);
    return decimate(samples, drive.oversampling, margin, timing.total);
}

void add_burst(std::span<f64> out, const Burst& burst, f64 rate, f64 settle_s, Noise& noise) {
    auto filter = Biquad::band_pass(burst.hz, burst.q, rate);
    // A narrow or low band lets less noise through, so the gain makes up for it, up to 40: at
    // 22050 Hz, 180 Hz with q 1.2 gives 12.1.
    const f64 gain = burst.level * 0.6 * std::min(std::sqrt(rate * burst.q / burst.hz), 40.0);
    const f64 onset = std::exp(-1 / (rate * burst.attack_s)), decay = std::exp(-1 / (rate * burst.decay_s));
    f64 missing = 1, left = 1;
    // The burst ends before the loop begins, or the player would repeat it on every pass.
    const auto length = saturate<std::size_t>(rate * std::min(14 * burst.decay_s, settle_s));
    for (f64& sample : out.first(std::min(length, out.size()))) {
        sample += gain * filter(noise.swing()) * (1 - missing) * left;
        missing *= onset;
        left *= decay;
    }
}

void add_breath(std::span<f64> out, const Breath& breath, f64 rate, const Timing& timing, Noise& noise) {
    auto filter = Biquad::band_pass(breath.hz, breath.q, rate);
    std::vector<f64> band(timing.total);
    f64 energy = 0;
    for (f64& value : band) {
        value = filter(noise.swing());
        energy += value * value;
    }
    // The loop's end fades, at constant power, into what came before the loop, so that it leads into its
    // start.
    const std::size_t fade = std::min(timing.loop / 2, timing.head);
    for (std::size_t i = 0; i < fade; ++i) {
        const f64 turn = i * (pi / 2) / fade;
        f64& value = band[timing.total - fade + i];
        value = std::sin(turn) * band[timing.head - fade + i] + std::cos(turn) * value;
    }
    // The floor avoids a division by zero when the band is silent.
    const f64 scale = breath.level / std::max(std::sqrt(energy / timing.total), 1e-9);
    const f64 onset = std::exp(-1 / (rate * 0.03));
    f64 missing = 1;
    for (std::size_t i = 0; i < band.size(); ++i, missing *= onset) out[i] += band[i] * scale * (1 - missing);
}

} // namespace

Wave render(const Recipe& recipe, const Drive& drive) {
    const Timing timing(recipe);
    Wave wave{{}, timing.head, timing.total};
    if (drive.curve) {
        wave.samples = render_driven(recipe, timing, drive);
    } else {
        wave.samples.resize(timing.total);
        add_partials(wave.samples, recipe, timing, 1);
    }
    // Bursts draw first, so a change to one also changes the noise of the breaths.
    Noise noise(recipe.seed);
    for (const Burst& burst : recipe.bursts)
        add_burst(wave.samples, burst, recipe.sample_rate, timing.settle_s, noise);
    for (const Breath& breath : recipe.breaths)
        add_breath(wave.samples, breath, recipe.sample_rate, timing, noise);
    return wave;
}

// For positive amplitudes, the highest peak the partials could reach if all crested at once.
f64 sum_of_amplitudes(const std::vector<Partial>& partials) {
    return std::accumulate(partials.begin(), partials.end(), 0.0,
                           [](f64 sum, const Partial& p) { return sum + p.amplitude; });
}

// Adds powers, not amplitudes: two partials of amplitude 1 give 1, where their sum is 2.
f64 mean_level(const std::vector<Partial>& partials) {
    return std::sqrt(std::accumulate(partials.begin(), partials.end(), 0.0, [](f64 sum, const Partial& p) {
        return sum + p.amplitude * p.amplitude / 2;
    }));
}

} // namespace zorv::bank
