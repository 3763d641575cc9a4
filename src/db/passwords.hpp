#pragma once
// How passwords are kept: never themselves, only what a slow function makes of them and a random salt.

#include <string>
#include <string_view>

namespace zorv {

struct StoredPassword {
    std::string salt;
    std::string hash;
};

/// Takes a fifth of a second, so that guessing is slow too. Never call it within a transaction.
StoredPassword hash_password(std::string_view password);
/// As slow. Also accepts the forms of earlier versions.
bool verify_password(std::string_view password, const StoredPassword& stored);
/// Whether hash_password would make the same form today.
bool is_current(const StoredPassword& stored);

} // namespace zorv
