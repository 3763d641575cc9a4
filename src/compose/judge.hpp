#pragma once
// Whether a composed piece can be played at all, and how good a tune it is.

#include "compose/sketch.hpp"
#include "engine/piece_difficulty.hpp"

namespace zorv {

struct PieceVerdict {
    // Nobody can play these.
    std::size_t stretch_faults{}; // a grip too wide, or a key that both hands want
    std::size_t jump_faults{};    // a hand that has to fly
    std::size_t string_faults{};  // notes without a string, or two on one
    // Shares from 0 to 1.
    f64 chord_tone_share{}; // of the tune's strong beats
    f64 echo_share{};       // bars that are like an earlier one
    f64 cadence_share{};    // phrases that end on a long note
    std::size_t unrecovered_leaps{};
    std::size_t untaught_skips{}; // within a phrase, for whom only knows steps
    std::size_t longest_repeat{}; // of one pitch
    int lead_range{};
    bool tonic_ending{};
    /// The first bar's rhythm, with the same ups and downs, comes again from the fifth bar on.
    bool opening_returns{};

    std::size_t faults() const { return stretch_faults + jump_faults + string_faults; }
};
PieceVerdict judge_piece(const PlayedPart& part, const Sketch& sketch);

} // namespace zorv
