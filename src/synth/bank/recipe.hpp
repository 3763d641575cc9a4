#pragma once
// A note as a recipe of sines and noise, and its rendering: a head in which the sines rise and fade, then a
// loop that the player repeats while the key is held, and that joins its own start without a click.

#include "base/types.hpp"

#include <vector>

namespace zorv::bank {

struct Partial {
    f64 hz, amplitude, phase; // phase in radians
    f64 decay_db_s;
    f64 attack_s;        // time constant
    f64 detune_bins = 0; // whole cycles more or less in the loop, which make copies beat
};

/// Band-passed noise at the start of the note: a hammer, a pick, a key click.
struct Burst {
    f64 hz, q, level, attack_s, decay_s;
};

/// Band-passed noise through the whole note, such as breath. `level` is its mean.
struct Breath {
    f64 hz, q, level;
};

struct Recipe {
    std::vector<Partial> partials;
    std::vector<Burst> bursts;
    std::vector<Breath> breaths = {};
    f64 sample_rate;
    f64 fundamental_hz; // the loop holds whole periods of it
    f64 loop_start_s, loop_length_s;
    f64 fade_db_s = 0; // the part of the decay that the player's envelope adds, so it is left out here
    u64 seed;
};

/// An amplifier driven into saturation.
struct Drive {
    f64 (*curve)(f64) = nullptr; // none: the note stays clean
    f64 gain = 1;
    int oversampling = 1; // the curve makes overtones, which must not fold back
};

struct Wave {
    std::vector<f64> samples;
    std::size_t loop_start, loop_end;
};

Wave render(const Recipe& recipe, const Drive& drive = {});

f64 sum_of_amplitudes(const std::vector<Partial>& partials);
/// The mean level at which the partials sound together.
f64 mean_level(const std::vector<Partial>& partials);

} // namespace zorv::bank
