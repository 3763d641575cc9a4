/*
 * Checks how trail text is parsed, where a learner stands on the trail, which lesson follows and
 * how two courses merge in trail order. The position tests run on the course built by course(),
 * whose lesson ids are the unit id plus a number from 1. trail_position turns completed lessons
 * and a stated experience into a unit index and a rating that starts at 900.
 */
#include "curriculum/trail.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

namespace zorv {
namespace {

using testing::ElementsAre;

UnitDef unit(std::string id, u32 phase, std::size_t lessons, bool optional = false) {
    UnitDef unit;
    unit.phase_id = "phase " + std::to_string(phase);
    unit.phase_order = phase;
    unit.optional = optional;
    for (std::size_t i = 1; i <= lessons; ++i) {
        LessonDef& lesson = unit.lessons.emplace_back();
        lesson.id = id + std::to_string(i);
        lesson.design.emplace();
    }
    // The id is moved only here because the loop above still builds the lesson ids from it.
    unit.id = std::move(id);
    return unit;
}

/// Two phases of three units on the trail; "x" lies beside "a", "y" beside "d".
CourseManifest course(InstrumentKind instrument = InstrumentKind::Piano) {
    return {6,
            instrument,
            "",
            {unit("a", 1, 4), unit("x", 1, 4, true), unit("b", 1, 4), unit("c", 1, 4), unit("d", 2, 4),
             unit("y", 2, 4, true), unit("e", 2, 4), unit("f", 2, 4)}};
}

TEST(Trail, ReadsOnlyTheInstrumentsOwnLines) {
    // The Windows line endings, the comment, the unknown word and the unit without an id must
    // leave no trace in the entries. A phase line holds across instrument lines, so b1 lands in
    // phase two although that was set in the piano part.
    constexpr std::string_view text =
        "phase start\r\ninstrument piano\r\nunit p1\r\n# unit p9\r\nphase two\r\nextra p2\r\n"
        "instrument bass\r\nunit b1\r\nword b2\r\nunit\r\n";
    EXPECT_THAT(parse_trail(text, InstrumentKind::Piano),
                ElementsAre(TrailEntry{"start", "p1", false}, TrailEntry{"two", "p2", true}));
    EXPECT_THAT(parse_trail(text, InstrumentKind::Bass), ElementsAre(TrailEntry{"two", "b1", false}));
}

TEST(Trail, PutsALearnerWhereTheyBelong) {
    struct Case {
        std::string_view what;
        std::set<std::string> completed;
        std::string_view experience, unit;
        f64 reached; // on a line of three for each phase
    };
    // One lesson is a quarter of a unit, so a1 and a2 reach 0.5, but a unit's last lesson stands
    // for the whole: a4 alone reaches 1. A stated experience keeps its rating while the unit
    // follows the lessons: advanced with a1 stays at 4 yet is placed at a.
    const Case cases[] = {
        {"a beginner", {}, "", "a", 0},
        {"an advanced player", {}, "advanced", "e", 4},
        {"intermediate", {}, "intermediate", "c", 2},
        {"some basics count on a short bass course only", {}, "know_some_basics", "a", 0},
        {"the first lessons", {"a1", "a2"}, "", "a", 0.5},
        {"an advanced player who begins where that is", {"e1"}, "advanced", "e", 4},
        {"an advanced player who begins at the beginning", {"a1"}, "advanced", "a", 4},
        {"a whole unit", {"a4"}, "", "b", 1},
        {"past the optional unit", {"a4", "b4", "c4"}, "", "d", 3},
        {"skipped ahead within an optional unit", {"y1", "y2"}, "", "y", 0.5},
        {"skipped ahead, but the next unit is begun", {"a1", "y1", "y2"}, "", "a", 0.75},
        {"left a unit unfinished", {"a4", "b1", "c4"}, "", "b", 3},
        {"all done", {"f4"}, "", "f", 6},
    };
    for (const auto& [what, completed, experience, unit, reached] : cases) {
        const CourseManifest piano = course();
        const TrailPosition position = trail_position(piano, completed, experience);
        EXPECT_EQ(piano.units[position.unit].id, unit) << what;
        // Five units reach the top: intermediate at 2 gives 900 + 900 * 2 / 5 = 1260, and all done
        // at 6 is capped at 1800.
        EXPECT_NEAR(position.rating, 900 + 900 * std::min(reached / 5, 1.0), 1e-9) << what;
    }
}

TEST(Trail, ALessonThatIsPassedLowersNothing) {
    const CourseManifest piano = course();
    std::vector<std::string> lessons;
    for (const UnitDef& unit : piano.units)
        for (const LessonDef& lesson : unit.lessons) lessons.push_back(lesson.id);
    // The fixed seed makes the shuffled orders repeatable, so a failure can be reproduced.
    std::mt19937 random(1);
    for (const std::string_view experience : {"", "intermediate", "advanced"})
        for (int learner = 0; learner < 200; ++learner) {
            std::ranges::shuffle(lessons, random);
            std::set<std::string> completed;
            TrailPosition before = trail_position(piano, completed, experience);
            for (const std::string& lesson : lessons) {
                completed.insert(lesson);
                const TrailPosition after = trail_position(piano, completed, experience);
                ASSERT_GE(after.rating, before.rating - 1e-9) << experience << " " << lesson;
                ASSERT_GE(after.behind, before.behind) << experience << " " << lesson;
                before = after;
            }
        }
}

TEST(Trail, AUnitsLastLessonLeadsOn) {
    const CourseManifest piano = course();
    // a4 passes over the optional x, while x4 comes back to the trail at b1.
    const std::pair<const char*, const char*> next[] = {
        {"a4", "b1"}, {"x4", "b1"}, {"c4", "d1"}, {"d4", "e1"}};
    for (const auto& [lesson, expected] : next)
        EXPECT_EQ(next_on_trail(piano, lesson)->id, expected) << lesson;
    for (const char* lesson : {"a3", "f4", "none"})
        EXPECT_EQ(next_on_trail(piano, lesson), nullptr) << lesson;
}

TEST(Trail, AShortBassCourseKeepsWhatWasStated) {
    const CourseManifest bass = course(InstrumentKind::Bass);
    // Here the scale is 17, not 5: know_some_basics gives 2/17, about 1005.9, and advanced gives
    // 12/17, about 1535.3, which the completed a1 does not lower.
    EXPECT_NEAR(trail_position(bass, {}, "know_some_basics").rating, 900 + 900 * 2.0 / 17, 1e-9);
    EXPECT_NEAR(trail_position(bass, {"a1"}, "advanced").rating, 900 + 900 * 12.0 / 17, 1e-9);
    // An empty course yields index 0, which then refers to no unit, so the units have to be
    // checked before indexing.
    EXPECT_EQ(trail_position({}, {}, "").unit, 0U);
}

TEST(Trail, MergesCoursesInTrailOrder) {
    CourseManifest current{6, InstrumentKind::Piano, "New", {unit("p8_u03", 2, 1), unit("p8_u01", 1, 1)}};
    current.units[0].phase_id = "p8_phase_2";
    current.units[1].phase_id = "p8_phase_1";
    current.units[1].phase_title = "First Light";
    CourseManifest older{
        6, InstrumentKind::Piano, "Old", {unit("p8_u02", 7, 1, true), unit("elsewhere", 9, 1)}};

    const CourseManifest merged = order_units_by_trail(current, &older);
    EXPECT_EQ(merged.title, "Old");
    std::vector<std::string> places;
    for (const UnitDef& unit : merged.units)
        places.push_back(unit.id + " " + std::to_string(unit.order) + "/" + std::to_string(unit.phase_order));
    // p8_u02 came with phase 7 and marked optional; the trail overrides both. A unit the trail
    // does not know, like elsewhere, goes to the end in a further phase.
    EXPECT_THAT(places, ElementsAre("p8_u02 1/1", "p8_u01 2/1", "p8_u03 3/2", "elsewhere 4/3"));
    EXPECT_FALSE(merged.units[0].optional);
    // Only p8_u01 was given this title; p8_u02 takes it over because the trail puts both in one
    // phase.
    EXPECT_EQ(merged.units[0].phase_title, "First Light");
    EXPECT_EQ(order_units_by_trail(current).title, "New");
}

} // namespace
} // namespace zorv
