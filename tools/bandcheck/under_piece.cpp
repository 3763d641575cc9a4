/*
 * Plans and arranges the band for one piece and looks for three things in the result: a last chord
 * that nobody strikes, patterns that clash with the piece's even eighths, and one bar repeated too
 * long. The first and the last are judged by the arranged notes, the second by the written
 * patterns of the plan. Each finding becomes a line that names the style, the piece and a way out.
 * A piece whose band cannot be planned gives no lines.
 */
#include "under_piece.hpp"

#include "band/notes.hpp"
#include "band/steps.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace zorv::bandcheck {

namespace {

using namespace band;

constexpr std::size_t most_alike = 12; // bars

/// The bar in which the last chord falls on nobody's stroke, from 1.
std::optional<std::size_t> silent_end(const Ensemble& ensemble) {
    const BandPlan& plan = ensemble.plan;
    if (plan.chords.empty() || plan.bars.empty()) return {};
    // An eighth of a beat on either side counts as on the chord: 60 ticks at 480 to the beat.
    const u64 tick = plan.chords.back().tick, near = plan.request.ppqn / 8;
    // A last chord that comes with or before the final bar's start is not looked at, only one that
    // changes within that bar.
    if (tick <= plan.bars.back().start) return {};
    const bool is_alone = std::ranges::any_of(plan.request.drop_outs, [&](const BandDropOut& silence) {
        return silence.start <= tick && tick < silence.end;
    });
    if (is_alone) return {}; // as the piece wants it
    // A band of drums alone has no voice that could play the chord, so it is let off.
    const bool has_chords =
        std::ranges::any_of(ensemble.notes, [&](auto& note) { return !ensemble.is_drum(note); });
    // The margin is added on both sides and never subtracted, because ticks are unsigned and an
    // early chord would wrap around.
    const bool is_struck = std::ranges::any_of(ensemble.notes, [&](const BandNote& note) {
        return !ensemble.is_drum(note) && note.tick + near >= tick && note.tick <= tick + near;
    });
    if (!has_chords || is_struck) return {};
    return plan.bars.size();
}

/// Whether a lane that plays here has a stroke that even eighths leave no room for: off the beat in a band
/// that swings, in the middle of three in any other.
bool loses_strokes(const BandPlan& plan) {
    const bool swings = plays_evenly(plan);
    return std::ranges::any_of(plan.bars, [&](const PlanBar& bar) {
        // In compound time three steps to a beat are at home, and endings are left out of this
        // test.
        if (bar.beats.front().compound || bar.ending) return false;
        return std::ranges::any_of(active_lanes(plan, bar), [&](const Lane* lane) {
            return std::ranges::any_of(lane->bars, [&](const PatternBar& pattern) {
                return std::ranges::any_of(pattern, [&](const PatternBeat& beat) {
                    if (beat.size() != 3) return false;
                    const auto is_stroke = [](char c) { return c != '.' && c != '-'; };
                    // Of a beat written x.x only the third step is struck, so it counts only when
                    // the flag is set; xx. counts either way. Beats that are not cut in three have
                    // been passed over.
                    return is_stroke(beat[1]) || (swings && is_stroke(beat[2]));
                });
            });
        });
    });
}

/// How many bars in a row have one rhythm in all voices.
std::size_t longest_run(const Ensemble& ensemble) {
    // A bar is known by who strikes when, counted from its start. Pitch is kept for drums only,
    // where it tells the instrument; elsewhere it is dropped, so one rhythm under changing chords
    // still counts as the same bar.
    std::vector<std::set<std::tuple<u64, u64, u8>>> bars;
    auto note = ensemble.notes.begin(); // in order of time
    // The iterator is shared by all bars and moves forward only, so both notes and bars must be in
    // order of time. Notes before a bar's start are skipped.
    for (const PlanBar& bar : ensemble.plan.bars)
        for (bars.emplace_back(); note != ensemble.notes.end() && note->tick < bar.end; ++note)
            if (note->tick >= bar.start)
                bars.back().emplace(note->channel_index, note->tick - bar.start,
                                    ensemble.is_drum(*note) ? note->key : 0);
    std::size_t longest = 0, run = 0;
    for (std::size_t i = 0; i < bars.size(); ++i) {
        // Bars A A A B count 1, 2, 3, 1, so the longest run is 3. An empty bar starts again at 1:
        // silence is no repetition.
        run = i > 0 && !bars[i].empty() && bars[i] == bars[i - 1] ? run + 1 : 1;
        longest = std::max(longest, run);
    }
    return longest;
}

} // namespace

std::vector<std::string> faults_under(const TestPiece& piece) {
    const BandRequest request = request_for(piece, {});
    // The request therefore has to stay alive as long as the plan is used, and cannot be a
    // temporary.
    const auto plan = plan_band(request); // refers to it
    if (!plan) return {};                 // told elsewhere
    const Ensemble ensemble = arrange_band(*plan);
    std::vector<std::string> faults;
    const auto refuse = [&](std::string_view what) {
        faults.push_back(fmt::format("{}: under {}, {}", plan->written.id, piece.title, what));
    };
    if (const auto bar = silent_end(ensemble))
        refuse(fmt::format("nobody plays the last chord, in bar {}: give it another ending", *bar));
    // The request has a percentage and the limit is a share, hence the factor. Without a wish for
    // swing the tune is not taken as even.
    const bool is_even = plan->request.swing_percent && *plan->request.swing_percent < 100 * least_swing;
    if (is_even && loses_strokes(*plan))
        refuse(
            plays_evenly(*plan)
                ? "it cannot swing, for the tune has even eighths: write `swing` there, or another band"
                : "its thirds of a beat don't fit even eighths: write lanes for this bar, or another band");
    // Twelve equal bars in a row pass, the thirteenth is told.
    if (const std::size_t run = longest_run(ensemble); run > most_alike)
        refuse(
            fmt::format("it plays the same bar {} times running: write more bars, or a second groove", run));
    return faults;
}

} // namespace zorv::bandcheck
