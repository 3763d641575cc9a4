#pragma once
// The interface of all tonal instruments: an engine describes the note of one key and velocity layer. The
// rest, from rendering to levelling, is the same for all of them.

#include "synth/bank/instrument.hpp"
#include "synth/bank/recipe.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zorv::bank {

struct Note {
    std::string name; // of its sample
    Recipe recipe;
    Playback playback;
    f64 level_db = 0;
    Drive drive = {};
    std::function<void(Wave&)> amplifier = {}; // what it passes through before it is recorded
};

/// `layer` counts the velocity layers from the softest.
using Engine = std::function<Note(int key, int layer)>;

Zone make_zone(Note note, int key);

inline f64 key_hz(int key) { return 440 * std::exp2((key - 69) / 12.0); }

// Shapes of a spectrum: how much of a frequency passes a roll-off of first or second order, or a resonance.
inline f64 gentle(f64 hz, f64 corner) { return 1 / std::sqrt(1 + std::pow(hz / corner, 2)); }
inline f64 steep(f64 hz, f64 corner) { return 1 / std::sqrt(1 + std::pow(hz / corner, 4)); }
inline f64 peak(f64 hz, f64 centre, f64 width) { return 1 / (1 + std::pow((hz - centre) / width, 2)); }

struct Resonance {
    f64 hz, width_hz, gain;
};
/// What a body, a pickup or a mouth with these resonances makes of a frequency.
inline f64 body(f64 hz, const std::vector<Resonance>& resonances, f64 floor = 1) {
    for (const Resonance& r : resonances) floor += r.gain * peak(hz, r.hz, r.width_hz);
    return floor;
}

/// Partial `n` of a string: the stiffer it is, the sharper its overtones.
inline f64 stiff_partial(f64 hz, int n, f64 stiffness) {
    return std::sqrt((stiffness * n * n + 1) / (1 + stiffness)) * hz * n;
}

/// Partial `n` of a string that is struck, plucked or heard at `position` of its length; never quite silent.
inline f64 comb(int n, f64 position, f64 floor) {
    return std::max(std::abs(std::sin(std::numbers::pi * n * position)), floor);
}

/// How many cycles a copy that is `cents` higher gains in a loop, taken to a whole number.
inline f64 beats(f64 hz, f64 cents, f64 loop_s) {
    return std::round((std::exp2(cents / 1200) - 1) * hz * loop_s);
}

} // namespace zorv::bank
