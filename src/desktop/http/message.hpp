#pragma once
// A request and its answer, as handlers see them.

#include "base/json/json.hpp"
#include "desktop/api/errors.hpp"

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zorv {

using TextPairs = std::vector<std::pair<std::string, std::string>>;

struct Request {
    std::string method;
    std::string path;  // as sent, percent escapes and all
    std::string query; // without the "?"
    TextPairs headers;
    std::string body;
    bool body_too_long = false; // then `body` is empty
    TextPairs params;           // parts of the path, decoded

    /// Empty when there is none.
    std::string_view header(std::string_view name) const;
    /// What stands where the route's path says ":name".
    const std::string& param(std::string_view name) const;
};

struct Response {
    int status = 200;
    std::string content_type;
    std::string body;
    TextPairs headers;
};

template <class Record> Response json_response(const Record& record, int status = 200) {
    return {status, "application/json", json::compact(record), {}};
}
Response text_response(int status, std::string text);
/// {"error": message}
Response error_response(const ApiError& error);

/// The bytes behind %XX; none when an escape is broken or the result is no valid text.
std::optional<std::string> percent_decoded(std::string_view text);

} // namespace zorv
