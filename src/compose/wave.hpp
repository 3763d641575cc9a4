#pragma once
// Endless practice: each wave is a new piece that answers to how the last ones went.

#include "compose/learner.hpp"

namespace zorv {

/// Which side of a stretch wave is raised.
enum class StretchKind : u8 { Reading, Rhythm };
JSON_ENUM(StretchKind, "reading", "rhythm")

struct WaveRequest {
    InstrumentKind instrument{};
    GuitarTuning tuning{};
    f64 rating{};
    u64 seed{};
    u32 number = 1; // from 1
    WaveFocus focus{};
    std::optional<std::vector<std::string>> learned_skills{}; // none: what the rating lets expect
    std::optional<LearnerState> learner{};
    std::vector<u64> also_heard{};        // in other kinds of practice
    std::vector<f64> recent_accuracies{}; // count only while there is no learner state
    std::vector<u8> weak_pitches{};
};

/// What the interface shows of a wave.
struct WaveInfoDto {
    u32 wave_index{};
    WaveFocus focus{};
    f64 base_skill_mu{}, effective_mu{};
    std::optional<f64> rolling_accuracy_pct{};
    bool is_recovery_wave{}, is_stretch_challenge{};
    f64 xp_multiplier{}, recommended_pass_pct{};
    std::string zone_label{}, coach_callout{};
    std::vector<u8> targeted_pitches{};
    f64 pitch_mu{}, rhythm_mu{};         // asked for
    f64 pitch_demand{}, rhythm_demand{}; // measured
    std::optional<StretchKind> stretch{};
    PracticeStyle style{};
    std::string key_label{};
};
JSON_RECORD(WaveInfoDto, KEY(wave_index), KEY(focus), KEY(base_skill_mu), KEY(effective_mu),
            KEY(rolling_accuracy_pct), KEY(is_recovery_wave), KEY(is_stretch_challenge), KEY(xp_multiplier),
            KEY(recommended_pass_pct), KEY(zone_label), KEY(coach_callout), KEY(targeted_pitches),
            KEY(pitch_mu), KEY(rhythm_mu), KEY(pitch_demand), KEY(rhythm_demand), KEY(stretch), KEY(style),
            KEY(key_label))

struct Wave {
    WaveInfoDto info{};
    ComposedPiece piece{};
};
Wave plan_wave(const WaveRequest& request);

/// As the interface and its users write it: "rhythm", "Sight-Reading", "weak_spots"; else balanced flow.
WaveFocus parse_focus(std::string_view text);

} // namespace zorv
