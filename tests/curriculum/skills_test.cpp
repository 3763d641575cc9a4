/*
 * Checks which skill words count as learned before a given unit. Courses built by course_of go to
 * learned_skills with a unit order, the completed lesson ids and a stated experience. The answer
 * is an optional list: an empty list means that nothing is learned yet, while no value means that
 * no limit applies.
 */
#include "curriculum/skills.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::Optional;

// Numbers the units from 1 and gives each lesson a design, which a test can reset to turn it into
// a lesson of the older kind.
CourseManifest course_of(std::vector<std::vector<std::string>> units) {
    CourseManifest course;
    for (const auto& lessons : units) {
        UnitDef& unit = course.units.emplace_back();
        unit.order = static_cast<u32>(course.units.size());
        for (const std::string& id : lessons) {
            unit.lessons.emplace_back().id = id;
            unit.lessons.back().design.emplace();
        }
    }
    return course;
}

TEST(LearnedSkills, ComeFromEarlierUnitsAndCompletedLessons) {
    const CourseManifest course =
        course_of({{"p8_u01_l2", "p8_u01_l3"}, {"p8_u02_l2"}, {"p8_u02_l1", "p8_u02_l3"}});
    const auto learned = [&](u32 unit, std::set<std::string> completed, std::string_view experience = "") {
        return learned_skills(course, unit, completed, experience);
    };
    EXPECT_THAT(learned(0, {}), Optional(ElementsAre()));
    // Only units before the given one count: for unit 3 these are units 1 and 2, so land and
    // cpos_rh from p8_u02_l1 in unit 3 are missing.
    EXPECT_THAT(learned(3, {}), Optional(ElementsAre("pulse", "qh", "steps")));
    EXPECT_THAT(learned(1, {"p8_u02_l1"}), Optional(ElementsAre("land", "cpos_rh")));
    // p_u2_rg is in no unit of this course, yet its completion counts.
    EXPECT_THAT(learned(1, {"p_u2_rg"}), Optional(ElementsAre("cpos_lh", "bassclef", "three4")));
}

TEST(LearnedSkills, OlderUnitsOnTheTrailCountForWhatTheyTeach) {
    CourseManifest course = course_of({{"p8_u08_l4"}, {"p_u7_l1", "p_u7_con"}, {"p8_u09_l1"}, {"p_u14_l1"}});
    for (const std::size_t older : {1, 3})
        for (LessonDef& lesson : course.units[older].lessons) lesson.design.reset();
    EXPECT_THAT(learned_skills(course, 2, {}, ""), Optional(ElementsAre("keyG")));
    EXPECT_THAT(learned_skills(course, 2, {"p_u7_l1"}, ""),
                Optional(ElementsAre("minor5", "keyG", "harmmin")));
    // The list does not follow the course: minor5 precedes keyG, though keyG comes from the first
    // unit.
    EXPECT_THAT(learned_skills(course, 4, {}, ""),
                Optional(ElementsAre("minor5", "keyG", "sync", "harmmin")));
    course.instrument = InstrumentKind::Guitar;
    EXPECT_THAT(skills_taught_by(InstrumentKind::Guitar, {"p_u4_l1", "g_u8_l1"}),
                ElementsAre("pent0", "blues12", "box1"));
}

TEST(LearnedSkills, HaveNoLimitForThoseWhoKnowMore) {
    const CourseManifest course = course_of({{"p8_u01_l2"}, {"p8_u02_l2"}});
    EXPECT_FALSE(learned_skills(course, 1, {}, "advanced"));
    EXPECT_FALSE(learned_skills(course, 1, {"p8_u01_l2", "p8_u02_l2"}, "beginner"));
    EXPECT_FALSE(learned_skills(course, 3, {}, "beginner")) << "behind the last unit";
    EXPECT_FALSE(learned_skills(course_of({{"other"}}), 1, {}, "beginner"))
        << "a course without known skills";
}

} // namespace
} // namespace zorv
