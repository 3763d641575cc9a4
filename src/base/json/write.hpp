#pragma once
// Writes any described type as JSON text, straight into one buffer.

#include "base/json/record.hpp"
#include "base/json/value.hpp"

#include <charconv>
#include <concepts>
#include <string>

namespace zorv::json {

enum class Layout : u8 {
    compact,
    pretty, // two spaces a level, no line feed at the end
    exact,  // compact, and a f32 keeps all digits that it has as a f64
};

/// Appends the shortest digits that read back as the same number; null when it is not finite.
void append_number(std::string& out, f64 value, Layout layout = Layout::compact);
void append_number(std::string& out, f32 value, Layout layout = Layout::compact);
void append_text(std::string& out, std::string_view text);

class Writer {
public:
    explicit Writer(Layout layout);
    std::string take();

    void null() { out_ += "null"; }
    void boolean(bool value) { out_ += value ? "true" : "false"; }
    void whole(std::integral auto value);
    void number(std::floating_point auto value) { append_number(out_, value, layout_); }
    void text(std::string_view value) { append_text(out_, value); }
    void value(const Value& value);

    void record(const Record& record, const void* value);
    void tagged(const Tagged& type, std::size_t index, const void* value);

    /// Lists and maps: open, an item or a key before each value, close.
    void open(char bracket);
    void item();
    void key(std::string_view key);
    void close(char bracket);

private:
    void members(const Record& record, const void* value);
    void new_line();

    std::string out_;
    Layout layout_;
    bool first_ = true; // nothing stands yet in the innermost list or object
    u32 depth_ = 0;
};

inline void Writer::whole(std::integral auto value) {
    char digits[20];
    out_.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
}

// clang-format off
template <class T> void write(Writer& writer, const T& value) {
    if constexpr (std::same_as<T, bool>) writer.boolean(value);
    else if constexpr (std::same_as<T, Value>) writer.value(value);
    else if constexpr (std::integral<T>) writer.whole(value);
    else if constexpr (std::floating_point<T>) writer.number(value);
    else if constexpr (std::convertible_to<T, std::string_view>) writer.text(value);
    else if constexpr (IsText<T>) writer.text(TextForm<T>::text(value));
    else if constexpr (IsEnum<T>) writer.text(names_of<T>[static_cast<std::size_t>(value)]);
    else if constexpr (IsRecord<T>) writer.record(record_of<T>, &value);
    else if constexpr (IsTagged<T>) {
        const auto address = [](const auto& choice) -> const void* { return &choice; };
        writer.tagged(tagged_of<T>, value.index(), std::visit(address, static_cast<const typename T::variant&>(value)));
    } else if constexpr (is_optional<T>) {
        if (value) write(writer, *value);
        else writer.null();
    } else if constexpr (requires { typename T::mapped_type; }) {
        writer.open('{');
        for (const auto& [key, element] : value) {
            if constexpr (std::integral<typename T::key_type>) writer.key(std::to_string(key));
            else writer.key(key);
            write(writer, element);
        }
        writer.close('}');
    } else {
        const auto element = [&](const auto& element) { writer.item(), write(writer, element); };
        writer.open('[');
        if constexpr (requires { value.begin(); }) for (const auto& each : value) element(each);
        else std::apply([&](const auto&... each) { (element(each), ...); }, value);
        writer.close(']');
    }
}
// clang-format on

template <class T> std::string to_text(const T& value, Layout layout) {
    Writer writer(layout);
    write(writer, value);
    return writer.take();
}
template <class T> std::string compact(const T& value) { return to_text(value, Layout::compact); }
template <class T> std::string pretty(const T& value) { return to_text(value, Layout::pretty); }

} // namespace zorv::json
