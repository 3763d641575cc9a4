#include "guitar/harmonic_fit.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace zorv {

namespace {

using Complex = std::complex<f64>;

constexpr std::size_t most_partials = 48;

Complex times(Complex a, Complex b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

using Matrix = std::array<std::array<f64, most_partials>, most_partials>;

/// The energy of the projection on `size` vectors, given their products with each other and with the signal.
/// Works in place, by Cholesky's decomposition.
f64 projected_energy(Matrix& products, std::array<f64, most_partials>& content, std::size_t size) {
    f64 energy = 0;
    for (std::size_t i = 0; i < size; ++i) {
        for (std::size_t j = 0; j <= i; ++j) {
            f64 rest = products[i][j];
            for (std::size_t k = 0; k < j; ++k) rest -= products[i][k] * products[j][k];
            products[i][j] = i == j ? std::sqrt(std::max(rest, 1e-12)) : rest / products[j][j];
        }
        for (std::size_t k = 0; k < i; ++k) content[i] -= products[i][k] * content[k];
        content[i] /= products[i][i];
        energy += content[i] * content[i];
    }
    return energy;
}

} // namespace

HarmonicFit::HarmonicFit(std::span<const f64> samples, f64 rate)
    : size_(static_cast<f64>(samples.size())), rate_(rate),
      slope_(std::polar(1.0, std::numbers::pi / size_ / 2)), weighted_(samples.begin(), samples.end()) {
    for (std::size_t k = 0; k < samples.size(); ++k) {
        const f64 weight = 0.25 + 0.75 * std::sin(std::numbers::pi * (static_cast<f64>(k) + 0.5) / size_);
        energy_ += weight * weight * samples[k] * samples[k];
        weighted_[k] *= weight * weight;
    }
    partials_.reserve(256);
}

const HarmonicFit::Partial& HarmonicFit::partial(f64 hz) {
    const auto known = std::ranges::find(partials_, hz, &Partial::hz);
    if (known != partials_.end()) return *known;
    const f64 step = 2 * std::numbers::pi * hz / rate_;
    const Complex turn = std::polar(1.0, -step);
    Complex at = std::polar(1.0, step * (size_ - 1) / 2), content = 0; // phases count from the middle
    for (const f64 sample : weighted_) {
        content += sample * at;
        at = times(at, turn);
    }
    return partials_.emplace_back(hz, content, std::polar(1.0, step / 2), std::polar(1.0, step / 2 * size_));
}

/// The squared window, summed over a cosine that turns by these angles: five geometric series, for the
/// window is made of a constant and two slow cosines.
f64 HarmonicFit::overlap(Complex half_step, Complex half_turns) const {
    const auto quotient = [&](f64 above, f64 below) {
        return std::abs(below) < 1e-12 ? size_ : above / below;
    };
    const Complex twice = times(slope_, slope_);
    const f64 sine = half_turns.imag(), cosine = half_turns.real();
    return 0.34375 * quotient(sine, half_step.imag()) +
           0.1875 * (quotient(cosine, times(half_step, slope_).imag()) +
                     quotient(-cosine, times(half_step, std::conj(slope_)).imag())) +
           0.140625 * (quotient(-sine, times(half_step, twice).imag()) +
                       quotient(-sine, times(half_step, std::conj(twice)).imag()));
}

f64 HarmonicFit::explained_by(std::span<const f64> fundamentals_hz) {
    std::array<Partial, most_partials> used;
    std::size_t count = 0;
    for (const f64& fundamental : fundamentals_hz) {
        // A low string alone may be mostly its upper partials. Those of more notes would explain anything.
        const int most = &fundamental == fundamentals_hz.data() ? 16 : 6;
        for (int h = 1; h <= most && count < most_partials; ++h) {
            const f64 hz = fundamental * h * (1 + 0.00005 * h * h); // strings are stiff
            if (hz > highest_hz) break;
            used[count++] = partial(hz);
        }
    }
    if (size_ < 8 || count == 0 || energy_ < 1e-14) return 0;

    // Seen from the middle, cosines and sines have nothing in common: two small systems instead of a large
    // one.
    Matrix cosines, sines;
    std::array<f64, most_partials> even, odd;
    const f64 loading = 0.002 * size_;
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t j = 0; j <= i; ++j) {
            const f64 apart = overlap(times(used[i].half_step, std::conj(used[j].half_step)),
                                      times(used[i].half_turns, std::conj(used[j].half_turns)));
            const f64 together = overlap(times(used[i].half_step, used[j].half_step),
                                         times(used[i].half_turns, used[j].half_turns));
            cosines[i][j] = (apart + together) / 2;
            sines[i][j] = (apart - together) / 2;
        }
        cosines[i][i] += loading;
        sines[i][i] += loading;
        even[i] = used[i].content.real();
        odd[i] = used[i].content.imag();
    }
    const f64 explained = projected_energy(cosines, even, count) + projected_energy(sines, odd, count);
    return std::clamp(explained / energy_, 0.0, 1.0);
}

} // namespace zorv
