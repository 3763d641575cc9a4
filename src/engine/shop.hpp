#pragma once
// What coins buy.

#include "base/json/json.hpp"
#include "base/result.hpp"
#include "base/types.hpp"

#include <set>
#include <span>
#include <string>
#include <vector>

namespace zorv {

enum class ShopCategory : u8 { Theme, NoteTrail, Outfit, SynthPreset, BonusSong };
JSON_ENUM(ShopCategory, "theme", "note_trail", "outfit", "synth_preset", "bonus_song")

struct ShopItem {
    std::string id; // stored with the account
    std::string name;
    std::string description;
    ShopCategory category{};
    u32 cost_coins{};
    std::string preview_value; // tells the interface how to show the item
};
JSON_RECORD(ShopItem, KEY(id), KEY(name), KEY(description), KEY(category), KEY(cost_coins),
            KEY(preview_value))

const std::vector<ShopItem>& shop_catalogue();

struct ShopError {
    enum class Kind : u8 { UnknownItem, AlreadyOwned, InsufficientCoins };
    Kind kind{};
    u32 required{}, available{}; // coins
};

/// The item, if an account with these coins and items may buy it. Nothing is charged.
Result<ShopItem, ShopError> find_shop_item(std::span<const ShopItem> items, std::string_view item_id,
                                           u32 available_coins, const std::set<std::string>& owned_ids);

} // namespace zorv
