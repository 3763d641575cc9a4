/*
 * Computes the coefficients of second-order filters. The factories take the cosine and sine of the
 * corner's angle from Corner and hand six values to the constructor, which divides the others by
 * the fourth.
 */
#include "base/biquad.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zorv {

namespace {
struct Corner {
    f64 cosine, sine;
    Corner(f64 hz, f64 sample_rate) {
        // The limit keeps the angle below pi, so the sine stays above 0: at 48000 samples a
        // second, 30000 Hz becomes 23520 Hz, an angle of 0.98 pi.
        const f64 w = 2 * std::numbers::pi * std::min(hz, 0.49 * sample_rate) / sample_rate;
        cosine = std::cos(w);
        sine = std::sin(w);
    }
};
} // namespace

Biquad Biquad::low_pass(f64 hz, f64 q, f64 sample_rate) {
    const Corner c(hz, sample_rate);
    const f64 alpha = c.sine / (2 * q), b = 1 - c.cosine;
    return {b / 2, b, b / 2, 1 + alpha, -2 * c.cosine, 1 - alpha};
}

Biquad Biquad::high_pass(f64 hz, f64 q, f64 sample_rate) {
    const Corner c(hz, sample_rate);
    const f64 alpha = c.sine / (2 * q), b = 1 + c.cosine;
    return {b / 2, -b, b / 2, 1 + alpha, -2 * c.cosine, 1 - alpha};
}

Biquad Biquad::band_pass(f64 hz, f64 q, f64 sample_rate) {
    const Corner c(hz, sample_rate);
    const f64 alpha = c.sine / (2 * q);
    return {alpha, 0, -alpha, 1 + alpha, -2 * c.cosine, 1 - alpha};
}

Biquad Biquad::high_shelf(f64 hz, f64 gain_db, f64 sample_rate) {
    const Corner c(hz, sample_rate);
    // Halving the decibels gives the root of the gain, as the shelf reaches a * a at the top: 6 dB
    // make a about 1.41 and the gain about 2.
    const f64 a = std::pow(10, gain_db / 40), more = a + 1, less = a - 1;
    const f64 slope = std::sqrt(2 * a) * c.sine; // a shelf slope of 1
    return {a * (more + less * c.cosine + slope), -2 * a * (less + more * c.cosine),
            a * (more + less * c.cosine - slope), more - less * c.cosine + slope,
            2 * (less - more * c.cosine),         more - less * c.cosine - slope};
}

} // namespace zorv
