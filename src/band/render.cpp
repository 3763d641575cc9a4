/*
 * Turns a request into finished events by way of a plan and an ensemble that the passes share. The
 * lanes of each groove write notes into the ensemble first, then later passes add to them, cut
 * them or thin them. Only after that are the notes turned into events and repeats on one key
 * joined, which leaves the events in order of tick. The search for clashes with the player relies
 * on that order, and the channels and warnings are moved out of the ensemble last.
 */
#include "band/render.hpp"

#include "base/enum_table.hpp"

#include "band/clicks.hpp"
#include "band/fills.hpp"
#include "band/finish.hpp"
#include "band/lanes/lanes.hpp"
#include "band/steps.hpp"
#include "band/voicing.hpp"

#include <algorithm>

namespace zorv::band {

namespace {

// Looked up by lane kind, so the order has to follow the enumerators; two pairs of neighbouring
// kinds share a function.
constexpr EnumTable<LaneKind, LanePlayer*> players{
    {play_drums, play_bass, play_chords, play_chords, play_drone, play_guide, play_riff, play_riff}};

// The choice of parts comes first, and the two switches can only take away more: drums and bass
// with no_bass leaves the drums alone.
bool is_wanted(const BandRequest& request, LaneKind kind) {
    switch (request.parts) {
    case BandParts::Full: break;
    case BandParts::DrumsAndBass:
        if (kind != LaneKind::Drum && kind != LaneKind::Bass) return false;
        break;
    case BandParts::NoDrums:
        if (kind == LaneKind::Drum) return false;
        break;
    case BandParts::Click: return false;
    }
    const bool is_melody = kind == LaneKind::Guide || kind == LaneKind::Riff;
    return !(request.no_bass && kind == LaneKind::Bass) && !(request.no_melody && is_melody);
}

void play_lane(Ensemble& ensemble, u64 groove, u64 index, u64 ordinal) {
    const BandPlan& plan = ensemble.plan;
    const Lane& lane = plan.style.grooves[groove][index];
    // Without chords only lanes that name no instrument can play.
    if (!is_wanted(plan.request, lane.kind) || (lane.instrument && plan.chords.empty())) return;
    // Taken before channel_for_lane runs, so that a channel added for this lane can be given back
    // if no note follows.
    const std::size_t channels = ensemble.channels.size(), notes = ensemble.notes.size();
    const LanePart part{ensemble,
                        plan,
                        lane,
                        groove,
                        index,
                        ordinal,
                        ensemble.channel_for_lane(lane),
                        collect_hits(plan, groove, lane)};
    players[lane.kind](part);
    // collect_hits passes over an ending bar, so its notes are added here, by the lanes of its
    // groove that are active in it.
    if (!plan.bars.empty()) {
        const PlanBar& last = plan.bars.back();
        if (last.ending && last.groove == groove && is_active(plan, last, lane)) play_ending(part, last);
    }
    // What never sounds leaves its channel to others.
    if (ensemble.notes.size() == notes) ensemble.channels.resize(channels);
}

void play_lanes(Ensemble& ensemble) {
    // Counts through all grooves from 1, skipped lanes included, so a lane keeps its number
    // whichever parts are asked for.
    u64 ordinal = 0;
    const auto& grooves = ensemble.plan.style.grooves;
    for (std::size_t groove = 0; groove < grooves.size(); ++groove)
        for (std::size_t index = 0; index < grooves[groove].size(); ++index)
            play_lane(ensemble, groove, index, ++ordinal);
}

void drop_out(Ensemble& ensemble) {
    const auto& spans = ensemble.plan.request.drop_outs;
    // The end of a span is outside it: with 960 to 1920, a note at 960 goes and one at 1920 stays.
    std::erase_if(ensemble.notes, [&](const BandNote& note) {
        return std::ranges::any_of(spans, [&](auto& s) { return s.start <= note.tick && note.tick < s.end; });
    });
    // A note that rings into a span stops where the span starts: one at 900 lasting 200 is cut to
    // 60 by a span from 960.
    for (BandNote& note : ensemble.notes) {
        const auto cut = std::ranges::find_if(spans, [&](const BandDropOut& span) {
            return note.tick < span.start && span.start < note.tick + note.duration;
        });
        if (cut != spans.end()) note.duration = cut->start - note.tick;
    }
}

/// One key of a channel can sound only once: a note struck again ends the one before, or is one with it.
std::vector<BandEvent> join_repeats(std::vector<BandEvent> events) {
    // Of notes with the same tick, channel and key the loudest comes first and so is the one kept.
    // Length and channel index settle what is left, which keeps the result repeatable.
    std::ranges::sort(events, {}, [](const BandEvent& e) {
        return std::tuple(e.tick, e.channel, e.key, -e.velocity, e.channel_index, e.duration);
    });
    constexpr std::size_t none = ~std::size_t{0};
    // One slot for each channel and key, holding the place in `kept` of the latest note there.
    std::vector<std::size_t> last(16 * 256, none);
    std::vector<BandEvent> kept;
    kept.reserve(events.size());
    for (const BandEvent& event : events) {
        std::size_t& place = last[event.channel * 256u + event.key];
        if (place != none) {
            BandEvent& before = kept[place];
            const u64 gap = event.tick - before.tick;
            // Struck together or one tick apart, the two become one that lasts to the later end:
            // 50 ticks from 100 and 80 from 101 give 81 from 100.
            if (gap <= 1) {
                before.duration = std::max(before.duration, gap + event.duration);
                continue;
            }
            // One tick stays free before the new stroke: with notes at 100 and 148, a length of 60
            // becomes 47. The gap is at least 2 here, so the upper bound never falls below 1.
            before.duration = std::clamp<u64>(before.duration, 1, gap - 1);
        }
        place = kept.size();
        kept.push_back(event);
    }
    return kept;
}

/// Whether the band had to play among the learner's keys.
bool meets_player(const BandPlan& plan, const std::vector<BandEvent>& events) {
    for (std::size_t chord = 0; chord < plan.chords.size(); ++chord) {
        // The search needs events sorted by tick. Only those exactly on the tick of a chord count,
        // and drums are exempt because their keys are not pitches.
        const auto [first, last] =
            std::ranges::equal_range(events, plan.chords[chord].tick, {}, &BandEvent::tick);
        for (const BandEvent& event : std::ranges::subrange(first, last))
            if (event.channel != 9 && is_in_any(plan.player_ranges[chord], event.key)) return true;
    }
    return false;
}

} // namespace

Ensemble arrange_band(const BandPlan& plan) {
    const BandRequest& request = plan.request;
    Ensemble ensemble{plan, {}, {}, {}};
    play_lanes(ensemble);
    if (request.parts == BandParts::Full || request.parts == BandParts::DrumsAndBass)
        add_crashes_and_fills(ensemble);
    if (request.anchor_downbeats) anchor_downbeats(ensemble);
    // Comes after fills and downbeats so that those fall silent too, and before the timekeeping,
    // whose notes must survive the silence.
    drop_out(ensemble);
    thin_out(ensemble);
    add_timekeeping(ensemble);
    return ensemble;
}

BandResult<BandRender> render_band(const BandRequest& request) {
    const BandPlan plan = TRY(plan_band(request));
    Ensemble ensemble = arrange_band(plan);
    BandRender render;
    for (const BandNote& note : ensemble.notes) render.events.push_back(humanise_note(note, ensemble));
    // Joined after humanising, so that it works on the final ticks, lengths and velocities.
    render.events = join_repeats(std::move(render.events));
    if (meets_player(plan, render.events))
        ensemble.warnings.emplace_back("the player's range is too wide for the band to avoid completely");
    render.volume_changes = channel_volumes(ensemble);
    auto [clicks, count_in_ticks] = count_in(request);
    render.clicks = std::move(clicks);
    render.count_in_ticks = count_in_ticks;
    render.channels = std::move(ensemble.channels);
    render.warnings = std::move(ensemble.warnings);
    render.key = plan.key;
    render.density = plan.density;
    return render;
}

} // namespace zorv::band
