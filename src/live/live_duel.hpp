#pragma once
// What a practice session has besides its piece when somebody plays it against the learner.

#include "compose/weekly.hpp"

namespace zorv {

struct Duel {
    DuelKind kind{};
    Opponent opponent{};
    std::optional<RivalRun> run{}; // none where the rival plays in the score itself
    u64 seed{};
    f64 player_mu{};                          // the learner's rating as the duel began
    std::optional<WeeklyChallengeRow> week{}; // whose race this run counts in
    std::optional<DuelRecipe> recipe{};       // of a duel that can be raced again
    std::optional<GhostRunDto> ghost{};       // the player's own earlier run on this piece

    /// What the rival has made of it so far.
    u32 rival_points(const PracticeSession& session) const;
};

} // namespace zorv
