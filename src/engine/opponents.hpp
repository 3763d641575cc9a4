#pragma once
// Bramble, the badger whom every learner plays against, in six moods of rising strength.

#include "engine/duel.hpp"

#include <vector>

namespace zorv {

struct Opponent {
    std::string id;
    std::string display_name; // marked as a computer's
    std::string bio;
    f64 rating_mu{};
    f64 rating_rd = 50;
    // Habits at a piece of its own level
    f64 timing_sigma_ms{}; // how far from the beat it plays
    f64 error_rate{};      // how often it strikes the key beside the right one
    f64 miss_rate = 0.06;
    f64 chord_roll_ms = 9; // from one note of a chord to the next
    f64 velocity_sigma = 8;
};

/// From the weakest to the strongest.
const std::vector<Opponent>& opponents();

/// Bramble as strong as that, from 800 to 2100, in the mood that comes closest.
Opponent opponent_at(f64 rating);
/// One of the six, or "bramble_1234" for any strength.
std::optional<Opponent> find_opponent(std::string_view id);
/// None when there is no such profile.
std::optional<Opponent> choose_opponent(const OpponentChoice& choice, f64 player_mu);
/// For a piece of this difficulty: a little weaker, and more so with each of the last losses in a row.
Opponent piece_rival(f64 difficulty, u32 losses);

} // namespace zorv
