#include "base/json/scan.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace zorv::json {

namespace {

constexpr i64 max_depth = 127;
constexpr std::string_view eof_list = "EOF while parsing a list", eof_object = "EOF while parsing an object",
                           eof_text = "EOF while parsing a string";

constexpr bool is_space(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_plain(char c) { return static_cast<u8>(c) >= 0x20 && c != '"' && c != '\\'; }
constexpr bool is_low_surrogate(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

/// from_chars calls numbers out of range at both ends. The place of the first digit tells them apart.
bool is_tiny(std::string_view number) {
    const auto e = std::min(number.find_first_of("eE"), number.size());
    const auto point = std::min(number.find('.'), e);
    const auto first_digit = number.find_first_of("123456789");
    std::string_view power = number.substr(std::min(e + 1, number.size()));
    if (power.starts_with('+')) power.remove_prefix(1);
    i64 exponent = 0;
    const auto error = std::from_chars(power.data(), power.data() + power.size(), exponent).ec;
    if (error == std::errc::result_out_of_range) return power.starts_with('-');
    return exponent < static_cast<i64>(first_digit) - static_cast<i64>(point);
}

} // namespace

std::string Error::text() const {
    return line == 0 ? message : fmt::format("{} at line {} column {}", message, line, column);
}

std::string Error::text_with_path() const {
    return path.empty() ? text() : fmt::format("{}: {}", path, text());
}

// What is held counts as one with the value around it.
Scanner::Step::Step(Scanner& scanner, std::string_view key, std::size_t index)
    : scanner(scanner), outer(scanner.path_), key(key), index(index) {
    if (scanner.is_outside_text()) scanner.path_ = this;
}

std::string Scanner::Step::text() const {
    const std::string before = outer ? outer->text() : "";
    if (key.empty()) return fmt::format("{}[{}]", before, index);
    return before.empty() ? std::string(key) : fmt::format("{}.{}", before, key);
}

bool Scanner::fail(bool is_syntax, std::string message, const char* place) {
    failed_ = true;
    error_ = {.message = std::move(message), .path = path_ ? path_->text() : "", .is_syntax = is_syntax};
    if (is_outside_text()) place_error(place);
    return false;
}

void Scanner::place_error(const char* place) {
    const std::string_view before(begin_, place);
    error_.line = 1 + static_cast<u32>(std::count(before.begin(), before.end(), '\n'));
    error_.column = static_cast<u32>(before.size() - (before.rfind('\n') + 1));
}

bool Scanner::refuse_next(std::string_view message, std::string_view at_end) {
    if (at_ == end_) return fail(true, std::string(at_end), end_);
    return fail(true, std::string(message), at_ + 1);
}

bool Scanner::refuse_last(std::string_view message) { return fail(true, std::string(message), at_); }

bool Scanner::refuse_data(std::string message) { return fail(false, std::move(message), at_); }

bool Scanner::place_here() {
    if (error_.line == 0 && is_outside_text()) place_error(at_);
    return false;
}

bool Scanner::stopped(char closing) {
    const char c = next();
    if (c == closing || (c == ',' && closing == ']')) ++at_;
    if (c == ',') next();
    return place_here();
}

Error Scanner::take_error() {
    place_here();
    return std::move(error_);
}

char Scanner::next() {
    while (at_ != end_ && is_space(*at_)) ++at_;
    return at_ == end_ ? '\0' : *at_;
}

bool Scanner::end() {
    next();
    return at_ == end_ || refuse_next("trailing characters");
}

bool Scanner::open() {
    if (depth_ == max_depth && is_outside_text() && !is_lenient_)
        return refuse_next("recursion limit exceeded");
    ++depth_;
    ++at_;
    is_first_ = true;
    return true;
}

bool Scanner::more(char closing) {
    const bool is_list = closing == ']';
    const bool is_first = std::exchange(is_first_, false);
    if (next() == closing) {
        --depth_;
        ++at_;
        return false;
    }
    if (at_ == end_) return refuse_next({}, is_list ? eof_list : eof_object);
    if (is_first) return true;
    if (*at_ != ',') return refuse_next(is_list ? "expected `,` or `]`" : "expected `,` or `}`");
    ++at_;
    if (next() == closing) return refuse_next("trailing comma");
    return at_ != end_ || refuse_next({});
}

bool Scanner::more_keys(std::string_view& key) {
    if (!more('}')) return false;
    return *at_ == '"' ? scan_text(key) : refuse_next("key must be a string");
}

bool Scanner::colon() {
    if (next() != ':') return refuse_next("expected `:`", eof_object);
    ++at_;
    return true;
}

bool Scanner::skip() {
    is_lenient_ = true;
    const bool done = scan_any();
    is_lenient_ = false;
    return done;
}

/// Open brackets are kept in a text and not in calls, so that no depth exhausts the stack.
bool Scanner::scan_any() {
    std::string closing;
    std::string_view text;
    Number number;
    for (;;) {
        bool done = false;
        switch (next()) {
        case '[': closing += ']', done = open(); break;
        case '{': closing += '}', done = open(); break;
        case '"': done = scan_text(text); break;
        case 'n': done = scan_literal("null"); break;
        case 't': done = scan_literal("true"); break;
        case 'f': done = scan_literal("false"); break;
        default: done = scan_number(number);
        }
        if (!done) return false;
        while (!closing.empty() && !(closing.back() == ']' ? more(']') : more_keys(text))) {
            if (failed_) return false;
            closing.pop_back();
        }
        if (closing.empty()) return true;
        if (closing.back() == '}' && !colon()) return false;
    }
}

bool Scanner::scan_literal(std::string_view word) {
    for (const char c : word) {
        if (at_ == end_) return refuse_next({});
        if (*at_++ != c) return refuse_last("expected ident");
    }
    return true;
}

bool Scanner::digits() {
    if (at_ == end_ || !is_digit(*at_)) return refuse_next("invalid number");
    while (at_ != end_ && is_digit(*at_)) ++at_;
    return true;
}

bool Scanner::scan_number(Number& out) {
    const auto take = [this](char a, char b) { return at_ != end_ && (*at_ == a || *at_ == b) && ++at_; };
    const char* start = at_;
    const bool is_negative = take('-', '-');
    if (!is_negative && (at_ == end_ || !is_digit(*at_))) return refuse_next("expected value");

    const char* first = at_;
    if (!take('0', '0') && !digits()) return false;
    if (*first == '0' && at_ != end_ && is_digit(*at_)) return refuse_next("invalid number");
    const char* last = at_;
    if (take('.', '.') && !digits()) return false;
    if (take('e', 'E') && (take('+', '-'), !digits())) return false;

    u64 whole = 0;
    if (last == at_ && std::from_chars(first, last, whole).ec == std::errc{}) {
        if (!is_negative) return out = whole, true;
        if (whole != 0 && whole <= u64{1} << 63) return out = static_cast<i64>(-whole), true;
    }
    f64& number = out.emplace<f64>();
    if (std::from_chars(start, at_, number).ec == std::errc{} || is_lenient_) return true;
    if (!is_tiny({first, at_})) return refuse_last("number out of range");
    number = is_negative ? -0.0 : 0.0;
    return true;
}

/// A text without escapes is a view of the input, any other one of the scratch text.
bool Scanner::scan_text(std::string_view& out) {
    const char* start = ++at_;
    const char* run = start;
    u8 all_bits = 0;
    scratch_.clear();
    for (;;) {
        while (at_ != end_ && is_plain(*at_)) all_bits |= *at_++;
        if (at_ == end_) return refuse_next({}, eof_text);
        const char c = *at_++;
        if (c == '"') break;
        if (c != '\\') return refuse_last("control character (\\u0000-\\u001F) found while parsing a string");
        scratch_.append(run, at_ - 1);
        if (!escape()) return false;
        run = at_;
    }
    const std::string_view raw(start, at_ - 1);
    if (all_bits >= 0x80 && is_outside_text() && !is_lenient_ && !is_utf8(raw)) {
        const std::string mended = lossy_utf8(raw);
        at_ = std::mismatch(raw.begin(), raw.end(), mended.begin(), mended.end()).first + 1;
        return refuse_last("invalid unicode code point");
    }
    out = run == start ? raw : std::string_view(scratch_.append(run, at_ - 1));
    return true;
}

bool Scanner::escape() {
    constexpr std::string_view letters = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
    if (at_ == end_) return refuse_next({}, eof_text);
    const char c = *at_++;
    if (const auto i = letters.find(c); i != letters.npos) return scratch_ += characters[i], true;
    if (c != 'u') return refuse_last("invalid escape");

    char32_t unit = 0;
    if (!hex_unit(unit)) return false;
    if (is_lenient_) return true;
    if (is_low_surrogate(unit)) return refuse_last("lone leading surrogate in hex escape");
    if (unit >= 0xD800 && unit < 0xDC00) { // a character beyond 16 bits takes two escapes
        for (const char expected : {'\\', 'u'}) {
            if (at_ == end_) return refuse_next({}, eof_text);
            if (*at_++ != expected) return refuse_last("unexpected end of hex escape");
        }
        char32_t low = 0;
        if (!hex_unit(low)) return false;
        if (!is_low_surrogate(low)) return refuse_last("lone leading surrogate in hex escape");
        unit = 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
    }
    append_char(scratch_, unit);
    return true;
}

bool Scanner::hex_unit(char32_t& unit) {
    const char* last = at_ + std::min<std::ptrdiff_t>(4, end_ - at_);
    u16 number = 0;
    const char* start = std::exchange(at_, std::from_chars(at_, last, number, 16).ptr);
    unit = number;
    if (at_ - start == 4) return true;
    if (at_ == end_) return refuse_next({}, eof_text);
    ++at_;
    return refuse_last("invalid escape");
}

} // namespace zorv::json
