#pragma once
// How a failed test shows our values: as JSON, where else there would be bytes.

#include "base/json/json.hpp"

#include <ostream>

namespace zorv {

template <class T>
requires(json::IsEnum<T> || json::IsRecord<T>) void PrintTo(const T& value, std::ostream* out) {
    *out << json::compact(value);
}

namespace json {

inline void PrintTo(const Value& value, std::ostream* out) { *out << compact(value); }

} // namespace json
} // namespace zorv
