/*
 * Turns JSON into typed values, led by descriptions of the types: a record's fields, a tagged
 * type's variants or a list of names. The character from next() tells which kind of value follows;
 * it is then taken, or refused with a message that says what was expected. A false result ends the
 * reading, and callers pass it up. record() chooses members() or elements() by the bracket, and
 * both go through field(), which calls the reader of the field's type and so may come back here
 * for nested values. again() goes over a stretch a second time for tags and flat records.
 */
#include "base/json/read.hpp"

#include "base/json/write.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv::json {

namespace {

std::string describe(const Value& found) {
    // Indexed by kind(), so the rows must keep the order of Value's kinds. The text `ab` gets its
    // quotes from compact(); rows without braces ignore the argument.
    constexpr std::string_view kinds[] = {
        "null",      "boolean `{}`", "integer `{}`", "integer `{}`", "floating point `{}`",
        "string {}", "sequence",     "map"};
    return fmt::format(fmt::runtime(kinds[found.kind()]), compact(found));
}

std::string count_elements(std::size_t count) {
    return fmt::format("{} element{}", count, count == 1 ? "" : "s");
}

/// Most objects keep the order of the fields: the search begins with the expected one.
std::size_t find_field(std::span<const Field> fields, std::string_view key, std::size_t expected) {
    // A flat field never matches by its key, because its members stand directly in the surrounding
    // object.
    const auto is_key = [key](const Field& field) { return field.key == key && !field.is(flags::Flat); };
    // With fields a, b, c and the keys a, c, the guess for c is 1 and fails; the search finds 2.
    // No match gives fields.size().
    if (expected < fields.size() && is_key(fields[expected])) return expected;
    return std::find_if(fields.begin(), fields.end(), is_key) - fields.begin();
}

} // namespace

bool Reader::wrong_type(std::string_view expected) {
    const char c = next();
    // A list or object is named only by its kind, so an empty one will do and its content is not
    // read. Other values are read in full to be quoted, and if that fails, its own error stands.
    Value found = c == '[' ? Value(Array{}) : Value(Object{});
    if (c != '[' && c != '{' && !value(found)) return false;
    return refuse_data(fmt::format("invalid type: {}, expected {}", describe(found), expected));
}

bool Reader::wrong_text(std::string_view text) { return refuse_data("invalid value: " + describe(text)); }

bool Reader::boolean(bool& out) {
    const char c = next();
    if (c != 't' && c != 'f') return wrong_type("a boolean");
    out = c == 't';
    return scan_literal(out ? "true" : "false");
}

bool Reader::whole(const WholeType& type, u64& out) {
    // Only fields marked as an index, and only the full 64-bit range, take the other name. field()
    // sets the mark.
    const std::string_view name = is_index_ && type.max == ~u64{0} ? "usize" : type.name;
    const char c = next();
    if (c != '-' && (c < '0' || c > '9')) return wrong_type(name);
    Number number;
    if (!scan_number(number)) return false;
    // With a maximum of 255, 255 passes and 300 falls through to "invalid value".
    if (const u64* whole = std::get_if<u64>(&number); whole && *whole <= type.max) return out = *whole, true;
    // A negative number keeps its bits in the u64: -1 is stored as 2^64 - 1.
    if (const i64* whole = std::get_if<i64>(&number); whole && *whole >= type.min) return out = *whole, true;
    // A real number is refused even when it is whole: 2.0 is an "invalid type", not an "invalid
    // value".
    const bool is_real = std::holds_alternative<f64>(number);
    const Value found = std::visit([](auto number) { return Value(number); }, number);
    return refuse_data(
        fmt::format("invalid {}: {}, expected {}", is_real ? "type" : "value", describe(found), name));
}

bool Reader::number(std::string_view type, f64& out) {
    const char c = next();
    if (c != '-' && (c < '0' || c > '9')) return wrong_type(type);
    Number number;
    if (!scan_number(number)) return false;
    // Whole numbers are welcome too, but above 2^53 they may be rounded.
    out = std::visit([](auto number) { return static_cast<f64>(number); }, number);
    return true;
}

bool Reader::text(std::string_view& out) { return next() == '"' ? scan_text(out) : wrong_type("a string"); }

template <class T> bool Reader::value_of(Value& out) {
    // Read into a local first, so a failure leaves `out` as it was.
    T data{};
    if (!read(*this, data)) return false;
    out = std::move(data);
    return true;
}

bool Reader::value(Value& out) {
    switch (next()) {
    case '{': return value_of<Object>(out);
    case '[': return value_of<Array>(out);
    case '"': return value_of<std::string>(out);
    case 't':
    case 'f': return value_of<bool>(out);
    case 'n': out = nullptr; return null();
    default:
        Number number;
        if (!scan_number(number)) return false;
        std::visit([&](auto number) { out = number; }, number);
        return true;
    }
}

bool Reader::find_name(std::span<const std::string_view> names, std::string_view name, std::size_t& index) {
    index = std::find(names.begin(), names.end(), name) - names.begin();
    if (index != names.size()) return true;
    // Two names read "`a` or `b`", three read "one of `a`, `b`, `c`".
    const std::string_view separator = names.size() == 2 ? "` or `" : "`, `";
    return refuse_data(fmt::format("unknown variant `{}`, expected {}`{}`", name,
                                   names.size() > 2 ? "one of " : "", fmt::join(names, separator)));
}

/// The name as a text, or as the only key of an object, with null.
bool Reader::name(std::span<const std::string_view> names, std::size_t& index) {
    std::string_view name;
    const char c = next();
    if (c == '"') return scan_text(name) && find_name(names, name, index);
    if (c != '{')
        return source_ == Source::text ? refuse_next("expected value") : wrong_type("string or map");
    // The keys are counted in a pass of their own, so an object with two keys is refused for its
    // size before any name is looked up. Reading then starts at the brace.
    if (!is_outside_text()) {
        std::size_t size = 0;
        again(at_, [&] {
            for (open(); more_keys(name); ++size) colon(), scan_any();
            return true;
        });
        if (size != 1) return refuse_data("invalid value: map, expected map with a single key");
    }
    if (!open()) return false;
    if (next() == '}') return refuse_next("expected value");
    if (!more_keys(name) || !find_name(names, name, index)) return false;
    Step step(*this, names[index]);
    if (!colon() || !unit()) return false;
    if (next() != '}' && at_ != end_) return refuse_last("expected value");
    return !more('}') && !failed_;
}

bool Reader::unit() {
    if (is_null()) return null();
    if (source_ == Source::held && next() == '{') { // held values may say it with an empty object
        const char* start = at_;
        if (open() && !more('}')) return true;
        // wrong_type() judges by the next character, so the reader must stand at the brace again
        // to report a map.
        at_ = start;
    }
    return wrong_type("unit");
}

bool Reader::list(ReadElement read, void* out) {
    if (next() != '[') return wrong_type("a sequence");
    if (!open()) return false;
    // more() ends the loop at the bracket but also on an error; failed_ tells the two apart at the
    // end. The other loops here rely on the same rule.
    for (std::size_t i = 0; more(']'); ++i) {
        Step step(*this, {}, i);
        if (!read(*this, out, i)) return stopped(']');
    }
    return !failed_;
}

bool Reader::tuple(std::size_t size, ReadElement read, void* out) {
    const auto expected = [&] { return fmt::format("a tuple of size {}", size); };
    if (next() != '[') return wrong_type(expected());
    if (!open()) return false;
    for (std::size_t i = 0; i < size; ++i) {
        // For a size of 3, a list of two ends here with i = 2: "invalid length 2, expected a tuple
        // of size 3". Surplus elements are left to close_list().
        if (!more(']'))
            return !failed_ && refuse_data(fmt::format("invalid length {}, expected {}", i, expected()));
        Step step(*this, {}, i);
        if (!read(*this, out, i)) return stopped(']');
    }
    return close_list(size);
}

/// Only the bracket may follow the last element that is wanted.
bool Reader::close_list(std::size_t size) {
    const char c = next();
    if (c == ']') return !more(']');
    if (is_outside_text()) {
        if (c != ',') return refuse_next("trailing characters", "EOF while parsing a list");
        // Stepping over the comma shows what follows it: with two elements wanted, "[1,2,]" has a
        // trailing comma and "[1,2,3]" trailing characters.
        ++at_;
        return refuse_next(next() == ']' ? "trailing comma" : "trailing characters", "trailing characters");
    }
    // The elements already read count as well: two wanted and four present report a length of 4.
    std::size_t length = size;
    for (; more(']'); ++length) scan_any();
    const std::string expected =
        source_ == Source::held ? count_elements(size) + " in sequence" : "fewer elements in array";
    return refuse_data(fmt::format("invalid length {}, expected {}", length, expected));
}

bool Reader::map(ReadMember read, void* out) {
    if (next() != '{') return wrong_type("a map");
    if (!open()) return false;
    for (std::string_view key; more_keys(key);) {
        // A copy, because `key` is only a view and the name is needed until the member is read.
        const std::string name(key);
        Step step(*this, name);
        if (!colon()) return false;
        if (!read(*this, out, name)) return stopped('}');
    }
    return !failed_;
}

bool Reader::whole_key(const WholeType& type, std::string_view key, u64& out) {
    // The key gets a reader of its own, first to see that it is a number from end to end, then
    // from its start again for type and range. " 12" and "12x" fail the first test, "1.5" the
    // second.
    Reader reader(key, Source::value);
    reader.is_index_ = is_index_;
    Number number;
    const bool is_number =
        !key.empty() && key.front() > ' ' && reader.scan_number(number) && reader.at_ == reader.end_;
    if (!is_number) return refuse_data("invalid value: expected key to be a number in quotes");
    reader.at_ = reader.begin_;
    // Only the message is carried over; the error itself is raised by this reader.
    return reader.whole(type, out) || refuse_data(reader.take_error().message);
}

bool Reader::record(const Record& record, void* out) {
    const char c = next();
    if (c == '{') return members(record, out);
    // Flat fields are found by key, so such a record has no array form. elements() starts behind
    // the bracket, whereas members() opens the brace itself.
    if (c == '[' && !record.has_flat) return open() && elements(record, out, {});
    return wrong_type(fmt::format("struct {}", record.name));
}

bool Reader::field(const Field& field, void* record) {
    // Set anew for each field, so a mark never reaches the next one, yet it holds for the elements
    // and keys inside this one.
    is_index_ = field.is(flags::Index);
    return field.type->read(*this, field.in(record));
}

bool Reader::members(const Record& record, void* out) {
    const auto& fields = record.fields;
    const char* start = at_;
    // Fields 0 and 2 make it 5. A record can therefore have at most 64 fields.
    u64 seen = 0; // a bit for each field
    std::size_t i = 0;
    if (!open()) return false;
    for (std::string_view key; more_keys(key); ++i) {
        // `i` is the guess for this key, one past the last field found. After an unknown key it
        // lies beyond the end, and the search starts from the first field.
        i = find_field(fields, key, i);
        if (i == fields.size()) {
            const std::string unknown(key);
            Step step(*this, unknown);
            // Flat records may know the key. Their turn comes when this one is complete.
            if (!colon() || !(record.has_flat ? scan_any() : skip())) return false;
            continue;
        }
        if (seen >> i & 1) {
            next();
            return refuse_data(fmt::format("duplicate field `{}`", key));
        }
        seen |= u64{1} << i;
        Step step(*this, fields[i].key);
        if (!colon() || !field(fields[i], out)) return stopped('}');
    }
    if (failed_) return false;

    // An optional or default field that is absent keeps what `out` already held. Flat ones are not
    // asked for here, since no key stands for them.
    for (i = 0; i < fields.size(); ++i)
        if (!(seen >> i & 1) && !fields[i].type->is_optional && !fields[i].is(flags::Dflt | flags::Flat))
            return refuse_data(fmt::format("missing field `{}`", fields[i].key));
    // Each flat record reads the same object from its brace and picks out its own keys.
    for (const Field& flat : fields)
        if (flat.is(flags::Flat) && !again(start, [&] { return field(flat, out); })) return place_here();
    return true;
}

/// The array form. The record may be a variant of a tagged type.
bool Reader::elements(const Record& record, void* out, std::string_view variant_of) {
    const auto& fields = record.fields;
    std::size_t i = 0;
    // The size is tested before more(), so after the last field the bracket is still unread for
    // close_list().
    for (; i < fields.size() && more(']'); ++i) {
        Step step(*this, {}, i);
        if (!field(fields[i], out)) return stopped(']');
    }
    if (failed_) return false;
    if (i == fields.size()) return close_list(i);
    while (i < fields.size() && fields[i].is(flags::Dflt)) ++i;
    // Only default fields may be left off the end: with four fields, the last of them default,
    // three values are enough and two are refused. Being optional does not help here, unlike in an
    // object.
    if (i == fields.size()) return true;
    const std::string scope = variant_of.empty() ? "" : fmt::format("variant {}::", variant_of);
    return refuse_data(fmt::format("invalid length {}, expected struct {}{} with {}", i, scope, record.name,
                                   count_elements(fields.size())));
}

/// The tag may stand anywhere: the whole value is looked through before its record is read.
bool Reader::tagged(const Tagged& type, void* out) {
    // Stays null until the tag is read, which also reveals a second or a missing tag.
    const Tagged::Variant* variant = nullptr;
    const auto read_tag = [&] {
        std::string_view name;
        std::size_t index = 0;
        if (next() != '"') return wrong_type("variant identifier");
        if (!scan_text(name) || !find_name(type.names, name, index)) return false;
        variant = &type.variants[index];
        return true;
    };
    const auto missing = [&] { return !failed_ && refuse_data(fmt::format("missing field `{}`", type.tag)); };

    const char c = next();
    const char* start = at_;
    if (c == '{') {
        if (!open()) return false;
        for (std::string_view key; more_keys(key);) {
            const bool is_tag = key == type.tag;
            if (is_tag && variant) {
                next();
                return refuse_data(fmt::format("duplicate field `{}`", type.tag));
            }
            if (!colon() || !(is_tag ? read_tag() : scan_any())) return false;
        }
        if (failed_ || !variant) return missing();
        // The variant's record starts at the brace again and meets the tag among its keys.
        return again(start, [&] { return members(*variant->record, variant->make(out)); });
    }
    if (c == '[') {
        if (!open()) return false;
        if (!more(']')) return missing();
        if (!read_tag()) return false;
        // In an array the tag must come first. Fields are counted from behind it: in ["disc", 5],
        // 5 goes to field 0.
        start = at_;
        // The rest is scanned before make() is called, so broken text is refused before the
        // variant exists.
        while (more(']'))
            if (!scan_any()) return false;
        return !failed_ &&
               again(start, [&] { return elements(*variant->record, variant->make(out), type.name); });
    }
    return wrong_type(fmt::format("internally tagged enum {}", type.name));
}

} // namespace zorv::json
