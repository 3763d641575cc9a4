/*
 * Scores both sides of a duel by the same rules and turns the two totals into a result. Measured
 * shares of a run are multiplied by the points that the kind of duel gives to pitch, timing and
 * flow. The totals are then compared, unless the way the duel ended settles the outcome by itself.
 */
#include "engine/duel.hpp"

#include "base/enum_table.hpp"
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
    static const EnumTable<DuelKind, DuelRules> table{{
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
    }};
    return table[kind];
}

MatchOutcome outcome_of(const MatchPoints& player, const MatchPoints& rival) {
    // Widened and signed before subtracting, since 500 - 510 in u32 would wrap to a huge lead.
    const i64 lead = i64{player.total} - rival.total;
    // The margin itself is still a draw: 8 apart draws, 9 decides.
    if (std::abs(lead) <= match_draw_margin) return MatchOutcome::Draw;
    return lead > 0 ? MatchOutcome::Win : MatchOutcome::Loss;
}

MatchPoints duel_points(DuelKind kind, const DuelMeasures& run) {
    const DuelRules& rules = rules_of(kind);
    const auto share = [](u32 points, f64 part) {
        return round_to<u32>(points * std::clamp(part, 0.0, 1.0));
    };
    // Accuracy also scales timing, so wrong notes on the beat earn little. For sight-reading,
    // accuracy 0.5, timing 0.8 and streak 0.4 give 300 + 120 + 40 = 460.
    MatchPoints points{
        .pitch = share(rules.pitch_points, run.accuracy),
        .timing = share(rules.timing_points, run.accuracy * run.timing),
        .flow = share(rules.flow_points, kind == DuelKind::MemoryDuel ? run.clean_bars : run.streak),
    };
    // Adds the rounded parts, so the total matches what is shown beside it.
    points.total = points.pitch + points.timing + points.flow;
    return points;
}

MatchVerdict duel_verdict(DuelKind kind, const DuelMeasures& player, const DuelMeasures& rival,
                          DuelEnding ending) {
    MatchVerdict verdict{.player = duel_points(kind, player), .rival = duel_points(kind, rival)};
    // The ending comes before the points, which are filled in for both sides even when they do not
    // decide.
    verdict.outcome = ending == DuelEnding::Unplayed    ? MatchOutcome::NoContest
                      : ending == DuelEnding::Abandoned ? MatchOutcome::Loss
                                                        : outcome_of(verdict.player, verdict.rival);
    return verdict;
}

} // namespace zorv
