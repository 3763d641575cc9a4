#pragma once
// A band for music that brings none: chords, form, style and density from the notes and what is known of the
// piece.

#include "band/request.hpp"
#include "perform/moods.hpp"

namespace zorv {

struct ArrangedPiece {
    BackingSpec backing;
    u64 upbeat{}; // ticks before the first bar
    band::BandKey key;
    band::BandParts parts{}; // who plays
    bool beginner{};
    std::optional<band::KeyRange> tune; // above their chords, if they play some
};

/// `plain` asks for a band that cannot clash: hardly more than a pulse.
ArrangedPiece arrange_piece(const Moods& moods, const Piece& piece, const SongScore& score, bool plain);

} // namespace zorv
