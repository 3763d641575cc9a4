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

bool has_straight_offbeats(const SongScore& score, u64 first_bar) {
    const u64 quarter = score.ppqn, near = quarter / 24;
    return std::ranges::any_of(score.notes, [&](const NoteEvent& note) {
        const u64 place = (note.start_tick + quarter - first_bar % quarter) % quarter;
        return place > near && place + near < quarter && (place + near) % (quarter / 4) <= 2 * near;
    });
}

f64 keys_at_once(const SongScore& score, const std::vector<bool>& chosen) {
    std::vector<std::pair<u64, u64>> notes;
    for (std::size_t i = 0; i < score.notes.size(); ++i)
        if (chosen[i]) notes.emplace_back(score.notes[i].start_tick, end_tick(score.notes[i]));
    std::ranges::sort(notes);
    f64 held = 0, sounding = 0;
    u64 until = 0;
    for (const auto& [start, end] : notes) {
        held += static_cast<f64>(end - start);
        if (end > until) sounding += static_cast<f64>(end - std::max(start, until));
        until = std::max(until, end);
    }
    return held / std::max(sounding, 1.0);
}

} // namespace zorv
