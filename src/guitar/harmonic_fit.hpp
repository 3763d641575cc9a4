#pragma once
// How much of a stretch of sound is made of the partials of given notes.

#include "base/types.hpp"

#include <complex>
#include <span>
#include <vector>

namespace zorv {

class HarmonicFit {
public:
    static constexpr f64 highest_hz = 850; // partials up to there are told apart

    HarmonicFit(std::span<const f64> samples, f64 rate);

    /// The share of the energy, 0 to 1, that these fundamentals and their partials explain together.
    f64 explained_by(std::span<const f64> fundamentals_hz);

private:
    /// What the samples have of one frequency, and the angles that every comparison with another one needs.
    struct Partial {
        f64 hz;
        std::complex<f64> content;
        std::complex<f64> half_step, half_turns; // over one sample, and over all
    };
    const Partial& partial(f64 hz);
    f64 overlap(std::complex<f64> half_step, std::complex<f64> half_turns) const;

    const f64 size_, rate_;
    const std::complex<f64> slope_; // of the window, over half a sample
    std::vector<f64> weighted_;
    f64 energy_ = 0;
    std::vector<Partial> partials_; // measured so far
};

} // namespace zorv
