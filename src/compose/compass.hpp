#pragma once
// The notes that a phrase may use, and how they sound under its chords.

#include "compose/melody.hpp"

#include <algorithm>

namespace zorv {

struct Sounding {
    u8 pitch{};
    bool is_home{}; // a tone of the chord
};
/// The notes of a phrase under one chord, by place from the lowest on.
struct Palette {
    std::vector<Sounding> notes;
    const Sounding& operator[](int place) const { return notes[static_cast<std::size_t>(place)]; }
};

class Compass {
public:
    explicit Compass(const Sketch& sketch) : sketch_(sketch) {}

    /// A phrase stays within about a ninth, as a voice would. The contrast lies higher than the rest, and
    /// only the one that `rises` has the highest note.
    void begin_phrase(const PitchPool& pool, bool is_contrast, bool rises);

    const Palette& at(u64 tick);
    /// Where the tune comes to rest in this bar: on a note of the chord, at the end of the piece at home.
    int resting_place(u64 bar, bool is_final, int from);
    int place_of(u8 pitch) const; // or of the next higher one
    int low() const { return low_; }
    int high() const { return high_; }
    bool has(int place) const { return place >= low_ && place <= high_; }
    int nearest(int place) const { return std::clamp(place, low_, high_); }

private:
    u8 pitch_under(const SketchChord& chord, u8 pitch) const;
    bool is_only_home(int place) const;
    int pitch_of(int place) const { return (*pool_)[static_cast<std::size_t>(place)]; }

    const Sketch& sketch_;
    const PitchPool* pool_{};
    std::vector<Palette> palettes_; // by chord; empty before they are needed
    int low_{}, high_{};            // places
};

} // namespace zorv
