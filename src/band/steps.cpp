/*
 * Turns the written patterns of a lane into hits with a start and a length in ticks. For each bar
 * a lane is active in, the pattern is fitted to the number of beats, thinned where an even feel is
 * asked of a swinging style, and placed by the swing. A lane without patterns holds through the
 * chords instead. Bars have to be gone through in order, because a note can be carried over from
 * one to the next.
 */
#include "band/steps.hpp"

#include "base/numbers.hpp"

#include <algorithm>

namespace zorv::band {

namespace {

/// Where the second eighth of a simple beat falls.
f64 offbeat(const BandPlan& plan) {
    const auto& asked = plan.request.swing_percent;
    // A requested 66 gives 0.66 and 80 is held to 0.75; without a request the style's own value
    // counts.
    return asked ? clamp_finite(f64{*asked} / 100, 0.5, 0.75, 0.5) : plan.style.sw8;
}

/// Three steps in a simple beat are long and short. In even eighths there is no room for the middle one.
bool has_middle_step(const BandPlan& plan) { return !plan.request.swing_percent || offbeat(plan) > 0.55; }

/// Where a step begins, as a part of its beat; `count` is the end of the last one.
f64 position(const BandPlan& plan, bool compound, std::size_t count, std::size_t index) {
    const f64 even = static_cast<f64>(index) / static_cast<f64>(count);
    // The ends stay fixed whatever the swing, so the last step closes exactly where the beat does.
    if (index == 0 || index == count) return even;
    if (compound) {
        if (count == 2) return 2. / 3;
        // Four steps are laid on thirds, which puts the fourth at the end of the beat;
        // step_in_beat leaves that one out.
        return count == 4 ? static_cast<f64>(index) / 3 : even;
    }
    const f64 sw8 = offbeat(plan), sw16 = plan.style.sw16;
    switch (count) {
    case 2: return sw8;
    case 3: {
        // The last step follows the off-beat when swing is asked for or the style swings, else it
        // is a plain triplet. The middle one halves what comes before: an off-beat at 0.6 gives 0,
        // 0.3 and 0.6.
        const f64 third = plan.request.swing_percent || plan.style.sw8 > 0.5 ? std::max(sw8, 0.5) : 2. / 3;
        return index == 1 ? third / 2 : third;
    }
    case 4:
        // Each half of the beat is split by sw16 in its own proportion: with sw8 at 0.5 and sw16
        // at 0.6 the steps begin at 0, 0.3, 0.5 and 0.8.
        if (index == 1) return sw16 / 2;
        return index == 2 ? sw8 : sw8 + (1 - sw8) * sw16;
    default: return even;
    }
}

/// Which beat of a pattern of `pattern_beats` a beat of a shorter or longer bar plays.
std::size_t pattern_beat(std::size_t pattern_beats, std::size_t bar_beats, std::size_t beat) {
    struct Fit {
        std::size_t pattern, bar;
        std::array<std::size_t, 5> beats;
    };
    // Pairs of lengths with a chosen mapping. Four beats in a bar of three play the first, second
    // and last.
    constexpr Fit fits[] = {
        {2, 3, {0, 1, 1}}, {3, 2, {0, 1}},          {3, 4, {0, 1, 2, 1}}, {3, 5, {0, 1, 2, 1, 2}},
        {4, 3, {0, 1, 3}}, {4, 5, {0, 1, 2, 2, 3}}, {5, 3, {0, 1, 4}},    {5, 4, {0, 1, 3, 4}},
    };
    for (const Fit& fit : fits)
        if (fit.pattern == pattern_beats && fit.bar == bar_beats) return fit.beats[beat];
    // A longer bar starts the pattern again: four beats in seven give 0 1 2 3 0 1 2.
    if (bar_beats > pattern_beats) return beat % pattern_beats;
    // A shorter bar skips evenly, rounding up: six beats in four give 0 2 3 5. With equal lengths
    // each beat plays itself.
    return std::min(pattern_beats - 1, (beat * pattern_beats + bar_beats - 1) / bar_beats);
}

/// The steps that the pattern has for a beat of the bar.
const PatternBeat& written_steps(const Lane& lane, const PlanBar& bar, std::size_t beat) {
    const std::size_t pattern_beats = lane.bars.front().size(), bar_beats = bar.beats.size();
    if (pattern_beats == 2 * bar_beats) { // written over two bars
        // Counts in bars of the score, two to each pattern bar: with a single pattern bar, bar 3
        // of a section plays its second half.
        const std::size_t half = bar.bar_in_section % (2 * lane.bars.size());
        return lane.bars[half / 2][beat + half % 2 * bar_beats];
    }
    return lane.bars[bar.bar_in_section % lane.bars.size()][pattern_beat(pattern_beats, bar_beats, beat)];
}

bool is_stroke(char symbol) { return symbol != '.' && symbol != '-'; }

/// Swung off-beats would trip over even ones: with a learner who plays those, a swinging band keeps to the
/// beats. What would come between two of them waits for the next, if that is free.
PatternBeat without_offbeats(PatternBeat steps, const PatternBeat* before) {
    // Looks at the beat before as written, with its last stroke still there. The first beat of a
    // bar has none before it, so a stroke at the very end of a bar is lost.
    if (steps.front() == '.' && before && is_stroke(before->back())) steps.front() = before->back();
    // Ties stay: "x-y-" becomes "x-.-", where the last one has nothing to prolong and is passed
    // over.
    for (char& step : std::span(steps).subspan(1))
        if (is_stroke(step)) step = '.';
    return steps;
}

PatternBeat steps_for(const BandPlan& plan, const Lane& lane, const PlanBar& bar, std::size_t beat) {
    const PatternBeat& steps = written_steps(lane, bar, beat);
    if (!plays_evenly(plan) || bar.beats[beat].compound) return steps;
    return without_offbeats(steps, beat > 0 ? &written_steps(lane, bar, beat - 1) : nullptr);
}

// Gathers the hits of one lane. Each bar must be reported in order, by play or by rest, since a
// tie at the start of a bar prolongs a note from the bar before only if nothing silenced it
// between.
class HitCollector {
public:
    HitCollector(const BandPlan& plan, const Lane& lane) : plan_(plan), lane_(lane) {}

    void play(std::size_t index) {
        const PlanBar& bar = plan_.bars[index];
        if (lane_.bars.empty()) return hold(index, bar);
        for (std::size_t beat = 0; beat < bar.beats.size(); ++beat) {
            const PatternBeat steps = steps_for(plan_, lane_, bar, beat);
            for (std::size_t i = 0; i < steps.size(); ++i) {
                const auto step = step_in_beat(plan_, bar.beats[beat], steps.size(), i);
                // A step with no place in this beat is dropped together with its symbol.
                if (!step) continue;
                take(steps[i], *step, {step->start, 0, index, beat, steps[i], i == 0});
                // In a stop bar only the first step counts, and the rest after it keeps later ties
                // from prolonging that note.
                if (bar.stop) return rest();
            }
        }
    }

    /// In a bar without this lane.
    void rest() { sounds_ = false; }

    std::vector<LaneHit> hits;

private:
    void take(char symbol, const Stretch& step, const LaneHit& hit) {
        if (symbol == '-') {
            // While `sounds_` is true there is at least one hit, so back() is valid.
            if (sounds_) hits.back().length = step.end - hits.back().start;
            return;
        }
        sounds_ = symbol != '.';
        if (!sounds_) return;
        hits.push_back(hit);
        // Rounding can leave a very short step without ticks, but a hit lasts at least one.
        hits.back().length = std::max<u64>(step.end - step.start, 1);
    }

    /// Through the chords of a bar, on from the bar before where it goes on sounding.
    void hold(std::size_t index, const PlanBar& bar) {
        if (bar.stop) {
            hits.push_back({bar.start, std::max<u64>(bar.beats.front().length / 2, 1), index, 0});
            return;
        }
        for (u64 tick = bar.start; tick < bar.end;) {
            // The first chord after the tick ends this stretch, so every round moves forward.
            const auto next = std::ranges::upper_bound(plan_.chords, tick, {}, &BandChord::tick);
            const u64 end = next == plan_.chords.end() ? bar.end : std::min(next->tick, bar.end);
            const std::size_t chord = plan_.chord_at(tick);
            // A held note goes on only if it reaches this very tick on the same chord. It is
            // struck anew at a section start and after four bars: one chord over six bars gives a
            // hit of four bars and one of two.
            const bool goes_on = !hits.empty() && hits.back().start + hits.back().length == tick &&
                                 chord == held_chord_ &&
                                 !(tick == bar.start && (bar.section_start || held_bars_ == longest_hold));
            if (goes_on) {
                hits.back().length = end - hits.back().start;
                held_bars_ += tick == bar.start;
            } else {
                // A change inside the bar is marked as beat 1, wherever it falls.
                hits.push_back({tick, end - tick, index, tick == bar.start ? 0u : 1u});
                held_bars_ = 1;
            }
            held_chord_ = chord;
            tick = end;
        }
    }

    static constexpr int longest_hold = 4; // bars

    const BandPlan& plan_;
    const Lane& lane_;
    bool sounds_ = false; // up to the step before
    std::size_t held_chord_ = 0;
    int held_bars_ = 0;
};

} // namespace

std::optional<Stretch> step_in_beat(const BandPlan& plan, const PlanBeat& beat, std::size_t count,
                                    std::size_t index) {
    if (beat.compound && count == 4 && index == 3) return {};
    // When the middle step is left out, the first lasts until the third: in a straight beat of 480
    // ticks they cover 0 to 240 and 240 to 480.
    const bool skips = !beat.compound && count == 3 && !has_middle_step(plan);
    if (skips && index == 1) return {};
    // Both ends of a step are rounded the same way, so neighbouring steps meet without gap or
    // overlap.
    const auto tick = [&](std::size_t i) {
        return beat.tick +
               round_to<u64>(position(plan, beat.compound, count, i) * static_cast<f64>(beat.length));
    };
    return Stretch{tick(index), tick(index + (skips && index == 0 ? 2 : 1))};
}

// True only when a request asks for less than the least swing while the style as written has at
// least that much.
bool plays_evenly(const BandPlan& plan) {
    const auto& asked = plan.request.swing_percent;
    return asked && *asked < 100 * least_swing && plan.written.sw8 >= least_swing;
}

bool is_active(const BandPlan& plan, const PlanBar& bar, const Lane& lane) {
    const Groove& groove = plan.style.grooves[bar.groove];
    const u64 beats = bar.beats.size();
    // Lanes made for this number of beats replace the general ones, even if the density keeps them
    // silent. Where there are none, only lanes without a number of beats play.
    const bool has_own = std::ranges::find(groove, beats, &Lane::section_beats) != groove.end();
    return lane.min_density <= bar.density &&
           lane.section_beats == (has_own ? std::optional(beats) : std::nullopt);
}

bool plays_in(const BandPlan& plan, const PlanBar& bar, u64 groove, const Lane& lane) {
    // Ending bars are left out here because play_lane has play_ending fill them.
    return bar.groove == groove && !bar.ending && is_active(plan, bar, lane);
}

std::vector<const Lane*> active_lanes(const BandPlan& plan, const PlanBar& bar) {
    std::vector<const Lane*> lanes;
    for (const Lane& lane : plan.style.grooves[bar.groove])
        if (is_active(plan, bar, lane)) lanes.push_back(&lane);
    return lanes;
}

std::vector<LaneHit> collect_hits(const BandPlan& plan, u64 groove, const Lane& lane) {
    HitCollector collector(plan, lane);
    for (std::size_t i = 0; i < plan.bars.size(); ++i) {
        if (plays_in(plan, plan.bars[i], groove, lane))
            collector.play(i);
        else
            collector.rest();
    }
    return std::move(collector.hits);
}

bool is_own(const LanePart& part, const LaneHit& hit) {
    return plays_in(part.plan, part.plan.bars[hit.bar], part.groove, part.lane);
}

// Lanes of the same kind, instrument and register count as one player across the grooves; the
// part's own lane is among them.
std::vector<PlayersLane> lanes_of_player(const LanePart& part) {
    std::vector<PlayersLane> lanes;
    const auto& grooves = part.plan.style.grooves;
    for (std::size_t groove = 0; groove < grooves.size(); ++groove)
        for (const Lane& lane : grooves[groove])
            if (lane.kind == part.lane.kind && lane.instrument == part.lane.instrument &&
                lane.reg == part.lane.reg)
                lanes.push_back({groove, &lane});
    return lanes;
}

std::vector<LaneHit> through_all_grooves(const LanePart& part) {
    std::vector<LaneHit> hits = part.hits;
    for (const auto& [groove, lane] : lanes_of_player(part))
        if (lane != &part.lane)
            std::ranges::copy_if(collect_hits(part.plan, groove, *lane), std::back_inserter(hits),
                                 [&](const LaneHit& hit) { return !is_own(part, hit); });
    // Stable, so at the same start the part's own hits stay ahead of the others.
    std::ranges::stable_sort(hits, {}, &LaneHit::start);
    return hits;
}

} // namespace zorv::band
