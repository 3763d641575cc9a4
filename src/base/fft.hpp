#pragma once
// The spectrum of real samples. A plan is made once for its size and used by one thread.

#include "base/types.hpp"

#include <complex>
#include <span>
#include <vector>

namespace zorv {

class RealFft {
public:
    /// `size` is a power of two, at least 4.
    explicit RealFft(std::size_t size);

    /// Bins 0 to size / 2, not normalised, valid until the next call. Samples that are missing count as 0.
    std::span<const std::complex<f64>> operator()(std::span<const f64> samples);

private:
    using Complex = std::complex<f64>;

    const std::size_t size_;
    std::vector<Complex> turns_; // of the whole circle
    std::vector<Complex> data_, spare_;
};

} // namespace zorv
