#pragma once
// Why a handler refuses: the interface shows the message as it stands.

#include "db/error.hpp"

#include <string>

namespace zorv {

struct ApiError {
    int status; // 400, 401, 403, 404, 409 or 500
    std::string message;

    ApiError(int status, std::string message) : status(status), message(std::move(message)) {}
    /// A failure of the store passes through TRY by itself.
    ApiError(const DbError& error);
};

inline ApiError bad_request(std::string message) { return {400, std::move(message)}; }

} // namespace zorv
