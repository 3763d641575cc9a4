/*
 * Thins, loosens and levels the band's notes. Thinning limits the strokes of each bar and rewrites
 * the list of notes; the humanising step then works on one note at a time and leaves the list
 * alone. The volumes are worked out per channel and bar from the style, the families and the
 * channels that have notes. As they depend on the notes present, volumes taken before thinning may
 * count a channel that ends up silent.
 */
#include "band/finish.hpp"

#include "base/enum_table.hpp"
#include "base/numbers.hpp"

#include <algorithm>
#include <cmath>

namespace zorv::band {

namespace {

/// How uneven the players are, by ChannelFamily.
struct Spread {
    f32 velocity;
    f64 ms;
};
// The rows here and in levels_db follow the order of ChannelFamily, so a change to that enum has
// to be made in both tables.
constexpr EnumTable<ChannelFamily, Spread> spreads{
    {{7, 5}, {6, 7}, {8, 10}, {3, 12}, {3, 12}, {8, 10}, {8, 10}}};

constexpr EnumTable<ChannelFamily, f32> levels_db{{2, 1, -3.5, -6.5, -5, -1, -0.5}};

constexpr u8 quiet_drums[] = {27, 28, 29, 30, 70, 76, 77};               // in the SoundFont
constexpr u8 leading_drums[] = {31, 32, 33, 35, 36, 38, 39, 40, 59, 84}; // without them drums need a lift
constexpr u8 backbeat_drums[] = {37, 38, 39, 40, 28};

bool is_in(std::span<const u8> keys, u8 key) { return std::ranges::find(keys, key) != keys.end(); }

std::size_t budget(const PlanBar& bar) {
    // Density is the index and must be 0 to 5. Four plain beats at density 2 allow 4 * 7.5 = 30
    // strokes; two compound beats at density 1 allow 3 * 4 = 12.
    constexpr f64 strokes_a_beat[] = {1, 4, 7.5, 11, 15, 19}; // by density
    f64 beats = 0;
    for (const PlanBeat& beat : bar.beats) beats += beat.compound ? 1.5 : 1;
    return static_cast<std::size_t>(beats * strokes_a_beat[bar.density]);
}

/// All that sounds at one stroke, a place in the sorted notes.
struct Stroke {
    u64 tick{}, group{};
    f32 weight{};
};

// Notes of one group at one tick stay or go together, so a chord is not torn apart. In a fill each
// drum is a stroke of its own and can be dropped singly.
u64 stroke_group(const BandNote& note) {
    return note.group == groups::fill ? 900'000u + note.key : note.group;
}

/// A style's level counts on its bass. Where the learner plays that, the others come forward.
f32 missing_bass_db(const Ensemble& ensemble, bool has_drums) {
    const auto is_bass = [](const Lane& lane) { return lane.kind == LaneKind::Bass; };
    // Only a style that has a bass lane in some groove can miss its bass.
    const bool is_missing = ensemble.plan.request.no_bass &&
                            std::ranges::any_of(ensemble.plan.style.grooves, [&](const Groove& groove) {
                                return std::ranges::any_of(groove, is_bass);
                            });
    return !is_missing ? 0 : has_drums ? 2 : 5;
}

f64 bpm_at(const BandRequest& request, u64 tick) {
    // Needs the tempo points sorted by tick; before the first one, 100 is assumed.
    const auto after = std::ranges::upper_bound(request.tempo, tick, {}, &TempoPoint::tick);
    return after == request.tempo.begin() ? 100 : (after - 1)->bpm;
}

} // namespace

void thin_out(Ensemble& ensemble) {
    auto& notes = ensemble.notes;
    // Puts the notes of a stroke side by side, as the loop below compares each note only with the
    // latest stroke.
    std::ranges::stable_sort(notes, {},
                             [](const BandNote& note) { return std::pair(note.tick, stroke_group(note)); });

    std::vector<BandNote> kept;
    kept.reserve(notes.size());
    std::vector<Stroke> strokes;
    auto next = notes.begin();
    // One pass serves all bars, which must be in order. Notes at or after the end of the last bar
    // are not carried over.
    for (const PlanBar& bar : ensemble.plan.bars) {
        const auto first = next;
        strokes.clear();
        for (; next != notes.end() && next->tick < bar.end; ++next) {
            const u64 group = stroke_group(*next);
            if (strokes.empty() || strokes.back().tick != next->tick || strokes.back().group != group)
                strokes.push_back({next->tick, group, 0});
            // A stroke weighs as much as its heaviest note, so one important note saves its whole
            // group.
            strokes.back().weight = std::max(strokes.back().weight, next->weight);
        }
        const std::size_t most = budget(bar);
        if (strokes.size() <= most) {
            kept.insert(kept.end(), first, next);
            continue;
        }
        ensemble.thinned += strokes.size() - most;
        // Heaviest first; among equals the earlier tick and then the lower group stays, which
        // makes the cut repeatable.
        const auto key = [](const Stroke& s) { return std::tuple(-s.weight, s.tick, s.group); };
        std::ranges::sort(strokes, {}, key);
        strokes.resize(most);
        const auto place = [](const Stroke& s) { return std::pair(s.tick, s.group); };
        // Back in order of place, since the binary search below needs the same order that it
        // compares by.
        std::ranges::sort(strokes, {}, place);
        std::copy_if(first, next, std::back_inserter(kept), [&](const BandNote& note) {
            return std::ranges::binary_search(strokes, std::pair(note.tick, stroke_group(note)), {}, place);
        });
    }
    notes = std::move(kept);
}

BandEvent humanise_note(const BandNote& note, const Ensemble& ensemble) {
    constexpr f32 phrase[] = {0.98f, 1, 1.03f, 1};
    const BandPlan& plan = ensemble.plan;
    const BandRequest& request = plan.request;
    const BandChannel& channel = ensemble.channels[note.channel_index];
    const bool is_drum = channel.family == ChannelFamily::Drums, is_click = note.group == groups::click;
    const Spread spread = spreads[channel.family];
    // The draws depend on group and tick, not on the key, so notes struck together by one group
    // shift together.
    const u64 stroke = note.group * 256;
    const auto spread_of = [&](Draw one, Draw other) {
        // With draws from 0 to 1, the sum of two less 1 lies around 0, and small deviations are
        // more likely than large ones.
        return plan.chance(one, stroke, note.tick) + plan.chance(other, stroke, note.tick) - 1;
    };

    f64 offset_ms = 0;
    f32 velocity = note.velocity;
    if (!is_click) { // a click is there to be exact
        // The third bar of every four in a section is a little louder and the first a little
        // softer. A note outside the bars keeps its velocity.
        if (const PlanBar* bar = plan.bar_at(note.tick)) velocity *= phrase[bar->bar_in_section % 4];
        if (is_drum && is_in(backbeat_drums, note.key)) offset_ms = plan.style.late_ms;
        offset_ms += spread.ms * spread_of(Draw::MoreTiming, Draw::Timing) + note.offset_ms;
        if (is_drum && is_in(quiet_drums, note.key)) velocity *= 1.22f;
        velocity += spread.velocity * static_cast<f32>(spread_of(Draw::MoreLoudness, Draw::Loudness));
    }
    // Milliseconds to ticks: 10 ms at 120 bpm and 480 ticks to the quarter are 10 * 120 * 480 /
    // 60000 = 9.6.
    const f64 ticks = offset_ms * bpm_at(request, note.tick) * request.ppqn / 60'000;
    const u64 tick = round_to<u64>(static_cast<f64>(note.tick) + ticks);
    // The end stays where it was written, so a late note gets shorter instead of running into the
    // next. It is cut at the end of the piece but leaves at least one tick.
    const u64 end = std::max(std::min(note.tick + note.duration, request.length), tick + 1);
    return {.tick = std::min(tick, request.length - std::min<u64>(request.length, 1)),
            .duration = end - tick,
            .channel_index = static_cast<u16>(note.channel_index),
            .channel = channel.channel,
            .key = note.key,
            .velocity = static_cast<u8>(std::clamp(std::round(velocity), 12.f, 118.f))};
}

f32 reduction_db(const BandRequest& request) { return request.level_offset_db + (request.quieter ? 3 : 0); }

u8 volume_at(f32 db, const BandRequest& request) {
    const int ceiling = std::clamp<int>(request.volume_ceiling, 1, 127);
    // Dividing by 40 instead of 20 allows for the squaring: 0 dB gives 100, and -12 dB gives about
    // 50. The ceiling is at least 1, so the bounds of the clamp cannot cross.
    return static_cast<u8>(std::clamp(round_to<int>(100 * std::pow(10.f, db / 40)), 1, ceiling));
}

std::vector<VolumeChange> channel_volumes(const Ensemble& ensemble) {
    const BandPlan& plan = ensemble.plan;
    const auto& channels = ensemble.channels;
    std::vector<bool> sounds(channels.size());
    bool has_drums = false, has_lead_drum = false;
    for (const BandNote& note : ensemble.notes) {
        sounds[note.channel_index] = true;
        has_drums |= ensemble.is_drum(note);
        // Groups from the crash upwards do not count, so a leading drum heard only there does not
        // prevent the lift.
        has_lead_drum |=
            ensemble.is_drum(note) && note.group < groups::crash && is_in(leading_drums, note.key);
    }
    const auto voices = static_cast<f32>(std::max<std::ptrdiff_t>(std::ranges::count(sounds, true), 1));
    // More channels lower each one: three leave the level as it is, six take off about 3 dB. The
    // floor of 0.7 limits the gain for one or two to about 1.5 dB.
    const f32 base = plan.style.level_db - reduction_db(plan.request) -
                     10 * std::log10(std::max(voices / 3, 0.7f)) + missing_bass_db(ensemble, has_drums);

    std::vector<VolumeChange> changes;
    for (std::size_t i = 0; i < channels.size(); ++i) {
        const BandChannel& channel = channels[i];
        const auto first = std::ranges::find(channels, channel.channel, &BandChannel::channel);
        // Entries may share a channel number; only the first of them writes, or two levels would
        // compete for one volume.
        if (!sounds[i] || &*first != &channel) continue;
        const bool lifted = channel.family == ChannelFamily::Drums && !has_lead_drum;
        const f32 level = levels_db[channel.family] + base + (lifted ? 4 : 0);
        // No volume is below 1, so 0 makes sure that the first bar writes one.
        u8 last = 0;
        for (const PlanBar& bar : plan.bars) {
            const u8 volume = volume_at(level + bar.level_db, plan.request);
            const bool is_first = &bar == &plan.bars.front();
            // The first change goes to tick 0 even if the first bar starts later; after that only
            // a different volume is written.
            if (volume != last) changes.push_back({is_first ? 0 : bar.start, channel.channel, volume});
            last = volume;
        }
    }
    // The changes were gathered channel by channel and have to be merged into order of time.
    std::ranges::stable_sort(changes, {}, [](const VolumeChange& c) { return std::pair(c.tick, c.channel); });
    return changes;
}

} // namespace zorv::band
