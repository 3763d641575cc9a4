#pragma once
// Why the store refused or failed. Callers answer by kind; `text` is the plain message without a prefix.

#include "base/result.hpp"
#include "base/types.hpp"

#include <string>

namespace zorv {

struct DbError {
    enum class Kind : u8 {
        Sqlite,
        Io,
        Migration,
        NotFound,
        InvalidInput,
        NameTaken,
        Forbidden,
        InsufficientCoins, // text is empty: see required and available
        AlreadyPurchased,  // text is the item's id, see account_id
    };
    Kind kind{};
    std::string text{};
    i64 required = 0, available = 0;
    std::string account_id{};

    /// The whole sentence, for logs and for failures that are nobody's fault but ours.
    std::string message() const;
};

DbError not_found(std::string text);
DbError invalid_input(std::string text);
DbError forbidden(std::string text);

template <class T> using DbResult = Result<T, DbError>;

} // namespace zorv
