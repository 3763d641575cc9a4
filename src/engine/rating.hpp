#pragma once
// How good a player is, and how sure we are of it: Glicko-2, as Mark Glickman published it.

#include "base/types.hpp"

#include <span>

namespace zorv {

struct Rating {
    f64 mu = 1200;
    f64 rd = 350; // deviation: the truth lies within two of them
    f64 vol = 0.06;
};

struct RatedGame {
    f64 opponent_mu{};
    f64 opponent_rd{};
    f64 score{}; // 1 won, 0.5 drawn, 0 lost
};

/// The rating after these games, which are taken as one period. Values that make no sense count as those of
/// somebody unknown.
Rating rate(const Rating& before, std::span<const RatedGame> games);

/// The first two losses in a row take nobody below the tier that they had reached. `losses` counts this one.
f64 hold_tier(f64 mu_before, f64 mu_after, u32 losses);

} // namespace zorv
