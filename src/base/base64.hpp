#pragma once
// Bytes as text, after RFC 4648.

#include "base/result.hpp"

#include <string>
#include <string_view>

namespace zorv {

/// The bytes, or what is wrong with the text: it must be padded, and each text is the only one for its bytes.
Result<std::string, std::string> decode_base64(std::string_view text);

} // namespace zorv
