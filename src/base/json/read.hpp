#pragma once
// The upper half of reading: fills any described type.

#include "base/json/record.hpp"
#include "base/json/scan.hpp"
#include "base/json/value.hpp"

#include <bit>
#include <concepts>
#include <limits>

namespace zorv::json {

struct WholeType {
    std::string_view name;
    i64 min;
    u64 max;
};
constexpr std::string_view whole_names[2][4] = {{"u8", "u16", "u32", "u64"}, {"i8", "i16", "i32", "i64"}};
template <std::integral T>
inline constexpr WholeType whole_type{whole_names[std::signed_integral<T>][std::bit_width(sizeof(T)) - 1],
                                      std::numeric_limits<T>::min(), std::numeric_limits<T>::max()};

/// Each function reads one value, of the kind that it names. False means that reading has failed for good.
class Reader : public Scanner {
public:
    using Scanner::Scanner;

    bool is_null() { return next() == 'n'; } // only looks
    bool null() { return scan_literal("null"); }
    bool boolean(bool& out);
    bool whole(const WholeType& type, u64& out);
    bool number(std::string_view type, f64& out);
    bool text(std::string_view& out); // valid until the next value is read
    bool name(std::span<const std::string_view> names, std::size_t& index);
    bool value(Value& out);

    using ReadElement = bool (*)(Reader& reader, void* out, std::size_t index);
    using ReadMember = bool (*)(Reader& reader, void* out, const std::string& key);
    bool list(ReadElement read, void* out);
    bool tuple(std::size_t size, ReadElement read, void* out);
    bool map(ReadMember read, void* out);
    bool whole_key(const WholeType& type, std::string_view key, u64& out);

    bool record(const Record& record, void* out);
    bool tagged(const Tagged& type, void* out);

    bool wrong_text(std::string_view text);

private:
    bool members(const Record& record, void* out);
    bool elements(const Record& record, void* out, std::string_view variant_of);
    bool field(const Field& field, void* record);
    bool close_list(std::size_t size);
    bool find_name(std::span<const std::string_view> names, std::string_view name, std::size_t& index);
    bool unit();
    template <class T> bool value_of(Value& out);

    bool wrong_type(std::string_view expected);

    bool is_index_ = false; // the field being read is a count or an index
};

inline bool read_key(Reader&, const std::string& name, std::string& key) { return key = name, true; }
bool read_key(Reader& reader, const std::string& name, std::integral auto& key) {
    u64 bits = 0;
    return reader.whole_key(whole_type<std::decay_t<decltype(key)>>, name, bits) && (key = bits, true);
}

// clang-format off
template <class T> bool read(Reader& reader, T& out) {
    if constexpr (std::same_as<T, bool>) return reader.boolean(out);
    else if constexpr (std::same_as<T, Value>) return reader.value(out);
    else if constexpr (IsRecord<T>) return reader.record(record_of<T>, &out);
    else if constexpr (IsTagged<T>) return reader.tagged(tagged_of<T>, &out);
    else if constexpr (IsEnum<T>) {
        std::size_t index = 0;
        return reader.name(names_of<T>, index) && (out = static_cast<T>(index), true);
    } else if constexpr (std::integral<T>) {
        u64 bits = 0;
        return reader.whole(whole_type<T>, bits) && (out = static_cast<T>(bits), true);
    } else if constexpr (std::floating_point<T>) {
        f64 number = 0;
        return reader.number(sizeof(T) == 4 ? "f32" : "f64", number) && (out = static_cast<T>(number), true);
    } else if constexpr (std::same_as<T, std::string>) {
        std::string_view text;
        return reader.text(text) && (out = text, true);
    } else if constexpr (IsText<T>) {
        std::string_view text;
        if (!reader.text(text)) return false;
        const auto parsed = TextForm<T>::parse(text);
        return parsed ? (out = *parsed, true) : reader.wrong_text(text);
    } else if constexpr (is_optional<T>) {
        out.emplace();
        // An optional in an optional tells null from absent: null is the inner one's.
        if (is_optional<typename T::value_type> || !reader.is_null()) return read(reader, *out);
        out.reset();
        return reader.null();
    } else if constexpr (requires { typename T::mapped_type; }) {
        out.clear();
        return reader.map([](Reader& reader, void* map, const std::string& name) {
            typename T::key_type key{};
            typename T::mapped_type element{};
            if (!read_key(reader, name, key) || !read(reader, element)) return false;
            static_cast<T*>(map)->insert_or_assign(std::move(key), std::move(element));
            return true;
        }, &out);
    } else if constexpr (requires { out.emplace_back(); }) {
        out.clear();
        return reader.list([](Reader& reader, void* list, std::size_t) {
            return read(reader, static_cast<T*>(list)->emplace_back());
        }, &out);
    } else if constexpr (requires { out.first; }) {
        return reader.tuple(2, [](Reader& reader, void* pair, std::size_t index) {
            auto& [first, second] = *static_cast<T*>(pair);
            return index == 0 ? read(reader, first) : read(reader, second);
        }, &out);
    } else {
        return reader.tuple(out.size(), [](Reader& reader, void* array, std::size_t index) {
            return read(reader, (*static_cast<T*>(array))[index]);
        }, &out);
    }
}
// clang-format on

} // namespace zorv::json
