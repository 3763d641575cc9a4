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

#include <algorithm>
#include <type_traits>

namespace zorv::json {

template <class T> Result<T, Error> parse(std::string_view text, Source source = Source::text) {
    Reader reader(text, source);
    T value{};
    if (read(reader, value) && reader.end()) return value;
    return fail(reader.take_error());
}

/// One member of a record, all others are passed over. None when it is missing, null or of another kind. `As`
/// reads it as another type than the record does.
template <class As = void, class T, class Member>
auto parse_member(std::string_view text, Member T::*member) {
    using Own = typename decltype([] {
        if constexpr (is_optional<Member>)
            return std::type_identity<typename Member::value_type>{};
        else
            return std::type_identity<Member>{};
    }())::type;
    using Found = std::optional<std::conditional_t<std::is_void_v<As>, Own, As>>;
    static const T sample{};
    const auto field = std::ranges::find_if(
        record_table<T>.fields, [&](const Field& field) { return field.in(&sample) == &(sample.*member); });
    const Field wanted{field->key, 0, &type_of<Found>};
    const Record record{record_table<T>.name, {&wanted, 1}, false};
    Reader reader(text);
    Found found;
    if (!reader.record(record, &found) || !reader.end()) found.reset();
    return found;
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
