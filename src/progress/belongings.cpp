/*
 * Gathers what an account bought and its best accuracy and stars by song, for Belongings::own to
 * look up; if either query fails, its error is returned instead.
 */
#include "progress/belongings.hpp"

#include "db/repository.hpp"

namespace zorv {

DbResult<Belongings> belongings_of(ProgressState& state, std::string_view account_id) {
    Belongings belongings;
    for (ShopUnlock& item : TRY(state.store.list_shop_unlocks(account_id)))
        belongings.bought.insert(std::move(item.item_id));
    for (const SongResult& best : TRY(state.store.list_song_results(account_id)))
        belongings.results[best.source_id] = {best.accuracy, best.stars};
    return belongings;
}

} // namespace zorv
