/*
 * Adds the notes that mark time: anchors where a bar begins weakly, clicks on beats where the band
 * rests, and the clicks before the piece. The first two append to the ensemble's notes. Anchors
 * are judged by the notes already there, so the bass and drum parts have to be written before
 * them. The count-in works from the request alone and returns its own clicks and length.
 */
#include "band/clicks.hpp"

#include "band/steps.hpp"
#include "band/voicing.hpp"
#include "core/score.hpp"

#include <algorithm>
#include <unordered_set>

namespace zorv::band {

namespace {

constexpr u8 high_click = 76, low_click = 77;

std::optional<u64> find_channel(const Ensemble& ensemble, ChannelFamily family) {
    const auto found = std::ranges::find(ensemble.channels, family, &BandChannel::family);
    if (found == ensemble.channels.end()) return {};
    return static_cast<u64>(found - ensemble.channels.begin());
}

// Empty if no drum note has been written, even when the band has a drum channel.
std::optional<u8> lowest_drum(const Ensemble& ensemble) {
    std::optional<u8> lowest;
    for (const BandNote& note : ensemble.notes)
        if (ensemble.is_drum(note) && (!lowest || note.key < *lowest)) lowest = note.key;
    return lowest;
}

} // namespace

void anchor_downbeats(Ensemble& ensemble) {
    const BandPlan& plan = ensemble.plan;
    std::unordered_set<u64> firm; // ticks with a clear bass or drum note
    // The comparison leans on the order of ChannelFamily: a family that stands after Bass cannot
    // make a downbeat firm.
    for (const BandNote& note : ensemble.notes)
        if (ensemble.channels[note.channel_index].family <= ChannelFamily::Bass && note.velocity >= 60)
            firm.insert(note.tick);

    const auto bass = find_channel(ensemble, ChannelFamily::Bass), drums = ensemble.drum_channel();
    const auto drum = lowest_drum(ensemble);
    for (const PlanBar& bar : plan.bars) {
        // A bar in which no lane plays is meant to be silent and gets no anchor.
        if (firm.contains(bar.start) || active_lanes(plan, bar).empty()) continue;
        const u64 beat = bar.beats.front().length;
        BandNote anchor{groups::anchor, 0, bar.start, 1, 0, 84, 100, 0};
        if (bass) {
            const std::size_t chord = plan.chord_at(bar.start);
            anchor.channel_index = *bass;
            // The bass takes the chord's lowest note, not its root, so a slash chord keeps its
            // bass. The channel's name must be one that find_instrument knows, as its result is
            // dereferenced unchecked.
            anchor.key = pick_key(plan.chords[chord].sounding_bass(), 38,
                                  as_used(*find_instrument(ensemble.channels[*bass].name), LaneKind::Bass),
                                  plan.kept_free[chord]);
            anchor.duration = std::max<u64>(beat * 9 / 10, 1);
        } else if (drum) {
            anchor.channel_index = *drums;
            anchor.key = *drum;
            anchor.duration = std::max<u64>(beat / 2, 1);
        } else {
            // Neither choice depends on the bar, so later bars would find nothing either.
            return;
        }
        ensemble.notes.push_back(anchor);
    }
}

void add_timekeeping(Ensemble& ensemble) {
    const BandPlan& plan = ensemble.plan;
    const bool always = plan.request.parts == BandParts::Click && plan.density != 0;
    std::vector<BandDropOut> spans;
    std::ranges::copy_if(plan.request.drop_outs, std::back_inserter(spans), &BandDropOut::keep_time);
    if (!always && spans.empty()) return;

    const u64 channel = ensemble.channel_for_lane(Lane{}); // a drum
    for (const PlanBar& bar : plan.bars)
        for (const PlanBeat& beat : bar.beats) {
            const auto covers = [&](const BandDropOut& d) {
                // The end is exclusive: a beat that falls on it belongs to the band again.
                return d.start <= beat.tick && beat.tick < d.end;
            };
            if (!always && std::ranges::none_of(spans, covers)) continue;
            const bool first = beat.tick == bar.start;
            // At least one tick, so that a very short beat still gives a note with a length.
            ensemble.notes.push_back({groups::click, channel, beat.tick, std::max<u64>(beat.length / 4, 1), 0,
                                      first ? 62.f : 48.f, 9, first ? high_click : low_click});
        }
}

CountIn count_in(const BandRequest& request) {
    const BandMetre metre = request.metres.empty() ? BandMetre{} : request.metres.front();
    const auto beats = beats_of_bar(request.ppqn, metre);
    const u64 bar = beats.back().tick + beats.back().length;
    CountIn result;
    result.ticks = request.count_in_bars * bar;
    // With a bar of 1920 ticks, a pickup of 480 and one bar of count-in, this gives 1920 + 1440 =
    // 3360 ticks. A pickup longer than the bar adds nothing.
    if (request.pickup > 0 && request.pickup <= bar) result.ticks += bar - request.pickup;

    const auto click = [&](u64 tick, u8 key, u8 velocity, std::optional<u8> beat) {
        // The loop below runs through whole bars; this cuts the last one off where the pickup
        // starts.
        if (tick < result.ticks)
            result.clicks.push_back({tick, request.ppqn / 8, percussion_channel, key, velocity, beat});
    };
    for (u64 start = 0; start < result.ticks; start += bar)
        for (std::size_t i = 0; i < beats.size(); ++i) {
            const auto& [offset, length, compound] = beats[i];
            const u8 number = static_cast<u8>(i + 1);
            click(start + offset, i == 0 ? high_click : low_click, i == 0 ? 104 : 88, number);
            // A compound beat gets two softer clicks at its thirds: for a length of 720 at 240 and
            // 480. They carry no beat number.
            for (u64 part = 1; compound && part < 3; ++part)
                click(start + offset + part * length / 3, low_click, 42, {});
        }
    return result;
}

} // namespace zorv::band
