#pragma once
// What the interface is told about the band behind a composed piece.

#include "curriculum/backing.hpp"

namespace zorv {

struct BackingChordDto {
    u64 tick{};
    u8 root_pc{};
    PlanQuality quality{};
    std::optional<u8> bass_pc;
};
JSON_RECORD(BackingChordDto, KEY(tick), KEY(root_pc), KEY(quality), KEY(bass_pc, Omit))

struct BackingSectionDto {
    PlanSectionKind kind{};
    u32 start_bar{}, end_bar{};
};
JSON_RECORD(BackingSectionDto, KEY(kind), KEY(start_bar), KEY(end_bar))

struct BackingDto {
    u16 ppqn{};
    u8 numerator{}, denominator{};
    std::vector<PlanTempo> tempo;
    f32 swing_ratio{};
    std::vector<BackingChordDto> chords;
    std::vector<BackingSectionDto> sections;
    std::string style_id;
    u8 density{};
    u64 seed{};
};
JSON_RECORD(BackingDto, KEY(ppqn), KEY(numerator), KEY(denominator), KEY(tempo), KEY(swing_ratio),
            KEY(chords), KEY(sections), KEY(style_id), KEY(density), KEY(seed))

inline BackingDto backing_dto(const BackingSpec& plan) {
    BackingDto dto{plan.ppqn, plan.numerator, plan.denominator, plan.tempo, plan.swing_ratio, {},
                   {},        plan.style_id,  plan.density,     plan.seed};
    for (const PlanChord& chord : plan.chords)
        dto.chords.push_back({chord.tick, chord.root_pc, chord.quality, chord.bass_pc});
    for (const PlanSection& section : plan.sections)
        dto.sections.push_back({section.kind, section.start_bar, section.end_bar});
    return dto;
}

} // namespace zorv
