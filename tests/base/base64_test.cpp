/*
 * Checks strict decoding, in which bytes have a single valid spelling; the table holds either the
 * decoded bytes or the error text.
 */
#include "base/base64.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

// Padding is required, and unused bits must be zero: TQ== gives M, but R ends in 0001 where Q ends
// in 0000.
TEST(Base64, TakesExactlyOneTextForEachBytes) {
    const struct {
        std::string_view text;
        std::string expected;
    } cases[] = {
        {"", ""},
        {"TQ==", "M"},
        {"TWE=", "Ma"},
        {"TWFu", "Man"},
        {"+/8A", std::string("\xfb\xff\0", 3)},
        {"TQ", "incorrect padding"},
        {"TWFuTQ=", "incorrect padding"},
        {"TR==", "the last character has bits left over"},
        {"T-Fu", "invalid character at 1"},
        {"T===", "invalid character at 1"},
        {"TQ==TWFu", "invalid character at 2"},
        {"TW\nFu", "incorrect padding"},
    };
    for (const auto& [text, expected] : cases) {
        const auto bytes = decode_base64(text);
        EXPECT_EQ(bytes ? *bytes : bytes.error(), expected) << text;
    }
}

} // namespace
} // namespace zorv
