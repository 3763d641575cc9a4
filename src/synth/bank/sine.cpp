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

struct Lanes {
    std::array<Pair, pairs> pair;
    f64& operator[](std::size_t i) { return reinterpret_cast<f64*>(pair.data())[i]; }
};

/// `level(i)`: the samples' scale at pair i, asked once for every eight samples.
template <class Level> void add_turning(std::span<f64> out, Sine sine, f64 decay, Level&& level) {
    Lanes x, y;
    for (std::size_t i = 0; i < width; ++i) {
        const f64 radius = sine.amplitude * std::pow(decay, i), angle = sine.phase + i * sine.step;
        x[i] = radius * std::cos(angle);
        y[i] = radius * std::sin(angle);
    }
    const f64 shrink = std::pow(decay, width);
    const f64 turn_x = shrink * std::cos(width * sine.step), turn_y = shrink * std::sin(width * sine.step);

    std::size_t at = 0;
    for (; at + width <= out.size(); at += width)
        for (int i = 0; i < pairs; ++i) {
            f64* const samples = &out[at + 2 * i];
            Pair sum;
            std::memcpy(&sum, samples, sizeof sum);
            sum += level(i, y.pair[i]);
            std::memcpy(samples, &sum, sizeof sum);
            const Pair turned = x.pair[i] * turn_x - y.pair[i] * turn_y;
            y.pair[i] = x.pair[i] * turn_y + y.pair[i] * turn_x;
            x.pair[i] = turned;
        }
    for (int i = 0; i < pairs; ++i) y.pair[i] = level(i, y.pair[i]);
    for (std::size_t i = 0; at < out.size(); ++i) out[at++] += y[i];
}

} // namespace

void add_steady(std::span<f64> out, Sine sine) {
    add_turning(out, sine, 1, [](int, Pair y) { return y; });
}

void add_struck(std::span<f64> out, Sine sine, f64 decay, f64 onset) {
    Lanes missing;
    for (std::size_t i = 0; i < width; ++i) missing[i] = std::pow(onset, i);
    const f64 step = std::pow(onset, width);
    add_turning(out, sine, decay, [&](int i, Pair y) {
        const Pair swollen = y - y * missing.pair[i];
        missing.pair[i] *= step;
        return swollen;
    });
}

} // namespace zorv::bank
