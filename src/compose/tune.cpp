// A tune is sung note by note: each is drawn by how a voice likes to go on, with an eye on the chord, on
// where the next bar begins, and on how the same idea went before.

#include "compose/tune.hpp"

#include "base/numbers.hpp"
#include "compose/homecoming.hpp"
#include "compose/rhythm.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

using enum WaveFocus;

/// A bar that may come back.
struct Idea {
    Rhythm rhythm;          // empty until it is told
    u8 first_pitch{};       // as it first came
    std::vector<int> steps; // from note to note, in places of the pool
};

/// How high each bar of a phrase lies, from 0 to 1 of its pool.
constexpr f64 arches[][4] = {{0.25, 0.6, 0.75, 0.4},  {0.7, 0.55, 0.65, 0.3}, {0.2, 0.45, 0.7, 0.55},
                             {0.45, 0.75, 0.5, 0.35}, {0.4, 0.3, 0.7, 0.5},   {1, 0.8, 0.5, 0.2},
                             {0.9, 0.5, 0.8, 0.4}};

int note_count(const Rhythm& rhythm) {
    return static_cast<int>(std::ranges::count(rhythm, false, &RhythmBeat::rest));
}

class Tune {
public:
    Tune(const Sketch& sketch, std::span<const PitchPool> pools, Dice& dice)
        : sketch_(sketch), pools_(pools), dice_(dice), voice_(sketch), compass_(sketch), rhythms_(sketch),
          arch_(arches[dice.below(std::size(arches))]),
          climax_(pools.size() < 3 ? pools.size() - 1 : pools.size() - 2), homecoming_(dice.below(64)) {
        const bool breathes =
            sketch.aim.rhythm >= 1050 && sketch.has(Skill::Eighths); // rests come before them
        close_ = rhythms_.closing_bar(breathes, dice);
        final_ = breathes || dice.chance(0.5) ? rhythms_.closing_bar(false, dice) : close_;
        // Who only knows steps would else always end with the second note of the scale and the first.
        if (voice_.widest() == 1 && final_.size() == 2 && final_.front().duration == 960 && dice.chance(0.7))
            halve_first_of_final();
    }

    std::vector<MelodyNote> compose() {
        for (bar_ = 0; bar_ < sketch_.bar_count(); ++bar_) {
            if (bar_ % 4 == 0) begin_phrase();
            const BarPlan plan = sketch_.phrases[bar_ / 4].bars[bar_ % 4];
            if (plan.kind == BarPlan::Close || plan.kind == BarPlan::Final)
                close(plan.kind == BarPlan::Final);
            else
                tell(plan);
        }
        return std::move(notes_);
    }

private:
    // Bar by bar

    void begin_phrase() {
        const PitchPool& pool = pools_[bar_ / 4];
        if (pool_ && *pool_ != pool) last_.reset(); // the other hand, or the same elsewhere
        pool_ = &pool;
        compass_.begin_phrase(pool, sketch_.phrases[bar_ / 4].section != 0, bar_ / 4 == climax_);
    }

    void tell(BarPlan plan) {
        Idea& idea = ideas_[plan.idea];
        const bool is_new = idea.rhythm.empty();
        // Most ideas move alike: that makes them one tune.
        if (is_new)
            idea.rhythm = plan.idea % 2 == 1 && dice_.chance(0.35) ? ideas_[plan.idea - 1u].rhythm : Rhythm{};
        if (idea.rhythm.empty()) idea.rhythm = told_rhythm(plan.idea == 0);
        if (sketch_.is_last_bar((bar_ + 1) * sketch_.bar())) make_way_home(note_count(idea.rhythm) - 1);
        // A sequence goes the same way from another note.
        const int first = first_place(idea, plan.kind != BarPlan::Sequence);
        // On the way home the second half has to look ahead.
        const std::size_t half = plan.kind == BarPlan::Variation || ends_phrase(bar_ + 1) ? 2 : 1;
        const std::size_t from = notes_.size();
        auto steps =
            sing(idea.rhythm, first, next_goal(first), std::span(idea.steps).first(idea.steps.size() / half));
        if (!is_new) return;
        idea.steps = std::move(steps);
        idea.first_pitch = notes_[from].pitch;
    }

    /// Two long notes are no idea that anybody would know again. Where there are only quarters and halves,
    /// chance alone would often give a tune one rhythm for all its bars.
    Rhythm told_rhythm(bool opens) {
        Rhythm rhythm = rhythms_.whole_bar(dice_);
        const int enough = sketch_.metre.numerator == 3 ? 2 : 3;
        const auto is_dull = [&] {
            return opens ? note_count(rhythm) < enough
                         : !sketch_.has(Skill::Eighths) && rhythm == ideas_.front().rhythm;
        };
        for (int i = 0; i < 4 && is_dull(); ++i) rhythm = rhythms_.whole_bar(dice_);
        return rhythm;
    }

    void close(bool is_final) {
        const int from = last_.value_or((compass_.low() + compass_.high()) / 2);
        if (is_final) {
            const int target = compass_.resting_place(bar_, true, from);
            const auto way = way_home(target);
            const bool is_there = from == target && !way.empty() && way.front() == target;
            if (!way.empty() && !is_there && std::abs(way.front() - from) <= voice_.widest())
                return go_home(way, target);
            make_way_home(0);
        }
        const Rhythm& rhythm = is_final ? final_ : close_;
        const int target = compass_.resting_place(bar_, is_final, from), before = note_count(rhythm) - 1;
        const auto last = std::ranges::find(rhythm.rbegin(), rhythm.rend(), false, &RhythmBeat::rest);
        if (before > 0) {
            const Palette& palette = compass_.at(bar_ * sketch_.bar());
            const int entry = entry_to(target, from, rhythm);
            const int first = best_place([&](int place) {
                const bool leads_on = palette[place].is_home || std::abs(place - target) == before;
                return std::abs(place - entry) + (leads_on ? 0 : 3) +
                       (place == target && before < 3 ? 4 : 0) + (is_awkward(palette, place) ? 10 : 0);
            });
            sing(Rhythm(rhythm.begin(), last.base() - 1), first, target, {});
        }
        if (is_final && before > 0) lead_home();
        add(*last, target);
        for (MelodyNote& note : std::span(notes_).last(static_cast<std::size_t>(before + 1)))
            note.fixed = true;
    }

    void go_home(std::vector<int> way, int target) {
        way.push_back(target);
        auto place = way.begin();
        for (const RhythmBeat& beat : final_) {
            if (beat.rest) continue;
            add(beat, *place++);
            notes_.back().fixed = true;
        }
    }

    /// In minor the chord before the last has raised the note below home: it stays raised up to there.
    void lead_home() {
        const SketchChord& before = sketch_.chord_at(bar_ * sketch_.bar() - 1);
        const int leading = (sketch_.tonic() + 11) % 12;
        u8& pitch = notes_.back().pitch;
        if (!sketch_.key.minor || (pitch + 1) % 12 != leading || !holds(before.tones, leading)) return;
        ++pitch;
        if (notes_.size() < 2) return;
        if (u8& below = notes_[notes_.size() - 2].pitch; below + 3 == pitch) ++below; // no gap on the way
    }

    // Where a bar begins, and where it leads

    /// A chord tone about as high as the phrase is here, the same as before if the idea has come before, and
    /// not too far from where the next bar wants to begin.
    int first_place(const Idea& idea, bool as_before) {
        const Palette& palette = compass_.at(bar_ * sketch_.bar());
        const int known = as_before ? idea.first_pitch : 0;
        const bool wants_root = sketch_.request.instrument == InstrumentKind::Bass;
        const u8 root = sketch_.chord_at(bar_ * sketch_.bar()).root;
        // The band's bass has the roots: a tune that went along would only double it.
        const bool is_doubled = !wants_root && was_root_;
        const int goal = next_goal(height_of(bar_)), moves = note_count(idea.rhythm);
        // Wherever a tune begins, it finds its way: that alone makes two of them less alike.
        const f64 height =
            bar_ == 0 ? dice_.real(compass_.low(), compass_.high()) : height_of(bar_) + dice_.real(-1, 1);
        return best_place([&](int place) {
            const auto [pitch, is_home] = palette[place];
            return std::abs(place - height) + 5 * std::max(std::abs(place - goal) - moves, 0) +
                   (is_home ? 0 : 20) + (wants_root && pitch % 12 != root ? 10 : 0) -
                   (pitch == known ? 8 : 0) + (last_ == place ? 0.5 : 0) +
                   (is_doubled && pitch % 12 == root ? 5 : 0) + (is_awkward(palette, place) ? 10 : 0);
        });
    }

    /// The place of least cost, among those that a voice reaches from the last note.
    int best_place(auto cost) const {
        const int low = last_ ? compass_.nearest(*last_ - reach()) : compass_.low();
        const int high = last_ ? compass_.nearest(*last_ + reach()) : compass_.high();
        int best = compass_.nearest(last_.value_or(0));
        f64 least = 1e9;
        for (int place = low; place <= high; ++place)
            if (const f64 each = cost(place); each < least) least = each, best = place;
        return best;
    }
    /// A new phrase may begin elsewhere: there is time to breathe.
    int reach() const { return bar_ % 4 == 0 ? std::max(voice_.widest(), 4) : voice_.widest(); }

    int height_of(u64 bar) const {
        const auto& focus = sketch_.request.focus_pitches;
        if (sketch_.request.focus == WeakSpotRepair && !focus.empty())
            return compass_.place_of(focus[bar % focus.size()]);
        const f64 height = std::clamp(arch_[bar % 4] + (bar / 4 == climax_ ? 0.2 : -0.05), 0.0, 1.0);
        // Five notes are few: a tune uses them all, or it only turns around the middle one.
        const f64 span = (compass_.high() - compass_.low() < 5 ? 1.7 : 1) - 0.7 * calm_of(sketch_);
        return compass_.low() + round_to<int>((compass_.high() - compass_.low()) *
                                              std::clamp(0.5 + span * (height - 0.5), 0.0, 1.0));
    }

    /// Where the next bar is likely to begin.
    int next_goal(int from) {
        if (!ends_phrase(bar_ + 1)) return height_of(bar_ + 1);
        const bool is_final = sketch_.is_last_bar((bar_ + 1) * sketch_.bar());
        const int target = compass_.resting_place(bar_ + 1, is_final, from);
        if (const auto way = is_final ? way_home(target) : std::vector<int>(); !way.empty())
            return way.front();
        return entry_to(target, from, is_final ? final_ : close_);
    }

    bool ends_phrase(u64 bar) const {
        if (bar >= sketch_.bar_count()) return false;
        const BarPlan::Kind kind = sketch_.phrases[bar / 4].bars[bar % 4].kind;
        return kind == BarPlan::Close || kind == BarPlan::Final;
    }

    /// Step by step from the side where the tune already is.
    int entry_to(int target, int from, const Rhythm& rhythm) const {
        const int before = note_count(rhythm) - 1;
        const int above = target + before, below = target - before;
        const bool comes_down = below < compass_.low() || (from >= target && above <= compass_.high());
        return compass_.nearest(comes_down ? above : below);
    }

    std::vector<int> way_home(int target) {
        const Palette& last_chord = compass_.at(sketch_.end() - 1);
        return zorv::way_home(last_chord, compass_, voice_, sketch_.key.minor, target,
                              static_cast<std::size_t>(note_count(final_) - 1), homecoming_);
    }

    /// Who only knows steps needs one for every note on the way home. If so many moves and those of the last
    /// bar are too few, that begins with two short notes in place of a long one.
    void make_way_home(int moves) {
        if (!last_ || voice_.widest() > 1 || final_.size() != 2 || final_.front().duration < 960) return;
        const int way = std::abs(compass_.resting_place(sketch_.bar_count() - 1, true, *last_) - *last_);
        if (way <= moves + note_count(final_)) return;
        halve_first_of_final();
    }

    void halve_first_of_final() {
        const u64 half = final_.front().duration / 2;
        final_.front().duration = half;
        final_.insert(final_.begin() + 1, {half, half});
    }

    // Note by note

    /// Returns the steps that it took. `model` are those to take again.
    std::vector<int> sing(const Rhythm& rhythm, int first, int goal, std::span<const int> model) {
        std::vector<int> steps;
        int left = note_count(rhythm); // moves to the goal
        for (const RhythmBeat& beat : rhythm) {
            if (beat.rest) continue;
            if (left == note_count(rhythm)) {
                step_ = last_ && bar_ % 4 != 0 ? first - *last_ : 0;
                add(beat, first);
            } else {
                const int* known = steps.size() < model.size() ? &model[steps.size()] : nullptr;
                step_ = next_step(beat, left, goal, known);
                steps.push_back(step_);
                add(beat, *last_ + step_);
            }
            --left;
        }
        return steps;
    }

    int next_step(const RhythmBeat& beat, int left, int goal, const int* known) {
        const u64 tick = bar_ * sketch_.bar() + beat.start;
        const Palette& palette = compass_.at(tick);
        const bool was_home = palette[*last_].is_home;
        // Four open strings hold few chord tones: a tune of these alone would stand still.
        const bool on_open_strings =
            sketch_.request.instrument == InstrumentKind::Guitar && !sketch_.has(Skill::Fretted);
        const bool is_heard = sketch_.is_strong(tick) || beat.duration >= 720;
        const f64 foreign = !is_heard ? 0.8 : on_open_strings ? 0.5 : 0.1;
        std::array<f64, 11> weights{};
        for (int step = -voice_.widest(); step <= voice_.widest(); ++step) {
            const int place = *last_ + step, distance = std::abs(step), away = std::abs(place - goal);
            const int behind = away - left - (voice_.widest() > 1); // a third leads into the next bar as well
            if (!compass_.has(place)) continue;
            f64 weight = voice_.likes(step, step_);
            if (!palette[place].is_home) weight *= distance > 1 ? 0.05 : foreign;
            if (!was_home && distance != 1) weight *= 0.1; // what rubs goes on by a step
            if (is_awkward(palette, place)) weight *= 0.005;
            if (is_due(palette[place].pitch)) weight *= 2;
            if (behind > 0) weight /= 1 << std::min(4 * behind, 24);
            if (left == 1 && away == 0) weight *= 0.12; // the next bar would only repeat it
            if (known && behind <= 0) weight *= likeness(step, *known);
            weights[static_cast<std::size_t>(step + voice_.widest())] = weight + 1e-9;
        }
        const auto count = static_cast<std::size_t>(2 * voice_.widest() + 1);
        const int step = static_cast<int>(dice_.weighted(std::span(weights).first(count))) - voice_.widest();
        return compass_.nearest(*last_ + step) - *last_;
    }

    /// Notes that the learner keeps missing come gladly, but not again at once.
    bool is_due(u8 pitch) const {
        const std::span last = std::span(notes_).last(std::min<std::size_t>(notes_.size(), 4));
        return sketch_.wants(pitch) && std::ranges::find(last, pitch, &MelodyNote::pitch) == last.end();
    }

    static f64 likeness(int step, int known) {
        const auto sign = [](int n) { return (n > 0) - (n < 0); };
        return step == known ? 60 : sign(step) == sign(known) ? 3 : 1;
    }

    bool is_awkward(const Palette& palette, int place) const {
        if (!last_ || notes_.back().start / sketch_.bar() / 4 != bar_ / 4) return false; // there was a breath
        return voice_.stumbles_over(std::abs(palette[place].pitch - notes_.back().pitch), place - *last_);
    }

    void add(const RhythmBeat& beat, int place) {
        const u64 at = bar_ * sketch_.bar() + beat.start;
        const u8 pitch = compass_.at(at)[place].pitch;
        if (beat.start == 0) was_root_ = pitch % 12 == sketch_.chord_at(at).root;
        notes_.push_back({at, beat.duration, pitch, sketch_.is_strong(at), false});
        last_ = place;
    }

    const Sketch& sketch_;
    std::span<const PitchPool> pools_;
    Dice& dice_;
    Voice voice_;
    Compass compass_;
    RhythmMaker rhythms_;
    const f64 (&arch_)[4];
    std::size_t climax_;     // the phrase that rises highest
    std::size_t homecoming_; // of those that fit
    std::array<Idea, 12> ideas_;
    Rhythm close_, final_;

    u64 bar_{};
    const PitchPool* pool_{};
    std::optional<int> last_; // places in the pool
    int step_{};              // that led there
    bool was_root_{};         // at the last bar line
    std::vector<MelodyNote> notes_;
};

} // namespace

std::vector<MelodyNote> compose_tune(const Sketch& sketch, std::span<const PitchPool> pools, Dice& dice) {
    return Tune(sketch, pools, dice).compose();
}

} // namespace zorv
