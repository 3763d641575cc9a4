#pragma once
// JSON for all of our types: describe a type once (record.hpp), then
//
//     auto score = TRY(json::parse<SongScore>(text));
//     std::string answer = json::compact(score);
//
// A record is read from an object with its keys in any order, or from an array with its values in the order
// of the keys. Unknown keys are skipped, repeated ones refused.

#include "base/json/read.hpp"
#include "base/json/record.hpp"
#include "base/json/value.hpp"
#include "base/json/write.hpp"
#include "base/result.hpp"

namespace zorv::json {

template <class T> Result<T, Error> parse(std::string_view text, Source source = Source::text) {
    Reader reader(text, source);
    T value{};
    if (read(reader, value) && reader.end()) return value;
    return fail(reader.take_error());
}

// A value in memory takes the way through text. Such values are small, and so all rules stand in one place.
template <class T> Result<T, Error> from_value(const Value& value) {
    return parse<T>(to_text(value, Layout::exact), Source::value);
}
template <class T> Value to_value(const T& value) {
    return *parse<Value>(to_text(value, Layout::exact), Source::value);
}

template <IsEnum E> constexpr std::string_view name(E value) {
    return names_of<E>[static_cast<std::size_t>(value)];
}
template <IsEnum E> constexpr std::optional<E> from_name(std::string_view text) {
    for (std::size_t i = 0; i < names_of<E>.size(); ++i)
        if (names_of<E>[i] == text) return static_cast<E>(i);
    return {};
}

} // namespace zorv::json
