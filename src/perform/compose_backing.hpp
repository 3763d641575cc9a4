#pragma once
// Composes the performance around a piece: the band, the parts that others play, the clicks, and what is
// asked of the learner, all laid out in time.

#include "band/request.hpp"
#include "perform/moods.hpp"
#include "perform/performance.hpp"

#include <variant>

namespace zorv {

/// One set of a designed lesson, or a song with a design.
struct DesignedSet {
    const LessonDesign& design;
    std::string_view id;
    u64 index{};
};
/// Generated pieces bring their band plan.
struct PracticePiece {
    const BackingSpec& backing;
};
struct MatchPiece {
    const BackingSpec& backing;
};
using BackingSource = std::variant<DesignedSet, PracticePiece, MatchPiece, Piece>;

struct BackingRequest {
    const SongScore& score;
    BackingSource source;
    std::optional<u64> seed{};         // of this take, in place of the plan's
    std::optional<u8> tone{};          // the learner's voice; else one that suits the piece
    std::optional<u8> count_in_bars{}; // else the design's, or one
    int density_offset{};              // -2 to 2
};

/// Whether a score leaves room for a band. One with parts of its own goes without.
bool lacks_accompaniment(const SongScore& score);

Result<Performance, std::string> compose_backing(const BackingRequest& request);

/// What the band of such a performance is asked to play, for a score of 480 ticks a quarter.
Result<band::BandRequest, std::string> ask_band(const BackingRequest& request);

/// As it is shown: times to a thousandth of a millisecond.
Performance with_short_times(Performance performance);

} // namespace zorv
