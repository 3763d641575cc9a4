/*
 * Works out what the band must know before it writes a note. plan_band checks the request, lays
 * bars from the metres, merges repeated chords and gives each bar its section, groove and density.
 * The steps that need the finished chord list then run on the plan itself: player_ranges,
 * kept_free, which starts from those ranges, and taken_keys. These three lists have one entry per
 * chord and share its index. The plan refers to the request and the catalogue style, so both must
 * outlive it.
 */
#include "band/plan.hpp"

#include "band/catalogue.hpp"
#include "band/chords.hpp"
#include "band/sounding_keys.hpp"
#include "band/takes.hpp"
#include "band/voicing.hpp"
#include "base/random.hpp"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace zorv::band {

namespace {

constexpr u8 fullest = 5;

std::vector<PlanBar> lay_bars(const BandRequest& request) {
    std::vector<PlanBar> bars;
    const auto& metres = request.metres;
    std::size_t next = 0; // the first metre that is not yet in force
    for (u64 tick = request.pickup; tick < request.length;) {
        while (next < metres.size() && metres[next].tick <= tick) ++next;
        const BandMetre metre = metres.empty() ? BandMetre{} : metres[next == 0 ? 0 : next - 1];
        // A change of metre cuts the bar short.
        u64 limit = request.length;
        // The first metre also serves bars before its own tick, so the next change is never
        // earlier than entry 1. The tick + 1 below leaves room for at least one tick in each bar.
        const std::size_t change = std::max<std::size_t>(next, 1);
        if (change < metres.size()) limit = std::min(limit, std::max(metres[change].tick, tick + 1));

        PlanBar& bar = bars.emplace_back();
        bar.start = tick;
        // Beat ticks change here from bar-relative to absolute, and the last beat is cut at the
        // limit. With 480 ticks a quarter and a change at 1200, a 4/4 bar from 0 gets beats of
        // 480, 480 and 240.
        for (PlanBeat beat : beats_of_bar(request.ppqn, metre)) {
            if (tick >= limit) break;
            bar.beats.push_back({tick, std::min(beat.length, limit - tick), beat.compound});
            tick += beat.length;
        }
        bar.end = tick = std::min(tick, limit);
    }
    return bars;
}

/// A full arrangement without a form gets one: intro, verse, and two choruses.
std::vector<BandSection> own_sections(const std::vector<PlanBar>& bars) {
    // Counting bars from 0, 16 bars give an intro at 0, A at 2 and B at 4 and 12; 8 bars give A at
    // 0 and B at 2 and 6. With fewer the result is empty, and plan_bars falls back to phrases of
    // eight bars.
    const std::size_t count = bars.size();
    if (count < 8) return {};
    std::vector<BandSection> sections;
    const auto add = [&](std::size_t bar, SectionKind kind) {
        if (sections.empty() || sections.back().tick != bars[bar].start)
            sections.push_back({bars[bar].start, kind, {}});
    };
    const bool has_intro = count >= 16;
    if (has_intro) add(0, SectionKind::Intro);
    add(has_intro ? 2 : 0, SectionKind::A);
    add(std::max<std::size_t>(count / 4, has_intro ? 3 : 1), SectionKind::B);
    add(count - count / 4, SectionKind::B);
    return sections;
}

// Marks a bar before the first section. Taking the minimum with sections.size() sends it to the
// spare last slot of sizes.
constexpr std::size_t outside = std::numeric_limits<std::size_t>::max();

/// The index of each bar's section; a section may begin a little late in its first bar.
std::vector<std::size_t> sections_of_bars(const std::vector<PlanBar>& bars,
                                          const std::vector<BandSection>& sections) {
    std::vector<std::size_t> indices;
    std::size_t next = 0;
    for (const PlanBar& bar : bars) {
        // A section up to half a bar late still claims the bar: from 0 to 1920 the point is 961,
        // so a section at 960 counts and one at 961 waits for the next bar. If several qualify at
        // once, the last wins.
        const u64 point = std::min(bar.start + 1, bar.end) + bar.length() / 2;
        while (next < sections.size() && sections[next].tick < point) ++next;
        indices.push_back(next == 0 ? outside : next - 1);
    }
    return indices;
}

/// A section whose bars are few is played softer or thinner, as its kind wants it.
void set_density(PlanBar& bar, u64 bars_in_section, u8 asked, u8 density) {
    switch (bar.kind) {
    case SectionKind::Intro:
        // Climbs to the full density in the intro's last bar: density 4 over 4 bars gives 1, 2, 3,
        // 4. The minimum keeps a density of 0 at 0. The divisor is at least 1, since the bar
        // itself was counted.
        bar.density = static_cast<u8>(std::min<u64>(
            density, (bar.bar_in_section + 1) * (density > 0 ? density - 1u : 0u) / bars_in_section + 1));
        bar.level_db = -2;
        break;
    case SectionKind::A:
        bar.density = asked >= 3 ? density - 1 : density;
        bar.level_db = -1.5;
        break;
    default: bar.density = density;
    }
}

void plan_bars(std::vector<PlanBar>& bars, const BandRequest& request, const Style& style, u8 asked) {
    const u8 density = std::min(asked, fullest);
    const std::vector<BandSection> sections =
        request.sections.empty() && style.full ? own_sections(bars) : request.sections;
    const auto indices = sections_of_bars(bars, sections);
    std::vector<u64> sizes(sections.size() + 1); // the last counts the bars outside
    for (const std::size_t index : indices) ++sizes[std::min(index, sections.size())];

    for (std::size_t i = 0; i < bars.size(); ++i) {
        PlanBar& bar = bars[i];
        const std::size_t index = indices[i];
        const bool starts = i == 0 || indices[i - 1] != index;
        const bool ends = i + 1 == bars.size() || indices[i + 1] != index;
        if (index != outside) bar.kind = sections[index].kind;
        bar.section = index == outside ? i / 8 : index;
        bar.groove = bar.section % style.grooves.size();
        bar.density = density;
        // An incomplete last phrase still ends with a fill: 12 bars get fills at indices 7 and 11.
        if (sections.empty()) {
            bar.bar_in_section = i;
            bar.section_start = i % 8 == 0;
            bar.fill = i % 8 == 7 || i + 1 == bars.size();
            continue;
        }
        bar.bar_in_section = starts ? 0 : bars[i - 1].bar_in_section + 1;
        bar.section_start = starts;
        bar.fill = ends;
        set_density(bar, sizes[std::min(index, sections.size())], asked, density);
        // A density given for the section replaces the one from set_density, but the level set
        // there stays.
        if (index != outside && sections[index].density)
            bar.density = std::min(*sections[index].density, fullest);
    }
    if (bars.empty()) return;
    if (style.full && asked >= 3 && indices.back() != outside) {
        // The bar before the last section is the one that stops; with own_sections on 16 bars that
        // is index 11. The test below keeps the opening bar from being chosen.
        const auto first = std::ranges::find(indices, indices.back()) - indices.begin();
        if (first >= 2) bars[static_cast<std::size_t>(first) - 1].stop = true;
    }
    bars.back().ending = bars.size() >= 2 && !request.no_ending && style.ending != Ending::None;
}

// A repeat is compared with the last chord kept, so a run of equal chords becomes one that lasts
// until the next change.
std::vector<BandChord> chord_changes(const BandRequest& request) {
    std::vector<BandChord> chords;
    for (const BandChord& chord : request.chords)
        if (chord.tick < request.length && (chords.empty() || !chords.back().sounds_like(chord)))
            chords.push_back(chord);
    return chords;
}

/// One range, or two when the hands lie apart.
std::vector<KeyRange> ranges_of(const std::array<u32, 256>& held) {
    // Finds the widest gap between neighbouring held keys; on a tie the higher gap wins. Keys 48,
    // 52, 55, 72 and 76 have a gap of 17 and a span of 28, so they split into 48 to 55 and 72 to
    // 76. A span up to 14 or a gap up to 6 stays one range.
    int lowest = -1, last = -1, widest = 0, gap_end = 0;
    u8 gap_start = 0;
    for (int key = 0; key < 256; ++key) {
        if (held[static_cast<std::size_t>(key)] == 0) continue;
        if (lowest < 0) {
            lowest = key;
        } else if (key - last >= widest) {
            widest = key - last;
            gap_start = static_cast<u8>(last);
            gap_end = key;
        }
        last = key;
    }
    if (lowest < 0) return {};
    const u8 low = static_cast<u8>(lowest), high = static_cast<u8>(last);
    if (high - low <= 14 || widest <= 6) return {{low, high}};
    return {{low, gap_start}, {static_cast<u8>(gap_end), high}};
}

/// Whether chords fit between the hands, or below them.
bool has_room_below(int top, std::span<const KeyRange> hands) {
    constexpr int octave = 12;
    // The lowest key still open while the hands are walked from low to high. When it stands at 56
    // and the next hand begins at 72, 16 keys are free, enough for the octave.
    int free_from = lowest_chord_key;
    for (const auto& [low, high] : hands) {
        if (std::min<int>(low, top) - free_from >= octave) return true;
        free_from = std::max(free_from, high + 1);
    }
    return top - free_from >= octave;
}

std::vector<std::vector<KeyRange>> player_ranges(const BandPlan& plan) {
    std::vector<std::vector<KeyRange>> ranges;
    SoundingKeys keys(plan.request.player_notes);
    for (std::size_t i = 0; i < plan.chords.size(); ++i)
        ranges.push_back(ranges_of(keys.during(plan.chords[i].tick, plan.chord_end(i))));
    return ranges;
}

/// What is asked for beside the notes is for the whole piece, or the band would climb in and out of it.
std::vector<std::vector<KeyRange>> kept_free(const BandPlan& plan) {
    std::vector<std::vector<KeyRange>> free = plan.player_ranges;
    for (const KeyRange& range : plan.request.player_ranges) {
        const auto has_room = [&](auto& hands) { return has_room_below(range.low, hands); };
        // A range is dropped for the whole piece unless at least three quarters of the chords have
        // room below it: of 8 chords, 6 suffice and 5 do not. Even then, chords without room go
        // without it, and there the ranges added earlier count as well.
        if (4 * std::ranges::count_if(plan.player_ranges, has_room) < 3 * std::ssize(free)) continue;
        for (std::vector<KeyRange>& hands : free)
            if (has_room(hands)) hands.push_back(range);
    }
    return free;
}

/// Notes of a tune that last. A bass carries the chords and never rubs against their tones.
std::vector<PlayerNote> long_notes(const BandRequest& request) {
    constexpr u8 highest_bass_key = 50;
    std::vector<PlayerNote> notes = request.player_notes;
    std::erase_if(notes, [&](const PlayerNote& note) {
        // At 480 ticks a quarter the limit is 432, so a quarter note held a little short still
        // counts as long.
        return note.duration < request.ppqn * 9 / 10 || (request.no_bass && note.key <= highest_bass_key);
    });
    return notes;
}

std::vector<std::bitset<128>> taken_keys(const BandPlan& plan) {
    std::vector<std::bitset<128>> taken;
    TakenKeys keys(plan.request.player_notes, plan.long_notes);
    for (std::size_t i = 0; i < plan.chords.size(); ++i)
        taken.push_back(keys.during(plan.chords[i].tick, plan.chord_end(i)));
    return taken;
}

// Drum lanes have no instrument, so a style of drums alone can be planned without chords.
bool has_pitched_lane(const Style& style) {
    return std::ranges::any_of(style.grooves, [](const Groove& groove) {
        return std::ranges::any_of(groove, [](const Lane& lane) { return lane.instrument != nullptr; });
    });
}

} // namespace

std::size_t BandPlan::chord_at(u64 tick) const {
    // Looks for the first chord after the tick and steps back one: with chords at 0 and 960, tick
    // 960 gives index 1. The result is also 0 when there are no chords, so test for that before
    // indexing.
    const auto after = std::ranges::upper_bound(chords, tick, {}, &BandChord::tick) - chords.begin();
    return after == 0 ? 0 : static_cast<std::size_t>(after) - 1;
}

u64 BandPlan::chord_end(std::size_t chord) const {
    return chord + 1 < chords.size() ? chords[chord + 1].tick : request.length;
}

const PlanBar* BandPlan::bar_at(u64 tick) const {
    // Null during the pickup, for which lay_bars makes no bar. A tick past the end gives the last
    // bar.
    const auto after = std::ranges::upper_bound(bars, tick, {}, &PlanBar::start);
    return after == bars.begin() ? nullptr : &*(after - 1);
}

std::vector<PlanBeat> beats_of_bar(u32 ppqn, const BandMetre& metre) {
    const u64 unit = u64{ppqn} * 4 / metre.denominator;
    const u64 numerator = metre.numerator;
    std::vector<PlanBeat> beats;
    const auto add = [&](u64 length, bool compound) {
        const u64 tick = beats.empty() ? 0 : beats.back().tick + beats.back().length;
        beats.push_back({tick, length, compound});
    };
    const auto add_many = [&](u64 count, u64 length, bool compound) {
        for (u64 i = 0; i < count; ++i) add(length, compound);
    };
    // Explicit groups win over the numerator. Otherwise, at 480 ticks a quarter, 2/2 becomes four
    // beats of 480, 6/8 two of 720, and 7/8 beats of 480, 480 and 720, with the odd three units
    // last.
    if (!metre.groups.empty()) {
        for (const u8 group : metre.groups) add(group * unit, group == 3);
    } else if (metre.denominator == 2) {
        add_many(2 * numerator, unit / 2, false);
    } else if (metre.denominator == 4) {
        add_many(numerator, unit, false);
    } else if (numerator == 1) {
        // Needs its own branch, because numerator - 3 would wrap below zero in the last one.
        add(unit, true);
    } else if (numerator % 3 == 0) {
        add_many(numerator / 3, 3 * unit, true);
    } else if (numerator % 2 == 0) {
        add_many(numerator / 2, 2 * unit, false);
    } else {
        add_many((numerator - 3) / 2, 2 * unit, false);
        add(3 * unit, true);
    }
    return beats;
}

BandKey estimate_key(std::span<const BandChord> chords) {
    if (chords.empty()) return {};
    BandKey best;
    f32 best_score = std::numeric_limits<f32>::lowest();
    for (u8 tonic = 0; tonic < 12; ++tonic)
        for (const bool minor : {false, true}) {
            const BandKey key{minor, tonic};
            f32 score = 0;
            for (std::size_t i = 0; i < chords.size(); ++i) {
                const auto& [tick, root, quality, bass] = chords[i];
                for (const u8 tone : chord_tones(quality)) score += in_scale(root + tone, key) ? 1 : -1;
                // Opening or closing on the tonic is what tells relative keys apart. For the
                // triads C, F, G, C, C major gets 12 for its tones and 2.5 for each end, 17 in
                // all, while A minor gets 12 at most.
                if (root == tonic && (i == 0 || i + 1 == chords.size()))
                    score += chord_tone_set(quality) >> (minor ? 3 : 4) & 1 ? 2.5f : 1.f;
            }
            // The margin keeps rounding from deciding a tie, which goes to the lower tonic, and to
            // major before minor.
            if (score > best_score + 0.001f) {
                best = key;
                best_score = score;
            }
        }
    return best;
}

BandResult<BandPlan> plan_band(const BandRequest& request) {
    TRY(validate_band_request(request));
    const Style* style = find_style(request.style_id);
    if (!style) return fail(BandError{BandError::UnknownStyle, request.style_id});
    if (request.chords.empty() && has_pitched_lane(*style))
        return fail(BandError{BandError::Invalid, "this style needs chords"});

    const u8 asked = request.density.value_or(style->density);
    BandPlan plan{.request = request,
                  .written = *style,
                  .style = *style,
                  .bars = lay_bars(request),
                  .chords = chord_changes(request),
                  .player_ranges = {},
                  .kept_free = {},
                  .long_notes = long_notes(request),
                  .taken_keys = {},
                  .key = {},
                  .density = std::min(asked, fullest),
                  .chance = {request.seed ^ fnv1a(request.style_id)}};
    plan_bars(plan.bars, request, *style, asked);
    // Comes after the bars are planned from the catalogue style. A seed of 0 leaves the style as
    // written.
    if (request.seed != 0) apply_take_variation(plan.style, request.seed);
    plan.key = request.key.value_or(estimate_key(plan.chords));
    plan.player_ranges = player_ranges(plan);
    plan.kept_free = kept_free(plan);
    plan.taken_keys = taken_keys(plan);
    return plan;
}

} // namespace zorv::band
