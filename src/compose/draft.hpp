#pragma once
// One candidate for a piece: sketched, written out and measured.

#include "compose/sketch.hpp"

namespace zorv {

/// What all candidates for a request share.
struct Setting {
    PracticeStyle style{};
    Metre metre;
    Feel feel{};
    /// From this seed come hands, textures and ways to play. A few candidates in a row keep them, so that
    /// each can aim better than the one before.
    u64 form{};
};
Setting choose_setting(const PieceRequest& request);

struct Draft {
    Sketch sketch;   // refers to the request
    SongScore score; // notes, tempo and length: what it takes to judge it
    u32 unshaped_chords{};
    bool has_chords{};
    std::string_view band_style;
    u8 band_density{};
    u64 seed{};
};
Draft draft_piece(const PieceRequest& request, const Setting& setting, PieceDifficulty aim, u64 seed);

/// Its notes stay where they are.
void change_tempo(Draft& draft, f64 factor);

/// With bars, tracks, fingers and all that the band needs.
ComposedPiece finish_piece(Draft draft);

} // namespace zorv
