/*
 * Checks which lessons are open to a learner and which are credited from the older course.
 * course_unlocks gets a course, whose unit order serves as the trail, and a map from completed
 * lesson ids to crowns. The first tests use small handmade courses, while the last one compiles
 * the embedded unit files to prove that older lessons have an heir among the new ones.
 */
#include "curriculum/unlocks.hpp"

#include "curriculum/embedded.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/older_compiler.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

UnitDef unit(const std::string& id, std::initializer_list<std::string_view> lessons, bool optional = false) {
    UnitDef unit;
    unit.id = id;
    unit.optional = optional;
    for (const std::string_view lesson : lessons) {
        LessonDef& def = unit.lessons.emplace_back();
        def.id = fmt::format("{}_{}", id, lesson);
        // Ids such as p8_u02 and g8_u01 mark new units, whose lessons have a design; p_u1 has '_'
        // in that place and stays without one, as an older unit.
        if (id[1] == '8') def.design.emplace();
    }
    return unit;
}

const CourseManifest piano{6,
                           InstrumentKind::Piano,
                           "",
                           {unit("p_u1", {"l1", "con"}), unit("p8_u02", {"l1", "l3"}), unit("p8_u01", {"l1"}),
                            unit("p_u2", {"l1", "con"}, true), unit("p8_u03", {"l1", "l2"}),
                            unit("p8_u04", {"l1"}), unit("p_u14", {"l1", "con"})}};

TEST(Unlocks, FollowTheTrailAndTheOlderCourse) {
    struct Case {
        std::string_view what;
        CompletedLessons completed;
        std::vector<std::string> open;
    };
    const Case cases[] = {
        {"a newcomer", {}, {"p_u1_l1"}},
        {"the first older lesson opens its heir", {{"p_u1_l1", 0}}, {"p8_u01_l1", "p_u1_l1"}},
        {"the first older concert opens the new units up to the one behind p8_u01",
         {{"p_u1_con", 1}},
         {"p8_u01_l1", "p8_u02_l1", "p8_u02_l3", "p8_u03_l1", "p_u1_l1"}},
        {"optional units open with the one behind them",
         {{"p8_u01_l1", 1}},
         {"p8_u03_l1", "p_u1_l1", "p_u2_l1"}},
        {"a late concert opens all new units",
         {{"p_u14_con", 1}},
         {"p8_u01_l1", "p8_u02_l1", "p8_u03_l1", "p8_u04_l1", "p_u1_l1"}},
    };
    // The order counts too: the expected ids are in ascending order, where '8' sorts before '_',
    // so new lessons precede older ones.
    for (const auto& [what, completed, open] : cases)
        EXPECT_THAT(course_unlocks(piano, completed).lessons, testing::ElementsAreArray(open)) << what;

    const CourseManifest guitar{
        6, InstrumentKind::Guitar, "", {unit("g8_u01", {"l1"}), unit("g8_u02", {"l1"})}};
    EXPECT_THAT(course_unlocks(guitar, {{"p_u14_con", 1}}).lessons, ElementsAre("g8_u01_l1"))
        << "a pianist is no guitarist";
    EXPECT_THAT(course_unlocks({}, {{"p_u1_con", 1}}).lessons, IsEmpty());
}

TEST(Unlocks, CreditNewLessonsWithTheCrownOfTheOlder) {
    // A crown of 3 on the older lesson becomes 1 on its heir, while 0 stays 0.
    EXPECT_THAT(course_unlocks(piano, {{"p_u1_l1", 3}}).credited, ElementsAre(Pair("p8_u01_l1", 1)));
    EXPECT_THAT(course_unlocks(piano, {{"p_u1_l1", 0}}).credited, ElementsAre(Pair("p8_u01_l1", 0)));
}

TEST(Unlocks, EachOlderLessonHasAnHeirThatExists) {
    std::set<std::string> lessons;
    for (const embedded::File& file : embedded::files)
        if (file.path.starts_with("lessons/")) {
            const auto unit = compile_unit(file.name(), file.text);
            for (const LessonDef& lesson : unit->def.lessons) lessons.insert(lesson.id);
        }
    // The check needs the complete set of new ids, so it takes a second pass instead of one loop
    // over both kinds of file.
    for (const embedded::File& file : embedded::files) {
        if (!file.path.starts_with("older/") || file.name().starts_with("songs")) continue;
        const UnitDef older = compile_older_unit(file.name(), file.text)->def;
        // Units after the 13th are not required to have an heir.
        if (older.order > 13) continue;
        for (std::size_t i = 0; i < older.lessons.size(); ++i)
            EXPECT_TRUE(lessons.contains(successor(older, i).value_or(""))) << older.lessons[i].id;
        // The index one past the last lesson may be asked for and gives no successor.
        EXPECT_EQ(successor(older, older.lessons.size()), std::nullopt) << older.id;
    }
}

} // namespace
} // namespace zorv
