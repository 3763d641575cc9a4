/*
 * Puts the units of a course in walking order and finds a learner's place and rating on it.
 * order_units_by_trail merges the courses after the list in trail.txt and numbers units and phases
 * anew. trail_position relies on that result: it takes the order of the vector as the order of
 * walking and reads phase_order and optional. It lays the units out on a line on which each phase
 * is equally long, measures how far the completed lessons reach, and turns that distance into a
 * rating. A unit counts as completed by its last lesson alone, here and in next_on_trail.
 */
#include "curriculum/trail.hpp"

#include "base/text.hpp"
#include "curriculum/embedded.hpp"

#include <algorithm>
#include <cmath>
#include <map>

namespace zorv {

namespace {

using Completed = std::set<std::string>;

constexpr f64 phase_length = 3;
constexpr f64 hair = 0.000001; // widths such as 3/7 don't add up exactly

/// Where a unit lies on the line that the phases make.
struct Stretch {
    f64 start{}, width{};
    f64 end() const { return start + width; }
};

// Gives one stretch per unit, at the same index as in course.units. With four required units,
// phase 2 begins at 3 and each unit is 0.75 wide, so they start at 3, 3.75, 4.5 and 5.25.
std::vector<Stretch> stretches(const CourseManifest& course) {
    // Optional units don't count: they share the place of the unit before them.
    struct Phase {
        std::size_t units{}, passed{};
    };
    std::map<u32, Phase> phases;
    for (const UnitDef& unit : course.units) phases[unit.phase_order].units += !unit.optional;
    // A bass phase with one or two required units is still divided by three, so a single unit
    // covers 1 of the 3 and not the whole phase.
    const std::size_t fewest = course.instrument == InstrumentKind::Bass ? 3 : 1;

    std::vector<Stretch> found;
    for (const UnitDef& unit : course.units) {
        Phase& phase = phases[unit.phase_order];
        // Counted before the place is taken, so a required unit counts itself, and an optional one
        // behind it gets the same number and thereby the same stretch.
        phase.passed += !unit.optional;
        const f64 width = phase_length / static_cast<f64>(std::max(phase.units, fewest));
        // An optional unit ahead of the first required one has passed 0; without the max the
        // unsigned subtraction would wrap round to a huge place.
        const f64 place = static_cast<f64>(std::max<std::size_t>(phase.passed, 1) - 1);
        const f64 phase_start = phase_length * (std::max<u32>(unit.phase_order, 1) - 1);
        found.push_back({place * width + phase_start, width});
    }
    return found;
}

std::size_t completed_lessons(const UnitDef& unit, const Completed& completed) {
    return static_cast<std::size_t>(std::ranges::count_if(
        unit.lessons, [&](const LessonDef& lesson) { return completed.contains(lesson.id); }));
}

f64 completed_share(const UnitDef& unit, const Completed& completed) {
    return static_cast<f64>(completed_lessons(unit, completed)) /
           static_cast<f64>(std::max<std::size_t>(unit.lessons.size(), 1));
}

// Keeps references to the course and the completed lessons, so both must outlive it. The vectors
// units_ and stretches_ share their indexes.
class TrailWalk {
public:
    TrailWalk(const CourseManifest& course, const Completed& completed, std::string_view experience)
        : units_(course.units), completed_(completed), stretches_(stretches(course)) {
        u32 phases = 1;
        for (const UnitDef& unit : units_) phases = std::max(phases, unit.phase_order);
        const u32 usual_phases = course.instrument == InstrumentKind::Bass ? 6 : 1;
        is_short_ = phases < usual_phases;
        // A bass course with four phases so far is measured against six: its length is 18, not 12,
        // and its ratings stay comparable as phases are added.
        length_ = phase_length * std::max(phases, usual_phases);
        // Comes last because stated_start reads is_short_ and length_.
        stated_ = stated_start(experience);
    }

    TrailPosition position() const {
        const bool is_new = std::ranges::all_of(
            units_, [&](const UnitDef& unit) { return completed_lessons(unit, completed_) == 0; });
        const std::size_t start = first_unit();
        if (is_new) return {start, rating(stated_), start};

        // Gaps before the furthest completed unit don't matter here: with units 0 and 4 completed,
        // next is 5.
        std::size_t next = units_.size(); // behind the furthest completed unit
        while (next > 0 && !is_completed(units_[next - 1], completed_)) --next;
        // The three measures are not added up; the one that reaches furthest counts, so a stated
        // level is a floor for the rating.
        const f64 reached = std::max({reached_from(next), reached_without_design(), stated_});
        const std::size_t behind = std::max(next, start);
        // An experienced learner may begin at the beginning all the same, and goes on there.
        const bool began_at_start =
            std::any_of(units_.begin() + static_cast<std::ptrdiff_t>(start), units_.end(),
                        [&](const UnitDef& unit) { return completed_lessons(unit, completed_) > 0; });
        return {next_unit(began_at_start ? behind : next), rating(reached), behind};
    }

private:
    // On a length of 18, "advanced" starts at 12 and "intermediate" at 6. In a short bass course
    // "know_some_basics" starts at 2, from 2.25 rounded down.
    f64 stated_start(std::string_view experience) const {
        if (experience == "advanced") return std::floor(2 * length_ / 3);
        if (experience == "intermediate" || (experience == "intermediate_plus" && is_short_))
            return std::floor(length_ / 3);
        return experience == "know_some_basics" && is_short_ ? std::floor(length_ * 0.125) : 0;
    }

    // The top is reached one step before the end: on a length of 18, 17 gives 1800 and anything
    // beyond stays there, while 6 gives about 1218.
    f64 rating(f64 reached) const { return 900 + 900 * std::min(reached / std::max(length_ - 1, 1.0), 1.0); }

    // For a course without units this is 0, which is then no valid index.
    std::size_t last_unit() const { return std::max<std::size_t>(units_.size(), 1) - 1; }

    // Takes the first required unit that starts at or behind the stated level. The hair keeps a
    // start that rounding left just under the level from being passed over. When no unit starts
    // that late, it is the last one.
    std::size_t first_unit() const {
        for (std::size_t i = 0; i < units_.size(); ++i)
            if (!units_[i].optional && stretches_[i].start > stated_ - hair) return i;
        return last_unit();
    }

    /// The end of the completed units, and what was begun behind them. Units on the same stretch count once.
    f64 reached_from(std::size_t next) const {
        const f64 done = next == 0 ? 0 : stretches_[next - 1].end();
        std::map<f64, f64> credits;
        for (std::size_t i = next; i < units_.size(); ++i) {
            // What starts before the end of the furthest completed unit is already covered by done
            // and must not count again.
            if (stretches_[i].start <= done - hair) continue;
            // The start can serve as a key because units on one stretch compute it from the same
            // numbers and so get exactly the same value. Of their shares the largest counts: half
            // of a unit 0.75 wide adds 0.375.
            f64& credit = credits[stretches_[i].start];
            credit = std::max(credit, completed_share(units_[i], completed_) * stretches_[i].width);
        }
        f64 reached = done;
        for (const auto& [start, credit] : credits) reached += credit;
        return reached;
    }

    /// A learner of the older course has walked as far as the units that they completed in a row.
    f64 reached_without_design() const {
        f64 reached = 0;
        for (const UnitDef& unit : units_) {
            if (has_design(unit)) continue;
            // Each older unit counts 1 here, whatever its width. Three completed ones and then 2
            // of 8 lessons give 3.25; anything behind that first gap is left out.
            if (!is_completed(unit, completed_)) return reached + completed_share(unit, completed_);
            ++reached;
        }
        return reached;
    }

    std::size_t next_unit(std::size_t next) const {
        // A unit on the trail that was begun and left comes first.
        for (std::size_t i = 0; i < next; ++i)
            if (!units_[i].optional && completed_lessons(units_[i], completed_) > 0 &&
                !is_completed(units_[i], completed_))
                return i;

        // May run to the end when only optional units are left, hence the check before
        // units_[required] is read.
        std::size_t required = next;
        while (required < units_.size() && units_[required].optional) ++required;
        const bool has_required = required < units_.size();
        if (has_required && completed_lessons(units_[required], completed_) > 0) return required;
        // Someone who skipped ahead goes on where they are.
        for (std::size_t i = units_.size(); i-- > next;)
            if (completed_lessons(units_[i], completed_) >= 2 && (units_[i].optional || next > 0)) return i;
        return has_required ? required : last_unit();
    }

    const std::vector<UnitDef>& units_;
    const Completed& completed_;
    std::vector<Stretch> stretches_;
    bool is_short_{}; // a bass course that does not have all its phases yet
    f64 length_{}, stated_{};
};

} // namespace

// Reads the text as lines of a word and its value, where "instrument" and "phase" hold for the
// lines after them. Units before the first matching instrument line, or under another instrument,
// are dropped, as are lines without a space.
std::vector<TrailEntry> parse_trail(std::string_view text, InstrumentKind instrument) {
    std::vector<TrailEntry> trail;
    std::string_view phase;
    bool applies = false;
    for (const std::string_view line : split_trimmed(text, '\n')) {
        const auto parts = split_once(line, ' ');
        if (!parts) continue;
        const auto [word, rest] = *parts;
        if (word == "instrument") applies = rest == id(instrument);
        if (word == "phase") phase = rest;
        if (applies && (word == "unit" || word == "extra"))
            trail.push_back({std::string(phase), std::string(rest), word == "extra"});
    }
    return trail;
}

CourseManifest order_units_by_trail(const CourseManifest& current, const CourseManifest* older) {
    std::vector<const UnitDef*> pool;
    // The current units go in first, so a search by id or phase finds them before older ones of
    // the same id.
    for (const UnitDef& unit : current.units) pool.push_back(&unit);
    if (older)
        for (const UnitDef& unit : older->units) pool.push_back(&unit);
    const CourseManifest& named = older ? *older : current;
    CourseManifest course{named.schema_version, named.instrument, named.title, {}};

    const auto trail = parse_trail(embedded::text("trail.txt"), named.instrument);
    for (const TrailEntry& entry : trail) {
        const auto unit = std::ranges::find(pool, entry.unit_id, &UnitDef::id);
        // The trail may name units that neither course has; they leave no gap, since the numbers
        // are given out at the end.
        if (unit == pool.end()) continue;
        UnitDef& placed = course.units.emplace_back(**unit);
        placed.optional = entry.extra;
        const auto phase = std::ranges::find(pool, entry.phase, &UnitDef::phase_id);
        // When no unit belongs to the phase that the trail names, the unit keeps the phase it came
        // with.
        if (phase == pool.end()) continue;
        placed.phase_id = (*phase)->phase_id;
        placed.phase_title = (*phase)->phase_title;
        placed.phase_theme = (*phase)->phase_theme;
        placed.phase_story = (*phase)->phase_story;
    }
    // Units that the trail doesn't name follow at the end in pool order, with their own phase and
    // optional flag.
    for (const UnitDef* unit : pool)
        if (std::ranges::find(trail, unit->id, &TrailEntry::unit_id) == trail.end())
            course.units.push_back(*unit);

    // These views point into the ids of course.units, so no unit may be added from here on.
    std::vector<std::string_view> phases;
    for (u32 order = 1; UnitDef & unit : course.units) {
        unit.order = order++;
        auto phase = std::ranges::find(phases, unit.phase_id);
        if (phase == phases.end()) phase = phases.insert(phases.end(), unit.phase_id);
        // Phases are numbered from 1 by first appearance, so the units of one phase share a number
        // even when they don't stand together.
        unit.phase_order = static_cast<u32>(phase - phases.begin()) + 1;
    }
    return course;
}

TrailPosition trail_position(const CourseManifest& course, const Completed& completed_lessons,
                             std::string_view experience) {
    return TrailWalk(course, completed_lessons, experience).position();
}

// Null also for a lesson in the middle of a unit, an unknown one, and when only optional or empty
// units follow.
const LessonDef* next_on_trail(const CourseManifest& course, std::string_view lesson_id) {
    const auto ends_here = [&](const UnitDef& unit) {
        return !unit.lessons.empty() && unit.lessons.back().id == lesson_id;
    };
    const auto ended = std::ranges::find_if(course.units, ends_here);
    if (ended == course.units.end()) return nullptr;
    const auto next = std::find_if(ended + 1, course.units.end(), [](const UnitDef& unit) {
        return !unit.optional && !unit.lessons.empty();
    });
    return next == course.units.end() ? nullptr : &next->lessons.front();
}

bool has_design(const UnitDef& unit) {
    return std::ranges::any_of(unit.lessons,
                               [](const LessonDef& lesson) { return lesson.design.has_value(); });
}

// Earlier lessons may be missing, and a unit without lessons is never completed.
bool is_completed(const UnitDef& unit, const Completed& completed_lessons) {
    return !unit.lessons.empty() && completed_lessons.contains(unit.lessons.back().id);
}

} // namespace zorv
