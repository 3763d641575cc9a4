/*
 * Checks the reader of lesson and song texts, from whole units down to single notes and chord
 * names. Most tests take one correct unit, exchange a piece of it with replaced() and look at the
 * parsed result or the message. Notes are also read alone through read_item, which needs the
 * instrument's playing state and an octave. A refusal by the parser names the file and the line,
 * whereas read_item gives the bare reason.
 */
#include "curriculum/lesson_text.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

constexpr std::string_view unit_text = R"(unit p8_u01 piano
title First
about Start here.
tier Beginner I
color #3F7CAC
phase 1 | First Light | A hill | Morning.
lesson p8_u01_l1 "Two and Three"
activity song
sub Sub
purpose Purpose
different Different
arrange Arrange
success notes 80 250 Hit them all
new black fingers
review -
key C major
metre 4/4
tempo 66
tone felt
band drift 1
tip Title | Text
range rh C4 G4
ending Ending
composer Quillomere original
hook Hook
hand rh C4 D4 E4 F4 G4
# a comment
[A] 4
rh C4h Dh | E4 E E E | % *2
call - *4
ch C | G . C . | % *2
[B] = A
form A B A
)";

std::string replaced(std::string_view text, std::string_view from, std::string_view to) {
    std::string changed(text);
    // Only the first match is exchanged, so a piece that occurs more than once needs enough text
    // around it. An empty piece matches at the start, which lets lesson_with() return the text
    // unchanged.
    const std::size_t at = changed.find(from);
    EXPECT_NE(at, changed.npos) << from;
    return changed.replace(at, from.size(), to);
}

LessonSrc lesson_with(std::string_view from = "", std::string_view to = "") {
    const auto unit = parse_unit("u.qv", replaced(unit_text, from, to));
    EXPECT_TRUE(unit) << unit.error().message();
    return unit ? unit->lessons.at(0) : LessonSrc{};
}

TEST(LessonText, ReadsAUnit) {
    const auto unit = parse_unit("u.qv", unit_text);
    ASSERT_TRUE(unit) << unit.error().message();
    EXPECT_EQ(unit->id, "p8_u01");
    EXPECT_EQ(unit->fields.at("phase"), "1 | First Light | A hill | Morning.");
    ASSERT_EQ(unit->lessons.size(), 1U);
    const LessonSrc& lesson = unit->lessons.front();
    EXPECT_EQ(lesson.title, "Two and Three");
    EXPECT_EQ(lesson.line, 7U);
    EXPECT_EQ(lesson.skills_new, (std::vector<std::string>{"black", "fingers"}));
    EXPECT_TRUE(lesson.skills_review.empty());
    EXPECT_EQ(lesson.success, (SuccessCriterion{SuccessMetric::Notes, 80, 250, "Hit them all"}));
    // The text says nothing about the count-in, the waiting or the rival's tone, so these three
    // are what the reader fills in.
    EXPECT_EQ(lesson.count_in, 2);
    EXPECT_EQ(lesson.wait, WaitPolicy::Learn);
    EXPECT_EQ(lesson.rival_tone.program, 1);
    EXPECT_EQ(lesson.form, (std::vector<std::string>{"A", "B", "A"}));

    const Section& section = lesson.sets.at(0).at(0);
    const auto& bars = section.voices.at("rh");
    ASSERT_EQ(bars.size(), 4U);
    // Bar 4 is a copy of bar 2, so it starts with E4, key 64. Finger 3 comes from the "hand" line,
    // where E4 is the third key from the low end.
    EXPECT_EQ(bars[3].items[0].pitches[0], (Pitch{64, 3, {}, {}}));
    ASSERT_EQ(section.chords.size(), 4U);
    // Four signs share the bar, 480 ticks each, and a dot holds the chord before it. The C is the
    // third sign and so starts at 960, but it is the second entry, because dots make none.
    EXPECT_EQ(section.chords[3][1].offset, 960U);
}

TEST(LessonText, JoinsLinesAcrossCommentsAndBlankLines) {
    const auto unit =
        parse_unit("u.qv", replaced(unit_text, "title First", "title First \\\n# no\n\n steps"));
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->fields.at("title"), "First steps");
    EXPECT_EQ(unit->lessons[0].line, 10U);
}

TEST(LessonText, SaysWhereAndWhy) {
    struct Case {
        std::string_view from, to, message;
    };
    // The table keeps only views, so this string must live as long as the table does.
    const std::string tones =
        fmt::format("7: unknown tone 'Grand': {}, or a program from 0 to 127", known_tone_names());
    const Case cases[] = {
        {unit_text, "\n# only a comment\n", "1: empty file"},
        {"unit p8_u01 piano", "unit p8_u01 piano x",
         "1: the first line must be: unit <id> piano|guitar|bass"},
        {"p8_u01 piano", "p8_u01 Piano", "1: unknown instrument 'Piano'"},
        {"color #3F7CAC\nphase", "note", "5: unit header needs 'color'"},
        {"title First", "title", "2: expected: <key> <value>"},
        {"lesson p8_u01", "lesson p8_u02", "7: lesson id p8_u02_l1 does not belong to p8_u01"},
        {"\"Two and Three\"", "", "7: expected: lesson <id> \"Title\""},
        {"hook Hook", "hook", "25: 'hook' needs a value"},
        {"hook Hook\n", "", "7: lesson p8_u01_l1 needs 'hook'"},
        {"hook Hook", "hook Hook\nlevel 3", "26: unknown field 'level'"},
        {"hook Hook", "hook Hook\ntip a | b", "26: 'tip' is given twice"},
        {"hook Hook", "hook Hook\nowl.before x", "26: unknown field 'owl.before'"},
        {"hook Hook", "hook Hook\nriff.later x", "26: unknown story moment 'later'"},
        {"hook Hook", "hook Hook\ntuning drop_d", "26: unknown tuning 'drop_d'"},
        {"hook Hook", "hook Hook\nshape G 320003 32--4",
         "26: a shape needs one finger or '-' per string, e.g. 022000 -23---"},
        {"hook Hook", "hook Hook\nshape X 02m000", "26: bad fret 'm'"},
        {"hook Hook", "hook Hook\ncard A | b | keyboard | E",
         "26: card: the first note of a line needs an octave, e.g. Bb4"},
        {"hand rh C4 D4 E4 F4 G4", "hand rh C4 D4",
         "26: expected: hand rh|lh and five keys from low to high ('-' = skip)"},
        {"notes 80 250 Hit", "Notes 80 250 Hit",
         "7: expected: success <metric> <percent> <window ms or -> <text>"},
        {"activity song", "activity Song",
         "7: unknown activity 'Song' (known: discover rhythm_groove song echo riff etude duet chord_chart "
         "sight_read memory improvise create concert)"},
        {"C major", "Fb major", "7: bad key: write e.g. 'Gb major' or 'Eb minor'"},
        {"4/4", "4/3", "7: bad metre"},
        {"tempo 66", "tempo fast", "7: bad number for 'tempo'"},
        {"tempo 66", "tempo inf", "7: bad number for 'tempo'"},
        {"tempo 66", "tempo 66\nswing 62", "7: bad number for 'swing'"},
        {"tone felt", "tone Grand", tones},
        {"drift 1", "drift 6", "7: expected: band <style> <density 0-5>"},
        {"range rh C4 G4", "range rh C4", "22: expected: range rh Gb4 Eb5"},
        // the music
        {"C4h Dh |", "C4h Dh E |", "29: section [A] rh bar 1 beat 5: 'E' runs 1 beats past the bar line"},
        {"C4h Dh |", "C4e3 D |",
         "29: section [A] rh bar 1 beat 2.333333333333333: bar is 2.6666666666666665 beats short (has "
         "1.3333333333333333, needs 4)"},
        {"C4h Dh |", "C4hz D |", "29: section [A] rh bar 1 beat 1: unexpected 'z' in 'C4hz'"},
        {"rh C4h Dh |", "rh %|", "29: section [A] rh bar 1 beat 1: '%' has no bar before it on this line"},
        {"% *2\ncall", "% *x\ncall", "29: section [A] rh bar 3 beat 1: bad repeat count"},
        {"% *2\ncall", "% *3\ncall", "29: section [A] rh has 5 bars, the section has 4"},
        {"% *2\ncall", "%\ncall", "28: section [A] rh has 3 bars, the section has 4"},
        {"call - *4", "rh 4: C4w | Dw", "30: section [A] rh: no bars 4-5 to replace"},
        {"call - *4", "gtr 1/0w *4", "30: voice 'gtr' does not belong to this instrument"},
        {"call - *4", "bass 1/0w *4", "30: unknown line 'bass'"},
        {"call - *4", "say 5: x", "30: expected: say <bar>: <text>"},
        {"call - *4", "free 3-5: x", "30: expected: free 3-4: <goal>"},
        {"call - *4", "ped 1 2", "30: section [A] ped needs 1 or 4 marks (-, 1, 2, ~)"},
        {"ch C |", "ch C G C G C G C |", "31: section [A] ch bar 1: 7 chords do not divide the bar"},
        {"ch C |", "ch H |", "31: section [A] ch bar 1: unknown chord 'H'"},
        {"ch C | G . C . | % *2\n", "", "28: section [A] needs a 'ch' line"},
        {"ch C | G . C . | % *2", "ch C", "31: section [A] ch has 1 bars, the section has 4"},
        {"[A] 4", "[A 4", "28: missing ']'"},
        {"[A] 4", "[A] 0", "28: expected: [A] <bars>"},
        {"[A] 4", "[A] 4 dens=6", "28: bad value in 'dens=6'"},
        {"[A] 4", "[A] 4 drop=3-9", "28: bad value in 'drop=3-9'"},
        {"[A] 4", "[A] 4 tension=0", "28: expected tension=1..10"},
        {"[A] 4", "[A] 4 foo=1", "28: unknown section option 'foo'"},
        {"[A] 4", "[A] 4 echo=4",
         "28: section [A] echo=4 needs a call or rival line, no rh line, and a multiple of 8 bars"},
        {"[A] 4", "[A] 4 part=you", "7: part= belongs to concerts"},
        {"[B] = A", "[B] = A 8", "32: expected key=value, got '8'"},
        {"[B] = A", "[B] = A metre=3/4\nch C *4",
         "32: section [B] call has no bars (a copy in another metre needs new ones)"},
        {"[B] = A", "[B] = A metre=3/4\nrh C4h. *4\ncall - *4", "32: section [B] needs a 'ch' line"},
        {"[B] = A", "[B] = C", "32: section [C] is not defined above"},
        {"[B] = A", "[B] = A +64", "32: transposed out of range"},
        {"[B] = A", "[A] 4", "32: section [A] is defined twice"},
        {"form A B A", "form A", "7: section [B] is never used in the form"},
        {"form A B A", "form A B C", "7: form uses [C], which is not defined"},
        {"form A B A", "set\nrh C4w", "34: 'rh' must come after a [section]"},
        {"form A B A", "set\n[Z] 4", "34: section [Z] is not in set 1"},
    };
    for (const auto& [from, to, message] : cases) {
        const auto unit = parse_unit("u.qv", replaced(unit_text, from, to));
        // Comparing the start is enough: the file name, the line and the beginning of the reason
        // have to agree.
        EXPECT_THAT(unit ? "no error" : unit.error().message(),
                    testing::StartsWith("u.qv:" + std::string(message)))
            << from << " -> " << to;
    }
}

TEST(LessonText, ReadsTokens) {
    struct Case {
        std::string_view token;
        u64 duration;
        std::vector<u8> keys;
        std::vector<std::string_view> marks;
    };
    // A quarter is 480 ticks and the default length. A 3 after the octave or length takes two
    // thirds, so "C43" is 320 and "C4e3" is 160; a dot adds half, so "C4e." is 240 + 120. A grace
    // note takes no time. The octave belongs to the letter, not to the sounding key: Cb4 is 59,
    // below C4, and B#3 is 60. In the last row the tie "~" does not appear among the marks.
    const Case cases[] = {
        {"C4", 480, {60}, {}},
        {"C43", 320, {60}, {}},
        {"C4e.", 360, {60}, {}},
        {"C4e3", 160, {60}, {}},
        {"C4g", 0, {60}, {}},
        {"Cb4", 480, {59}, {}},
        {"B#3", 480, {60}, {}},
        {"rh", 960, {}, {}},
        {"[C4_E_G5]h", 960, {60, 64, 79}, {}},
        {"C4h.~'{pm}", 1440, {60}, {"staccato", "pm"}},
    };
    const PlayingState piano{InstrumentKind::Piano, default_tuning(InstrumentKind::Piano), 0, {}, {}, {}};
    for (const auto& [token, duration, keys, marks] : cases) {
        // A new octave for each token, so that none inherits it from the one before. Inside a
        // chord it carries on: the E in "[C4_E_G5]h" is E4.
        Octave octave;
        const auto item = read_item(piano, "rh", token, octave);
        ASSERT_TRUE(item) << token << ": " << item.error();
        EXPECT_EQ(item->duration, duration) << token;
        EXPECT_EQ(item->marks, marks) << token;
        std::vector<u8> read;
        for (const Pitch& pitch : item->pitches) read.push_back(pitch.midi);
        EXPECT_EQ(read, keys) << token;
    }
}

TEST(LessonText, ReadsFrettedNotesAndStrums) {
    // The 5 is the fret at which the hand lies, so fret 7 falls to finger 3.
    PlayingState guitar{InstrumentKind::Guitar, default_tuning(InstrumentKind::Guitar), 0, 5, {}, {}};
    // Each entry is a string, a fret and a finger, from the lowest string to the highest. Open
    // strings have no finger.
    guitar.shapes["Em"] = {{6, 0, {}}, {5, 2, 2}, {4, 2, 3}, {3, 0, {}}, {2, 0, {}}, {1, 0, {}}};
    const auto read = [&](std::string_view token) {
        Octave octave;
        return read_item(guitar, "gtr", token, octave);
    };
    // String 5 is key 45 when open, and 45 + 7 = 52. Open strings get no finger, wherever the hand
    // lies.
    EXPECT_EQ(read("5/7")->pitches[0], (Pitch{52, 3, 5, 7}));
    EXPECT_EQ(read("5/0")->pitches[0], (Pitch{45, {}, 5, 0}));
    const auto strum = read("<Em>v");
    ASSERT_TRUE(strum);
    EXPECT_EQ(strum->strum, design::StrumDirection::Down);
    EXPECT_EQ(strum->pitches.size(), 6U);
    EXPECT_EQ(strum->pitches[1], (Pitch{47, 2, 5, 2}));
    // The numbers after the colon select strings, so this strum keeps the three highest. A range
    // with none of the shape's strings is refused below.
    EXPECT_EQ(read("<Em:1-3>")->pitches.size(), 3U);

    EXPECT_EQ(read("E4").error(), "guitar notes are written string/fret, e.g. 6/3");
    EXPECT_EQ(read("7/0").error(), "no string 7 in this tuning");
    EXPECT_EQ(read("6/23").error(), "fret 23 is above 22");
    EXPECT_EQ(read("<Em:7-9>").error(), "no strings left in this strum");
    EXPECT_EQ(read("<Am>").error(), "shape 'Am' is not defined in this lesson");
    EXPECT_EQ(read("6/0{foo}").error(),
              "unknown mark 'foo' (known: pm ho po sl bu1 bu2 vib x harm roll let slow)");
    // The lambda refers to this state, so the change counts for the next read: an open string
    // raised by 200 lies far above key 127.
    guitar.capo = 200;
    EXPECT_EQ(read("1/0").error(), "note out of range");
}

TEST(LessonText, NumberedLinesReplaceBarsAndPlainLinesReplaceACopy) {
    // "rh 4:" changes one bar of the copied line, while a plain line such as "call" replaces all
    // of it. A second "call" line continues the first, so its D4 starts in bar 3.
    const LessonSrc lesson =
        lesson_with("[B] = A\n", "[B] = A +2\nrh 4: G4w\nlh - *4\ncall C4w *2\ncall D4w *2\n");
    const Section& copy = lesson.sets.at(0).at(1);
    // C4 is moved by 2 to key 62 and keeps finger 1.
    EXPECT_EQ(copy.voices.at("rh")[0].items[0].pitches[0], (Pitch{62, 1, {}, {}}))
        << "the hand has moved along";
    EXPECT_EQ(copy.voices.at("rh")[3].items.size(), 1U);
    // Still 62: the +2 applies to what was copied, not to lines written below it.
    EXPECT_EQ(copy.voices.at("call")[2].items[0].pitches[0].midi, 62);
    EXPECT_EQ(copy.chords[0][0].chord.text, "D");
}

TEST(LessonText, ASetIsACopyInWhichSectionsAreReplaced) {
    // What follows "set" belongs to the second set. The prompt stands before it and thus in
    // section B of the first.
    const LessonSrc lesson = lesson_with("form A B A", "say 1: Go\nset\n[B] 4\nrh G4w *4\nch G *4");
    ASSERT_EQ(lesson.sets.size(), 2U);
    EXPECT_EQ(lesson.sets[0][1].prompts.size(), 1U);
    // Section A is not written again after "set", so its four bars come from the first set.
    // Section B has its new G4, key 67.
    EXPECT_EQ(lesson.sets[1][0].voices.at("rh").size(), 4U);
    EXPECT_EQ(lesson.sets[1][1].voices.at("rh")[0].items[0].pitches[0].midi, 67);
}

TEST(LessonText, MovesChordNames) {
    struct Case {
        std::string_view chord;
        int by;
        std::string_view moved;
    };
    // The root and the bass after the slash move together, so Bb/D becomes B/Eb. C moved down by
    // one must go round to B.
    for (const auto& [chord, by, moved] : {Case{"F#m7", 2, "G#m7"},
                                           {"Bb", 2, "C"},
                                           {"Cm7b5", 2, "Dm7b5"},
                                           {"Bb/D", 1, "B/Eb"},
                                           {"E", -1, "D#"},
                                           {"C", -1, "B"}})
        EXPECT_EQ(transposed(*parse_chord(chord), by).text, moved);
    // A name is refused as a whole if its root, its quality or its bass is unknown. A small letter
    // is no root.
    for (const std::string_view refused : {"H7", "Cm11", "C/H", "cm", ""}) EXPECT_FALSE(parse_chord(refused));
}

TEST(LessonText, AChordsFamilyHasItsThird) {
    using enum PlanQuality;
    // Going through the whole enumeration means that a quality added later is tested too.
    for (const ChordQuality quality : enum_values<ChordQuality>) {
        ChordSymbol chord;
        chord.quality = quality;
        const PlanQuality family = chord.family();
        const bool is_minor =
            family == Minor || family == Minor7 || family == Diminished || family == HalfDiminished7;
        // Three semitones above the root is the minor third: the minor and diminished families
        // must have it, and the others must not.
        EXPECT_EQ(is_minor, chord.has_tone(3)) << chord_suffix(chord.quality);
    }
}

TEST(LessonText, ReadsSongsWithTheirDefaults) {
    // The unit's header and the lesson's first lines give way to those of a song. The extra spaces
    // around "piano" must do no harm.
    std::string text = replaced(unit_text, unit_text.substr(0, unit_text.find("sub Sub")),
                                "songs  piano \nsong s1 \"Ode\"\nlevel 2\ngenre Classical\n");
    // These lines are taken out so that the song gets its defaults: a success text made from the
    // percentage, and a count-in of one bar where a lesson has two.
    for (const std::string_view line :
         {"purpose Purpose\n", "success notes 80 250 Hit them all\n", "new black fingers\n"})
        text = replaced(text, line, "");
    const auto songs = parse_songs("s.qv", text);
    ASSERT_TRUE(songs) << songs.error().message();
    EXPECT_EQ(songs->songs.at(0).success.text, "80% of the notes.");
    EXPECT_EQ(songs->songs[0].count_in, 1);
    // A level out of range is reported at the line of the song, not at its own line.
    EXPECT_EQ(parse_songs("s.qv", replaced(text, "level 2", "level 6")).error().message(),
              "s.qv:2: song s1 needs 'level' 1-5");
    EXPECT_EQ(parse_songs("s.qv", "songs piano\nlevel 2").error().message(),
              "s.qv:1: expected: song <id> \"Title\"");
}

TEST(LessonText, AFileCutAfterAnyLineGivesAResultOrAMessage) {
    // The end moves by single characters, so the text also breaks off inside words, numbers and
    // brackets. Both the empty and the whole text are included.
    for (std::size_t end = 0; end <= unit_text.size(); ++end) {
        const auto unit = parse_unit("u.qv", unit_text.substr(0, end));
        EXPECT_TRUE(unit || unit.error().message().starts_with("u.qv:"));
    }
}

} // namespace
} // namespace zorv
