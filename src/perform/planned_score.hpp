#pragma once
// A score on its way into a performance: whose each note is, and where the bars of its band plan lie in time.

#include "core/score.hpp"
#include "curriculum/backing.hpp"
#include "perform/performance.hpp"

#include <algorithm>

namespace zorv {

struct PlannedScore {
    /// The plan has sections. The first bar begins behind an upbeat.
    PlannedScore(const SongScore& score, const BackingSpec& backing, u64 upbeat);

    const SongScore& score;
    std::vector<bool> is_players; // for each note of the score
    std::vector<u64> bars;        // where each begins, and where the last one ends

    f64 ms(u64 tick) const { return score.tempo_map.tick_to_ms(tick); }
    /// A bar behind the last one is the end.
    u64 bar_tick(u64 bar) const { return bars[std::min<u64>(bar, bars.size() - 1)]; }
    Span span_of(u64 start_bar, u64 end_bar) const {
        return {ms(bar_tick(start_bar)), ms(bar_tick(end_bar))};
    }
    /// The bar that a tick lies in. An upbeat belongs to the first.
    u64 bar_at(u64 tick) const;
};

/// Levels add up as this scale has it.
f64 decibels(f64 velocity);

/// Whether somebody plays halfway between two beats, or in quarters of a beat: then nobody else can swing.
bool has_straight_offbeats(const SongScore& score, u64 first_bar);

/// How many of the chosen notes sound at once, on average.
f64 keys_at_once(const SongScore& score, const std::vector<bool>& chosen);

} // namespace zorv
