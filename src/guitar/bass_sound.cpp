#include "guitar/bass_sound.hpp"

#include "guitar/bass_pitch.hpp"

#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

namespace zorv {

namespace {

constexpr std::size_t size = 1024;

f64 window(std::size_t i, std::size_t length) {
    return 0.25 + 0.75 * std::sin(std::numbers::pi * (static_cast<f64>(i) + 0.5) / static_cast<f64>(length));
}
f64 energy(std::span<const f64> samples) {
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
}

/// How a ringing sound goes on: linear prediction by Burg's method, which never grows. It takes this many
/// terms to tell the partials of four strings apart.
std::vector<f64> continued(std::span<const f64> past, std::size_t count) {
    const std::size_t order = std::min<std::size_t>(340, past.size() / 2);
    std::vector<f64> ahead(past.begin(), past.end()), behind = ahead; // errors of both directions
    std::vector<f64> terms{1}, last;
    f64 power = 2 * energy(past) + 1e-20;
    const f64 least = 1e-9 * power; // what is foreseen exactly leaves nothing but rounding
    for (std::size_t m = 1; m <= order; ++m) {
        const std::size_t length = past.size() - m;
        f64 *const a = &ahead[m], *const b = behind.data();
        power -= a[-1] * a[-1] + b[length] * b[length];
        power = std::max(power, least);
        const f64 reflection =
            std::clamp(-2 * std::transform_reduce(a, a + length, b, 0.0) / power, -1.0, 1.0);
        for (std::size_t i = 0; i < length; ++i) {
            const f64 old = a[i];
            a[i] += reflection * b[i];
            b[i] += reflection * old;
        }
        power *= 1 - reflection * reflection;
        terms.push_back(0);
        last = terms;
        for (std::size_t i = 1; i <= m; ++i) terms[i] += reflection * last[m - i];
    }
    std::ranges::reverse(terms);
    std::vector<f64> sound(past.end() - static_cast<std::ptrdiff_t>(order), past.end());
    sound.reserve(order + count);
    for (std::size_t n = 0; n < count; ++n)
        sound.push_back(-std::transform_reduce(terms.begin(), terms.end() - 1, &sound[n], 0.0));
    sound.erase(sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(order));
    return sound;
}

} // namespace

bool BassPluck::measure(const ThinnedSignal& sound, const PluckRecord& pluck, f64 lowest_hz) {
    constexpr f64 least_ms = 20, most_ms = 150, sure_ms = 70;
    rate = sound.rate();
    const auto count = [&](f64 ms) { return static_cast<u64>(ms * rate / 1000); };
    const u64 begin = sound.position_of(pluck.released) + count(1);
    if (sound.end() < begin + count(least_ms)) return false;
    const auto now = sound.between(begin, begin + count(most_ms));
    samples.assign(now.begin(), now.end());
    if (std::exchange(touched_, pluck.touched) != pluck.touched) foresee(sound, pluck);
    remove(std::span(foreseen_).subspan(begin - foreseen_from_, samples.size()));
    const std::span all(samples);
    const std::size_t sure = std::min(samples.size(), count(sure_ms));
    share = energy(all.first(sure)) / std::max(energy(now.first(sure)), 1e-14);
    const std::size_t third = samples.size() / 3;
    fall_db = level_db(all.first(third)) - level_db(all.last(third));
    pitch = bass_pitch(samples, rate, lowest_hz);
    return true;
}

/// What would sound without the pluck.
void BassPluck::foresee(const ThinnedSignal& sound, const PluckRecord& pluck) {
    constexpr f64 unnoticed_ms = 15, calming_ms = 8, least_ms = 60, most_ms = 300, foreseen_ms = 220;
    constexpr f64 disturbed_ms = 150; // better than too little
    const auto count = [&](f64 ms) { return static_cast<u64>(ms * sound.rate() / 1000); };
    const u64 touched = sound.position_of(pluck.touched);
    foreseen_from_ = touched - std::min(touched, count(unnoticed_ms)); // a soft pluck begins earlier
    const auto before = [&](f64 ms) { return foreseen_from_ - std::min(foreseen_from_, count(ms)); };
    u64 since = std::max(sound.position_of(pluck.undisturbed_since) + count(calming_ms), before(most_ms));
    if (since > before(least_ms)) since = before(disturbed_ms);
    foreseen_ = continued(sound.between(since, foreseen_from_), count(foreseen_ms));
}

/// An old note may also fade, even at once, but neither turn nor grow.
void BassPluck::remove(std::span<const f64> old) {
    const std::size_t length = samples.size();
    const auto transform = [&](std::span<const f64> part, std::vector<std::complex<f64>>& spectrum) {
        windowed_.resize(length);
        for (std::size_t i = 0; i < length; ++i) windowed_[i] = part[i] * window(i, length);
        const auto bins = transform_(windowed_);
        spectrum.assign(bins.begin(), bins.end());
    };
    transform(samples, now_);
    transform(old, old_);

    // Back to samples, with the transform that there is: that of an even and of an odd row.
    real_.assign(size, 0);
    imaginary_.assign(size, 0);
    for (std::size_t k = 1; k < size / 2; ++k) {
        const std::complex<f64> old_bin = old_[k];
        const f64 still = (now_[k] * std::conj(old_bin)).real() / std::max(std::norm(old_bin), 1e-30);
        const std::complex<f64> left = now_[k] - std::clamp(still, 0.0, 1.0) * old_bin;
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
