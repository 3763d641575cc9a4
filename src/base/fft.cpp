#include "base/fft.hpp"

#include <algorithm>
#include <numbers>

namespace zorv {

namespace {

using Complex = std::complex<f64>;

/// The operator of std::complex looks for infinities, which takes longer than the product.
Complex times(Complex a, Complex b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}
Complex times_i(Complex a) { return {-a.imag(), a.real()}; }

/// One pass of Stockham's transform, which sorts as it goes: `stride` transforms of `size` become four times
/// as many of a quarter. `turns` holds `circle` steps around the circle.
void quarter(const Complex* from, Complex* to, std::size_t size, std::size_t stride, const Complex* turns,
             std::size_t circle) {
    const std::size_t part = size / 4 * stride;
    for (std::size_t p = 0; p < size / 4; ++p) {
        const std::size_t turn = p * (circle / size);
        const Complex w1 = turns[turn], w2 = turns[2 * turn], w3 = turns[3 * turn];
        const Complex* in = from + p * stride;
        Complex* out = to + 4 * p * stride;
        for (std::size_t q = 0; q < stride; ++q) {
            const Complex a = in[q], b = in[q + part], c = in[q + 2 * part], d = in[q + 3 * part];
            const Complex even = a + c, odd = a - c, sum = b + d, turned = times_i(b - d);
            out[q] = even + sum;
            out[q + stride] = times(w1, odd - turned);
            out[q + 2 * stride] = times(w2, even - sum);
            out[q + 3 * stride] = times(w3, odd + turned);
        }
    }
}

} // namespace

RealFft::RealFft(std::size_t size) : size_(size), turns_(size), data_(size / 2 + 1), spare_(size / 2 + 1) {
    for (std::size_t i = 0; i < size; ++i)
        turns_[i] = std::polar(1.0, -2 * std::numbers::pi * static_cast<f64>(i) / static_cast<f64>(size));
}

std::span<const Complex> RealFft::operator()(std::span<const f64> samples) {
    // Pairs of samples pass as complex numbers through a transform of half the size.
    const std::size_t half = size_ / 2, used = std::min(samples.size(), size_);
    for (std::size_t i = 0; i < half; ++i)
        data_[i] = {2 * i < used ? samples[2 * i] : 0, 2 * i + 1 < used ? samples[2 * i + 1] : 0};

    std::size_t size = half, stride = 1;
    for (; size >= 4; size /= 4, stride *= 4) {
        quarter(data_.data(), spare_.data(), size, stride, turns_.data(), size_);
        data_.swap(spare_);
    }
    if (size == 2) {
        for (std::size_t q = 0; q < stride; ++q) {
            spare_[q] = data_[q] + data_[q + stride];
            spare_[q + stride] = data_[q] - data_[q + stride];
        }
        data_.swap(spare_);
    }

    data_[half] = data_[0];
    for (std::size_t k = 0; k <= half / 2; ++k) {
        const Complex a = data_[k], b = std::conj(data_[half - k]);
        const Complex even = 0.5 * (a + b), odd = times(turns_[k], -0.5 * times_i(a - b));
        data_[k] = even + odd;
        data_[half - k] = std::conj(even - odd);
    }
    return data_;
}

} // namespace zorv
