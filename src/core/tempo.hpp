#pragma once
// Musical time and clock time. One map for the whole system: the order of its operations decides the last
// digit of every stored millisecond.

#include "base/json/record.hpp"

#include <vector>

namespace zorv {

struct TempoEvent {
    u64 tick{};
    u32 us_per_quarter{};
    f64 time_ms{};

    bool operator==(const TempoEvent&) const = default;
};
JSON_RECORD(TempoEvent, KEY(tick), KEY(us_per_quarter), KEY(time_ms))

struct TimeSigEvent {
    u64 tick{};
    u8 numerator{};
    u8 denominator{}; // the note value itself: 4, 8, …

    bool operator==(const TimeSigEvent&) const = default;
};
JSON_RECORD(TimeSigEvent, KEY(tick), KEY(numerator), KEY(denominator))

struct KeySigEvent {
    u64 tick{};
    i8 fifths{}; // sharps positive, flats negative
    bool is_minor{};

    bool operator==(const KeySigEvent&) const = default;
};
JSON_RECORD(KeySigEvent, KEY(tick), KEY(fifths), KEY(is_minor))

/// One bar.
struct MeasureMarker {
    u32 number{};
    u64 start_tick{};
    f64 start_ms{};
    f64 duration_ms{};
    u8 numerator{};
    u8 denominator{};
    std::vector<f64> beats_ms{};

    bool operator==(const MeasureMarker&) const = default;
};
JSON_RECORD(MeasureMarker, KEY(number), KEY(start_tick), KEY(start_ms), KEY(duration_ms), KEY(numerator),
            KEY(denominator), KEY(beats_ms))

struct TempoMap {
    u16 ppqn{}; // ticks per quarter note
    std::vector<TempoEvent> tempos{};
    std::vector<TimeSigEvent> time_sigs{};
    std::vector<KeySigEvent> key_sigs{};

    f64 tick_to_ms(u64 tick) const;
    u64 ms_to_tick(f64 ms) const;
    f64 bpm_at_tick(u64 tick) const;
    f64 bpm_at_ms(f64 ms) const;
    /// The bars from the start up to `end_tick`; the last one keeps its full length.
    std::vector<MeasureMarker> measures(u64 end_tick) const;

    bool operator==(const TempoMap&) const = default;
};
JSON_RECORD(TempoMap, KEY(ppqn), KEY(tempos), KEY(time_sigs), KEY(key_sigs))

/// Sorts the changes, keeps the last one given at a tick, computes `time_ms`, and lets the piece begin with
/// 120 quarter notes a minute and 4/4 where nothing else does.
TempoMap make_tempo_map(u16 ppqn, std::vector<TempoEvent> tempos, std::vector<TimeSigEvent> time_sigs,
                        std::vector<KeySigEvent> key_sigs);

/// Whether a piece of this length has a sane number of bars and beats. Ask before building the bars of a
/// file from outside: a few bytes can claim hundreds of millions.
bool has_sane_length(const TempoMap&, u64 end_tick);

} // namespace zorv
