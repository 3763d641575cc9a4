#pragma once
// What a fallible function returns: its value or a typed error. Nothing fails by exception across a package.
//
//     Result<Score, ScoreError> read(std::string_view text) {
//         if (text.empty()) return fail(ScoreError{"empty"});
//         auto header = TRY(read_header(text)); // passes its error on
//         ...

#include <tl/expected.hpp>
#include <utility>

namespace zorv {

template <class T, class E> struct [[nodiscard]] Result : tl::expected<T, E> {
    using Base = tl::expected<T, E>;
    using Base::Base;
    Result() = default;
    Result(Base base) : Base(std::move(base)) {}
};

template <class E> auto fail(E error) { return tl::unexpected<E>(std::move(error)); }

} // namespace zorv

/// The value of `expression`, or a return with its error. Not between the braces of a record: g++ forgets to
/// destroy the members before it.
#define TRY(expression)                                                                                      \
    ({                                                                                                       \
        auto try_result = (expression);                                                                      \
        if (!try_result) return ::zorv::fail(std::move(try_result).error());                                 \
        ::zorv::take_value(std::move(try_result));                                                           \
    })

namespace zorv {
template <class T, class E> T take_value(Result<T, E>&& result) {
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}
} // namespace zorv
