#include "base/json/read.hpp"

#include "base/json/write.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>
#include <utility>

namespace zorv::json {

namespace {

constexpr std::string_view eof_list = "EOF while parsing a list", eof_object = "EOF while parsing an object",
                           eof_text = "EOF while parsing a string", eof_value = "EOF while parsing a value";

constexpr bool is_space(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_plain(char c) { return static_cast<u8>(c) >= 0x20 && c != '"' && c != '\\'; }

std::string count_elements(std::size_t count) {
    return fmt::format("{} element{}", count, count == 1 ? "" : "s");
}

/// from_chars calls numbers out of range at both ends; the place of the first digit tells them apart.
bool is_tiny(std::string_view number) {
    const auto e = std::min(number.find_first_of("eE"), number.size());
    const auto point = std::min(number.find('.'), e);
    const auto first_digit = number.find_first_of("123456789");
    const std::string_view power_text = number.substr(std::min(e + 1, number.size()));
    i64 power = 0;
    const char* start = power_text.data() + power_text.starts_with('+');
    const auto [end, error] = std::from_chars(start, number.data() + number.size(), power);
    if (error == std::errc::result_out_of_range) return power_text.starts_with('-');
    return power < static_cast<i64>(first_digit) - static_cast<i64>(point);
}

} // namespace

struct Reader::Number {
    enum Kind : u8 { positive, negative, real } kind = positive;
    u64 bits = 0;
    f64 value = 0;

    f64 as_real() const {
        return kind == real ? value : kind == negative ? static_cast<i64>(bits) : static_cast<f64>(bits);
    }
    std::string description() const {
        if (kind == positive) return fmt::format("integer `{}`", bits);
        if (kind == negative) return fmt::format("integer `{}`", static_cast<i64>(bits));
        std::string text = "floating point `";
        append_number(text, value);
        return text + '`';
    }
};

/// One part of the path to the value being read, for errors. Held values count as one with the value around
/// them.
struct Reader::Step {
    Step(Reader& reader, std::string_view key, std::size_t index = 0)
        : reader(reader), outer(reader.path_), key(key), index(index) {
        if (reader.source_ == Source::text) reader.path_ = this;
    }
    ~Step() { reader.path_ = outer; }
    Step(const Step&) = delete;

    std::string text() const {
        const std::string before = outer ? outer->text() : "";
        if (key.empty()) return fmt::format("{}[{}]", before, index);
        return before.empty() ? std::string(key) : fmt::format("{}.{}", before, key);
    }

    Reader& reader;
    const Step* outer;
    std::string_view key;
    std::size_t index;
};

// Errors ----------------------------------------------------------------------------------------------------

std::string Error::text() const {
    return line == 0 ? message : fmt::format("{} at line {} column {}", message, line, column);
}

std::string Error::text_with_path() const {
    return path.empty() ? text() : fmt::format("{}: {}", path, text());
}

bool Reader::fail(bool is_syntax, std::string message, const char* place) {
    failed_ = true;
    error_ = {.message = std::move(message), .path = path_ ? path_->text() : "", .is_syntax = is_syntax};
    if (source_ == Source::text) place_error(place);
    return false;
}

void Reader::place_error(const char* place) {
    const std::string_view before(begin_, place);
    error_.line = 1 + static_cast<u32>(std::count(before.begin(), before.end(), '\n'));
    error_.column = static_cast<u32>(before.size() - (before.rfind('\n') + 1));
}

/// The next byte doesn't belong there.
bool Reader::refuse_next(std::string_view message, std::string_view at_end) {
    const bool ended = at_ == end_;
    return fail(true, std::string(ended ? at_end : message), ended ? end_ : at_ + 1);
}

/// The last byte read doesn't belong there.
bool Reader::refuse_last(std::string_view message) { return fail(true, std::string(message), at_); }

/// What was read is good JSON and bad data.
bool Reader::wrong(std::string message) { return fail(false, std::move(message), at_); }

bool Reader::wrong_type(std::string_view expected) {
    std::string found;
    const char c = next();
    if (c == '[')
        found = "sequence";
    else if (c == '{')
        found = "map";
    else if (c == 'n') {
        if (!literal("null")) return false;
        found = "null";
    } else if (c == 't' || c == 'f') {
        bool value = false;
        if (!boolean(value)) return false;
        found = fmt::format("boolean `{}`", value);
    } else if (c == '"') {
        std::string_view text;
        if (!any_text(text)) return false;
        found = "string ";
        append_text(found, text);
    } else {
        Number number;
        if (!any_number(number)) return false;
        found = number.description();
    }
    return wrong(fmt::format("invalid type: {}, expected {}", found, expected));
}

/// An error in held values has no place yet: it takes the one where the list or record around them stops.
bool Reader::stopped(char bracket) {
    if (error_.line != 0 || source_ != Source::text) return false;
    char c = next();
    if (c == ',' && bracket == ']')
        ++at_, next();
    else if (c == bracket)
        ++at_;
    place_error(at_);
    return false;
}

Error Reader::take_error() {
    if (error_.line == 0 && source_ == Source::text) place_error(at_);
    return std::move(error_);
}

// Lists and objects -----------------------------------------------------------------------------------------

/// Looks at the next byte that is no blank; 0 at the end, which starts nothing either.
char Reader::next() {
    while (at_ != end_ && is_space(*at_)) ++at_;
    return at_ == end_ ? '\0' : *at_;
}

bool Reader::open() {
    if (depth_ == 1 && source_ == Source::text && !lenient_)
        return refuse_next("recursion limit exceeded", "");
    --depth_;
    ++at_;
    return true;
}

/// False behind the closing bracket, and on failure.
bool Reader::next_element(bool& first) {
    const char c = next();
    if (c == ']') {
        ++at_, ++depth_;
        return false;
    }
    if (std::exchange(first, false)) return at_ != end_ || refuse_next("", eof_list);
    if (c != ',') return refuse_next("expected `,` or `]`", eof_list);
    ++at_;
    if (next() == ']') return refuse_next("trailing comma", "");
    return at_ != end_ || refuse_next("", eof_value);
}

/// False behind the closing brace, and on failure. The colon is left to be read.
bool Reader::next_key(bool& first, std::string_view& key) {
    char c = next();
    if (c == '}') {
        ++at_, ++depth_;
        return false;
    }
    if (!std::exchange(first, false)) {
        if (c != ',') return refuse_next("expected `,` or `}`", eof_object);
        ++at_;
        c = next();
        if (c == '}') return refuse_next("trailing comma", "");
        if (at_ == end_) return refuse_next("", eof_value);
    }
    if (c != '"') return refuse_next("key must be a string", eof_object);
    return any_text(key);
}

bool Reader::colon() {
    if (next() != ':') return refuse_next("expected `:`", eof_object);
    ++at_;
    return true;
}

/// Only the bracket may follow the last element that is wanted.
bool Reader::close_list(std::size_t count) {
    if (next() == ']') {
        ++at_, ++depth_;
        return true;
    }
    if (source_ == Source::text) {
        if (next() != ',') return refuse_next("trailing characters", eof_list);
        ++at_;
        return refuse_next(next() == ']' ? "trailing comma" : "trailing characters", "trailing characters");
    }
    std::size_t length = count;
    for (bool first = false; next_element(first); ++length) pass();
    return wrong(fmt::format("invalid length {}, expected {} in {}", length,
                             source_ == Source::held ? count_elements(count) : "fewer elements",
                             source_ == Source::held ? "sequence" : "array"));
}

bool Reader::list(ReadElement read, void* out) {
    if (next() != '[') return wrong_type("a sequence");
    if (!open()) return false;
    Step step(*this, {});
    for (bool first = true; next_element(first); ++step.index)
        if (!read(*this, out, step.index)) return stopped(']');
    return !failed_;
}

bool Reader::tuple(std::size_t size, ReadElement read, void* out) {
    const auto expected = [&] { return fmt::format("a tuple of size {}", size); };
    if (next() != '[') return wrong_type(expected());
    if (!open()) return false;
    bool first = true;
    for (std::size_t i = 0; i < size; ++i) {
        if (!next_element(first))
            return !failed_ && wrong(fmt::format("invalid length {}, expected {}", i, expected()));
        Step step(*this, {}, i);
        if (!read(*this, out, i)) return stopped(']');
    }
    return close_list(size);
}

bool Reader::map(ReadMember read, void* out) {
    if (next() != '{') return wrong_type("a map");
    if (!open()) return false;
    std::string_view key;
    for (bool first = true; next_key(first, key);) {
        const std::string name(key);
        Step step(*this, name);
        if (!colon()) return false;
        if (!read(*this, out, name)) return stopped('}');
    }
    return !failed_;
}

bool Reader::whole_key(const WholeType& type, std::string_view key, u64& out) {
    Reader reader(key, Source::value);
    reader.is_index_ = is_index_;
    const bool starts = !key.empty() && (key[0] == '-' || is_digit(key[0]));
    const bool fits = starts && reader.whole(type, out);
    if (!starts || reader.at_ != reader.end_ || (!fits && reader.error_.is_syntax))
        return wrong("invalid value: expected key to be a number in quotes");
    return fits || wrong(reader.error_.message);
}

// Records ---------------------------------------------------------------------------------------------------

bool Reader::record(const Record& record, void* out) {
    const char c = next();
    if (c == '{') return members(record, out);
    if (c == '[' && !record.has_flat) return open() && elements(record, out, true, {});
    return wrong_type(fmt::format("struct {}", record.name));
}

bool Reader::field(const Field& field, void* record) {
    is_index_ = field.is(flags::Index);
    return field.type->read(*this, field.in(record));
}

bool Reader::members(const Record& record, void* out) {
    const char* start = at_;
    const auto& fields = record.fields;
    const auto bit = [](std::size_t i) { return u64{1} << i; };
    u64 seen = 0;
    std::size_t expected = 0; // most objects keep the order of the fields
    std::string_view key;
    if (!open()) return false;
    for (bool first = true; next_key(first, key);) {
        const auto is_key = [&](const Field& field) { return field.key == key && !field.is(flags::Flat); };
        std::size_t i = expected;
        if (i >= fields.size() || !is_key(fields[i]))
            i = std::find_if(fields.begin(), fields.end(), is_key) - fields.begin();
        if (i == fields.size()) {
            const std::string unknown(key);
            Step step(*this, unknown);
            // Behind a flat record's back no key is unknown yet: its values are held to the rules.
            if (!colon() || !(record.has_flat ? pass() : skip())) return false;
            continue;
        }
        if (seen & bit(i)) {
            next();
            return wrong(fmt::format("duplicate field `{}`", key));
        }
        seen |= bit(i);
        expected = i + 1;
        Step step(*this, fields[i].key);
        if (!colon() || !field(fields[i], out)) return stopped('}');
    }
    if (failed_) return false;
    for (std::size_t i = 0; i < fields.size(); ++i)
        if (!(seen & bit(i)) && !fields[i].type->is_optional && !fields[i].is(flags::Dflt | flags::Flat))
            return wrong(fmt::format("missing field `{}`", fields[i].key));
    for (const Field& flat : fields) {
        if (!flat.is(flags::Flat)) continue;
        if (read_again(start, [&] { return field(flat, out); })) continue;
        if (source_ == Source::text) place_error(at_);
        return false;
    }
    return true;
}

/// The array form. A record that is one of several, `variant_of`, is called so in errors.
bool Reader::elements(const Record& record, void* out, bool first, std::string_view variant_of) {
    const auto& fields = record.fields;
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (next_element(first)) {
            Step step(*this, {}, i);
            if (!field(fields[i], out)) return stopped(']');
            continue;
        }
        if (failed_) return false;
        while (i < fields.size() && fields[i].is(flags::Dflt)) ++i;
        if (i == fields.size()) return true;
        const std::string scope = variant_of.empty() ? "" : fmt::format("variant {}::", variant_of);
        return wrong(fmt::format("invalid length {}, expected struct {}{} with {}", i, scope, record.name,
                                 count_elements(fields.size())));
    }
    return close_list(fields.size());
}

/// The tag may stand anywhere, so the whole value is looked through before its record is read.
bool Reader::tagged(const Tagged& type, void* out) {
    const char* start = at_;
    std::size_t variant = type.names.size();
    const auto read_tag = [&] {
        std::string_view name;
        if (next() != '"') return wrong_type("variant identifier");
        return any_text(name) && find_name(type.names, name, variant);
    };
    const auto missing = [&] { return !failed_ && wrong(fmt::format("missing field `{}`", type.tag)); };

    const char c = next();
    bool first = true;
    if (c == '{') {
        start = at_;
        std::string_view key;
        if (!open()) return false;
        while (next_key(first, key)) {
            const bool is_tag = key == type.tag;
            if (is_tag && variant != type.names.size()) {
                next();
                return wrong(fmt::format("duplicate field `{}`", type.tag));
            }
            if (!colon() || !(is_tag ? read_tag() : pass())) return false;
        }
        if (failed_ || variant == type.names.size()) return missing();
        const auto& choice = type.variants[variant];
        return read_again(start, [&] { return members(*choice.record, choice.make(out)); });
    }
    if (c == '[') {
        if (!open()) return false;
        if (!next_element(first)) return missing();
        if (!read_tag()) return false;
        start = at_;
        while (next_element(first))
            if (!pass()) return false;
        if (failed_) return false;
        const auto& choice = type.variants[variant];
        return read_again(start,
                          [&] { return elements(*choice.record, choice.make(out), false, type.name); });
    }
    return wrong_type(fmt::format("internally tagged enum {}", type.name));
}

template <class Read> bool Reader::read_again(const char* start, Read read) {
    const auto end = std::exchange(at_, start);
    const auto source = std::exchange(source_, Source::held);
    const auto depth = depth_;
    const bool done = read();
    at_ = end;
    source_ = source;
    depth_ = depth;
    return done;
}

/// Drops a value: it must be JSON, but neither its depth nor its characters matter.
bool Reader::skip() {
    lenient_ = true;
    const bool done = pass();
    lenient_ = false;
    return done;
}

/// Steps over a value. Open brackets are kept in a text and not in calls: no depth exhausts the stack.
bool Reader::pass() {
    std::string brackets;
    bool first = false;
    std::string_view text;
    Number number;
    for (;;) {
        const char c = next();
        if (c == '{' || c == '[') {
            if (!open()) return false;
            brackets += c;
            first = true;
        } else if (c == '"'   ? !any_text(text)
                   : c == 'n' ? !literal("null")
                   : c == 't' ? !literal("true")
                   : c == 'f' ? !literal("false")
                              : !any_number(number)) {
            return false;
        }
        while (!brackets.empty() && !(brackets.back() == '[' ? next_element(first) : next_key(first, text))) {
            if (failed_) return false;
            brackets.pop_back();
            first = false;
        }
        if (brackets.empty()) return true;
        if (brackets.back() == '{' && !colon()) return false;
    }
}

// Names -----------------------------------------------------------------------------------------------------

bool Reader::name(std::span<const std::string_view> names, std::size_t& index) {
    std::string_view name;
    const char c = next();
    if (c == '"') return any_text(name) && find_name(names, name, index);
    if (c != '{')
        return source_ == Source::text ? refuse_next("expected value", eof_value)
                                       : wrong_type("string or map");

    // The other form is an object with the name as its only key, and null.
    if (source_ != Source::text) {
        std::size_t size = 0;
        read_again(at_, [&] {
            open();
            for (bool first = true; next_key(first, name); ++size) colon(), pass();
            return true;
        });
        if (size != 1) return wrong("invalid value: map, expected map with a single key");
    }
    if (!open()) return false;
    if (next() == '}') return refuse_next("expected value", "");
    bool first = true;
    if (!next_key(first, name) || !find_name(names, name, index)) return false;
    Step step(*this, names[index]);
    if (!colon() || !unit()) return false;
    if (next() != '}') return at_ == end_ ? refuse_next("", eof_object) : refuse_last("expected value");
    ++at_, ++depth_;
    return true;
}

bool Reader::unit() {
    if (is_null()) return null();
    if (source_ == Source::held && next() == '{') {
        const char* start = at_++;
        if (next() == '}') return ++at_, true;
        at_ = start;
    }
    return wrong_type("unit");
}

bool Reader::find_name(std::span<const std::string_view> names, std::string_view name, std::size_t& index) {
    const auto found = std::find(names.begin(), names.end(), name);
    index = found - names.begin();
    if (found != names.end()) return true;
    std::string list = names.size() > 2 ? "one of " : "";
    for (std::size_t i = 0; i < names.size(); ++i)
        list += fmt::format("{}`{}`", i == 0 ? "" : names.size() == 2 ? " or " : ", ", names[i]);
    return wrong(fmt::format("unknown variant `{}`, expected {}", name, list));
}

// Single values ---------------------------------------------------------------------------------------------

bool Reader::literal(std::string_view word) {
    for (const char c : word) {
        if (at_ == end_) return refuse_next("", eof_value);
        if (*at_++ != c) return refuse_last("expected ident");
    }
    return true;
}

bool Reader::is_null() { return next() == 'n'; }
bool Reader::null() { return literal("null"); }

bool Reader::boolean(bool& out) {
    const char c = next();
    if (c != 't' && c != 'f') return wrong_type("a boolean");
    out = c == 't';
    return literal(out ? "true" : "false");
}

bool Reader::whole(const WholeType& type, u64& out) {
    const std::string_view name = is_index_ && type.max == ~u64{0} ? "usize" : type.name;
    const char c = next();
    if (c != '-' && !is_digit(c)) return wrong_type(name);
    Number number;
    if (!any_number(number)) return false;
    if (number.kind == Number::real)
        return wrong(fmt::format("invalid type: {}, expected {}", number.description(), name));
    const bool fits =
        number.kind == Number::positive ? number.bits <= type.max : static_cast<i64>(number.bits) >= type.min;
    if (!fits) return wrong(fmt::format("invalid value: {}, expected {}", number.description(), name));
    out = number.bits;
    return true;
}

bool Reader::number(std::string_view type, f64& out) {
    const char c = next();
    if (c != '-' && !is_digit(c)) return wrong_type(type);
    Number number;
    if (!any_number(number)) return false;
    out = number.as_real();
    return true;
}

bool Reader::digits() {
    if (at_ == end_ || !is_digit(*at_)) return refuse_next("invalid number", eof_value);
    while (at_ != end_ && is_digit(*at_)) ++at_;
    return true;
}

bool Reader::any_number(Number& out) {
    const char* start = at_;
    const auto has = [this](char a, char b) { return at_ != end_ && (*at_ == a || *at_ == b); };
    const bool minus = has('-', '-');
    if (minus)
        ++at_;
    else if (at_ == end_ || !is_digit(*at_))
        return refuse_next("expected value", eof_value);

    const char* first = at_;
    bool fits = true;
    for (out.bits = 0; at_ != end_ && is_digit(*at_); ++at_)
        fits &= !__builtin_mul_overflow(out.bits, 10, &out.bits) &&
                !__builtin_add_overflow(out.bits, static_cast<u64>(*at_ - '0'), &out.bits);
    if (at_ == first) return digits();
    if (*first == '0' && at_ - first > 1) {
        at_ = first + 1;
        return refuse_next("invalid number", "");
    }
    bool is_whole = true;
    if (has('.', '.')) {
        is_whole = false;
        ++at_;
        if (!digits()) return false;
    }
    if (has('e', 'E')) {
        is_whole = false;
        ++at_;
        if (has('+', '-')) ++at_;
        if (!digits()) return false;
    }

    if (is_whole && fits && !minus) {
        out.kind = Number::positive;
        return true;
    }
    if (is_whole && fits && out.bits != 0 && out.bits <= u64{1} << 63) {
        out.kind = Number::negative;
        out.bits = -out.bits;
        return true;
    }
    out.kind = Number::real;
    if (std::from_chars(start, at_, out.value).ec == std::errc{} || lenient_) return true;
    if (!is_tiny({first, at_})) return refuse_last("number out of range");
    out.value = minus ? -0.0 : 0.0;
    return true;
}

bool Reader::text(std::string_view& out) { return next() == '"' ? any_text(out) : wrong_type("a string"); }

/// A text without escapes is a view of the input, any other one of the scratch text.
bool Reader::any_text(std::string_view& out) {
    const char* start = ++at_;
    const char* run = start;
    u8 all_bits = 0;
    scratch_.clear();
    for (;;) {
        while (at_ != end_ && is_plain(*at_)) all_bits |= *at_++;
        if (at_ == end_) return refuse_next("", eof_text);
        const char c = *at_++;
        if (c == '"') break;
        if (c != '\\') return refuse_last("control character (\\u0000-\\u001F) found while parsing a string");
        scratch_.append(run, at_ - 1);
        if (!escape()) return false;
        run = at_;
    }
    const std::string_view raw(start, at_ - 1);
    if (all_bits >= 0x80 && source_ == Source::text && !lenient_ && !is_utf8(raw)) {
        const std::string mended = lossy_utf8(raw);
        at_ = std::mismatch(raw.begin(), raw.end(), mended.begin(), mended.end()).first + 1;
        return refuse_last("invalid unicode code point");
    }
    out = run == start ? raw : std::string_view(scratch_.append(run, at_ - 1));
    return true;
}

bool Reader::escape() {
    if (at_ == end_) return refuse_next("", eof_text);
    const char c = *at_++;
    constexpr std::string_view letters = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
    if (const auto i = letters.find(c); i != letters.npos) {
        scratch_ += characters[i];
        return true;
    }
    if (c != 'u') return refuse_last("invalid escape");

    const auto is_low = [](char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; };
    char32_t unit = 0;
    if (!hex_unit(unit)) return false;
    if (lenient_) return true;
    if (is_low(unit)) return refuse_last("lone leading surrogate in hex escape");
    if (unit >= 0xD800 && unit < 0xDC00) { // a character beyond 16 bits takes two escapes
        for (const char expected : {'\\', 'u'}) {
            if (at_ == end_) return refuse_next("", eof_text);
            if (*at_++ != expected) return refuse_last("unexpected end of hex escape");
        }
        char32_t low = 0;
        if (!hex_unit(low)) return false;
        if (!is_low(low)) return refuse_last("lone leading surrogate in hex escape");
        unit = 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
    }
    append_char(scratch_, unit);
    return true;
}

bool Reader::hex_unit(char32_t& unit) {
    for (int i = 0; i < 4; ++i) {
        if (at_ == end_) return refuse_next("", eof_text);
        const char c = *at_++;
        const auto digit = std::string_view("0123456789abcdef").find(is_digit(c) ? c : c | 0x20);
        if (digit == std::string_view::npos) return refuse_last("invalid escape");
        unit = unit << 4 | static_cast<char32_t>(digit);
    }
    return true;
}

bool Reader::value(Value& out) {
    const char c = next();
    if (c == '{') {
        Object members;
        std::string_view key;
        if (!open()) return false;
        for (bool first = true; next_key(first, key);) {
            std::string name(key);
            Step step(*this, name);
            Value member;
            if (!colon() || !value(member)) return false;
            members.insert_or_assign(name, std::move(member));
        }
        out = std::move(members);
        return !failed_;
    }
    if (c == '[') {
        Array elements;
        if (!open()) return false;
        Step step(*this, {});
        for (bool first = true; next_element(first); ++step.index)
            if (!value(elements.emplace_back())) return false;
        out = std::move(elements);
        return !failed_;
    }
    if (c == '"') {
        std::string_view text;
        if (!any_text(text)) return false;
        out = text;
        return true;
    }
    if (c == 't' || c == 'f') {
        bool value = false;
        if (!boolean(value)) return false;
        out = value;
        return true;
    }
    if (c == 'n') {
        out = nullptr;
        return null();
    }
    Number number;
    if (!any_number(number)) return false;
    if (number.kind == Number::positive)
        out = number.bits;
    else if (number.kind == Number::negative)
        out = static_cast<i64>(number.bits);
    else
        out = number.value;
    return true;
}

bool Reader::end() {
    next();
    return at_ == end_ || refuse_next("trailing characters", "");
}

} // namespace zorv::json
