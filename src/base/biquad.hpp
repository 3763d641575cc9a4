#pragma once
// Second-order filters, as the audio EQ cookbook designs them. A filter keeps its state from sample to
// sample:
//
//     auto rumble_filter = Biquad::high_pass(85, 0.7, sample_rate);
//     for (f64& x : samples) x = rumble_filter(x);

#include "base/types.hpp"

namespace zorv {

class Biquad {
public:
    // A corner above 0.49 of the sample rate is held there.
    static Biquad low_pass(f64 hz, f64 q, f64 sample_rate);
    static Biquad high_pass(f64 hz, f64 q, f64 sample_rate);
    /// Its peak lets the signal through unchanged.
    static Biquad band_pass(f64 hz, f64 q, f64 sample_rate);
    static Biquad high_shelf(f64 hz, f64 gain_db, f64 sample_rate);

    f64 operator()(f64 x) {
        const f64 y = b0_ * x + z1_;
        z1_ = b1_ * x - a1_ * y + z2_;
        z2_ = b2_ * x - a2_ * y;
        return y;
    }

private:
    Biquad(f64 b0, f64 b1, f64 b2, f64 a0, f64 a1, f64 a2)
        : b0_(b0 / a0), b1_(b1 / a0), b2_(b2 / a0), a1_(a1 / a0), a2_(a2 / a0) {}

    f64 b0_, b1_, b2_, a1_, a2_;
    f64 z1_ = 0, z2_ = 0;
};

} // namespace zorv
