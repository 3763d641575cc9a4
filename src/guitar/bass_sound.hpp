#pragma once
// What a pluck on a bass sounds like without the strings that rang before.

#include "base/fft.hpp"
#include "guitar/onsets.hpp"

#include <complex>

namespace zorv {

class BassPluck {
public:
    /// False when there is too little sound yet.
    bool measure(const ThinnedSignal& sound, const PluckRecord& pluck, f64 lowest_hz);

    std::vector<f64> samples;
    f64 rate = 0;
    f64 share = 1;   // of the whole sound, at first: what is foreseen strays with time
    f64 fall_db = 0; // from its beginning to its end
    std::optional<PitchEstimate> pitch;

private:
    void foresee(const ThinnedSignal& sound, const PluckRecord& pluck);
    void remove(std::span<const f64> old);

    std::optional<u64> touched_; // the pluck that the following is for
    std::vector<f64> foreseen_;  // how the strings that rang before would go on
    u64 foreseen_from_ = 0;

    RealFft transform_{1024};
    std::vector<std::complex<f64>> now_, old_;
    std::vector<f64> windowed_, real_, imaginary_;
};

} // namespace zorv
