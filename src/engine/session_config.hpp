#pragma once
// How a learner wants to practise a piece.

#include "base/json/json.hpp"
#include "base/types.hpp"

#include <optional>
#include <utility>

namespace zorv {

enum class PracticeMode : u8 {
    WaitForNotes, // the clock stops at each step until it is played
    Continuous,   // the clock runs; what is not played is missed
    DemoListen,   // the system plays everything
};
JSON_ENUM(PracticeMode, "wait_for_notes", "continuous", "demo_listen")

enum class HandFilter : u8 { Both, RightOnly, LeftOnly };
JSON_ENUM(HandFilter, "both", "right_only", "left_only")

using LoopRange = std::optional<std::pair<f64, f64>>; // start and end in the score, ms

struct SessionConfig {
    PracticeMode mode = PracticeMode::Continuous;
    HandFilter hand_filter = HandFilter::Both;
    f64 tempo_factor = 1.0;
    bool metronome_enabled = true;
    u8 count_in_bars = 1;
    bool accompaniment_enabled = true;
    f64 pass_threshold_pct = 75.0;
    LoopRange loop_range_ms{};
    f64 wait_leeway_ms = 300.0; // how far ahead of the clock or of the awaited step, in wait mode
    bool free_pace = false;     // wait mode without timing: the clock leaps from step to step

    bool operator==(const SessionConfig&) const = default;
};
JSON_RECORD(SessionConfig, KEY(mode), KEY(hand_filter), KEY(tempo_factor), KEY(metronome_enabled),
            KEY(count_in_bars), KEY(accompaniment_enabled), KEY(pass_threshold_pct), KEY(loop_range_ms, Dflt),
            KEY(wait_leeway_ms), KEY(free_pace, Dflt))

/// Every value brought into its range; an impossible loop is dropped.
SessionConfig normalised(SessionConfig config);
LoopRange valid_loop(LoopRange loop);

} // namespace zorv
