#pragma once
// Strokes that are there for the beat alone.

#include "band/notes.hpp"

namespace zorv::band {

/// Lets a bass or drum note begin every bar.
void anchor_downbeats(Ensemble& ensemble);

/// A click for every beat where the band is silent and time is to be kept.
void add_timekeeping(Ensemble& ensemble);

/// The clicks before the piece; a pickup has some more, to fill its bar.
struct CountIn {
    std::vector<CountInClick> clicks;
    u64 ticks{};
};
CountIn count_in(const BandRequest& request);

} // namespace zorv::band
