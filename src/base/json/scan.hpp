#pragma once
// The lower half of reading: JSON text as brackets, keys and single values, and the places of errors.
// One pass over the bytes; the first error ends it.

#include "base/types.hpp"

#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <variant>

namespace zorv::json {

struct Error {
    std::string message;   // "missing field `tick`"
    std::string path;      // "config.mode", "notes[2]"; empty for the outermost value
    u32 line = 0;          // 0 when a value in memory was read
    u32 column = 0;        // in bytes, from 1
    bool is_syntax = true; // the text is no JSON; otherwise its data do not fit the type

    /// "missing field `tick` at line 1 column 7"
    std::string text() const;
    /// "config.mode: missing field …"
    std::string text_with_path() const;
};

enum class Source : u8 {
    text,
    body,  // text of a request: a value that is no name is called bad data, not bad JSON
    value, // text that was written from a value in memory: it has no places and needs no checks
    held,  // a part of either that is read again, after it was found to be good JSON
};

/// Whole from 0, whole below 0, or any other.
using Number = std::variant<u64, i64, f64>;

/// Each function steps over what it names. False means that reading has failed for good.
class Scanner {
public:
    explicit Scanner(std::string_view text, Source source = Source::text)
        : begin_(text.data()), at_(begin_), end_(begin_ + text.size()), source_(source) {}

    /// Nothing but blanks may follow the outermost value.
    bool end();
    Error take_error();

protected:
    /// A part of the path to the value being read.
    struct Step {
        Step(Scanner& scanner, std::string_view key, std::size_t index = 0);
        ~Step() { scanner.path_ = outer; }
        Step(const Step&) = delete;
        std::string text() const;

        Scanner& scanner;
        const Step* outer;
        std::string_view key;
        std::size_t index;
    };

    /// Only looks, at the next byte that is no blank. 0 at the end, which starts nothing either.
    char next();

    bool scan_literal(std::string_view word);
    bool scan_number(Number& out);
    bool scan_text(std::string_view& out); // valid until the next one
    bool scan_any();
    bool skip(); // as scan_any, but neither depth nor characters matter

    /// A list or object: open(), then its parts while there are more(). That is false behind the closing
    /// bracket, and on failure.
    bool open();
    bool more(char closing);
    bool more_keys(std::string_view& key);
    bool colon();

    /// Reads a part of the text once more.
    template <class Read> bool again(const char* start, Read read) {
        const auto after = std::pair(at_, depth_);
        const Source source = std::exchange(source_, Source::held);
        at_ = start;
        is_first_ = false;
        const bool done = read();
        std::tie(at_, depth_) = after;
        source_ = source;
        return done;
    }

    /// The next byte doesn't belong there.
    bool refuse_next(std::string_view message, std::string_view at_end = "EOF while parsing a value");
    /// The last byte doesn't.
    bool refuse_last(std::string_view message);
    /// It is JSON up to here, but not what the type needs.
    bool refuse_data(std::string message);
    /// An error in held values has no place yet. It takes this one, or that where a list or object stops.
    bool place_here();
    bool stopped(char closing);

    bool is_outside_text() const { return source_ <= Source::body; }

    const char *begin_, *at_, *end_;
    Source source_;
    bool failed_ = false;

private:
    bool digits();
    bool escape();
    bool hex_unit(char32_t& unit);
    bool fail(bool is_syntax, std::string message, const char* place);
    void place_error(const char* place);

    bool is_lenient_ = false; // inside a skipped value
    bool is_first_ = false;   // nothing was read yet in the innermost list or object
    i64 depth_ = 0;
    const Step* path_ = nullptr;
    std::string scratch_; // holds texts that have escapes
    Error error_;
};

} // namespace zorv::json
