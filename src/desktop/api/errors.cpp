#include "desktop/api/errors.hpp"

#include <fmt/format.h>

namespace zorv {

ApiError::ApiError(const DbError& error) : status(500), message(error.message()) {
    using Kind = DbError::Kind;
    switch (error.kind) {
    case Kind::NotFound: status = 404, message = error.text; break;
    case Kind::InvalidInput: status = 400, message = error.text; break;
    case Kind::NameTaken: status = 409, message = error.text; break;
    case Kind::Forbidden: status = 403, message = error.text; break;
    case Kind::InsufficientCoins:
        status = 400;
        message = fmt::format("insufficient coins: need {}, have {}", error.required, error.available);
        break;
    case Kind::AlreadyPurchased:
        status = 409;
        message = fmt::format("shop item '{}' is already owned", error.text);
        break;
    case Kind::Sqlite:
    case Kind::Io:
    case Kind::Migration: break;
    }
}

} // namespace zorv
