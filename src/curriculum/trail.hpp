#pragma once
// The trail: the order in which a learner walks through the units of an instrument, and where on it they
// stand.

#include "curriculum/records.hpp"

#include <set>
#include <string>
#include <vector>

namespace zorv {

struct TrailEntry {
    std::string phase, unit_id;
    bool extra{}; // an older unit that a newer one teaches better: open to play, but off the trail
    bool operator==(const TrailEntry&) const = default;
};
std::vector<TrailEntry> parse_trail(std::string_view text, InstrumentKind instrument);

/// One course in trail order from the current one and, when there is one, the older one of the same
/// instrument.
CourseManifest order_units_by_trail(const CourseManifest& current, const CourseManifest* older = nullptr);

struct TrailPosition {
    std::size_t unit{};   // index of the unit to start or to go on with
    f64 rating{};         // starting rating, 900 to 1800; no lesson that is passed lowers it
    std::size_t behind{}; // so many units lie behind the learner, played or known from before
};
/// `course` in trail order; `experience` as the learner stated it: "advanced", "intermediate",
/// "intermediate_plus", "know_some_basics", or anything else for a beginner.
TrailPosition trail_position(const CourseManifest& course, const std::set<std::string>& completed_lessons,
                             std::string_view experience);

/// When the lesson ends its unit: the first lesson of the next unit that everybody walks through. Else null.
const LessonDef* next_on_trail(const CourseManifest& course, std::string_view lesson_id);

bool has_design(const UnitDef& unit);
bool is_completed(const UnitDef& unit, const std::set<std::string>& completed_lessons);

} // namespace zorv
