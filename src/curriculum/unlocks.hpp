#pragma once
// Which lessons a learner finds open, and what their progress in the older courses is worth in the new ones.

#include "curriculum/records.hpp"

#include <map>
#include <set>

namespace zorv {

using CompletedLessons = std::map<std::string, i32>; // id, crown level

struct CourseUnlocks {
    std::set<std::string> lessons;      // to open; what was open before stays so
    std::map<std::string, u8> credited; // new lessons whose older ones were completed, and the crowns for it
};
/// `course` in trail order.
CourseUnlocks course_unlocks(const CourseManifest& course, const CompletedLessons& completed);

/// The new lesson that stands for a lesson of the older course; none for late units.
std::optional<std::string> successor(const UnitDef& older_unit, std::size_t lesson);

} // namespace zorv
