#pragma once
// Music to play along with: that of a real lesson or song, or a tune over a fixed progression.

#include "band/request.hpp"
#include "core/score.hpp"
#include "curriculum/backing.hpp"
#include "curriculum/notation.hpp"

#include <memory>

namespace zorv::bandcheck {

struct Piece {
    std::string title;
    SongScore score;
    BackingSpec backing;
    u8 program{};                                 // of the learner
    std::shared_ptr<const LessonDesign> design{}; // of what the program carries
    std::size_t set{};
};

/// Sixteen bars in four sections, played by a beginner on the instrument.
Piece practice_piece(InstrumentKind instrument, Metre metre);
/// Every lesson and song that the program carries.
std::vector<Piece> carried_pieces();

struct Wish {
    std::string style;
    std::optional<u8> density; // else the piece's own
    u64 seed = 0;
    std::optional<f32> swing;
};
/// As a performance asks for its band.
band::BandRequest request_for(const Piece& piece, const Wish& wish);

} // namespace zorv::bandcheck
