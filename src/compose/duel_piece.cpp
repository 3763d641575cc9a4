/*
 * Turns a duel request into a request for the general composer and puts a title on what comes
 * back. The kind of duel settles the focus, the demands, the length and the tempo step, while the
 * rating sets how high the demands lie. Both entry points build their piece request with the same
 * function, since a candidate's number can only bring a piece back if the request is equal.
 */
#include "compose/duel_piece.hpp"

#include "base/numbers.hpp"
#include "curriculum/skills.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

namespace {

PieceRequest piece_for(const DuelPieceRequest& duel) {
    const f64 target = clamp_finite(duel.target_mu, 850.0, 2100.0, 1200.0);
    PieceRequest request{
        .instrument = duel.instrument,
        .tuning = tuning_for_open_strings(duel.instrument, duel.tuning),
        .skills = duel.learned_skills ? skill_set(duel.instrument, *duel.learned_skills)
                                      : skills_by_rating(duel.instrument, target),
        .seed = duel.seed,
        .frozen = true,
    };
    switch (duel.kind) {
    case DuelKind::SightReading:
        request.focus = WaveFocus::SightReading;
        request.demand.pitch = target;
        request.demand.rhythm = target - 40;
        break;
    case DuelKind::RhythmBlitz: // easy notes, and a tempo that steps up twice
        request.focus = WaveFocus::RhythmGroove;
        // A target of 1200 asks for 1050 in pitch and 1240 in rhythm; below 1000 the pitch stays
        // at 850.
        request.demand.pitch = std::max(target - 150, 850.0);
        request.demand.rhythm = target + 40;
        request.bars = 12;
        request.tempo_step = 0.12;
        break;
    case DuelKind::MemoryDuel:
        request.echo = true;
        request.demand.pitch = request.demand.rhythm = std::max(target - 110, 850.0);
        // A target of 1300 gives 12 bars with both demands at 1190.
        request.bars = target < 1100 ? 8 : target < 1400 ? 12 : 16;
        break;
    }
    return request;
}

ComposedPiece titled(ComposedPiece piece, DuelKind kind) {
    piece.score.title = fmt::format("{}: {}", rules_of(kind).title, style_in_key(piece));
    return piece;
}

} // namespace

ComposedPiece compose_duel_piece(const DuelPieceRequest& request, std::span<const u64> heard) {
    return titled(compose_piece(piece_for(request), heard), request.kind);
}

ComposedPiece recompose_duel_piece(const DuelPieceRequest& request, u32 candidate) {
    return titled(compose_candidate(piece_for(request), candidate), request.kind);
}

} // namespace zorv
