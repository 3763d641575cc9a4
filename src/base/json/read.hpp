#pragma once
// Reads JSON text into any described type. One pass over the bytes; the first error ends the reading.

#include "base/json/record.hpp"
#include "base/json/value.hpp"

#include <bit>
#include <concepts>
#include <limits>
#include <string>

namespace zorv::json {

struct Error {
    std::string message;   // "missing field `tick`"
    std::string path;      // "config.mode", "notes[2]"; empty for the outermost value
    u32 line = 0;          // 0 when a value in memory was read
    u32 column = 0;        // in bytes, from 1
    bool is_syntax = true; // the text is no JSON; otherwise the data do not fit the type

    /// "missing field `tick` at line 1 column 7"
    std::string text() const;
    /// "config.mode: missing field …"
    std::string text_with_path() const;
};

enum class Source : u8 {
    text,
    value, // text that was written from a json::Value: without places, limits and checks of its characters
    held,  // a part of either that is read again, after it was found to be well-formed
};

struct WholeType {
    std::string_view name;
    i64 min;
    u64 max;
};
constexpr std::string_view whole_names[2][4] = {{"u8", "u16", "u32", "u64"}, {"i8", "i16", "i32", "i64"}};
template <std::integral T>
inline constexpr WholeType whole_type{whole_names[std::signed_integral<T>][std::bit_width(sizeof(T)) - 1],
                                      std::numeric_limits<T>::min(), std::numeric_limits<T>::max()};

/// Each function reads one value. When one gives false, reading has failed for good.
class Reader {
public:
    explicit Reader(std::string_view text, Source source = Source::text)
        : begin_(text.data()), at_(begin_), end_(begin_ + text.size()), source_(source) {}

    bool boolean(bool& out);
    bool whole(const WholeType& type, u64& out);
    bool number(std::string_view type, f64& out);
    bool text(std::string_view& out); // valid until the next value is read
    bool value(Value& out);
    bool name(std::span<const std::string_view> names, std::size_t& index);
    bool is_null(); // a look only: read it with null()
    bool null();
    bool wrong(std::string message); // refuses what was read last

    using ReadElement = bool (*)(Reader& reader, void* out, std::size_t index);
    using ReadMember = bool (*)(Reader& reader, void* out, const std::string& key);
    bool list(ReadElement read, void* out);
    bool tuple(std::size_t size, ReadElement read, void* out);
    bool map(ReadMember read, void* out);
    bool whole_key(const WholeType& type, std::string_view key, u64& out);

    bool record(const Record& record, void* out);
    bool tagged(const Tagged& type, void* out);

    /// Nothing but blanks may follow the outermost value.
    bool end();
    Error take_error();

private:
    struct Number;
    struct Step;

    char next();
    bool open();
    bool next_element(bool& first);
    bool next_key(bool& first, std::string_view& key);
    bool colon();
    bool close_list(std::size_t count);

    bool members(const Record& record, void* out);
    bool elements(const Record& record, void* out, bool first, std::string_view variant_of);
    bool field(const Field& field, void* record);
    bool skip();
    bool pass();
    template <class Read> bool read_again(const char* start, Read read);

    bool literal(std::string_view word);
    bool any_number(Number& out);
    bool digits();
    bool any_text(std::string_view& out);
    bool escape();
    bool hex_unit(char32_t& unit);
    bool find_name(std::span<const std::string_view> names, std::string_view name, std::size_t& index);
    bool unit();

    bool fail(bool is_syntax, std::string message, const char* place);
    bool refuse_next(std::string_view message, std::string_view at_end);
    bool refuse_last(std::string_view message);
    bool wrong_type(std::string_view expected);
    bool stopped(char bracket);
    void place_error(const char* place);

    const char *begin_, *at_, *end_;
    Source source_;
    bool lenient_ = false; // inside a value that nobody wants
    bool is_index_ = false;
    bool failed_ = false;
    i64 depth_ = 128;
    const Step* path_ = nullptr;
    std::string scratch_; // texts with escapes
    Error error_;
};

template <class T> bool read(Reader& reader, T& out) {
    if constexpr (std::same_as<T, bool>)
        return reader.boolean(out);
    else if constexpr (std::integral<T>) {
        u64 bits = 0;
        if (!reader.whole(whole_type<T>, bits)) return false;
        out = static_cast<T>(bits);
        return true;
    } else if constexpr (std::floating_point<T>) {
        f64 number = 0;
        if (!reader.number(sizeof(T) == 4 ? "f32" : "f64", number)) return false;
        out = static_cast<T>(number);
        return true;
    } else if constexpr (std::same_as<T, std::string>) {
        std::string_view text;
        if (!reader.text(text)) return false;
        out = text;
        return true;
    } else if constexpr (IsText<T>) {
        std::string_view text;
        if (!reader.text(text)) return false;
        const auto parsed = TextForm<T>::parse(text);
        if (!parsed) return reader.wrong("invalid value: string \"" + std::string(text) + '"');
        out = *parsed;
        return true;
    } else if constexpr (std::same_as<T, Value>)
        return reader.value(out);
    else if constexpr (IsEnum<T>) {
        std::size_t index = 0;
        if (!reader.name(names_of<T>, index)) return false;
        out = static_cast<T>(index);
        return true;
    } else if constexpr (IsRecord<T>)
        return reader.record(record_of<T>, &out);
    else if constexpr (IsTagged<T>)
        return reader.tagged(tagged_of<T>, &out);
    else if constexpr (is_optional<T>) {
        out.emplace();
        // An optional in an optional tells null from absent: null is the inner one's.
        if (is_optional<typename T::value_type> || !reader.is_null()) return read(reader, *out);
        out.reset();
        return reader.null();
    } else if constexpr (requires { typename T::mapped_type; }) {
        out.clear();
        return reader.map(
            [](Reader& reader, void* map, const std::string& name) {
                typename T::key_type key{};
                if constexpr (std::integral<typename T::key_type>) {
                    u64 bits = 0;
                    if (!reader.whole_key(whole_type<typename T::key_type>, name, bits)) return false;
                    key = static_cast<typename T::key_type>(bits);
                } else
                    key = name;
                typename T::mapped_type element{};
                if (!read(reader, element)) return false;
                static_cast<T*>(map)->insert_or_assign(std::move(key), std::move(element));
                return true;
            },
            &out);
    } else if constexpr (requires { out.emplace_back(); }) {
        out.clear();
        return reader.list([](Reader& reader, void* list,
                              std::size_t) { return read(reader, static_cast<T*>(list)->emplace_back()); },
                           &out);
    } else if constexpr (requires { out.first; }) {
        return reader.tuple(
            2,
            [](Reader& reader, void* pair, std::size_t index) {
                auto& [first, second] = *static_cast<T*>(pair);
                return index == 0 ? read(reader, first) : read(reader, second);
            },
            &out);
    } else {
        return reader.tuple(
            out.size(),
            [](Reader& reader, void* array, std::size_t index) {
                return read(reader, (*static_cast<T*>(array))[index]);
            },
            &out);
    }
}

} // namespace zorv::json
