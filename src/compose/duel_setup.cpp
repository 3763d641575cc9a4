/*
 * Sets up a duel as a chain: the player's rating goes into the choice of opponent, both ratings
 * set the piece's target, and the opponent's run is simulated on the finished piece. First duels
 * and repeats share this path and differ in whether a candidate is given. A repeat counts only if
 * its fingerprints agree with the recipe's.
 */
#include "compose/duel_setup.hpp"

#include "base/dice.hpp"
#include "base/numbers.hpp"
#include "compose/duel_piece.hpp"

#include <algorithm>

namespace zorv {

namespace {

std::optional<DuelSetup> setup_duel(const DuelRequest& request, std::span<const u64> heard,
                                    std::optional<u32> candidate) {
    const f64 player_mu = clamp_finite(request.player_mu, 800.0, 2100.0, 1200.0);
    auto opponent = choose_opponent(request.opponent, player_mu);
    if (!opponent) return {};
    const u64 piece_seed = mix_seeds({request.seed, static_cast<u64>(request.kind), request.ranked});
    // A quarter of the gap, at most 80 points: 1200 against 1400 aims at 1250, against 1000 at
    // 1150.
    const DuelPieceRequest wanted{
        .instrument = request.instrument,
        .kind = request.kind,
        .tuning = request.tuning,
        .learned_skills = request.learned_skills,
        // The piece leans towards the stronger of the two.
        .target_mu = player_mu + std::clamp((opponent->rating_mu - player_mu) / 4, -80.0, 80.0),
        .seed = piece_seed,
    };
    ComposedPiece piece =
        candidate ? recompose_duel_piece(wanted, *candidate) : compose_duel_piece(wanted, heard);
    RivalRun run = simulate_run(piece.score, *opponent, mix_seeds({piece_seed, 0xbad6e4}));
    return DuelSetup{request.kind, std::move(piece), std::move(*opponent), std::move(run)};
}

} // namespace

std::optional<DuelSetup> setup_duel(const DuelRequest& request, std::span<const u64> heard) {
    return setup_duel(request, heard, {});
}

DuelRecipe recipe_of(const DuelRequest& request, const ComposedPiece& piece) {
    return {request.seed,           request.player_mu,  request.opponent,
            request.learned_skills, piece.fingerprints, piece.candidate};
}

// `kind` and `ranked` stay as the caller has them. Both go into the piece's seed, so they must be
// those of the first duel.
std::optional<DuelSetup> repeat_duel(DuelRequest request, const DuelRecipe& recipe) {
    request.seed = recipe.seed;
    request.player_mu = recipe.player_mu;
    request.opponent = recipe.opponent;
    request.learned_skills = recipe.learned_skills;
    auto duel = setup_duel(request, {}, recipe.candidate);
    if (duel && duel->piece.fingerprints != recipe.fingerprints) return {};
    return duel;
}

} // namespace zorv
