#pragma once
// Bars of notes and rests, as busy as the learner can bear and made of what they know.

#include "compose/sketch.hpp"

namespace zorv {

struct RhythmBeat {
    u64 start{}, duration{}; // ticks from the start of the bar
    bool rest{};
    u64 end() const { return start + duration; }
    bool operator==(const RhythmBeat&) const = default;
};
using Rhythm = std::vector<RhythmBeat>; // without gaps

class RhythmMaker {
public:
    explicit RhythmMaker(const Sketch& sketch);

    /// Fills ticks of a bar; what no pattern fits becomes one held note.
    Rhythm fill(u64 start, u64 length, Dice& dice) const;
    Rhythm whole_bar(Dice& dice) const { return fill(0, bar_, dice); }
    /// As busy as was asked for, where one bar has to serve for many.
    Rhythm typical_bar(Dice& dice) const;
    /// The end of a phrase: it comes to rest on a long note, which may make room to breathe.
    Rhythm closing_bar(bool with_rest, Dice& dice) const;

private:
    struct Choice {
        std::span<const u16> steps;
        u64 length{};
        f64 notes_per_beat{};
        f64 weight{};
    };
    bool fits(const Choice& choice, u64 position, u64 end) const;

    bool holds_long_; // more than two beats
    u64 bar_, beat_;
    f64 density_{}; // notes a beat
    bool three_beats_;
    std::vector<Choice> choices_;
};

} // namespace zorv
