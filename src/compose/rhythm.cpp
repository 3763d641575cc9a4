/*
 * Builds bars out of short rhythmic patterns. The constructor keeps the patterns that the
 * learner's skills and the tempo allow, and weights them by how near they come to the wanted notes
 * per beat and by the taste of the style. After that the object doesn't change: `fill` draws
 * fitting patterns until its stretch is full, and the typical and closing bars are made from it.
 * Frozen requests take fixed values in several places, so that they come out the same again.
 */
#include "compose/rhythm.hpp"

#include "base/enum_table.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zorv {

namespace {

using enum Skill;

// Lengths stay below this bit, so a step carries both its ticks and its silence: 240 | rest is a
// silent eighth. Take the length through ticks_of, or the bit is counted as time.
constexpr u16 rest = 0x8000; // a step with this bit is silent
constexpr u64 ticks_of(u16 step) { return step & ~rest; }

/// What a pattern is about. Not every style cares for it.
enum class Trait : u8 { Plain, Dotted, Rest, Push };

struct Pattern {
    std::array<u16, 5> steps; // up to the first 0
    SkillSet needs;
    Trait trait{};

    // A pattern of five steps has no 0, and the search then gives the end of the array. The span
    // points into the pattern itself, which has to outlive it; the tables below are static.
    std::span<const u16> all() const { return {steps.begin(), std::ranges::find(steps, u16{0})}; }
};

// clang-format off
constexpr Pattern straight[] = {
    {{960}, {}},
    {{480}, {}},
    {{240, 240}, {Eighths}},
    {{720, 240}, {Eighths, DottedQuarters}, Trait::Dotted},
    {{480, 240 | rest, 240}, {Eighths, DottedQuarters}, Trait::Rest},
    {{240, 480, 240}, {Eighths, Syncopation}, Trait::Push},
    {{240 | rest, 240}, {Eighths, Syncopation}, Trait::Push},
    {{240 | rest, 240, 240, 240}, {Eighths, Syncopation}, Trait::Push},
    {{240, 480, 480, 480, 240}, {Eighths, Syncopation}, Trait::Push},
    {{720, 720, 480}, {Eighths, Syncopation}, Trait::Push},
    {{120, 120, 120, 120}, {Sixteenths}},
    {{240, 120, 120}, {Sixteenths}},
    {{120, 120, 240}, {Sixteenths}},
    {{360, 120}, {Sixteenths, DottedQuarters}, Trait::Dotted},
    {{120, 240, 120}, {Sixteenths, Syncopation}, Trait::Push},
};
// A beat of 480 is parted two to one, 320 and 160, instead of in halves.
constexpr Pattern swing[] = {
    {{960}, {}},
    {{480}, {}},
    {{320, 160}, {Swing}},
    {{320 | rest, 160}, {Swing}, Trait::Rest},
    {{800, 160}, {Swing}},
    {{320, 480, 160}, {Swing, Syncopation}, Trait::Push},
    {{160, 160, 160}, {Swing}},
};
// The patterns here last exactly one beat of 720, a dotted quarter.
constexpr Pattern compound[] = {
    {{720}, {SixEight}},
    {{480, 240}, {SixEight}},
    {{240, 240, 240}, {SixEight}},
    {{240 | rest, 240, 240}, {SixEight, Syncopation}, Trait::Push},
    {{240, 480}, {SixEight, Syncopation}, Trait::Push},
    {{360, 120, 240}, {SixEight, DottedQuarters}, Trait::Dotted},
    {{240, 120, 120, 240}, {SixEight, Sixteenths}},
};

/// How fond each style is of dotted notes, rests and notes that push ahead of the beat.
constexpr EnumTable<PracticeStyle, std::array<f64, 4>> tastes = {{
    {1, 1, 0.03, 0.005},   // folk
    {1, 0.8, 0.05, 0.005}, // classical
    {1, 0.8, 0.03, 0.005}, // waltz
    {1, 1, 0.3, 0.8},     // pop
    {1, 0.7, 0.4, 0.8},   // rock
    {1, 1, 0.4, 0.5},     // blues
    {1, 1, 0.4, 1.2},     // bossa
    {1, 0.8, 0.05, 0.005}, // baroque
}};

struct Point { f64 demand, notes_per_beat, shortest_ms; };
constexpr Point curve[] = {
    {700, 0.45, 600}, {850, 0.75, 600}, {1000, 1.0, 330}, {1200, 1.35, 235}, {1400, 1.7, 170},
    {1600, 2.1, 130}, {1800, 2.9, 108}, {2000, 3.6, 92},
};
// clang-format on

Point demand_at(f64 demand, bool frozen) {
    // Frozen requests don't see the lowest part of the curve: 700 is read as 850, which gives 0.75
    // notes a beat instead of 0.45.
    if (frozen) demand = std::max(demand, 850.0);
    if (demand <= curve[0].demand) return curve[0];
    for (std::size_t i = 1; i < std::size(curve); ++i) {
        const Point &a = curve[i - 1], &b = curve[i];
        if (demand > b.demand) continue;
        // Straight lines between the points: 1100 lies halfway from 1000 to 1200, so it gives
        // 1.175 notes a beat and 282.5 ms. Outside the curve its first or last point holds.
        const f64 t = (demand - a.demand) / (b.demand - a.demand);
        return {demand, a.notes_per_beat + t * (b.notes_per_beat - a.notes_per_beat),
                a.shortest_ms + t * (b.shortest_ms - a.shortest_ms)};
    }
    return std::end(curve)[-1];
}

std::span<const Pattern> patterns_of(Feel feel) {
    switch (feel) {
    case Feel::Swing: return swing;
    case Feel::Compound: return compound;
    default: return straight;
    }
}

// Added to the notes per beat before the lower limit of 0.6 is applied.
f64 busier(WaveFocus focus) {
    switch (focus) {
    case WaveFocus::SightReading: return -0.1;
    case WaveFocus::RhythmGroove: return 0.35;
    case WaveFocus::TransitionsAndChords: return -0.35;
    default: return 0;
    }
}

} // namespace

RhythmMaker::RhythmMaker(const Sketch& sketch)
    : holds_long_(!sketch.request.frozen && sketch.has(ThreeFour)), bar_(sketch.bar()),
      beat_(sketch.feel == Feel::Compound ? 720 : 480), three_beats_(sketch.metre.numerator == 3) {
    const PieceRequest& request = sketch.request;
    const Point demand = demand_at(sketch.aim.rhythm, request.frozen);
    // A compound beat is half as long again as a quarter and takes more notes, hence 1.35. The
    // floor catches calm requests: 0.75 - 0.35 would be 0.4.
    density_ = std::max(0.6, (sketch.feel == Feel::Compound ? 1.35 : 1) *
                                 (demand.notes_per_beat + busier(request.focus)));
    const f64 ms_per_tick = 60'000 / sketch.bpm() / ticks_per_quarter;

    for (const Pattern& pattern : patterns_of(sketch.feel)) {
        const auto steps = pattern.all();
        const auto is_rest = [](u16 step) { return (step & rest) != 0; };
        const auto is_playable = [&](u16 step) {
            // Rests may be as short as they like. At 120 quarters a minute an eighth lasts 250 ms:
            // too fast at a demand of 1000, which wants 330, but fine at 1200, which wants 235.
            return is_rest(step) || step * ms_per_tick >= demand.shortest_ms;
        };
        if (!request.skills.has_all(pattern.needs) || !std::ranges::all_of(steps, is_playable)) continue;
        u64 length = 0;
        for (const u16 step : steps) length += ticks_of(step);
        const auto rests = static_cast<u64>(std::ranges::count_if(steps, is_rest));
        // Rests take time but don't count as notes: a quarter, a silent eighth and an eighth are 2
        // notes in 960 ticks, so 1 a beat.
        const f64 notes_per_beat =
            static_cast<f64>(beat_ * (steps.size() - rests)) / static_cast<f64>(length);
        const f64 liking = request.frozen ? (rests > 0 ? 0.45 : 1)
                                          : tastes[sketch.style][static_cast<std::size_t>(pattern.trait)];
        choices_.push_back({steps, length, notes_per_beat, liking});
    }
    // Who knows no sixteenths plays all the more eighths.
    if (!request.frozen)
        density_ = std::min(density_, std::ranges::max(choices_, {}, &Choice::notes_per_beat).notes_per_beat);
    // Fast notes want long ones beside them, or nobody hears where a line is going.
    const f64 variety = request.frozen ? 0.6 : std::max(0.6, 0.4 * density_);
    // Until here `weight` holds only the liking. A bell curve around the density scales it: with
    // density 1 and variety 0.6, quarters get about 1.02, halves 0.72 and paired eighths 0.26. The
    // small addend keeps far-off patterns possible.
    for (Choice& choice : choices_) {
        const f64 off = (choice.notes_per_beat - density_) / variety;
        choice.weight = (std::exp(-off * off / 2) + 0.015) * choice.weight;
    }
}

bool RhythmMaker::fits(const Choice& choice, u64 position, u64 end) const {
    if (position + choice.length > end) return false;
    // A bar may not open with silence.
    if (position == 0 && (choice.steps[0] & rest)) return false;
    if (choice.length >= 1920) return position == 0;
    // What is longer than a beat starts on the first or third quarter, so in four beats it doesn't
    // hide the middle of the bar. Three beats have no such middle, and a half note may start on
    // the second.
    return choice.length <= beat_ || three_beats_ || position % 960 == 0;
}

Rhythm RhythmMaker::fill(u64 start, u64 length, Dice& dice) const {
    Rhythm rhythm;
    rhythm.reserve(8);
    const u64 end = start + length;
    for (u64 at = start; at < end;) {
        // Sized by the longest of the three tables, since a table can't yield more choices than it
        // has patterns. If another table grows past `straight`, these have to grow with it.
        std::array<const Choice*, std::size(straight)> fitting;
        std::array<f64, std::size(straight)> weights;
        std::size_t count = 0;
        for (const Choice& choice : choices_)
            if (fits(choice, at, end)) fitting[count] = &choice, weights[count++] = choice.weight;
        // Holding one note to the end also ends the loop, which would otherwise stand still.
        if (count == 0) {
            rhythm.push_back({at, end - at});
            break;
        }
        for (const u16 step : fitting[dice.weighted(std::span(weights).first(count))]->steps) {
            rhythm.push_back({at, ticks_of(step), (step & rest) != 0});
            at += ticks_of(step);
        }
    }
    return rhythm;
}

Rhythm RhythmMaker::typical_bar(Dice& dice) const {
    const auto miss = [&](const Rhythm& rhythm) {
        const auto notes =
            rhythm.size() - static_cast<std::size_t>(std::ranges::count(rhythm, true, &RhythmBeat::rest));
        // Six notes in a bar of 1920 ticks are 6 * 480 / 1920 = 1.5 a beat; the distance from the
        // density is what counts.
        return std::abs(static_cast<f64>(notes * beat_) / static_cast<f64>(bar_) - density_);
    };
    Rhythm best = whole_bar(dice);
    // Three bars are drawn in all, and a later one wins only if it comes strictly nearer.
    for (int i = 0; i < 2; ++i)
        if (Rhythm other = whole_bar(dice); miss(other) < miss(best)) best = std::move(other);
    return best;
}

Rhythm RhythmMaker::closing_bar(bool with_rest, Dice& dice) const {
    // One time in four the whole bar is a single note, less a last quarter of rest if asked for.
    // In three beats the rest is left out here.
    if (holds_long_ && dice.chance(0.25)) {
        if (!with_rest || three_beats_) return {{0, bar_}};
        return {{0, bar_ - 480}, {bar_ - 480, 480, true}};
    }
    // In three beats the long note starts on the second, otherwise in the middle of the bar.
    const u64 last = three_beats_ ? 960 : bar_ / 2, lead = bar_ - last;
    Rhythm rhythm = dice.chance(0.75) ? fill(0, lead, dice) : Rhythm(1, RhythmBeat{0, lead});
    // The rest takes the last 480 ticks of the long note: 960 become 480 of sound and 480 of
    // silence. A half bar of 720 in compound time is too short for that and stays whole, even when
    // a rest was asked for.
    if (with_rest && last >= 960) {
        rhythm.push_back({lead, last - 480});
        rhythm.push_back({bar_ - 480, 480, true});
    } else {
        rhythm.push_back({lead, last});
    }
    return rhythm;
}

} // namespace zorv
