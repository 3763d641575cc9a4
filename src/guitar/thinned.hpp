#pragma once
// The last second of a signal with fewer samples: what the pitches of strings need, and no more.

#include "base/biquad.hpp"

#include <span>
#include <vector>

namespace zorv {

class ThinnedSignal {
public:
    /// Keeps one of `every` samples, and nothing above `highest_hz`.
    ThinnedSignal(f64 highest_hz, std::size_t every);

    void push(std::span<const f64> samples);

    f64 rate() const { return rate_; }
    /// How many values there have ever been. A position is such a number.
    u64 end() const { return end_; }
    u64 position_of(u64 input_sample) const { return input_sample / every_; }
    /// From one position to another, as far as it is kept. Valid until the next push.
    std::span<const f64> between(u64 begin, u64 end) const;

private:
    const std::size_t every_, kept_;
    const f64 rate_;
    Biquad first_, second_; // together a Butterworth filter of the fourth order
    std::size_t phase_ = 0;
    std::vector<f64> values_; // the newest at the back
    u64 end_ = 0;
};

} // namespace zorv
