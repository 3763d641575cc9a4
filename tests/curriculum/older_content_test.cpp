/*
 * Checks the older courses from their text to the scores a player loads. One small unit,
 * unit_text, goes through compile_older_unit to test its notes, the fields settled for it, the
 * refusals and the way back from MIDI and MusicXML. The full courses go through
 * ensure_older_files, which writes them only when it has to and says whether it did. That choice
 * depends on the schema version in the course file, the stamp in built_from.txt and the presence
 * of files, so the tests tamper with these after a first write.
 */
#include "curriculum/older_content.hpp"

#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "curriculum/course.hpp"
#include "curriculum/older_compiler.hpp"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

using testing::ElementsAre;

// The two lessons differ on purpose: the first has a right hand, a sheet and a pedal, the second a
// left hand, an accompaniment in two voices and drums. Tests below replace exact words of this
// text and count its notes, so a change here reaches them too.
constexpr std::string_view unit_text = R"(unit p_u5 piano
title Scales
about One scale.
tier Elementary
color #0EA5E9
phase 2 | Harbor | harbor | The tide comes in.

lesson p_u5_l1 "Up the Scale"
kind lesson guided_play
sub a
purpose b
tip Thumb | Let it pass under.
card The thumb | It goes under. | piano_keys | C4 E4 | E4 F4
goal 75 90 35
tags scales Pop_Waltz elementary
composer Quillomere Pedagogy
key C major
metre 4/4
tempo 90
sheet yes
pedal 0 1920 2
[A] 2
rh (86) (mf) C4h~:1 Ch~ | C [D_F] (90) Eh

lesson p_u5_con "Concert"
kind concert boss_concert
sub c
purpose d
tip Calm | Breathe.
goal 80 180 80
tags concert
score The Concert
composer Quillomere Pedagogy
key C major
metre 4/4
tempo 100
track acc 2 48 Strings Accompaniment
drums simple_beat 1 70 March Percussion
[A] 1
lh r (p) C3 Ch
acc (52) (mf) r C3h.
acc2 (50) G3w
)";

using Sound = std::tuple<u64, u64, int, int, std::string>; // start, length, velocity, key, marking
// Drum notes are skipped by their channel, whatever hand they carry. A missing marking becomes an
// empty string, so one tuple can hold either case.
std::vector<Sound> sounds(const SongScore& score, Hand hand) {
    std::vector<Sound> found;
    for (const NoteEvent& note : score.notes)
        if (note.hand == hand && note.channel != percussion_channel)
            found.emplace_back(note.start_tick, note.duration_ticks, note.velocity, note.pitch_midi,
                               note.dynamic_marking.value_or(""));
    return found;
}

TEST(OlderLessons, SayEachNoteAndSettleTheRestThemselves) {
    const auto unit = compile_older_unit("p_u5.qv", unit_text);
    ASSERT_TRUE(unit) << unit.error().message();
    // The two tied halves and the quarter behind the bar line become one note: 960 + 960 + 480 =
    // 2400. The velocity 86 holds until (90) replaces it, while the marking mf stays on the first
    // note alone.
    EXPECT_THAT(sounds(unit->scores[0], Hand::Right),
                ElementsAre(Sound(0, 2400, 86, 60, "mf"), Sound(2400, 480, 86, 62, ""),
                            Sound(2400, 480, 86, 65, ""), Sound(2880, 960, 90, 64, "")));
    // The (p) leaves a marking but no velocity: without a number in parentheses both notes get 76.
    EXPECT_THAT(sounds(unit->scores[1], Hand::Left),
                ElementsAre(Sound(480, 480, 76, 48, "p"), Sound(960, 960, 76, 48, "")));
    // Notes are ordered by start, so the whole note of acc2 comes before the note of acc, which
    // waits for a quarter rest.
    EXPECT_THAT(sounds(unit->scores[1], Hand::Accompaniment),
                ElementsAre(Sound(0, 1920, 50, 55, ""), Sound(480, 1440, 52, 48, "")))
        << "a marking before a rest is lost with it";
    EXPECT_EQ(unit->scores[1].title, "The Concert");
    EXPECT_EQ(unit->scores[1].tracks.size(), 3U) << "a second voice shares the track of the first";

    const LessonDef &lesson = unit->def.lessons[0], &concert = unit->def.lessons[1];
    // None of these values stands in the text under its own name; they are settled from the rest
    // of the lesson, such as the tag Pop_Waltz.
    EXPECT_EQ(lesson.recommended_program, 2) << "waltz comes before pop";
    EXPECT_TRUE(lesson.requires_sustain);
    EXPECT_EQ(lesson.default_hand, "right");
    EXPECT_THAT(lesson.theory_cards.at(0).highlight_midis, ElementsAre(60, 64));
    EXPECT_THAT(lesson.theory_cards.at(0).preview_notes, ElementsAre(64, 65));
    EXPECT_EQ(concert.rival_bot_id, "clara_bot");
    // The text names no prerequisite. The concert gets the lesson written before it.
    EXPECT_THAT(concert.prerequisites, ElementsAre("p_u5_l1"));
}

TEST(OlderLessons, RefuseWhatTheyCannotMean) {
    // Each pair spoils one thing, among them a velocity above MIDI's 127, a hairpin, a missing
    // tempo, a goal with two numbers in place of three, a track line for the second voice, a
    // section option and a chord line.
    const std::pair<std::string_view, std::string_view> changes[] = {
        {"(86)", "(186)"},         {"(mf)", "(<)"},           {"tempo 90\n", ""},
        {"kind lesson", "kind x"}, {"goal 75 90", "goal 90"}, {"track acc 2 48", "track acc2 2 48"},
        {"[A] 2", "[A] 2 dens=1"}, {"acc (52)", "ch C\nacc"}, {"simple_beat", "bossa"},
    };
    for (const auto& [from, to] : changes) {
        std::string text(unit_text);
        // If the words to replace are no longer in unit_text, find gives npos and replace throws,
        // so an outdated pair cannot pass unnoticed.
        text.replace(text.find(from), from.size(), to);
        EXPECT_FALSE(compile_older_unit("p_u5.qv", text)) << to;
    }
}

class OlderFiles : public testing::Test {
protected:
    void SetUp() override { std::filesystem::remove_all(data); }
    void TearDown() override { std::filesystem::remove_all(data); }

    // True if files were written, false if they were left as they are. An error is reported and
    // gives false as well, so a test that expects one calls ensure_older_files itself.
    bool ensure() const {
        const auto written = ensure_older_files(data);
        EXPECT_TRUE(written) << written.error().message();
        return written && *written;
    }
    // Puts a course without units in place of the real one. An ofstream creates no folders, so
    // ensure has to run first; the same holds for set_stamp.
    void set_version(int version) const {
        std::ofstream(data / "curriculum/guitar_course.json") << fmt::format(
            R"({{"schema_version": {}, "instrument": "guitar", "title": "", "units": []}})", version);
    }
    void set_stamp(std::string_view stamp) const {
        std::ofstream(data / "curriculum/built_from.txt") << stamp;
    }

    const Path data = Path(testing::TempDir()) / fmt::format("older-{}", getpid());
};

TEST_F(OlderFiles, CanAllBePlayed) {
    EXPECT_TRUE(ensure());
    for (const InstrumentKind instrument : {InstrumentKind::Piano, InstrumentKind::Guitar}) {
        const auto course = load_older_course(data, instrument);
        ASSERT_TRUE(course) << course.error().message();
        // Begins empty for each instrument and runs on across its units. The first lesson of a
        // course thus has no prerequisite, and the first of a later unit needs the last of the
        // unit before.
        std::string previous;
        for (const UnitDef& unit : course->units)
            for (const LessonDef& lesson : unit.lessons) {
                const auto score = load_lesson_score(data, lesson);
                ASSERT_TRUE(score) << lesson.id << ": " << score.error().message();
                EXPECT_TRUE(std::ranges::any_of(score->notes, is_played)) << lesson.id;
                EXPECT_EQ(lesson.prerequisites.empty() ? "" : lesson.prerequisites.front(), previous);
                previous = lesson.id;
            }
    }
}

TEST_F(OlderFiles, AreWrittenAnewWhenTheProgramKnowsBetter) {
    // The first call fills an empty folder, the second finds nothing to do. Each later step starts
    // from the state the previous one left.
    EXPECT_TRUE(ensure());
    EXPECT_FALSE(ensure());
    set_stamp("6-0000000000000000");
    EXPECT_TRUE(ensure()) << "a lesson was corrected";
    set_stamp("6-0000000000000000");
    set_version(5);
    EXPECT_TRUE(ensure());
    std::filesystem::remove(data / "curriculum/built_from.txt");
    EXPECT_FALSE(ensure()) << "files of a version that wrote no stamp stay";
    // The stamp is still missing here, and that alone caused no write; the lost manifest does.
    std::filesystem::remove(data / "library/library_manifest.json");
    EXPECT_TRUE(ensure());
}

TEST_F(OlderFiles, AreWrittenAnewAfterABackupOrAnInterruptedUpdate) {
    EXPECT_TRUE(ensure());
    // The version in the course disagrees with the stamp, and both the older and the newer one are
    // replaced. A newer course stays only if its stamp is newer too, as in
    // OfANewerVersionAreNotTouched.
    for (const int version : {5, 7}) {
        set_version(version); // put back beside the stamp of today
        EXPECT_TRUE(ensure());
        EXPECT_TRUE(load_older_course(data, InstrumentKind::Guitar));
    }
    set_stamp("6-0000000000000000");
    // A plain file where a folder belongs makes the write fail. The old stamp is needed first, or
    // there would be a different reason to write.
    const Path blocked = data / "curriculum/midi/piano";
    std::filesystem::remove_all(blocked);
    std::ofstream(blocked) << "no folder";
    // Tests the result and not the bool inside it: a successful call that wrote nothing would not
    // satisfy this.
    EXPECT_FALSE(ensure_older_files(data));
    std::filesystem::remove(blocked);
    // The failed run must not have marked the files as current, or this call would write nothing.
    EXPECT_TRUE(ensure()) << "what was begun is ended";
}

TEST_F(OlderFiles, OfANewerVersionAreNotTouched) {
    EXPECT_TRUE(ensure());
    set_stamp("7-0000000000000000");
    set_version(7);
    EXPECT_FALSE(ensure());
    const auto course = load_older_course(data, InstrumentKind::Guitar);
    ASSERT_FALSE(course);
    EXPECT_EQ(course.error().message(),
              "Validation error: guitar_course.json schema_version 7 != expected 6");
}

/// What files cannot hold: strings and frets in MIDI, velocities in MusicXML.
TEST(OlderScores, ComeAsTheyWereWritten) {
    struct Written {
        const char* lesson;
        std::function<bool(const NoteEvent&)> has;
    };
    const Written cases[] = {
        {"g_u8_b4", [](const NoteEvent& note) { return note.string_num == 3 && note.fret == 8; }},
        {"p_u13_l3", [](const NoteEvent& note) { return note.velocity == 103; }},
    };
    for (const auto& [id, has] : cases) {
        LessonDef lesson;
        lesson.id = id;
        // Cuts at the last underscore, so g_u8_b4 belongs to unit g_u8.
        lesson.unit_id = lesson.id.substr(0, lesson.id.rfind('_'));
        lesson.instrument = id[0] == 'g' ? InstrumentKind::Guitar : InstrumentKind::Piano;
        // There is no such folder, so the score must come from the program itself and not from a
        // file.
        const auto score = load_older_score("no folder", lesson);
        ASSERT_TRUE(score) << score.error().message();
        EXPECT_TRUE(std::ranges::any_of(score->notes, has)) << id;
    }
}

TEST(OlderScores, GetTheirAccompanimentAndTheirPedalBack) {
    auto unit = compile_older_unit("p_u5.qv", unit_text);
    ASSERT_TRUE(unit) << unit.error().message();
    for (std::size_t i = 0; i < 2; ++i) {
        const LessonDef& lesson = unit->def.lessons[i];
        // The first lesson has a sheet and travels through both formats; the second is rebuilt
        // from MIDI alone.
        const auto midi = write_midi_bytes(unit->scores[i]);
        const auto sheet =
            lesson.musicxml_rel_path ? std::optional(write_musicxml_str(unit->scores[i])) : std::nullopt;
        const auto score = read_older_score(lesson, *midi, sheet);
        ASSERT_TRUE(score) << score.error().message();
        const auto is_pedal = [](const ControlEvent& control) {
            return std::holds_alternative<SustainPedal>(control);
        };
        // The line "pedal 0 1920 2" stands for two pedals, each with a press and a release, hence
        // four events.
        EXPECT_EQ(std::ranges::count_if(score->controls, is_pedal), i == 0 ? 4 : 0);
        // In the first lesson C, D, F and E are played. In the second only the two notes of the
        // left hand count, not the accompaniment or the drums.
        EXPECT_EQ(std::ranges::count_if(score->notes, is_played), i == 0 ? 4 : 2);
    }
}

} // namespace
} // namespace zorv
