// What coins can buy, and the achievements that were paid with them.

#include "engine/shop.hpp"
#include "base/numbers.hpp"
#include "curriculum/song_shelf.hpp"
#include "db/repository.hpp"
#include "desktop/api/library.hpp"
#include "desktop/api/routes.hpp"
#include "engine/achievements.hpp"
#include "progress/accounts.hpp"

namespace zorv {

namespace {

struct ShopItemDto {
    ShopItem item;
    bool owned{};
};
JSON_RECORD(ShopItemDto, KEY(item, Flat), KEY(owned))

struct AchievementDto {
    Achievement achievement;
    bool unlocked{};
    std::optional<std::string> unlocked_at;
};
JSON_RECORD(AchievementDto, KEY(achievement, Flat), KEY(unlocked), KEY(unlocked_at, Omit))

struct ShopDto {
    std::vector<ShopItemDto> items;
    std::vector<AchievementDto> achievements;
};
JSON_RECORD(ShopDto, KEY(items), KEY(achievements))

struct ShopPurchaseRequest {
    // The price is not part of the request: purchase looks it up by this id.
    std::string item_id;
};
JSON_RECORD(ShopPurchaseRequest, KEY(item_id))

struct PurchaseResultDto {
    // Read after the purchase, so it differs from the account that the price was checked against.
    AccountDto account;
    ShopItemDto unlocked_item;
};
JSON_RECORD(PurchaseResultDto, KEY(account), KEY(unlocked_item))

/// The songs for sale are those of the library, not of the catalogue.
std::vector<ShopItem> shop_items(const SongShelf& shelf) {
    // Both the shop page and the purchase build their list here, so what is shown and what can be
    // bought follow the same rule.
    std::vector<ShopItem> items;
    for (const ShopItem& item : shop_catalogue())
        if (item.category != ShopCategory::BonusSong) items.push_back(item);
    // A song takes the form of an ordinary item under its own id, and the purchase needs no
    // special case for it.
    for (const SongOffer& song : shelf.for_sale())
        items.push_back({song.id, song.title, song.blurb, ShopCategory::BonusSong, song.price, "song"});
    return items;
}

// Joins what is on offer with what the account has: items are marked through its belongings,
// achievements through the stored unlocks.
Result<ShopDto, ApiError> shop_of(ProgressState& state, const std::string& account_id) {
    const auto belongings = TRY(belongings_of(state, account_id));
    std::map<std::string, Instant> unlocked;
    // A row may stand for partial progress. With 0.5 it is passed over and the achievement is
    // shown as locked; from 1 on it counts.
    for (const AchievementUnlock& unlock : TRY(state.store.list_achievements(account_id)))
        if (unlock.progress >= 1) unlocked[unlock.achievement_id] = unlock.unlocked_at;

    ShopDto shop;
    for (ShopItem& item : shop_items(state.shelf)) {
        // Asked before the item is moved into the answer, since the move may empty its id.
        const bool owned = belongings.own(state.shelf, item.id);
        shop.items.push_back({std::move(item), owned});
    }
    for (const Achievement& achievement : achievement_catalogue()) {
        const auto unlock = unlocked.find(achievement.id);
        // The reference holds until the next emplace_back, which comes only in the next round.
        AchievementDto& shown = shop.achievements.emplace_back(AchievementDto{achievement, false, {}});
        if (unlock == unlocked.end()) continue;
        shown.unlocked = true;
        shown.unlocked_at = answer_text(unlock->second);
    }
    return shop;
}

ApiError refusal(const ShopError& error, std::string_view item_id) {
    switch (error.kind) {
    case ShopError::Kind::UnknownItem: return {404, fmt::format("unknown shop item '{}'", item_id)};
    case ShopError::Kind::AlreadyOwned: return {409, fmt::format("shop item '{}' is already owned", item_id)};
    // Whatever kind is left is told as a lack of coins, so a new kind of error needs a case of its
    // own above.
    default:
        return bad_request(
            fmt::format("insufficient coins: need {}, have {}", error.required, error.available));
    }
}

// Checks the wish against the current offer, the coins and what is owned, and then has the store
// carry it out. The first failure ends it, and nothing has been written by then.
Result<PurchaseResultDto, ApiError> purchase(ProgressState& state, const std::string& account_id,
                                             const std::string& item_id) {
    const Account account = TRY(require_account(state, account_id));
    const auto belongings = TRY(belongings_of(state, account_id));
    const auto items = shop_items(state.shelf);
    std::set<std::string> owned;
    for (const ShopItem& item : items)
        if (belongings.own(state.shelf, item.id)) owned.insert(item.id);

    // Decides whether the purchase is refused before the store is asked, and yields the item whose
    // category and cost are stored.
    auto item = find_shop_item(items, item_id, saturate<u32>(account.coins), owned);
    if (!item) return fail(refusal(item.error(), item_id));
    TRY(state.store.purchase_item(account_id, item->id, json::name(item->category), item->cost_coins));
    // The account is read a second time, because the copy from above still has the coins from
    // before the purchase. The item is moved last, when nobody needs it any more.
    return PurchaseResultDto{account_dto(state, TRY(require_account(state, account_id))),
                             {std::move(*item), true}};
}

} // namespace

void add_shop_routes(Router& router, ProgressState& state) {
    router.get("/api/shop/:account_id",
               [&](const Request& request) { return shop_of(state, request.param("account_id")); });
    router.post<ShopPurchaseRequest>("/api/shop/:account_id/purchase",
                                     [&](const Request& request, const ShopPurchaseRequest& wanted) {
                                         return purchase(state, request.param("account_id"), wanted.item_id);
                                     });
}

} // namespace zorv
