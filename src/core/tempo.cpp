/*
 * Converts between ticks and milliseconds and lays out bars, from sorted lists of tempo and metre
 * changes. make_tempo_map puts the lists in order and gives each tempo change the time at which it
 * starts; the conversions then find the change in force by binary search and count on from it. The
 * searches therefore need lists that ascend by tick, and for tempos by time as well.
 * has_sane_length estimates by division what measures would build bar by bar, so it can be asked
 * first at little cost.
 */
#include "core/tempo.hpp"

#include "base/numbers.hpp"

#include <algorithm>

namespace zorv {
namespace {

constexpr u32 default_us_per_quarter = 500'000;
constexpr TempoEvent default_tempo{0, default_us_per_quarter, 0.0};
constexpr TimeSigEvent default_metre{0, 4, 4};
constexpr u64 most_bars = 100'000;
constexpr u64 most_beats = 1'000'000;

/// One change a tick, in order; of several at one tick the last one given holds.
template <class Event> void put_in_order(std::vector<Event>& events) {
    // Has to be stable: equal ticks keep the order they were given in, and the loop below lets the
    // later one win.
    std::ranges::stable_sort(events, {}, &Event::tick);
    auto kept = events.begin();
    for (auto event = events.begin(); event != events.end(); ++event) {
        // Steps back to overwrite the entry of the same tick: of changes at 0, 480 and 480, the
        // third replaces the second.
        if (kept != events.begin() && kept[-1].tick == event->tick) --kept;
        *kept++ = *event;
    }
    events.erase(kept, events.end());
}

// Looks only at the front, so the list must be in order already.
template <class Event> void begin_with(const Event& event, std::vector<Event>& events) {
    if (events.empty() || events.front().tick != 0) events.insert(events.begin(), event);
}

/// The last change at or before a position; the first one if there is none. Maps read from a file may be
/// empty, these get `otherwise`.
template <class Event, class Position>
const Event& in_force(const std::vector<Event>& events, Position at, Position Event::*position,
                      const Event& otherwise) {
    if (events.empty()) return otherwise;
    // Finds the first change after `at`, so a change at exactly that position is in force: with
    // changes at 0 and 960, tick 959 gets the first and 960 the second.
    const auto after = std::ranges::upper_bound(events, at, {}, position);
    return after == events.begin() ? events.front() : after[-1];
}

const TempoEvent& tempo_at_ms(const TempoMap& map, f64 ms) {
    // A NaN has no place in the order that the search relies on, so it is looked up as 0.
    return in_force(map.tempos, std::isfinite(ms) ? ms : 0.0, &TempoEvent::time_ms, default_tempo);
}

f64 ms_per_tick(const TempoEvent& tempo, u16 ppqn) {
    // The floor of 1 avoids a division by zero for a map that did not come from make_tempo_map.
    return tempo.us_per_quarter / 1000.0 / std::max<u16>(ppqn, 1);
}

f64 ms_since(const TempoEvent& tempo, u16 ppqn, u64 tick) {
    // Unsigned, so a tick before the first change would wrap around without this check.
    const u64 distance = tick > tempo.tick ? tick - tempo.tick : 0;
    return static_cast<f64>(distance) * ms_per_tick(tempo, ppqn) + tempo.time_ms;
}

// Counts quarter notes, whatever the denominator of the metre.
f64 bpm(const TempoEvent& tempo) { return 60'000'000.0 / tempo.us_per_quarter; }

struct Metre {
    u64 numerator, denominator, whole_note;

    // Multiplies before it divides, so each beat is rounded down once from the bar's start and
    // errors do not add up. In 6/8 at 480 ticks a quarter, a beat is 1920 * 1 / 8 = 240 and the
    // bar 1440.
    u64 ticks(u64 beats) const { return whole_note * beats / denominator; }
    // At least one tick, or measures would not advance and has_sane_length would divide by zero.
    u64 bar() const { return std::max<u64>(ticks(numerator), 1); }
};

Metre metre_of(const TimeSigEvent& event, u16 ppqn) {
    return {std::max<u64>(event.numerator, 1), std::max<u64>(event.denominator, 1),
            4 * std::max<u64>(ppqn, 1)};
}

} // namespace

f64 TempoMap::tick_to_ms(u64 tick) const {
    return ms_since(in_force(tempos, tick, &TempoEvent::tick, default_tempo), ppqn, tick);
}

u64 TempoMap::ms_to_tick(f64 ms) const {
    if (!std::isfinite(ms) || ms <= 0) return 0;
    const TempoEvent& tempo = tempo_at_ms(*this, ms);
    // At 500,000 microseconds and 480 ticks a quarter, 1000 ms after the change are 960 ticks.
    const f64 ticks = std::max(ms - tempo.time_ms, 0.0) / ms_per_tick(tempo, ppqn);
    return add_saturating(tempo.tick, round_to<u64>(ticks));
}

f64 TempoMap::bpm_at_tick(u64 tick) const {
    return bpm(in_force(tempos, tick, &TempoEvent::tick, default_tempo));
}

f64 TempoMap::bpm_at_ms(f64 ms) const { return bpm(tempo_at_ms(*this, ms)); }

std::vector<MeasureMarker> TempoMap::measures(u64 end_tick) const {
    std::vector<MeasureMarker> bars;
    u64 start = 0;
    while (start < end_tick) {
        const auto change = std::ranges::upper_bound(time_sigs, start, {}, &TimeSigEvent::tick);
        const Metre metre = metre_of(in_force(time_sigs, start, &TimeSigEvent::tick, default_metre), ppqn);
        u64 end = add_saturating(start, metre.bar());
        // A metre change cuts the bar short: in 4/4 at 480 ticks a quarter, a change at 2880 ends
        // the second bar after 960 ticks, with two beats. The change lies after `start`, so the
        // loop still advances.
        if (change != time_sigs.end()) end = std::min(end, change->tick);

        MeasureMarker bar{.number = static_cast<u32>(bars.size() + 1),
                          .start_tick = start,
                          .start_ms = tick_to_ms(start),
                          .duration_ms = 0,
                          .numerator = static_cast<u8>(metre.numerator),
                          .denominator = static_cast<u8>(metre.denominator),
                          .beats_ms = {}};
        bar.duration_ms = std::max(tick_to_ms(end) - bar.start_ms, 0.0);
        for (u64 beat = 0; beat < metre.numerator && metre.ticks(beat) < end - start; ++beat)
            bar.beats_ms.push_back(tick_to_ms(start + metre.ticks(beat)));
        bars.push_back(std::move(bar));
        start = end;
    }
    return bars;
}

TempoMap make_tempo_map(u16 ppqn, std::vector<TempoEvent> tempos, std::vector<TimeSigEvent> time_sigs,
                        std::vector<KeySigEvent> key_sigs) {
    // Must come before the times are computed, which depend on it.
    if (ppqn == 0) ppqn = 480;

    for (TempoEvent& tempo : tempos)
        if (tempo.us_per_quarter == 0) tempo.us_per_quarter = default_us_per_quarter;
    put_in_order(tempos);
    begin_with(default_tempo, tempos);
    // Replaces whatever time was passed in, since all later times are summed up from this one.
    tempos.front().time_ms = 0;
    // Each time builds on the one before it, so this needs the final order and no tempo of zero.
    for (std::size_t i = 1; i < tempos.size(); ++i)
        tempos[i].time_ms = ms_since(tempos[i - 1], ppqn, tempos[i].tick);

    for (TimeSigEvent& metre : time_sigs) {
        if (metre.numerator == 0) metre.numerator = 4;
        if (metre.denominator == 0) metre.denominator = 4;
    }
    put_in_order(time_sigs);
    begin_with(default_metre, time_sigs);

    // Keys get no default, so this list may stay empty.
    put_in_order(key_sigs);
    return {ppqn, std::move(tempos), std::move(time_sigs), std::move(key_sigs)};
}

bool has_sane_length(const TempoMap& map, u64 end_tick) {
    u64 bars = 0, beats = 0;
    for (std::size_t i = 0; i < map.time_sigs.size() && map.time_sigs[i].tick < end_tick; ++i) {
        const u64 next = i + 1 < map.time_sigs.size() ? map.time_sigs[i + 1].tick : end_tick;
        const Metre metre = metre_of(map.time_sigs[i], map.ppqn);
        const u64 ticks = std::min(next, end_tick) - map.time_sigs[i].tick;
        const u64 whole_bars = ticks / metre.bar(), rest = ticks % metre.bar();
        // Checked before the multiplication below, which keeps the product small.
        if (whole_bars > most_bars) return false;
        bars += whole_bars + (rest > 0);
        // An upper bound for a cut bar: 960 ticks left in 4/4 count as 4 beats, though measures
        // would place 2.
        beats += whole_bars * metre.numerator + std::min(rest, metre.numerator);
        if (bars > most_bars || beats > most_beats) return false;
    }
    return true;
}

} // namespace zorv
