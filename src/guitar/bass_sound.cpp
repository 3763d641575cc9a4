#include "guitar/bass_sound.hpp"

#include "guitar/bass_pitch.hpp"

#include <cmath>
#include <numbers>
#include <numeric>

namespace zorv {

namespace {

constexpr std::size_t size = 1024;

f64 window(std::size_t i, std::size_t length) {
    return 0.25 + 0.75 * std::sin(std::numbers::pi * (static_cast<f64>(i) + 0.5) / static_cast<f64>(length));
}
f64 energy(std::span<const f64> samples) {
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
}

} // namespace

bool BassPluck::measure(const ThinnedSignal& sound, const PluckRecord& pluck, f64 lowest_hz) {
    constexpr f64 least_ms = 20, resolving_ms = 40, most_ms = 150;
    const auto count = [&](f64 ms) { return static_cast<u64>(ms * sound.rate() / 1000); };
    const auto stretches =
        Stretches::around(pluck, sound, count(least_ms), count(resolving_ms), count(most_ms));
    if (!stretches) return false;
    rate = sound.rate();
    foresees = stretches->foresees;
    const auto now = stretches->sound(sound, 0);
    samples.assign(now.begin(), now.end());
    share = 1;
    if (foresees) {
        remove_the_old(sound, *stretches);
        share = energy(samples) / std::max(energy(now), 1e-14);
    }
    const std::span all(samples);
    const std::size_t third = samples.size() / 3;
    fall_db = level_db(all.first(third)) - level_db(all.last(third));
    pitch = bass_pitch(samples, rate, lowest_hz);
    return true;
}

void BassPluck::remove_the_old(const ThinnedSignal& sound, const Stretches& stretches) {
    const std::size_t length = samples.size();
    const auto transform = [&](u64 steps_back, std::vector<std::complex<f64>>& spectrum) {
        const auto part = stretches.sound(sound, steps_back);
        windowed_.resize(length);
        for (std::size_t i = 0; i < length; ++i) windowed_[i] = part[i] * window(i, length);
        const auto bins = transform_(windowed_);
        spectrum.assign(bins.begin(), bins.end());
    };
    transform(0, now_);
    transform(1, then_);
    transform(2, earlier_);

    // Back to samples, with the transform that there is: that of an even and of an odd row.
    real_.assign(size, 0);
    imaginary_.assign(size, 0);
    for (std::size_t k = 1; k < size / 2; ++k) {
        const std::complex<f64> left = unforeseen(now_[k], then_[k], earlier_[k]);
        real_[k] = real_[size - k] = left.real();
        imaginary_[k] = left.imag();
        imaginary_[size - k] = -left.imag();
    }
    const auto even = transform_(real_);
    for (std::size_t i = 0; i < length; ++i) samples[i] = even[i].real();
    const auto odd = transform_(imaginary_);
    for (std::size_t i = 0; i < length; ++i)
        samples[i] = (samples[i] + odd[i].imag()) / size / window(i, length);
}

} // namespace zorv
