#pragma once
// The last few of a row of values, and what they have in common.

#include "base/types.hpp"

#include <algorithm>
#include <array>
#include <span>

namespace zorv {

template <std::size_t most> class Recent {
public:
    void push(f64 value) {
        if (size_ == most)
            std::shift_left(values_.begin(), values_.end(), 1);
        else
            ++size_;
        values_[size_ - 1] = value;
    }
    std::size_t size() const { return size_; }

    // Oldest first.
    std::span<const f64> all() const { return {values_.data(), size_}; }
    std::span<const f64> newest(std::size_t count) const { return all().last(std::min(count, size_)); }

private:
    std::array<f64, most> values_{};
    std::size_t size_ = 0;
};

// `otherwise` when there are none.
inline f64 lowest(std::span<const f64> values, f64 otherwise) {
    return values.empty() ? otherwise : std::ranges::min(values);
}
inline f64 highest(std::span<const f64> values, f64 otherwise) {
    return values.empty() ? otherwise : std::ranges::max(values);
}
/// The value at this place when they are sorted. At most 24 values.
inline f64 ranked(std::span<const f64> values, std::size_t place) {
    std::array<f64, 24> sorted;
    const auto end = std::ranges::copy(values, sorted.begin()).out;
    std::ranges::nth_element(sorted.begin(), sorted.begin() + static_cast<std::ptrdiff_t>(place), end);
    return sorted[place];
}

} // namespace zorv
