/*
 * Writes a melody bar by bar from a stock of one-bar ideas. The sketch's plan says whether a bar
 * states an idea, varies it, repeats its half a step lower or closes the phrase. Ideas hold
 * relative steps; `Tune` turns them into places in the phrase's pool, carries the last place from
 * bar to bar and draws strong beats to chord tones. A last pass over the finished notes evens out
 * repeats and leaps. All chance comes from one `Dice`, so the order and number of draws are part
 * of the result for a seed.
 */
#include "compose/tune.hpp"

#include "base/numbers.hpp"
#include "compose/rhythm.hpp"

#include <algorithm>
#include <bit>
#include <cmath>

namespace zorv {

namespace {

using enum WaveFocus;

/// One bar: a rhythm and, for each of its notes, steps above the bar's first in the pool.
struct Idea {
    Rhythm rhythm;
    // One entry for each beat that isn't a rest; `head_of` counts on it.
    std::vector<int> steps;
};

// `leaps` and `repeats` are chances from 0 to 1. `character_of` fills the fields by position, so
// their order matters.
struct Character {
    f64 leaps{}, repeats{};
    int widest = 1; // in steps of the pool
    bool by_thirds{};
};

Character character_of(const Sketch& sketch) {
    int widest = 1;
    const f64 demand = sketch.aim.pitch;
    // Without Skips the tune moves by single steps, whatever the demand. With it, a demand of 1250
    // allows 4 places and 1500 allows 5, before the focus lowers the limit further.
    if (sketch.has(Skill::Skips)) widest = demand >= 1500 ? 5 : demand >= 1200 ? 4 : demand >= 1050 ? 3 : 2;
    // Five places of a five-note scale are an octave: too far for a fast note.
    if (std::popcount(sketch.tune_scale()) == 5) widest = std::min(widest, 4);
    switch (sketch.request.focus) {
    case SightReading: return {0.2, 0.04, widest};
    case RhythmGroove: return {0, 0.45, std::min(widest, 2)};
    case TransitionsAndChords: return {0.05, 0.1, widest, sketch.has(Skill::Skips)};
    case WeakSpotRepair: return {0.05, 0.05, std::min(widest, 3)};
    default: return {0.1, 0.12, widest};
    }
}

// The step from one note to the next, in places of the pool. The order of the tests is also the
// order of the draws, and an answer to a leap or a limit of one place returns before the draws
// that follow it.
int next_step(int previous, int direction, const Character& character, Dice& dice) {
    const auto walk = [&] { return dice.chance(0.28) ? 2 * direction : direction; };
    if (std::abs(previous) >= 3) return previous > 0 ? -1 : 1; // a leap is answered by a step back
    if (character.by_thirds && dice.chance(0.7)) return 2 * direction;
    if (dice.chance(character.repeats)) return 0;
    if (character.widest <= 1) return direction;
    if (character.widest > 2 && dice.chance(character.leaps))
        return direction * (3 + static_cast<int>(dice.below(static_cast<u64>(character.widest - 2))));
    return walk();
}

Idea make_idea(const RhythmMaker& rhythms, const Character& character, Dice& dice) {
    Idea idea{rhythms.whole_bar(dice), {}};
    int direction = dice.chance(0.6) ? 1 : -1, step = 0;
    for (const RhythmBeat& beat : idea.rhythm) {
        if (beat.rest) continue;
        if (idea.steps.empty()) {
            idea.steps.push_back(0);
            continue;
        }
        step = next_step(step, direction, character, dice);
        const int height = idea.steps.back() + step;
        idea.steps.push_back(height);
        // More than three places away from the first note the line turns round, which keeps an
        // idea near its start. The turn shows from the next note on.
        if (height > 3)
            direction = -1;
        else if (height < -3)
            direction = 1;
        else if (dice.chance(0.3))
            direction = -direction;
    }
    return idea;
}

void turn_over(Idea& idea) {
    for (int& step : idea.steps) step = -step;
}

/// Keeps what lies before `tick`, with its notes.
Idea head_of(const Idea& idea, u64 tick) {
    // The number of steps copied so far is the index of the next sounding beat's step. A beat that
    // begins before `tick` is kept at full length, so callers check what reaches across it.
    Idea head;
    for (const RhythmBeat& beat : idea.rhythm) {
        if (beat.start >= tick) break;
        if (!beat.rest) head.steps.push_back(idea.steps[head.steps.size()]);
        head.rhythm.push_back(beat);
    }
    return head;
}

/// The same and yet not.
Idea vary(const Idea& idea, const Sketch& sketch, const RhythmMaker& rhythms, Dice& dice) {
    // One draw in four leaves the idea as it is, and so does the first case when its conditions
    // fail.
    Idea varied = idea;
    switch (dice.below(4)) {
    case 0: {
        // In three, the first quarter stays and the rest of the bar is new; a bar of 1920 ticks is
        // cut at 960.
        const u64 half = sketch.metre.numerator == 3 ? 480 : sketch.bar() / 2;
        // A beat has to begin at the cut, or a held note would run into the new ones.
        if (sketch.request.focus == RhythmGroove ||
            std::ranges::find(idea.rhythm, half, &RhythmBeat::start) == idea.rhythm.end())
            break;
        varied = head_of(idea, half);
        for (const RhythmBeat& beat : rhythms.fill(half, sketch.bar() - half, dice)) {
            varied.rhythm.push_back(beat);
            if (beat.rest) continue;
            const int last = varied.steps.empty() ? 0 : varied.steps.back();
            // New notes go back towards the idea's first note and then sway beside it: after 3
            // come 2, 1, 0, 1, 0.
            varied.steps.push_back(last < 1 ? last + 1 : last - 1);
        }
        break;
    }
    case 1: turn_over(varied); break;
    case 2:
        // The last note goes one place further out: 2 becomes 3, and -2 becomes -3.
        if (!varied.steps.empty()) varied.steps.back() += varied.steps.back() < 0 ? -1 : 1;
        break;
    }
    return varied;
}

/// The first half bar twice, the second time a step lower.
Idea sequence(const Idea& idea, const Sketch& sketch) {
    const u64 half = sketch.bar() / 2;
    if (sketch.metre.numerator == 3) return idea;
    Idea twice = head_of(idea, half);
    // A beat held across the middle can't be repeated in half a bar, so the idea stays whole.
    if (twice.rhythm.empty() || twice.rhythm.back().end() > half) return idea;
    // Counted beforehand, because the loops append to the lists they read. Steps 0 and 2 become 0,
    // 2, -1, 1.
    const std::size_t beats = twice.rhythm.size(), notes = twice.steps.size();
    for (std::size_t i = 0; i < beats; ++i) {
        RhythmBeat beat = twice.rhythm[i];
        beat.start += half;
        twice.rhythm.push_back(beat);
    }
    for (std::size_t i = 0; i < notes; ++i) twice.steps.push_back(twice.steps[i] - 1);
    return twice;
}

/// Writes phrase after phrase. Heights are places in the phrase's pool.
class Tune {
public:
    Tune(const Sketch& sketch, int widest_step) : sketch_(sketch), widest_(widest_step) {}

    // Has to come before the first bar of each phrase. Only the address of the pool is kept, so it
    // must live as long as the phrase. Forgetting the last place lets a phrase begin at any
    // distance from the one before.
    void begin_phrase(const PitchPool& pool) {
        pool_ = &pool;
        top_ = static_cast<int>(pool.size()) - 1;
        last_.reset();
    }

    void add_idea(u64 bar_start, const Idea& idea, int height) {
        // The start is a chord tone within reach of the last note; if there is none, the planned
        // height itself, and the limit below then holds the leap in check.
        const int start = nearest_chord_tone(bar_start, std::clamp(height, 0, top_), last_, widest_);
        // A bar of rests still leaves a place from which the next one goes on.
        if (!last_ && idea.steps.empty()) last_ = start;
        std::size_t step = 0;
        for (const RhythmBeat& beat : idea.rhythm) {
            if (beat.rest || step == idea.steps.size()) continue;
            // Running off the pool turns into coming back: with places 0 to 8, -2 becomes 2 and 10
            // becomes 6. The clamp catches what is still outside after that.
            int place = std::abs(start + idea.steps[step++]);
            if (place > top_) place = 2 * top_ - place; // reflected at both ends
            place = std::clamp(place, 0, top_);
            if (last_) place = std::clamp(std::clamp(place, *last_ - widest_, *last_ + widest_), 0, top_);
            const u64 at = bar_start + beat.start;
            // After the limit on leaps and with the same reach, so a move to a chord tone can't
            // widen the leap again.
            if (sketch_.is_strong(at)) place = nearest_chord_tone(at, place, last_, widest_);
            add_note(at, beat.duration, place, false);
        }
    }

    /// Leads to a chord tone or, at the end of the piece, to the tonic.
    void add_close(u64 bar_start, const Rhythm& rhythm, int height, bool is_final, Dice& dice) {
        const int start = std::clamp(last_.value_or(height), 0, top_);
        int count = 0;
        u64 final_tick = 0;
        for (const RhythmBeat& beat : rhythm)
            if (!beat.rest) ++count, final_tick = bar_start + beat.start;
        // The chord under the last sounding beat decides the target, not the one at the bar's
        // start.
        const SketchChord& chord = sketch_.chord_at(final_tick);
        const int tonic = sketch_.tonic();
        const int target = nearest(start, start, [&](int place) {
            const int pitch = pitch_at(place, chord);
            // Inside the piece the tonic is avoided even where the chord has it, which keeps the
            // phrase open; the last phrase takes the nearest tonic.
            return is_final ? pitch % 12 == tonic : pitch % 12 != tonic && holds(chord.tones, pitch);
        });

        // The side from which the target is circled: from below when the line comes from there or
        // the target is the pool's top, otherwise from above.
        int side = target == top_ || (target > 0 && start < target) ? -1 : 1;
        if (target == start && target > 0 && target != top_ && dice.chance(0.3)) side = -1;
        constexpr int circle[] = {0, 1, 2, 1, 0, 1, 2, 1}; // counted back from the target
        int k = 0;
        for (const RhythmBeat& beat : rhythm) {
            if (beat.rest) continue;
            ++k;
            // A near target is circled, a far one approached in a line; both reach it on the last
            // note. Four notes to place 5 from below go 4, 3, 4, 5; four from 2 to 6 go 3, 4, 5,
            // 6.
            int place = std::abs(target - start) < count
                            ? target + side * circle[(count - k) % 8]
                            : start + round_to<int>(static_cast<f64>(k * (target - start)) / count);
            place = std::clamp(place, 0, top_);
            const u64 at = bar_start + beat.start;
            // The last note is spared, since it is the target, and the others move by one place at
            // most.
            if (k < count && sketch_.is_strong(at)) place = nearest_chord_tone(at, place, place, 1);
            add_note(at, beat.duration, place, true);
        }
        last_ = target;
    }

    std::vector<MelodyNote> take_notes() { return std::move(notes_); }

private:
    /// In minor the seventh is raised where the chord has it so.
    int pitch_at(int place, const SketchChord& chord) const {
        const int pitch = (*pool_)[static_cast<std::size_t>(place)], tonic = sketch_.tonic();
        // The comparison adds 0 or 1. In A minor a G of 67 becomes 68 over a chord that holds G
        // sharp and stays 67 over others.
        return pitch + (sketch_.key.minor && (pitch + 2) % 12 == tonic && holds(chord.tones, tonic + 11));
    }

    /// The place nearest to `target` that is wanted, the lower of two; `otherwise` when there is none.
    int nearest(int target, int otherwise, auto wanted) const {
        for (int distance = 0; distance <= top_; ++distance) {
            if (target - distance >= 0 && target - distance <= top_ && wanted(target - distance))
                return target - distance;
            if (target + distance <= top_ && wanted(target + distance)) return target + distance;
        }
        return otherwise;
    }

    // Without `from` the reach doesn't count. When no chord tone is in reach, `target` comes back
    // unchanged.
    int nearest_chord_tone(u64 tick, int target, std::optional<int> from, int reach) const {
        const SketchChord& chord = sketch_.chord_at(tick);
        return nearest(target, target, [&](int place) {
            return (!from || std::abs(place - *from) <= reach) && holds(chord.tones, pitch_at(place, chord));
        });
    }

    void add_note(u64 at, u64 duration, int place, bool fixed) {
        const int pitch = pitch_at(place, sketch_.chord_at(at));
        notes_.push_back({at, duration, static_cast<u8>(pitch), sketch_.is_strong(at), fixed});
        last_ = place;
    }

    const Sketch& sketch_;
    int widest_;
    const PitchPool* pool_{};
    int top_{};
    std::optional<int> last_;
    std::vector<MelodyNote> notes_;
};

/// How high each bar of a phrase lies, from 0 to 1 of its pool.
constexpr f64 arches[4][4] = {
    {0.25, 0.6, 0.75, 0.4}, {0.7, 0.55, 0.65, 0.3}, {0.2, 0.45, 0.7, 0.55}, {0.45, 0.75, 0.5, 0.35}};

// Where a bar should lie in its pool. The result may fall just outside the pool when weak spots
// are repaired, and `Tune` clamps it.
struct Heights {
    const Sketch& sketch;
    const f64 (&arch)[4];
    f64 centre{};
    std::size_t climax{}; // the phrase that rises highest

    int at(std::size_t bar, const PitchPool& pool) const {
        constexpr int shifts[] = {0, 1, -1};
        const f64 top = static_cast<f64>(pool.size() - 1);
        const auto& focus = sketch.request.focus_pitches;
        // With nine pitches, an arch value of 0.6 gives place 4, and place 6 in the climax phrase.
        if (sketch.request.focus != WeakSpotRepair)
            return round_to<int>(std::clamp(arch[bar % 4] + (bar / 4 == climax ? 0.2 : -0.05), 0.0, 1.0) *
                                 top);
        if (focus.empty()) return round_to<int>(centre * top) + shifts[bar % 3];
        // The wanted pitches take turns from bar to bar, and each full round shifts them: with two
        // of them, bars 0 and 1 lie on the pitch, 2 and 3 one place above, 4 and 5 one below. The
        // search needs an ascending pool.
        const auto found = std::ranges::lower_bound(pool, focus[bar % focus.size()]);
        const auto place =
            found == pool.end() ? static_cast<std::ptrdiff_t>((pool.size() - 1) / 2) : found - pool.begin();
        return static_cast<int>(place) + shifts[bar / focus.size() % 3];
    }
};

/// No note three times, and no leap that runs on.
void smooth(const Sketch& sketch, std::span<const PitchPool> pools, std::vector<MelodyNote>& notes) {
    // Goes forward and in place, so each note is judged against neighbours already smoothed.
    for (std::size_t i = 2; i < notes.size(); ++i) {
        MelodyNote& note = notes[i];
        // Strong notes were fitted to the chord and closes lead to their target, so neither may
        // move.
        if (note.strong || note.fixed) continue;
        const int first = notes[i - 2].pitch, second = notes[i - 1].pitch, third = note.pitch;
        const PitchPool& pool = pools[std::min<std::size_t>(note.start / sketch.bar() / 4, pools.size() - 1)];
        const auto place = std::ranges::find(pool, second);
        // A raised seventh isn't in the pool and has no neighbours there, so the note after it is
        // left alone.
        if (place == pool.end()) continue;
        const u8 below = place == pool.begin() ? *place : *(place - 1);
        const u8 above = place + 1 == pool.end() ? *place : *(place + 1);
        if (first == second && second == third && sketch.request.focus != RhythmGroove)
            note.pitch = place + 1 == pool.end() ? below : above;
        else if (second - first > 4 && third > second)
            note.pitch = below;
        else if (second - first < -4 && third < second)
            note.pitch = above;
    }
}

} // namespace

std::vector<MelodyNote> compose_frozen_tune(const Sketch& sketch, std::span<const PitchPool> pools,
                                            Dice& dice) {
    const Character character = character_of(sketch);
    const RhythmMaker rhythms(sketch);
    std::vector<Idea> ideas;
    // All twelve are drawn whether or not the plan uses them, so the draws that follow don't
    // depend on the plan. Its idea numbers must stay below twelve.
    for (int i = 0; i < 12; ++i) ideas.push_back(make_idea(rhythms, character, dice));
    if (sketch.request.focus != SightReading)
        for (const std::size_t first : {0, 2})
            if (dice.chance(sketch.request.focus == RhythmGroove ? 0.8 : 0.4)) {
                // The second and fourth idea may become the first and third upside down, so that
                // they answer each other. Sight reading keeps its ideas unrelated.
                ideas[first + 1] = ideas[first];
                turn_over(ideas[first + 1]);
            }

    const std::size_t phrases = sketch.phrases.size();
    const auto& arch = arches[dice.below(4)];
    // The climax comes about two thirds through: of four phrases it is the third, and a single
    // phrase is its own.
    const Heights heights{sketch, arch, dice.real(0.35, 0.65), std::min(phrases - 1, 2 * phrases / 3)};
    Tune tune(sketch, character.widest);
    for (std::size_t bar = 0; bar < sketch.bar_count(); ++bar) {
        // One pool for each phrase of four bars, so `pools` must have as many entries as there are
        // phrases.
        const PitchPool& pool = pools[bar / 4];
        if (bar % 4 == 0) tune.begin_phrase(pool);
        const BarPlan plan = sketch.phrases[bar / 4].bars[bar % 4];
        const u64 start = bar * sketch.bar();
        const int height = heights.at(bar, pool);
        switch (plan.kind) {
        case BarPlan::Idea: tune.add_idea(start, ideas[plan.idea], height); break;
        case BarPlan::Variation:
            tune.add_idea(start, vary(ideas[plan.idea], sketch, rhythms, dice), height);
            break;
        case BarPlan::Sequence: tune.add_idea(start, sequence(ideas[plan.idea], sketch), height); break;
        case BarPlan::Close:
        case BarPlan::Final: {
            const bool is_final = plan.kind == BarPlan::Final;
            const bool breathes = !is_final && sketch.aim.rhythm >= 1050;
            tune.add_close(start, rhythms.closing_bar(breathes, dice), height, is_final, dice);
        }
        }
    }
    std::vector<MelodyNote> notes = tune.take_notes();
    // Only now, because each note is compared with the two before it, across bars and phrases.
    smooth(sketch, pools, notes);
    return notes;
}

} // namespace zorv
