#include "desktop/http/message.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <charconv>

namespace zorv {

std::string_view Request::header(std::string_view name) const {
    const auto found = std::ranges::find_if(
        headers, [&](const auto& header) { return equal_ignoring_case(header.first, name); });
    return found == headers.end() ? std::string_view() : found->second;
}

const std::string& Request::param(std::string_view name) const {
    static const std::string none;
    const auto found = std::ranges::find(params, name, [](const auto& param) { return param.first; });
    return found == params.end() ? none : found->second;
}

Response text_response(int status, std::string text) {
    return {status, "text/plain; charset=utf-8", std::move(text), {}};
}

Response error_response(const ApiError& error) {
    return json_response(json::Value{{"error", error.message}}, error.status);
}

std::optional<std::string> percent_decoded(std::string_view text) {
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            decoded += text[i];
            continue;
        }
        const std::string_view digits = text.substr(i + 1, 2);
        u8 byte{};
        const auto [end, error] = std::from_chars(digits.begin(), digits.end(), byte, 16);
        if (digits.size() < 2 || error != std::errc{} || end != digits.end()) return {};
        decoded += static_cast<char>(byte);
        i += 2;
    }
    if (!is_utf8(decoded)) return {};
    return decoded;
}

} // namespace zorv
