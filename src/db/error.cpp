/*
 * Turns a DbError into one sentence by its kind, and offers short makers for three kinds that need
 * only a text.
 */
#include "db/error.hpp"

#include <fmt/format.h>

namespace zorv {

std::string DbError::message() const {
    switch (kind) {
    case Kind::Sqlite: return "sqlite error: " + text;
    case Kind::Io: return "i/o error: " + text;
    case Kind::Migration: return "migration error: " + text;
    case Kind::NotFound: return "record not found: " + text;
    case Kind::InvalidInput:
    // Reads like other invalid input; only the kind tells that the name was taken.
    case Kind::NameTaken: return "invalid input: " + text;
    case Kind::Forbidden: return "forbidden operation: " + text;
    case Kind::InsufficientCoins:
        return fmt::format("insufficient coins: required {}, available {}", required, available);
    case Kind::AlreadyPurchased:
        return fmt::format("shop item '{}' already purchased for account '{}'", text, account_id);
    }
    // Reached only by a value outside the enum; with no default, a compiler can warn of a kind
    // left out.
    return text;
}

DbError not_found(std::string text) { return {.kind = DbError::Kind::NotFound, .text = std::move(text)}; }
DbError invalid_input(std::string text) {
    return {.kind = DbError::Kind::InvalidInput, .text = std::move(text)};
}
DbError forbidden(std::string text) { return {.kind = DbError::Kind::Forbidden, .text = std::move(text)}; }

} // namespace zorv
