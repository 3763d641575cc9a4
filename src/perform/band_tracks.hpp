#pragma once
// What the band has rendered becomes tracks, notes and volumes of a performance.

#include "band/render.hpp"
#include "perform/performance.hpp"

namespace zorv {

/// The band never plays over a learner who plays softly: a factor for its volumes from this bar on.
struct BarGain {
    u64 tick{};
    f64 gain = 1;
};

/// The performance has its drop-outs, free windows and idea notes already.
void add_band(Performance& performance, const band::BandRender& band, const TempoMap& tempo,
              const std::vector<BarGain>& gains);

} // namespace zorv
