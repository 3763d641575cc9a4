#pragma once
// What JSON knows about our own types. One line behind a type, in its namespace, says it all:
//
//     enum class Hand : u8 { Left, Right };
//     JSON_ENUM(Hand, "left", "right")
//
//     struct Chord { u64 tick{}; std::optional<u8> bass_pc; std::string symbol = "?"; };
//     JSON_RECORD(Chord, KEY(tick), KEY(bass_pc, Omit), KEY(symbol, Dflt))
//
//     struct Opponent : std::variant<Matched, Relative> { using variant::variant; };
//     JSON_TAGGED(Opponent, "kind", "matched", "relative") // {"kind": "relative", "offset": 200.0}
//
// The line makes a constant table, from which ordinary functions read and write the record.

#include "base/enum_table.hpp"
#include "base/types.hpp"

#include <array>
#include <concepts>
#include <cstddef>
#include <optional>
#include <span>
#include <string_view>
#include <variant>

// Fields are found by their offset. Some library types make a record "non-standard-layout", for which the
// offset is promised by the compilers and not by the language.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace zorv::json {

class Reader;
class Writer;
template <class T> bool read(Reader& reader, T& out);          // read.hpp
template <class T> void write(Writer& writer, const T& value); // write.hpp

/// As a rule a key must be there, unless it is an optional, and is always written. The flags say otherwise:
namespace flags {
constexpr u8 Dflt = 1;  // may be absent, and then keeps the value that the struct gives it
constexpr u8 Omit = 2;  // is left out when it holds none, "", [], {} or false
constexpr u8 Flat = 4;  // a record whose keys stand among those of this one
constexpr u8 Index = 8; // a count or an index: errors call its type "usize"
} // namespace flags

/// A type that is text in JSON has one, with `parse(text)`, an optional T, and `text(value)`.
template <class T> struct TextForm;

struct Record;

/// What can be done with a field, whatever its type.
struct Type {
    bool (*read)(Reader& reader, void* out);
    void (*write)(Writer& writer, const void* value);
    bool (*is_blank)(const void* value);
    const Record* record; // null unless it is one
    bool is_optional;
};

struct Field {
    std::string_view key;
    std::size_t offset;
    const Type* type;
    u8 flags = 0;

    constexpr bool is(u8 flag) const { return flags & flag; }
    void* in(void* record) const { return static_cast<std::byte*>(record) + offset; }
    const void* in(const void* record) const { return static_cast<const std::byte*>(record) + offset; }
};

struct Record {
    std::string_view name;
    std::span<const Field> fields;
    bool has_flat;
};

/// One of several records; the value of the key `tag` names which.
struct Tagged {
    struct Variant {
        const Record* record;
        void* (*make)(void* out);
    };
    std::string_view name, tag;
    std::span<const std::string_view> names;
    std::span<const Variant> variants;
};

template <std::size_t N> struct RecordTable {
    std::string_view name;
    std::array<Field, N> fields;
};

template <std::size_t N> struct TaggedTable {
    std::string_view name, tag;
    std::array<std::string_view, N> names;
};

constexpr std::string_view without_scope(std::string_view name) {
    const auto colon = name.rfind(':');
    return colon == name.npos ? name : name.substr(colon + 1);
}

template <class... Fields> constexpr auto describe_record(std::string_view name, Fields... fields) {
    static_assert(sizeof...(Fields) <= 64, "the reader notes the fields that it has seen in 64 bits");
    return RecordTable<sizeof...(Fields)>{without_scope(name), {fields...}};
}

template <class... Names>
constexpr auto describe_tagged(std::string_view name, std::string_view tag, Names... names) {
    return TaggedTable<sizeof...(Names)>{without_scope(name), tag, {names...}};
}

// clang-format off
template <class T> concept IsEnum = requires { json_enum(T{}); };
template <class T> concept IsText = requires { sizeof(TextForm<T>); };
template <class T> concept IsRecord = requires { json_record(static_cast<const T*>(nullptr)); };
template <class T> concept IsTagged = requires { json_tagged(static_cast<const T*>(nullptr)); };
// clang-format on

template <IsEnum T>
inline constexpr auto names_of = [] {
    constexpr auto names = json_enum(T{});
    static_assert(names.size() == enum_count<T>, "each value of an enum has its name in JSON");
    return names;
}();

template <IsRecord T> inline constexpr auto record_table = json_record(static_cast<const T*>(nullptr));
template <IsRecord T>
inline constexpr Record record_of = [] {
    bool has_flat = false;
    for (const Field& field : record_table<T>.fields) has_flat |= field.is(flags::Flat);
    return Record{record_table<T>.name, record_table<T>.fields, has_flat};
}();

template <class T, std::size_t... I> constexpr auto variants_of(std::index_sequence<I...>) {
    using Choice = typename T::variant;
    return std::array{Tagged::Variant{
        &record_of<std::variant_alternative_t<I, Choice>>,
        [](void* out) -> void* { return &static_cast<T*>(out)->template emplace<I>(); },
    }...};
}
template <IsTagged T> inline constexpr auto tagged_table = json_tagged(static_cast<const T*>(nullptr));
template <IsTagged T>
inline constexpr auto
    variant_table = variants_of<T>(std::make_index_sequence<tagged_table<T>.names.size()>());
template <IsTagged T>
inline constexpr Tagged tagged_of{tagged_table<T>.name, tagged_table<T>.tag, tagged_table<T>.names,
                                  variant_table<T>};

template <class T> inline constexpr bool is_optional = false;
template <class T> inline constexpr bool is_optional<std::optional<T>> = true;

template <class T> constexpr const Record* record_or_null() {
    if constexpr (IsRecord<T>) return &record_of<T>;
    return nullptr;
}

template <class T> bool is_blank(const T& value) {
    if constexpr (is_optional<T>) return !value.has_value();
    if constexpr (std::same_as<T, bool>) return !value;
    if constexpr (requires { value.empty(); }) return value.empty();
    return false;
}

template <class T>
inline constexpr Type type_of{
    .read = [](Reader& reader, void* out) { return read(reader, *static_cast<T*>(out)); },
    .write = [](Writer& writer, const void* value) { write(writer, *static_cast<const T*>(value)); },
    .is_blank = [](const void* value) { return is_blank(*static_cast<const T*>(value)); },
    .record = record_or_null<T>(),
    .is_optional = is_optional<T>,
};

} // namespace zorv::json

// clang-format off

// A template, so that a file pays only for the records that it reads or writes.
#define JSON_RECORD(T, ...)                                                          \
    template <std::same_as<T> Self> constexpr auto json_record(const Self*) {        \
        using namespace ::zorv::json::flags;                                         \
        return ::zorv::json::describe_record(#T __VA_OPT__(,) __VA_ARGS__);          \
    }

#define KEY(member, ...)                                                             \
    ::zorv::json::Field{#member, offsetof(Self, member),                             \
                        &::zorv::json::type_of<decltype(Self::member)>               \
                        __VA_OPT__(, (__VA_ARGS__))}

#define JSON_ENUM(T, ...)                                                            \
    constexpr auto json_enum(T) { return std::to_array<std::string_view>({__VA_ARGS__}); }

#define JSON_TAGGED(T, tag, ...)                                                     \
    constexpr auto json_tagged(const T*) { return ::zorv::json::describe_tagged(#T, tag, __VA_ARGS__); }

// clang-format on
