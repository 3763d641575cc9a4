#pragma once
// Text is UTF-8. Letters are folded in ASCII only, white space is what Unicode calls so.

#include "base/types.hpp"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

std::string_view trim(std::string_view text);
inline bool is_blank(std::string_view text) { return trim(text).empty(); }

std::string lower_ascii(std::string_view text);
bool equal_ignoring_case(std::string_view a, std::string_view b);

/// The pieces between separators, empty ones included: a text without separator is one piece.
std::vector<std::string_view> split(std::string_view text, char separator);
std::vector<std::string_view> split_trimmed(std::string_view text, char separator);
/// The pieces between runs of white space; none of them is empty.
std::vector<std::string_view> words(std::string_view text);
std::string join(const std::vector<std::string>& pieces, std::string_view separator);

struct SplitText {
    std::string_view before, after;
};
/// The text before and after the first separator; none when there is no separator.
std::optional<SplitText> split_once(std::string_view text, char separator);

/// How many bytes there are before the first invalid sequence.
std::size_t valid_utf8_size(std::string_view bytes);
inline bool is_utf8(std::string_view bytes) { return valid_utf8_size(bytes) == bytes.size(); }
/// The same text with each invalid sequence replaced by U+FFFD.
std::string lossy_utf8(std::string_view bytes);

/// Takes the first character off a valid, non-empty text.
char32_t take_char(std::string_view& text);
void append_char(std::string& text, char32_t character);
std::size_t count_chars(std::string_view text);
/// At most the first `count` characters.
std::string_view first_chars(std::string_view text, std::size_t count);

/// 16 lower-case hexadecimal digits.
std::string hex16(u64 value);

} // namespace zorv
