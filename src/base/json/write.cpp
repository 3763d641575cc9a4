/*
 * Turns described values into JSON text in one growing string. That string starts out as the
 * buffer the thread kept from an earlier writer, and take() ends the writer's use of it. Records,
 * tagged types, lists and maps all go through the same steps of open, item or key, and close,
 * which share one flag for commas and one depth for indentation. Nested values come back in
 * through the write templates, so calls go as deep as the data.
 */
#include "base/json/write.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace zorv::json {

namespace {

// Bytes from 0x80 up count as plain, so UTF-8 passes through unchanged; without the cast a signed
// char would make them negative.
constexpr bool is_plain(char c) { return static_cast<u8>(c) >= 0x20 && c != '"' && c != '\\'; }

/// `largest` is the highest power of ten that is written in plain digits, -`smallest` the lowest.
template <class F> void append_shortest(std::string& out, F value, int smallest, int largest, Layout layout) {
    if (!std::isfinite(value)) {
        out += "null";
        return;
    }
    char text[32]; // "-d.ddde-05"
    char* end = std::to_chars(text, std::end(text), value, std::chars_format::scientific).ptr;
    char* first = text;
    if (*first == '-') out += *first++;
    char* e = std::find(first, end, 'e');
    int exponent = 0;
    // Starts behind the sign, because from_chars refuses a plus.
    std::from_chars(e + 2, end, exponent);
    if (e[1] == '-') exponent = -exponent;

    // Out here the digits stay as they are and only the exponent loses its padding: 1e-07 becomes
    // 1e-7.
    if (exponent < -smallest || exponent > largest) {
        out.append(first, e + 1);
        if (exponent > 0 && layout == Layout::pretty) out += '+';
        out += std::to_string(exponent);
        return;
    }
    if (e - first > 1) std::swap(first[0], first[1]), ++first; // drops the point
    const int count = static_cast<int>(e - first);
    if (exponent < 0) {
        out += "0.";
        // 0.00125 has the digits 125 and exponent -3, so two zeros follow the point.
        out.append(-exponent - 1, '0').append(first, e);
    } else if (exponent >= count - 1) {
        // 1250 has the digits 125 and exponent 3, so 3 - 3 + 1 = 1 zero comes before the ".0".
        out.append(first, e).append(exponent - count + 1, '0') += ".0";
    } else {
        out.append(first, exponent + 1) += '.';
        out.append(first + exponent + 1, e);
    }
}

// Growing a fresh buffer costs more than all the writing, so each thread keeps one.
constexpr std::size_t largest_kept = 1 << 20;
thread_local std::string kept_buffer;

} // namespace

void append_number(std::string& out, f64 value, Layout layout) { append_shortest(out, value, 5, 15, layout); }

void append_number(std::string& out, f32 value, Layout layout) {
    // 0.1f becomes 0.10000000149011612 here, and 0.1 in the other layouts.
    if (layout == Layout::exact) return append_number(out, f64{value}, layout);
    append_shortest(out, value, 6, 12, layout);
}

void append_text(std::string& out, std::string_view text) {
    out += '"';
    auto run = text.begin(); // copied at once up to the next character that needs an escape
    for (auto c = run; c != text.end(); ++c) {
        if (is_plain(*c)) continue;
        out.append(run, c);
        run = c + 1;
        out += '\\';
        switch (*c) {
        case '\b': out += 'b'; break;
        case '\t': out += 't'; break;
        case '\n': out += 'n'; break;
        case '\f': out += 'f'; break;
        case '\r': out += 'r'; break;
        case '"':
        case '\\': out += *c; break;
        // Only bytes below 0x20 get here, so one hex digit is left to find: 0x1f ends in "u001f".
        default: out += *c < 0x10 ? "u000" : "u001"; out += "0123456789abcdef"[*c % 16];
        }
    }
    out.append(run, text.end());
    out += '"';
}

// The buffer is taken away from the thread, so a second writer alive at the same time starts with
// an empty one. Clearing keeps the capacity.
Writer::Writer(Layout layout) : out_(std::exchange(kept_buffer, {})), layout_(layout) { out_.clear(); }

std::string Writer::take() {
    // Above 1 MiB the buffer leaves with the text, so that one huge text does not hold memory for
    // the life of the thread.
    if (out_.capacity() > largest_kept) return std::move(out_);
    std::string text = out_;
    kept_buffer = std::move(out_);
    return text;
}

void Writer::open(char bracket) {
    out_ += bracket;
    first_ = true;
    ++depth_;
}

void Writer::item() {
    if (!first_) out_ += ',';
    first_ = false;
    new_line();
}

void Writer::key(std::string_view key) {
    item();
    text(key);
    out_ += layout_ == Layout::pretty ? ": " : ":";
}

void Writer::close(char bracket) {
    // Lowered before the line feed, so that the bracket lines up with the line that opened it.
    --depth_;
    if (!first_) new_line();
    // The closed pair is itself an entry of whatever surrounds it, so the next entry there needs a
    // comma.
    first_ = false;
    out_ += bracket;
}

void Writer::new_line() {
    if (layout_ != Layout::pretty) return;
    out_ += '\n';
    out_.append(2 * depth_, ' ');
}

void Writer::record(const Record& record, const void* value) {
    open('{');
    members(record, value);
    close('}');
}

void Writer::tagged(const Tagged& type, std::size_t index, const void* value) {
    open('{');
    key(type.tag);
    // Names and variants are matched by the same index.
    text(type.names[index]);
    members(*type.variants[index].record, value);
    close('}');
}

void Writer::members(const Record& record, const void* value) {
    for (const Field& field : record.fields) {
        const void* member = field.in(value);
        // Flat members join the surrounding object without a key or braces of their own.
        if (field.is(flags::Flat)) {
            members(*field.type->record, member);
        } else if (!field.is(flags::Omit) || !field.type->is_blank(member)) {
            key(field.key);
            field.type->write(*this, member);
        }
    }
}

void Writer::value(const Value& value) {
    value.visit([this](const auto& data) {
        if constexpr (std::is_same_v<decltype(data), const std::monostate&>)
            null();
        else
            write(*this, data);
    });
}

} // namespace zorv::json
