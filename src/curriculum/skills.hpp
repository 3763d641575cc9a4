#pragma once
// The skills that lessons teach. Pieces made for a learner keep to those that they have.

#include "curriculum/records.hpp"
#include "curriculum/skill_set.hpp"

#include <optional>
#include <set>
#include <span>

namespace zorv {

/// In the order in which they are taught.
std::vector<std::string> skills_taught_by(InstrumentKind instrument, const std::set<std::string>& lesson_ids);

/// The id of the lesson in which a skill is new; empty for no skill of this instrument.
std::string_view lesson_that_teaches(InstrumentKind instrument, std::string_view skill);

/// What a learner who has come to this unit of the course knows, by its order; none when nothing needs to be
/// held back. `experience` as the learner stated it.
std::optional<std::vector<std::string>> learned_skills(const CourseManifest& course, u32 unit_order,
                                                       const std::set<std::string>& completed_lessons,
                                                       std::string_view experience);

/// What composed pieces may use for a learner with these skills; no skill at all is a limit, too.
SkillSet skill_set(InstrumentKind instrument, std::span<const std::string> names);
/// The same for a learner without such a list.
SkillSet skills_by_rating(InstrumentKind instrument, f64 rating);

} // namespace zorv
