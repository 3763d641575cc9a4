#pragma once
// A table with a row for each value of an enum class, in their order. It does not compile without one:
//     constexpr EnumTable<Hand, int> fingers{{5, 5, 0, 0}};
//     fingers[Hand::Left]

#include "base/types.hpp"

#include <array>
#include <string_view>

namespace zorv {

/// Compilers write a value that has no name as a cast: "value = (zorv::Hand)4".
template <auto value> consteval bool is_named() {
    return std::string_view(__PRETTY_FUNCTION__).find("value = (") == std::string_view::npos;
}
template <class E, u8 first = 0> consteval std::size_t count_values() {
    if constexpr (is_named<static_cast<E>(first)>())
        return count_values<E, first + 1>();
    else
        return first;
}

/// How many values an enum class has. They count from 0 without gaps.
template <class E> inline constexpr std::size_t enum_count = count_values<E>();

template <class E>
inline constexpr auto enum_values = [] {
    std::array<E, enum_count<E>> values{};
    for (std::size_t i = 0; i < values.size(); ++i) values[i] = static_cast<E>(i);
    return values;
}();

template <class E, class T> class EnumTable {
public:
    constexpr EnumTable() = default;
    template <std::size_t count>
    constexpr EnumTable(const T (&rows)[count]) : rows_(one_for_each_value(rows)) {}

    constexpr T& operator[](E value) { return rows_[static_cast<std::size_t>(value)]; }
    constexpr const T& operator[](E value) const { return rows_[static_cast<std::size_t>(value)]; }

    constexpr auto begin() const { return rows_.begin(); }
    constexpr auto end() const { return rows_.end(); }

private:
    template <std::size_t count> static constexpr auto one_for_each_value(const T (&rows)[count]) {
        static_assert(count == enum_count<E>, "this table needs a row for each value of its enum");
        return std::to_array(rows);
    }

    std::array<T, enum_count<E>> rows_{};
};

} // namespace zorv
