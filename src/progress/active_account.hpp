#pragma once
// The account that the program works for, and whose password has been given since the start.

#include "db/records.hpp"

#include <mutex>
#include <set>

namespace zorv {

class ActiveAccount {
public:
    std::optional<std::string> id() const;
    void select(const std::string& id);
    /// True when it has become the active one: there was none.
    bool select_if_none(const std::string& id);
    void forget(const std::string& id);

    /// The account's password was given or chosen just now.
    void sign_in(const std::string& id);
    /// Whether its owner has given the password since the start, or has none to give.
    bool is_owner_here(const Account& account) const;
    /// Whether it may be opened without its password: the last used one is open from the start.
    bool is_open(const Account& account) const;

private:
    mutable std::mutex mutex_;
    std::optional<std::string> id_;
    std::set<std::string> signed_in_;
};

} // namespace zorv
