#pragma once
// What a duel begins with: a piece that nobody has seen, a badger to beat, and how he plays it.

#include "compose/piece.hpp"
#include "engine/rival_run.hpp"

namespace zorv {

struct DuelRequest {
    InstrumentKind instrument{};
    DuelKind kind{};
    GuitarTuning tuning{};
    std::optional<std::vector<std::string>> learned_skills{}; // none: what the rating lets expect
    OpponentChoice opponent{};
    f64 player_mu{};
    u64 seed{};
    bool ranked{}; // its piece can't be rehearsed: the same seed gives another one without consequence
};

struct DuelSetup {
    DuelKind kind{};
    ComposedPiece piece; // with a title
    Opponent opponent;
    RivalRun run;
};

/// None when nobody has the profile that is asked for. `heard` as for `compose_piece`.
std::optional<DuelSetup> setup_duel(const DuelRequest& request, std::span<const u64> heard = {});

/// What is kept of a duel, so that the player can race their own run on the same piece.
struct DuelRecipe {
    u64 seed{};
    f64 player_mu{};
    OpponentChoice opponent{};
    std::optional<std::vector<std::string>> learned_skills{};
    std::vector<u64> fingerprints{};
    std::optional<u32> candidate{}; // older recipes lack it
};
JSON_RECORD(DuelRecipe, KEY(seed), KEY(player_mu), KEY(opponent), KEY(learned_skills), KEY(fingerprints),
            KEY(candidate))
DuelRecipe recipe_of(const DuelRequest& request, const ComposedPiece& piece);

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

/// The same duel again, with the strings and the kind of this request. None when it has become another: the
/// composer has learned since, or the strings are tuned otherwise.
std::optional<DuelSetup> repeat_duel(DuelRequest request, const DuelRecipe& recipe);

} // namespace zorv
