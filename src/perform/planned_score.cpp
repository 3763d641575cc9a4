#include "perform/planned_score.hpp"

#include "engine/note_result.hpp"
#include "perform/bars.hpp"

#include <cmath>

namespace zorv {

namespace {

constexpr u64 most_quarters = 80'000; // that the band plays
constexpr f64 usual_velocity = 84;

} // namespace

PlannedScore::PlannedScore(const SongScore& score, const BackingSpec& backing, u64 upbeat)
    : score(score), bars{upbeat} {
    for (const NoteEvent& note : score.notes) is_players.push_back(is_to_play(score, note, HandFilter::Both));
    const u32 count = backing.sections.back().end_bar;
    while (bars.size() <= count && bars.back() <= most_quarters * score.ppqn)
        bars.push_back(bar_end(backing, bars.back()));
}

u64 PlannedScore::bar_at(u64 tick) const {
    return std::max<i64>(std::ranges::upper_bound(bars, tick) - bars.begin(), 1) - 1;
}

f64 decibels(f64 velocity) { return 40 * std::log10(std::max(velocity, 1.0) / usual_velocity); }

} // namespace zorv
