#pragma once
// Conversions that are defined for every input. A plain cast of an out-of-range float is not.

#include "base/types.hpp"

#include <charconv>
#include <cmath>
#include <concepts>
#include <limits>
#include <optional>
#include <string_view>
#include <utility>

namespace zorv {

/// Drops the fraction; values beyond T's range give its nearest limit, not-a-number gives 0.
template <std::integral T> constexpr T saturate(std::floating_point auto value) {
    using Float = decltype(value);
    if (value != value) return 0;
    // The limit itself may round up to a value that T does not hold, hence >= and not >.
    if (value >= static_cast<Float>(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    if (value <= static_cast<Float>(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    return static_cast<T>(value);
}

/// A whole number of another width, held at T's limits.
template <std::integral T> constexpr T saturate(std::integral auto value) {
    if (std::cmp_greater(value, std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    if (std::cmp_less(value, std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    return static_cast<T>(value);
}

/// To the nearest whole number, halves away from zero.
template <std::integral T> T round_to(std::floating_point auto value) {
    return saturate<T>(std::round(value));
}

/// What is added is not negative.
template <std::integral T> constexpr T add_saturating(T a, T b) {
    T sum{};
    return __builtin_add_overflow(a, b, &sum) ? std::numeric_limits<T>::max() : sum;
}

template <std::unsigned_integral T> constexpr T multiply_saturating(T a, T b) {
    return a != 0 && b > std::numeric_limits<T>::max() / a ? std::numeric_limits<T>::max()
                                                           : static_cast<T>(a * b);
}

/// `value` within low and high; `otherwise` when it is not finite.
template <std::floating_point F> F clamp_finite(F value, F low, F high, F otherwise) {
    if (!std::isfinite(value)) return otherwise;
    return value < low ? low : value > high ? high : value;
}

/// A strict order of all floats, -0 before 0 and not-a-number at the ends, so that sorting is always defined.
bool total_less(f64 a, f64 b);

/// The whole text as a number, in decimal; a leading "+" or anything left over gives none.
template <class T> std::optional<T> parse_number(std::string_view text) {
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc{} || end != text.data() + text.size()) return {};
    return value;
}

} // namespace zorv
