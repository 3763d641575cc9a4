#pragma once
// Bramble, the badger whom every learner plays against, in six moods of rising strength.

#include "base/types.hpp"

#include <string>
#include <vector>

namespace zorv {

struct Opponent {
    std::string id;
    std::string display_name; // marked as a computer's
    std::string bio;
    f64 rating_mu{};
    f64 rating_rd = 50;
    f64 timing_sigma_ms{}; // how far from the beat it plays
};

/// From the weakest to the strongest.
const std::vector<Opponent>& opponents();

} // namespace zorv
