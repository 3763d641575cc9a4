/*
 * Checks which skills are derived from a course's lesson names, and from a rating, with each
 * instrument reading the names in its own way.
 */
#include "curriculum/skills.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

TEST(SkillSet, ComesFromTheNamesOfTheCourse) {
    using enum Skill;
    using Names = std::vector<std::string>;
    const auto piano = InstrumentKind::Piano, guitar = InstrumentKind::Guitar, bass = InstrumentKind::Bass;
    // Without names the piano still yields WhiteKeys, but "black" without any white-key lesson
    // yields nothing; cpos_rh and keyD bring WhiteKeys back.
    EXPECT_EQ(skill_set(piano, Names{}), SkillSet{WhiteKeys});
    EXPECT_EQ(skill_set(piano, Names{"black", "fingers"}), SkillSet{}) << "black keys only";
    EXPECT_EQ(skill_set(piano, Names{"black", "cpos_rh", "keyD"}), (SkillSet{WhiteKeys, MoreKeys}));
    EXPECT_EQ(skill_set(guitar, Names{}), SkillSet{});
    EXPECT_EQ(skill_set(guitar, Names{"treble", "em", "c"}),
              (SkillSet{Fretted, Skips, ChordEm, MinorKeys, ChordC}));
    EXPECT_EQ(skill_set(bass, Names{"sync", "push"}), SkillSet{Syncopation})
        << "each course has its own words";
    EXPECT_EQ(skills_by_rating(guitar, 1000), (SkillSet{Fretted, Skips, LowStrings}));
}

} // namespace
} // namespace zorv
