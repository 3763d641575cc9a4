// What an account has earned and bought.

#include "db/repository.hpp"
#include "db/rows.hpp"

namespace zorv {

// True only when this call brings the achievement to 1. From 0.4, a progress of 1 returns true; a
// second 1 returns false, and a later 0.7 leaves the stored 1 as it is.
bool record_achievement(Connection& db, const AchievementUnlock& unlock) {
    // Has to be read before the insert, which overwrites the old value.
    const auto progress =
        db.find<f64>("SELECT progress FROM achievements WHERE account_id = ?1 AND achievement_id = ?2",
                     unlock.account_id, unlock.achievement_id);
    // On conflict only the progress changes, so the row keeps the time of its first entry.
    insert(db, unlock, "ON CONFLICT DO UPDATE SET progress = MAX(progress, excluded.progress)");
    return unlock.progress >= 1 && progress.value_or(0) < 1;
}

DbResult<std::vector<AchievementUnlock>> Repository::list_achievements(std::string_view account_id) {
    return database_->read([&](Connection& db) {
        // Tells an unknown account, which is an error, from one that has earned nothing and gets
        // an empty list.
        ensure_account(db, account_id);
        return db.list<AchievementUnlock>(
            select<AchievementUnlock>("WHERE account_id = ?1 ORDER BY unlocked_at DESC, achievement_id"),
            account_id);
    });
}

DbResult<Account> Repository::award_achievements(std::string_view account_id,
                                                 const std::vector<AchievementAward>& awards) {
    return database_->write([&](Connection& db) {
        Account account = require_account(db, account_id);
        // An award already earned, or listed twice, pays once, because record_achievement sees the
        // row written before. The payments gather in the local account and are saved after the
        // loop.
        for (const auto& [achievement_id, xp, coins] : awards)
            if (record_achievement(db, {account.id, achievement_id, 1.0, now()})) pay(account, xp, coins);
        save_standing(db, account);
        return account;
    });
}

DbResult<std::vector<ShopUnlock>> Repository::list_shop_unlocks(std::string_view account_id) {
    return database_->read([&](Connection& db) {
        ensure_account(db, account_id);
        return db.list<ShopUnlock>(
            select<ShopUnlock>("WHERE account_id = ?1 ORDER BY purchased_at DESC, item_id"), account_id);
    });
}

DbResult<ShopUnlock> Repository::purchase_item(std::string_view account_id, std::string_view item_id,
                                               std::string_view category, i64 cost_coins) {
    // A negative cost would add coins in the subtraction below.
    if (cost_coins < 0) return fail(invalid_input("shop item cost cannot be negative"));
    return database_->write([&](Connection& db) {
        const Account account = require_account(db, account_id);
        // Comes before the look at the coins, so an owned item is reported as such even to someone
        // who couldn't afford it.
        if (db.exists("SELECT 1 FROM shop_unlocks WHERE account_id = ?1 AND item_id = ?2", account_id,
                      item_id))
            throw DbError{.kind = DbError::Kind::AlreadyPurchased,
                          .text = std::string(item_id),
                          .account_id = account.id};
        // Having exactly the cost is enough: 50 coins buy an item for 50 and leave 0.
        if (account.coins < cost_coins)
            throw DbError{
                .kind = DbError::Kind::InsufficientCoins, .required = cost_coins, .available = account.coins};
        db.execute("UPDATE accounts SET coins = coins - ?1 WHERE id = ?2", cost_coins, account_id);
        // Keeps the price paid at the time along with the item.
        const ShopUnlock unlock{account.id, std::string(item_id), std::string(category), cost_coins, now()};
        insert(db, unlock);
        return unlock;
    });
}

} // namespace zorv
