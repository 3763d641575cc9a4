#include "base/numbers.hpp"

#include <bit>

namespace zorv {

bool total_less(f64 a, f64 b) {
    // Flipping the magnitude bits of negative values makes the bit patterns order like the numbers.
    const auto key = [](f64 value) {
        const auto bits = std::bit_cast<i64>(value);
        return bits < 0 ? bits ^ std::numeric_limits<i64>::max() : bits;
    };
    return key(a) < key(b);
}

} // namespace zorv
