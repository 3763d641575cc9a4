#include "perform/set_layout.hpp"

namespace zorv {

namespace {

std::vector<u32> players_notes(const PlannedScore& planned, u64 from, u64 until) {
    std::vector<u32> ids;
    for (std::size_t i = 0; i < planned.score.notes.size(); ++i)
        if (const NoteEvent& note = planned.score.notes[i];
            planned.is_players[i] && note.start_tick >= from && note.start_tick < until)
            ids.push_back(note.id);
    return ids;
}

/// Bars that the learner plays exactly as they have just been played to them.
std::vector<design::EchoPair> find_echoes(const PlannedScore& planned) {
    if (std::ranges::find(planned.is_players, false) == planned.is_players.end()) return {};
    using Bar = std::vector<std::pair<u64, u8>>; // offsets and keys
    std::vector<Bar> players(planned.bars.size()), others(planned.bars.size());
    for (std::size_t i = 0; i < planned.score.notes.size(); ++i) {
        const NoteEvent& note = planned.score.notes[i];
        const auto after = std::ranges::upper_bound(planned.bars, note.start_tick);
        if (after == planned.bars.begin()) continue;
        (planned.is_players[i] ? players : others)[after - planned.bars.begin() - 1].emplace_back(
            note.start_tick - *std::prev(after), note.pitch_midi);
    }
    for (auto* bars : {&players, &others})
        for (Bar& bar : *bars) std::ranges::sort(bar);
    std::vector<design::EchoPair> echoes;
    for (u32 bar = 0; bar + 2 < planned.bars.size(); ++bar)
        if (!others[bar].empty() && others[bar] == players[bar + 1]) {
            echoes.push_back({bar, bar + 1, 1});
            ++bar;
        }
    return echoes;
}

} // namespace

void lay_out_set(Performance& performance, const PlannedScore& planned, const design::Variant& set) {
    for (const design::EchoPair& echo :
         set.echoes.empty() && set.sections.empty() ? find_echoes(planned) : set.echoes)
        performance.echoes.push_back(
            {planned.span_of(echo.call_start_bar, echo.call_start_bar + echo.bars),
             planned.span_of(echo.answer_start_bar, echo.answer_start_bar + echo.bars),
             players_notes(planned, planned.bar_tick(echo.answer_start_bar),
                           planned.bar_tick(echo.answer_start_bar + echo.bars))});
    for (const design::FreeRegion& free : set.free_regions) {
        const auto [start_ms, end_ms] = planned.span_of(free.start_bar, free.end_bar);
        performance.free.push_back({start_ms, end_ms, free.allowed_pcs, free.goal});
    }
    for (const design::Cue& cue : set.cues)
        performance.cues.push_back({planned.ms(planned.bar_tick(cue.bar)), cue.bar, cue.text, cue.speaker});
    for (const auto& [tick, duration] : set.stops)
        performance.stops.push_back({planned.ms(tick), planned.ms(tick + duration)});
    for (const design::NoteMark& mark : set.marks)
        if (mark.mark == "x") performance.scratches_ms.push_back(planned.ms(mark.tick));
    for (const design::ConcertSection& section : set.sections) {
        const auto [start_ms, end_ms] = planned.span_of(section.start_bar, section.end_bar);
        performance.sections.push_back(
            {section.label, section.part, std::clamp<u8>(section.tension, 1, 10), start_ms, end_ms});
    }
    for (const DropOut& silence : set.backing.drop_outs)
        performance.drop_outs.push_back(planned.span_of(silence.start_bar, silence.end_bar));
}

} // namespace zorv
