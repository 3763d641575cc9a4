#pragma once
// Music to play along with: that of a real lesson or song, or a tune over a fixed progression.

#include "band/request.hpp"
#include "core/score.hpp"
#include "curriculum/backing.hpp"
#include "curriculum/notation.hpp"
#include "perform/compose_backing.hpp"

#include <memory>

namespace zorv::bandcheck {

struct TestPiece {
    std::string title;
    SongScore score;
    BackingSpec backing{}; // of the older pieces there is none
    u8 program{};          // of the learner
    std::shared_ptr<const LessonDesign> design{};
    std::size_t set{};
    std::optional<Piece> older{};

    BackingSource source() const;
};

/// Sixteen bars in four sections, played by a beginner on the instrument.
TestPiece practice_piece(InstrumentKind instrument, Metre metre);
/// Every lesson and song that the program carries,
std::vector<TestPiece> carried_pieces();
/// and those of the older courses, which get a band from their notes.
std::vector<TestPiece> older_pieces();

/// What differs from the piece's own.
struct Wish {
    std::string style{};
    std::optional<u8> density{};
    std::optional<u64> seed{};
    std::optional<f32> swing{};
};
/// As a performance asks for its band.
band::BandRequest request_for(const TestPiece& piece, const Wish& wish);

} // namespace zorv::bandcheck
