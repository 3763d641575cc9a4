#pragma once
// What an account brings to the songs: some of them it has to buy, or to know from before.

#include "curriculum/song_shelf.hpp"
#include "db/error.hpp"
#include "db/records.hpp"
#include "progress/state.hpp"

#include <set>

namespace zorv {

/// What decides whether a song or an item of the shop is the account's own.
struct Belongings {
    std::set<std::string> bought;
    BestResults results; // of songs

    bool own(const SongShelf& shelf, std::string_view id) const { return shelf.owned(id, bought, results); }
};
DbResult<Belongings> belongings_of(ProgressState& state, std::string_view account_id);

} // namespace zorv
