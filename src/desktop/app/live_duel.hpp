#pragma once
// What a practice session has besides its piece when somebody plays it against the learner.

#include "compose/duel_setup.hpp"
#include "db/records.hpp"

namespace zorv {

/// One's own earlier run, with the points at every step.
struct GhostRunDto {
    std::string source_type, source_id;
    u32 total{};
    f64 step_ms{};
    std::vector<u32> scores;
    std::string recorded_at;
};
JSON_RECORD(GhostRunDto, KEY(source_type), KEY(source_id), KEY(total), KEY(step_ms), KEY(scores),
            KEY(recorded_at))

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
