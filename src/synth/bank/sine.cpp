#include "synth/bank/sine.hpp"

#include <array>
#include <cmath>
#include <cstring>

namespace zorv::bank {

namespace {

// Eight samples in a row are computed together, each a rotating pointer that turns by eight steps at a time.
// The compiler has no licence to reorder sums, so the lanes are written out.
using Pair = f64 __attribute__((vector_size(16)));
constexpr int pairs = 4, width = 2 * pairs;

using Lanes = std::array<Pair, pairs>;

/// `shape(i, sine)` makes of pair i what is added; it is called for every pair in turn.
template <class Shape> void add_turning(std::span<f64> out, Sine sine, f64 decay, Shape&& shape) {
    Lanes x, y;
    for (std::size_t i = 0; i < width; ++i) {
        const f64 radius = sine.amplitude * std::pow(decay, i), angle = sine.phase + i * sine.step;
        x[i / 2][i % 2] = radius * std::cos(angle);
        y[i / 2][i % 2] = radius * std::sin(angle);
    }
    const f64 shrink = std::pow(decay, width);
    const f64 turn_x = shrink * std::cos(width * sine.step), turn_y = shrink * std::sin(width * sine.step);

    std::size_t at = 0;
    for (; at + width <= out.size(); at += width)
#pragma GCC unroll 4 // else the lanes go through memory, at twice the time
        for (int i = 0; i < pairs; ++i) {
            f64* const samples = &out[at + 2 * i];
            Pair sum;
            std::memcpy(&sum, samples, sizeof sum);
            sum += shape(i, y[i]);
            std::memcpy(samples, &sum, sizeof sum);
            const Pair turned = x[i] * turn_x - y[i] * turn_y;
            y[i] = x[i] * turn_y + y[i] * turn_x;
            x[i] = turned;
        }
    for (int i = 0; i < pairs; ++i) y[i] = shape(i, y[i]);
    for (std::size_t i = 0; at < out.size(); ++i) out[at++] += y[i / 2][i % 2];
}

} // namespace

void add_steady(std::span<f64> out, Sine sine) {
    add_turning(out, sine, 1, [](int, Pair y) { return y; });
}

void add_struck(std::span<f64> out, Sine sine, f64 decay, f64 onset) {
    Lanes missing;
    for (std::size_t i = 0; i < width; ++i) missing[i / 2][i % 2] = std::pow(onset, i);
    const f64 step = std::pow(onset, width);
    add_turning(out, sine, decay, [&](int i, Pair y) {
        const Pair swollen = y - y * missing[i];
        missing[i] *= step;
        return swollen;
    });
}

} // namespace zorv::bank
