#include "guitar/test_pluck.hpp"

#include "base/numbers.hpp"
#include "base/random.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace zorv {

namespace {

constexpr u64 golden = 0x9e3779b97f4a7c15;

/// One period of sound to start with: mostly the fundamental, and some noise that follows the seed.
std::vector<f64> excitation(std::size_t size, f64 period, f64 noise_pole, u64 seed) {
    std::vector<f64> line(size);
    u64 state = seed ^ golden;
    f64 noise = 0;
    for (std::size_t i = 0; i < size; ++i) {
        const f64 uniform = static_cast<f64>(mix64(state += golden) >> 11) * 0x1p-53 * 2 - 1;
        noise = noise * noise_pole + uniform * (1 - noise_pole);
        line[i] = 0.35 * std::sin(2 * std::numbers::pi * static_cast<f64>(i) / period) + noise;
    }
    const f64 mean = std::accumulate(line.begin(), line.end(), 0.0) / static_cast<f64>(size);
    for (f64& value : line) value -= mean;
    return line;
}

void level(std::vector<f32>& samples) {
    f64 sum = 0;
    f32 peak = 0;
    for (const f32 sample : samples) {
        sum += static_cast<f64>(sample) * sample;
        peak = std::max(peak, std::abs(sample));
    }
    const f32 rms = static_cast<f32>(std::sqrt(sum / static_cast<f64>(samples.size())));
    if (rms <= 1e-6f || peak <= 1e-6f) return;
    const f32 gain = std::min(0.85f / peak, 0.22f / rms);
    for (f32& sample : samples) sample *= gain;
}

} // namespace

std::vector<f32> render_test_pluck(f64 frequency_hz, f64 duration_s, f32 sample_rate, f32 brightness,
                                   u64 seed) {
    const auto usable = [](f64 value) { return std::isfinite(value) && value > 0; };
    if (!usable(frequency_hz) || !usable(duration_s) || !usable(sample_rate)) return {};
    const f64 rate = sample_rate, bright = std::clamp(brightness, 0.0f, 1.0f);
    const f64 blend = 0.5 - 0.35 * bright;
    const f64 period = std::max(std::max(rate / frequency_hz, 3.0) - blend, 2.0);
    std::vector<f64> line =
        excitation(saturate<std::size_t>(std::max(period - 0.5, 2.0)), period, 0.96 - 0.08 * bright, seed);
    const f64 fraction = std::clamp(period - static_cast<f64>(line.size()), 0.5, 1.5);
    const f64 all_pass = (1 - fraction) / (1 + fraction);
    const f64 kept = std::pow(0.001, 1 / (2.4 * rate)); // it fades by 60 dB in 2.4 seconds

    std::vector<f32> samples(std::max<std::size_t>(round_to<std::size_t>(duration_s * rate), 1));
    f64 last = 0, last_filtered = 0, output = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        f64& place = line[i % line.size()];
        const f64 filtered = kept * (blend * last + (1 - blend) * place);
        output = last_filtered + all_pass * filtered - all_pass * output;
        last = std::exchange(place, output);
        last_filtered = filtered;
        samples[i] = static_cast<f32>(output);
    }
    level(samples);
    return samples;
}

} // namespace zorv
