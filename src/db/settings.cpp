#include "db/repository.hpp"
#include "db/rows.hpp"

namespace zorv {

AccountSettings require_settings(Connection& db, std::string_view account_id) {
    auto settings = db.find<AccountSettings>(select<AccountSettings>("WHERE account_id = ?1"), account_id);
    if (!settings) throw not_found(fmt::format("settings for account '{}'", account_id));
    return std::move(*settings);
}

DbResult<AccountSettings> Repository::get_settings(std::string_view account_id) {
    return database_->read([&](Connection& db) { return require_settings(db, account_id); });
}

DbResult<AccountSettings> Repository::change_settings(std::string_view account_id,
                                                      const std::function<void(AccountSettings&)>& change) {
    return database_->write([&](Connection& db) {
        AccountSettings settings = require_settings(db, account_id);
        change(settings);
        settings.account_id = account_id;
        settings.updated_at = now();
        insert(db, settings, overwrite<AccountSettings>());
        return settings;
    });
}

} // namespace zorv
