/*
 * Decodes base64 strictly: characters become six-bit digits through a table built at compile time,
 * gather in `bits`, and leave as bytes once eight are held. Wrong length, foreign characters and
 * stray final bits are refused.
 */
#include "base/base64.hpp"

#include "base/types.hpp"

#include <array>
#include <fmt/format.h>

namespace zorv {

namespace {

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr u8 no_digit = 255;

constexpr auto digits = [] {
    std::array<u8, 256> values{};
    values.fill(no_digit);
    for (u8 i = 0; i < alphabet.size(); ++i) values[static_cast<u8>(alphabet[i])] = i;
    return values;
}();

} // namespace

Result<std::string, std::string> decode_base64(std::string_view text) {
    if (text.size() % 4 != 0) return fail(std::string("incorrect padding"));
    const std::size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    text.remove_suffix(padding);

    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    u32 bits = 0;
    int held = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const u8 digit = digits[static_cast<u8>(text[i])];
        if (digit == no_digit) return fail(fmt::format("invalid character at {}", i));
        bits = bits << 6 | digit;
        held += 6;
        if (held < 8) continue;
        held -= 8;
        bytes += static_cast<char>(bits >> held);
    }
    // Bits that fill no byte must be zero, so that each result has one spelling: "QQ==" is "A",
    // but "QR==" leaves 0001 and fails.
    if (bits & ((1U << held) - 1)) return fail(std::string("the last character has bits left over"));
    return bytes;
}

} // namespace zorv
