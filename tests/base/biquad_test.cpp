/*
 * Measures a filter by running a sine wave through it at 48000 samples per second and setting the
 * power that comes out against the power that went in. Each case gives a tone and the level
 * expected there, within 0.1 dB.
 */
#include "base/biquad.hpp"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

using namespace zorv;

/// What the filter does to the level of a steady tone.
static f64 gain_db(Biquad filter, f64 hz) {
    f64 in = 0, out = 0;
    for (int i = 0; i < 96000; ++i) {
        const f64 x = std::sin(2 * std::numbers::pi * hz * i / 48000), y = filter(x);
        if (i < 48000) continue; // settling
        in += x * x;
        out += y * y;
    }
    // Both are sums of squares, hence 10 and not 20: half the power gives -3.01 dB.
    return 10 * std::log10(out / in);
}

TEST(Biquad, PassesAndStopsWhatItsNameSays) {
    // With this q the corner itself lies at 20 * log10(0.7071) = -3.01 dB.
    const f64 q = std::sqrt(0.5);
    const struct {
        Biquad filter;
        f64 hz, db;
    } cases[] = {
        {Biquad::low_pass(1000, q, 48000), 100, 0},       {Biquad::low_pass(1000, q, 48000), 1000, -3.01},
        {Biquad::low_pass(1000, q, 48000), 4000, -24.46}, {Biquad::high_pass(1000, q, 48000), 8000, 0},
        {Biquad::high_pass(1000, q, 48000), 1000, -3.01}, {Biquad::high_pass(1000, q, 48000), 100, -40},
        {Biquad::band_pass(1000, 2, 48000), 1000, 0},     {Biquad::band_pass(1000, 2, 48000), 100, -25.9},
        {Biquad::high_shelf(1500, 4, 48000), 100, 0},     {Biquad::high_shelf(1500, 4, 48000), 1500, 2},
        {Biquad::high_shelf(1500, 4, 48000), 15000, 4},   {Biquad::low_pass(90000, 0.7, 48000), 1000, 0},
    };
    for (const auto& c : cases) EXPECT_NEAR(gain_db(c.filter, c.hz), c.db, 0.1) << c.hz << " Hz";
}
