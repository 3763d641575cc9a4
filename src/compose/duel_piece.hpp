#pragma once
// The piece that two play against each other.

#include "compose/piece.hpp"
#include "engine/duel.hpp"

namespace zorv {

struct DuelPieceRequest {
    InstrumentKind instrument{};
    DuelKind kind{};
    GuitarTuning tuning{};                                    // mended if the instrument cannot have it
    std::optional<std::vector<std::string>> learned_skills{}; // none: what the rating lets expect
    f64 target_mu{};
    u64 seed{};
};

/// Keep the number of its candidate beside the request, and a ghost can race the same piece again. Its title
/// tells the kind of duel, the style and the key.
ComposedPiece compose_duel_piece(const DuelPieceRequest& request, std::span<const u64> heard = {});
ComposedPiece recompose_duel_piece(const DuelPieceRequest& request, u32 candidate);

} // namespace zorv
