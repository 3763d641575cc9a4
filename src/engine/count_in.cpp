/*
 * Works out length and number of the counted beats from the first bar's metre and the tempo at the
 * start.
 */
#include "engine/count_in.hpp"

#include <algorithm>

namespace zorv {

namespace {

// Bounds the length of a beat and keeps a tempo of 0 out of the division.
constexpr f64 slowest_bpm = 20;

} // namespace

f64 upbeat_beats(const SongScore& score) {
    if (score.measures.size() < 2) return 0;
    const MeasureMarker& bar = score.measures.front();
    const f64 whole_note = 4.0 * std::max<u32>(score.ppqn, 1);
    // With 480 ticks per quarter, a first bar of 480 ticks in 4/4 has 480 * 4 / 1920 = 1 beat.
    const f64 beats = (score.measures[1].start_tick - bar.start_tick) * bar.denominator / whole_note;
    return beats < bar.numerator ? beats : 0;
}

CountInBeats count_in_beats(const SongScore& score, u8 bars, f64 start_ms) {
    CountInBeats beats{.beat_ms = 60'000 / std::max(score.tempo_map.bpm_at_ms(start_ms), slowest_bpm)};
    const auto take_metre = [&](const auto& metre) {
        beats.per_bar = std::max<u32>(metre.numerator, 1);
        beats.beat_ms *= 4.0 / std::max<u32>(metre.denominator, 1);
    };
    if (!score.measures.empty())
        take_metre(score.measures.front());
    else if (!score.tempo_map.time_sigs.empty())
        take_metre(score.tempo_map.time_sigs.front());

    beats.count = bars * beats.per_bar;
    // Two bars of 4/4 before an upbeat of one beat: 8 + 3 = 11.
    if (const f64 upbeat = upbeat_beats(score); upbeat > 0 && bars > 0 && start_ms <= 0)
        beats.count += beats.per_bar - upbeat;
    return beats;
}

} // namespace zorv
