/*
 * Keeps the active account and the set of signed-in ones behind one mutex, which every access to
 * them takes.
 */
#include "progress/active_account.hpp"

namespace zorv {

std::optional<std::string> ActiveAccount::id() const {
    std::lock_guard lock(mutex_);
    return id_;
}

void ActiveAccount::select(const std::string& id) {
    std::lock_guard lock(mutex_);
    id_ = id;
}

bool ActiveAccount::select_if_none(const std::string& id) {
    std::lock_guard lock(mutex_);
    // Check and change share one lock, so of two callers at once only one gets true.
    if (id_) return false;
    id_ = id;
    return true;
}

void ActiveAccount::forget(const std::string& id) {
    std::lock_guard lock(mutex_);
    if (id_ == id) id_.reset();
    signed_in_.erase(id);
}

void ActiveAccount::sign_in(const std::string& id) {
    std::lock_guard lock(mutex_);
    signed_in_.insert(id);
}

bool ActiveAccount::is_owner_here(const Account& account) const {
    std::lock_guard lock(mutex_);
    return !account.username || signed_in_.contains(account.id);
}

bool ActiveAccount::is_open(const Account& account) const {
    // Each call locks for itself; holding the mutex here would deadlock, as it is not recursive.
    return id() == account.id || is_owner_here(account);
}

} // namespace zorv
