#pragma once
// The band plan of one playable set: what the backing band must know to accompany it. Ticks count from the
// start of the set at 480 to a quarter note, bars from 0; an end bar is the bar after the last.

#include "base/json/record.hpp"

#include <string>
#include <vector>

namespace zorv {

/// The family of a chord: what the band voices. The exact chord stays in `PlanChord::symbol`.
enum class PlanQuality : u8 { Major, Minor, Diminished, Dominant7, Major7, Minor7, HalfDiminished7 };
JSON_ENUM(PlanQuality, "major", "minor", "diminished", "dominant7", "major7", "minor7", "half_diminished7")

/// The role of a section for the band. `B` is the chorus.
enum class PlanSectionKind : u8 { Intro, A, B, Ending };
JSON_ENUM(PlanSectionKind, "intro", "a", "b", "ending")

struct PlanTempo {
    u64 tick{};
    f64 bpm{};
    bool operator==(const PlanTempo&) const = default;
};
JSON_RECORD(PlanTempo, KEY(tick), KEY(bpm))

struct PlanMetre {
    u64 tick{};
    u8 numerator{}, denominator{};
    bool operator==(const PlanMetre&) const = default;
};
JSON_RECORD(PlanMetre, KEY(tick), KEY(numerator), KEY(denominator))

struct PlanChord {
    u64 tick{};
    u8 root_pc{};
    PlanQuality quality{};
    std::optional<u8> bass_pc; // of a slash chord
    std::string symbol;

    u8 sounding_bass() const { return bass_pc.value_or(root_pc); }
    bool operator==(const PlanChord&) const = default;
};
JSON_RECORD(PlanChord, KEY(tick), KEY(root_pc), KEY(quality), KEY(bass_pc, Dflt | Omit), KEY(symbol))

struct PlanSection {
    PlanSectionKind kind{};
    u32 start_bar{}, end_bar{};
    std::string label;
    u8 density{};
    bool operator==(const PlanSection&) const = default;
};
JSON_RECORD(PlanSection, KEY(kind), KEY(start_bar), KEY(end_bar), KEY(label), KEY(density))

/// Bars in which the band is silent.
struct DropOut {
    u32 start_bar{}, end_bar{};
    bool operator==(const DropOut&) const = default;
};
JSON_RECORD(DropOut, KEY(start_bar), KEY(end_bar))

struct BackingSpec {
    u16 ppqn{};
    u8 numerator{}, denominator{}; // of the lesson; changes are in `metres`
    std::vector<PlanTempo> tempo;  // the first at tick 0
    f32 swing_ratio{};             // where the off-beat eighth falls; 0.5 is straight
    std::vector<PlanChord> chords; // changes only, the first at tick 0
    std::vector<PlanSection> sections;
    std::string style_id;
    u8 density{}; // 0 to 5
    u64 seed{};   // picks the style's kit and instruments; 0 plays it as written
    std::vector<PlanMetre> metres;
    std::vector<DropOut> drop_outs;
    bool operator==(const BackingSpec&) const = default;
};
JSON_RECORD(BackingSpec, KEY(ppqn), KEY(numerator), KEY(denominator), KEY(tempo), KEY(swing_ratio),
            KEY(chords), KEY(sections), KEY(style_id), KEY(density), KEY(seed), KEY(metres, Dflt),
            KEY(drop_outs, Dflt))

} // namespace zorv
