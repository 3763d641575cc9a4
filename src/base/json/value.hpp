#pragma once
// Any JSON value, for the few places that have no record: small answers made on the spot, settings of
// unknown content, stored texts that only pass through.
//
//     json::Value{{"ok", true}, {"missing", json::Array{3, 5}}}
//     extra["audio"]["tone"].text().value_or("grand")
//
// Look-ups never fail: what is absent or of another kind reads as null, none or empty.

#include "base/types.hpp"

#include <cmath>
#include <concepts>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace zorv::json {

class Value;
using Array = std::vector<Value>;
using Object = std::map<std::string, Value, std::less<>>; // keys in byte order

class Value {
public:
    Value() = default;
    Value(std::nullptr_t) {}
    template <std::integral T> Value(T value) {
        if constexpr (std::same_as<T, bool>)
            data_ = value;
        else if (std::cmp_less(value, 0))
            data_ = static_cast<i64>(value);
        else
            data_ = static_cast<u64>(value);
    }
    Value(std::floating_point auto value) {
        if (std::isfinite(value)) data_ = f64{value};
    }
    Value(std::string value) : data_(std::move(value)) {}
    Value(std::string_view value) : data_(std::string(value)) {}
    Value(const char* value) : data_(std::string(value)) {}
    Value(Array value) : data_(std::move(value)) {}
    Value(Object value) : data_(std::move(value)) {}
    Value(std::initializer_list<Object::value_type> members) : data_(Object(members)) {}
    template <class T> Value(const std::optional<T>& value) {
        if (value) *this = Value(*value);
    }

    bool is_null() const { return std::holds_alternative<std::monostate>(data_); }
    std::optional<bool> boolean() const;
    std::optional<u64> whole() const;  // a whole number from 0
    std::optional<f64> number() const; // any number
    std::optional<std::string_view> text() const;
    const Array& array() const;
    const Object& object() const;
    bool is_object() const { return std::holds_alternative<Object>(data_); }

    /// Tells a member that is null from one that is absent.
    const Value* find(std::string_view key) const;
    const Value& operator[](std::string_view key) const;
    const Value& operator[](std::size_t index) const;

    /// The members to change. A value of another kind becomes an empty object first.
    Object& make_object();

    /// null, bool, u64, i64 (below 0), f64 (finite), std::string, Array or Object: which, from 0.
    std::size_t kind() const { return data_.index(); }
    /// Calls `visitor` with the value as that kind; null is a std::monostate.
    decltype(auto) visit(auto&& visitor) const { return std::visit(visitor, data_); }

    bool operator==(const Value&) const = default;

private:
    std::variant<std::monostate, bool, u64, i64, f64, std::string, Array, Object> data_;
};

} // namespace zorv::json
