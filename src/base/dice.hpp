#pragma once
// Chance that repeats. Composed pieces, computer rivals and weekly races are made anew from a stored seed, so
// every draw here is frozen: the same seed gives the same values on every machine and in every version.
// Never draw with std::uniform_*, std::normal_distribution or std::shuffle; each library has its own.

#include "base/types.hpp"

#include <array>
#include <cstddef>
#include <initializer_list>
#include <span>

namespace zorv {

/// A ChaCha generator of 12 rounds. Each draw takes one 64-bit word, unless it says otherwise.
class Dice {
public:
    explicit Dice(u64 seed);

    u64 word();
    /// 0 to n - 1, also for n = 1; n must not be 0.
    u64 below(u64 n);
    /// True with this probability. Certainty (1) draws nothing, impossibility (0) does.
    bool chance(f64 probability);
    f64 unit(); // from 0 up to but not 1
    f64 real(f64 low, f64 high) { return low + (high - low) * unit(); }
    f64 real_closed(f64 low, f64 high); // `high` is among the values
    /// An index, drawn by its weight; their sum must be above 0.
    std::size_t weighted(std::span<const f64> weights);
    /// One element of a list that has any.
    const auto& pick(const auto& list) { return list[below(std::size(list))]; }

private:
    void refill();

    std::array<u32, 16> state_;
    std::array<u64, 8> block_;
    std::size_t used_ = 8;
};

/// Folds several values into one seed.
u64 mix_seeds(std::initializer_list<u64> values);

} // namespace zorv
