#pragma once
// What basses play under each style: a book of one-bar grooves, and which of them suits a learner.

#include "compose/sketch.hpp"

namespace zorv {

/// What a note is to its chord: 'R' its root, '3' to '7' what lies above, '8' the octave; 'a' leads to the
/// next chord. 'o' is the fifth where that is an open string, else the root.
struct GrooveNote {
    u64 start{}, duration{}; // ticks from the start of the bar
    char role{};
};
using Groove = std::vector<GrooveNote>;
/// In semitones, about: a third may be minor.
int above_root(char role);

/// The beats of a bar in which somebody strikes a note: bit 0 is the first.
using Beats = u8;

class GrooveBook {
public:
    explicit GrooveBook(const Sketch& sketch);

    /// About as hard as the sketch aims at. It moves where the tune above it holds its notes.
    Groove pick(Beats tune, Dice& dice) const { return draw(&Entry::within_phrase, tune, dice); }
    /// For the end of a phrase: it has more to say, and leads on if the learner knows how.
    Groove pick_fill(Beats tune, Dice& dice) const { return draw(&Entry::at_its_end, tune, dice); }

private:
    /// How gladly a groove is taken: as it is, or for its notes.
    struct Entry {
        f64 within_phrase{}, at_its_end{}, as_model{};
        Groove groove;
    };
    Groove draw(f64 Entry::*liking, Beats tune, Dice& dice) const;
    Groove improvise(Dice& dice) const;

    const Sketch& sketch_;
    std::vector<Entry> entries_;
};

} // namespace zorv
