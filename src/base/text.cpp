/*
 * Cuts, compares and repairs text that is held as UTF-8 bytes. Nearly all that has to know where a
 * character ends goes through decode(), which also gives a length for invalid bytes, so that loops
 * over it move on with any input. The functions that split or trim return views into the caller's
 * text, which must outlive them. Case is folded for ASCII letters only.
 */
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

namespace {

constexpr char32_t replacement = 0xFFFD;

bool is_white_space(char32_t c) {
    return (c >= 0x09 && c <= 0x0D) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 ||
           (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F ||
           c == 0x3000;
}

// Bytes of the form 10xxxxxx, which never begin a character.
bool is_continuation(char byte) { return (static_cast<u8>(byte) & 0xC0) == 0x80; }

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

struct Decoded {
    char32_t character;
    std::size_t length; // of an invalid sequence: the bytes that could still have begun a character
    bool valid;
};

/// Strict: no overlong forms, no surrogates, nothing above U+10FFFF.
Decoded decode(std::string_view text) {
    // Reads 0 past the end. That is no continuation byte, so a character that is cut off fails the
    // checks below, and empty text decodes as character 0.
    const auto byte = [&](std::size_t i) { return i < text.size() ? static_cast<u8>(text[i]) : 0; };
    const u8 lead = byte(0);
    if (lead < 0x80) return {lead, 1, true};
    // 0xC0 and 0xC1 could only begin overlong forms, and from 0xF5 up the character would lie
    // above U+10FFFF.
    const std::size_t length = lead >= 0xC2 && lead <= 0xDF   ? 2
                               : lead >= 0xE0 && lead <= 0xEF ? 3
                               : lead >= 0xF0 && lead <= 0xF4 ? 4
                                                              : 0;
    if (length == 0) return {replacement, 1, false};
    // After 0xE0 or 0xF0 a lower second byte would make an overlong form.
    const u8 lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    // After 0xED a higher second byte would give a surrogate, after 0xF4 a character above
    // U+10FFFF.
    const u8 highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    if (byte(1) < lowest || byte(1) > highest) return {replacement, 1, false};
    // Keeps the payload of the lead byte: five, four or three bits for lengths 2, 3 and 4. For E2
    // 82 AC that is 2, then 0x82, then 0x20AC.
    char32_t character = lead & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        // Only the bytes before the bad one are used up: in E2 82 41 the length is 2, and the 41
        // is then read as a character of its own.
        if ((byte(i) & 0xC0) != 0x80) return {replacement, i, false};
        character = character << 6 | (byte(i) & 0x3F);
    }
    return {character, length, true};
}

} // namespace

std::string_view trim(std::string_view text) {
    while (!text.empty()) {
        const Decoded first = decode(text);
        if (!is_white_space(first.character)) break;
        text.remove_prefix(first.length);
    }
    while (!text.empty()) {
        // Steps back over at most three continuation bytes to where the last character should
        // begin, since white space such as U+3000 takes several bytes.
        std::size_t start = text.size() - 1;
        while (start > 0 && text.size() - start < 4 && is_continuation(text[start])) --start;
        const Decoded last = decode(text.substr(start));
        if (!last.valid || !is_white_space(last.character)) break;
        text.remove_suffix(text.size() - start);
    }
    return text;
}

// Bytes outside A to Z stay as they are, so the length is kept and longer characters are not
// damaged.
std::string lower_ascii(std::string_view text) {
    std::string folded(text);
    std::ranges::transform(folded, folded.begin(), lower);
    return folded;
}

bool equal_ignoring_case(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (;;) {
        const std::size_t at = text.find(separator);
        // Added before the test for the end, so there is always one piece more than separators:
        // "a,,b" gives "a", "" and "b", and empty text gives one empty piece.
        pieces.push_back(text.substr(0, at));
        if (at == text.npos) return pieces;
        text.remove_prefix(at + 1);
    }
}

std::vector<std::string_view> split_trimmed(std::string_view text, char separator) {
    auto pieces = split(text, separator);
    std::ranges::transform(pieces, pieces.begin(), trim);
    return pieces;
}

std::vector<std::string_view> words(std::string_view text) {
    std::vector<std::string_view> found;
    std::string_view rest = trim(text);
    while (!rest.empty()) {
        std::string_view after = rest;
        std::size_t length = 0;
        while (!after.empty()) {
            const Decoded next = decode(after);
            // Cannot happen on the first round, because trim removed the white space in front.
            // Each word therefore has at least one byte, and the outer loop comes to an end.
            if (is_white_space(next.character)) break;
            after.remove_prefix(next.length);
            length += next.length;
        }
        found.push_back(rest.substr(0, length));
        rest = trim(after);
    }
    return found;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator) {
    return fmt::format("{}", fmt::join(pieces, separator));
}

// Cuts at the first separator only: "a=b=c" gives "a" and "b=c". Without a separator there is no
// result, which differs from an empty second half.
std::optional<SplitText> split_once(std::string_view text, char separator) {
    const std::size_t at = text.find(separator);
    if (at == text.npos) return {};
    return SplitText{text.substr(0, at), text.substr(at + 1)};
}

std::size_t valid_utf8_size(std::string_view bytes) {
    std::string_view rest = bytes;
    while (!rest.empty()) {
        const Decoded next = decode(rest);
        // Stops at the first invalid sequence, also at a character cut off by the end: "ab"
        // followed by E2 82 gives 2.
        if (!next.valid) break;
        rest.remove_prefix(next.length);
    }
    return bytes.size() - rest.size();
}

std::string lossy_utf8(std::string_view bytes) {
    std::string text;
    // Only a first guess: a single bad byte grows to the three bytes of U+FFFD.
    text.reserve(bytes.size());
    while (!bytes.empty()) {
        const Decoded next = decode(bytes);
        if (next.valid)
            text.append(bytes.substr(0, next.length));
        else
            append_char(text, replacement);
        bytes.remove_prefix(next.length);
    }
    return text;
}

char32_t take_char(std::string_view& text) {
    const Decoded first = decode(text);
    // Empty text decodes with length 1, so the minimum is needed here. The caller then gets
    // character 0 and the view stays empty.
    text.remove_prefix(std::min(first.length, text.size()));
    return first.character;
}

// The ranges give one to four bytes: U+20AC becomes E2 82 AC. The value is not checked, so it
// should be a real character.
void append_char(std::string& text, char32_t c) {
    const auto add = [&](char32_t byte) { text.push_back(static_cast<char>(byte)); };
    const auto rest = [&](int shift) { add(0x80 | (c >> shift & 0x3F)); };
    if (c < 0x80) return add(c);
    if (c < 0x800) return add(0xC0 | c >> 6), rest(0);
    if (c < 0x10000) return add(0xE0 | c >> 12), rest(6), rest(0);
    add(0xF0 | c >> 18), rest(12), rest(6), rest(0);
}

std::size_t count_chars(std::string_view text) {
    // Counts the bytes that begin a character, which is exact for valid UTF-8.
    return text.size() - static_cast<std::size_t>(std::ranges::count_if(text, is_continuation));
}

std::string_view first_chars(std::string_view text, std::size_t count) {
    // Continuation bytes pass without using up the count, so the last character stays whole: two
    // characters of "aéb" are three bytes.
    std::size_t end = 0;
    while (end < text.size() && (is_continuation(text[end]) || count-- > 0)) ++end;
    return text.substr(0, end);
}

std::string hex16(u64 value) { return fmt::format("{:016x}", value); }

} // namespace zorv
