#pragma once
// How far a learner has come on an instrument, by the course and by what they played lately.

#include "curriculum/records.hpp"
#include "curriculum/skills.hpp"
#include "db/error.hpp"
#include "db/records.hpp"
#include "progress/state.hpp"

namespace zorv {

/// A unit as it is shown, also where the course says less.
struct CoursePlace {
    u32 unit_number = 1;
    std::string unit_title;
    u32 phase_number = 1;
    std::string phase_title;
};
CoursePlace course_place(const CourseManifest& course, std::size_t unit);

struct CourseStanding {
    CoursePlace place; // to start or to go on with
    u64 completed_lessons{}, total_lessons{};
    f64 skill_mu{};    // 850 to 1900
    f64 recent_form{}; // -45 to 45: how far the last runs have moved it
    /// What composed pieces have to keep to; none when nothing needs to be held back.
    std::optional<std::vector<std::string>> learned_skills{};
};
DbResult<CourseStanding> course_standing(ProgressState& state, std::string_view account_id,
                                         InstrumentKind instrument);

/// Whether a rating was played for or assessed. The store gives everybody one.
bool is_known(const CompetitiveRating& rating);
/// The rating in matches. While it is unknown, it is what the course tells.
DbResult<f64> match_mu(ProgressState& state, const CompetitiveRating& rating);

} // namespace zorv
