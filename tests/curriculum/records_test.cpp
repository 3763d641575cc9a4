/*
 * Pins down how the course and song records look as JSON: which empty fields are written, which
 * are dropped, and what reading faulty text reports. The first test compares exact text, so the
 * order of the fields counts as well. The second sends filled records through writing and reading
 * and expects equal ones back. The third uses complaint to compare error messages word for word.
 */
#include "curriculum/records.hpp"

#include "base/json/json.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// An empty string means that the text was read, so accepted input is tested by expecting no
// complaint.
template <class T> std::string complaint(std::string_view text) {
    const auto value = json::parse<T>(text);
    return value ? "" : value.error().message;
}

TEST(CurriculumRecords, LeaveOutOnlyWhatMayBeAbsent) {
    // The chord has no separate bass note, and its key disappears instead of becoming null.
    EXPECT_EQ(json::compact(PlanChord{0, 7, PlanQuality::Major, {}, "G"}),
              R"({"tick":0,"root_pc":7,"quality":"major","symbol":"G"})");
    EXPECT_EQ(json::compact(design::Cue{3, "Go", {}}), R"({"bar":3,"text":"Go"})");
    EXPECT_EQ(json::compact(SuccessCriterion{SuccessMetric::BeatRival, 60, 0, ""}),
              R"({"metric":"beat_rival","target_pct":60,"window_ms":0,"text":""})");
    // Empty lists do stay, as [], and each fret position becomes an inner array.
    EXPECT_EQ(
        json::compact(TheoryCard{"", "", "", {60}, {{6, 3}}, {}}),
        R"({"title":"","body":"","diagram_kind":"","highlight_midis":[60],"highlight_frets":[[6,3]],"preview_notes":[]})");

    const std::string lesson = json::compact(LessonDef{});
    EXPECT_THAT(lesson, HasSubstr(R"("musicxml_rel_path":null)"));
    // These options are written as null when absent. The brace right after rival_bot_id shows that
    // nothing follows it, not even an empty design.
    EXPECT_THAT(lesson, HasSubstr(R"("recommended_program":null,"rival_bot_id":null})"));
    EXPECT_THAT(json::compact(LessonDesign{}), Not(HasSubstr("warmup_recall")));
    EXPECT_THAT(json::compact(UnitDef{}), Not(HasSubstr("optional")));
    EXPECT_THAT(json::compact(design::Variant{}), Not(HasSubstr(R"("marks":[],"sections")")));
    EXPECT_THAT(json::compact(BackingSpec{}), HasSubstr(R"("metres":[],"drop_outs":[])"));
    // The fields of base stand at the top level of the song, not in an object of their own.
    EXPECT_THAT(json::compact(SongEntry{}),
                StartsWith(R"({"id":"","title":"","composer":"","instrument":"piano","genre":"")"));
    EXPECT_THAT(json::compact(SongEntry{}), HasSubstr(R"("shop_cost_coins":null,"level":0)"));
}

TEST(CurriculumRecords, ReadBackAsTheyWereWritten) {
    UnitDef unit;
    unit.optional = true;
    LessonDef& lesson = unit.lessons.emplace_back();
    lesson.design.emplace();
    lesson.design->warmup_recall = Recall{"b8_u01_l4", 0, 4};
    design::Variant& set = lesson.design->variants.emplace_back();
    // Has no exact binary form, so the text must carry enough digits to give the same float again.
    set.backing.swing_ratio = 0.66F;
    // The idea note lacks its fourth value but has a fifth, so the gap must survive for the 5 to
    // stay in its place.
    set.free_regions.push_back({0, 2, {4, 7}, "Sing", {{7680, 480, 40, {}, 5}}});
    set.sections.push_back({"Duel2", design::ConcertPart::Finale, 7, 22, 24});
    // Copies the unit, so whatever is set through lesson and set has to be set before this line.
    const CourseManifest course{6, InstrumentKind::Bass, "T", {unit}};
    EXPECT_EQ(*json::parse<CourseManifest>(json::pretty(course)), course);

    SongEntry song;
    song.base.id = "s8_p_ode";
    song.version_of = "s8_p_x";
    EXPECT_EQ(*json::parse<SongEntry>(json::compact(song)), song);
}

TEST(CurriculumRecords, SayWhatIsMissing) {
    EXPECT_EQ(complaint<TheoryCard>("{}"), "");
    EXPECT_EQ(complaint<UnitDef>(R"({"id":"u","order":1,"title":"","description":""})"),
              "missing field `skill_tier`");
    // The length reported is not the array's own but the index of the first absent element that
    // has no default. In the SuccessCriterion below two values are given; window_ms at index 2 may
    // be absent, text at index 3 may not, so the message says 3.
    EXPECT_EQ(complaint<UnitDef>(R"(["u",1,"","","",""])"),
              "invalid length 11, expected struct UnitDef with 14 elements");
    EXPECT_EQ(complaint<LessonDef>(R"(["l","u",1,"","","lesson"])"),
              "invalid length 8, expected struct LessonDef with 27 elements");
    EXPECT_EQ(complaint<SuccessCriterion>(R"(["notes",80])"),
              "invalid length 3, expected struct SuccessCriterion with 4 elements");
    EXPECT_EQ(complaint<PlanChord>(R"([0,7,"major"])"),
              "invalid length 4, expected struct PlanChord with 5 elements");
    EXPECT_EQ(complaint<design::Cue>("[0]"), "invalid length 1, expected struct Cue with 3 elements");
    EXPECT_EQ(complaint<design::IdeaNote>("[7680,480,40,null,5]"), "");
    EXPECT_EQ(complaint<design::Strum>(R"({"tick":0,"direction":"Down"})"),
              "unknown variant `Down`, expected `down` or `up`");
    // Unlike the records above, a song cannot be given as a list of values by position.
    EXPECT_EQ(complaint<SongEntry>("[]"), "invalid type: sequence, expected struct SongEntry");
    EXPECT_EQ(complaint<IdMapping>(R"({"old_id":"a","decision":"retire","reason":""})"), "");
}

} // namespace
} // namespace zorv
