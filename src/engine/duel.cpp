#include "engine/duel.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "engine/session_summary.hpp"

#include <algorithm>

namespace zorv {

std::optional<DuelKind> parse_duel_kind(std::string_view text) {
    const std::string_view name = trim(text);
    return name == "sight_duel" ? DuelKind::SightReading : json::from_name<DuelKind>(name);
}

const DuelRules& rules_of(DuelKind kind) {
    static const DuelRules table[] = {
        {.mode = DuelKind::SightReading,
         .title = "Sight-Reading Duel",
         .how_to_win = "You have never seen this piece. Right notes are worth twice as much as timing.",
         .pitch_points = 600,
         .timing_points = 300,
         .flow_points = 100,
         .flow_label = "Longest streak"},
        {.mode = DuelKind::RhythmBlitz,
         .title = "Rhythm & Tempo Blitz",
         .how_to_win = "The tempo steps up twice. Stay on the beat and keep your streak alive.",
         .pitch_points = 200,
         .timing_points = 600,
         .flow_points = 200,
         .flow_label = "Longest streak"},
        {.mode = DuelKind::MemoryDuel,
         .title = "Memory & Ear Showdown",
         .how_to_win = "Bramble plays a bar, then you play it back from memory. Whole answers earn extra.",
         .pitch_points = 650,
         .timing_points = 200,
         .flow_points = 150,
         .flow_label = "Perfect answers",
         .hide_answer_bars = true,
         .call_must_sound = true},
    };
    return table[static_cast<std::size_t>(kind)];
}

MatchPoints duel_points(DuelKind kind, const DuelMeasures& run) {
    const DuelRules& rules = rules_of(kind);
    const auto share = [](u32 points, f64 part) {
        return round_to<u32>(points * std::clamp(part, 0.0, 1.0));
    };
    MatchPoints points{
        .pitch = share(rules.pitch_points, run.accuracy),
        .timing = share(rules.timing_points, run.accuracy * run.timing),
        .flow = share(rules.flow_points, kind == DuelKind::MemoryDuel ? run.clean_bars : run.streak),
    };
    points.total = points.pitch + points.timing + points.flow;
    return points;
}

MatchVerdict duel_verdict(DuelKind kind, const DuelMeasures& player, const DuelMeasures& rival,
                          DuelEnding ending) {
    MatchVerdict verdict{.player = duel_points(kind, player), .rival = duel_points(kind, rival)};
    const i64 lead = i64{verdict.player.total} - verdict.rival.total;
    const i64 margin = rules_of(kind).draw_margin;
    if (ending == DuelEnding::Unplayed)
        verdict.outcome = MatchOutcome::NoContest;
    else if (ending == DuelEnding::Abandoned || lead < -margin)
        verdict.outcome = MatchOutcome::Loss;
    else
        verdict.outcome = lead > margin ? MatchOutcome::Win : MatchOutcome::Draw;
    return verdict;
}

} // namespace zorv
