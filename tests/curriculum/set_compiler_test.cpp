/*
 * Compiles short lesson texts and checks the notes, the band plan and the teaching data that come
 * out. Nearly all tests call compile_sample, which takes the music, then optional header lines and
 * an instrument, and gives the score together with the set and the lesson's definition. notes_of
 * picks one track out of the score, so the learner's notes and the rival's can be compared apart
 * from the others. Refusals go through compile_error or compile_unit and compare the whole
 * message. Ticks count 480 to a quarter, and the samples run at tempo 120 unless they say
 * otherwise.
 */
#include "curriculum/set_compiler.hpp"

#include "curriculum/lesson_sample.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Sounding {
    u64 start{}, duration{};
    // An unmarked note has velocity 76, so the expected notes name a velocity only where a marking
    // changes it.
    int key{}, velocity = 76;
    bool operator==(const Sounding&) const = default;
    // GoogleTest finds this function by the type of its argument and uses it to print readable
    // notes when a check fails.
    friend void PrintTo(const Sounding& s, std::ostream* out) {
        *out << s.start << "+" << s.duration << " key " << s.key << " velocity " << s.velocity;
    }
};

std::vector<Sounding> notes_of(const SongScore& score, std::string_view track) {
    std::vector<Sounding> notes;
    for (const NoteEvent& note : score.notes)
        if (score.tracks[note.track_idx].name == track)
            notes.push_back({note.start_tick, note.duration_ticks, note.pitch_midi, note.velocity});
    return notes;
}

// Swing stretches the first half of a beat and squeezes the second. At 0.75 the half falls on 360
// instead of 240. At 0.66 it falls on 316.8, rounded to 317, and a sixteenth at 360 moves to 398.
// Triplets and sextuplets keep their even grid, and so does a half beat that ends a 7/8 bar, as it
// has no second half to share with.
TEST(SetCompiler, PlacesNotesAsWritten) {
    struct Case {
        std::string_view what, line, header;
        std::vector<Sounding> notes;
        std::string_view options = "";
    };
    // A grace note takes its 60 ticks from before the beat, and the note before it keeps its full
    // length; at tick 0 there is no room, so it gets length 0. The mark ' halves a note and ! adds
    // 16 to the velocity, held at 127. The hairpin runs from 76 at tick 0 to 92 at 1440, so at 960
    // it has reached 76 + 16 * 2/3, rounded to 87.
    const Case cases[] = {
        {"a grace note before its beat", "C4 D4g E rh", "", {{0, 480, 60}, {420, 60, 62}, {480, 480, 64}}},
        {"a grace note before the piece", "D4g Ew", "", {{0, 0, 62}, {0, 1920, 64}}},
        {"a tie", "C4~ C rh", "", {{0, 960, 60}}},
        {"a tie that a rest breaks", "C4~ r C r", "", {{0, 480, 60}, {960, 480, 60}}},
        {"marks", "C4' D! E'! r", "", {{0, 240, 60}, {480, 480, 62, 92}, {960, 240, 64, 92}}},
        {"the loudest note", "(ff) C4!! r rh", "", {{0, 480, 60, 127}}},
        {"a hairpin",
         "(mf) (<) C4h D (f) E",
         "",
         {{0, 960, 60, 76}, {960, 480, 62, 87}, {1440, 480, 64, 92}}},
        {"swing",
         "C4e Ds Es Fe3 Ge3 Ae3 Be C5e r",
         "swing 0.75",
         {{0, 360, 60},
          {360, 60, 62},
          {420, 60, 64},
          {480, 160, 65},
          {640, 160, 67},
          {800, 160, 69},
          {960, 360, 71},
          {1320, 120, 72}}},
        {"swing with quick notes",
         "C4e Dt Et Fs Gh.",
         "swing 0.66",
         {{0, 317, 60}, {317, 41, 62}, {358, 40, 64}, {398, 82, 65}, {480, 1440, 67}}},
        {"sextuplets in swing",
         "C4s3 Ds3 Es3 Fs3 Gs3 As3 B4h.",
         "swing 0.66",
         {{0, 80, 60},
          {80, 80, 62},
          {160, 80, 64},
          {240, 80, 65},
          {320, 80, 67},
          {400, 80, 69},
          {480, 1440, 71}}},
        {"half a beat at the end of a bar in swing",
         "C4h. De",
         "swing 0.66",
         {{0, 1440, 60}, {1440, 240, 62}},
         "metre=7/8"},
    };
    // The options belong to the section's head, while header goes to the lesson, so the two are
    // handed over separately.
    for (const auto& [what, line, header, notes, options] : cases)
        EXPECT_EQ(notes_of(compile_sample(fmt::format("[A] 1 {}\nrh {}\nch C", options, line), header).score,
                           "Right hand"),
                  notes)
            << what;
}

TEST(SetCompiler, AnswersAnEchoWithItsCall) {
    // The learner rests during the call and plays it one bar later, in the bars written as -. The
    // x on beat 4 of the call therefore becomes a stop at 1920 + 1440 = 3360.
    const Sample sample = compile_sample("[A] 4 echo=1\ncall C4 D E x | - | G4w | -\nch C *4");
    EXPECT_THAT(notes_of(sample.score, "Right hand"),
                ElementsAre(Sounding{1920, 480, 60}, Sounding{2400, 480, 62}, Sounding{2880, 480, 64},
                            Sounding{5760, 1920, 67}));
    // Bars are counted from 0 here: the call in bar 0 is answered in bar 1, the one in bar 2 in
    // bar 3.
    EXPECT_THAT(sample.set.echoes, ElementsAre(design::EchoPair{0, 1, 1}, design::EchoPair{2, 3, 1}));
    EXPECT_THAT(sample.set.stops, ElementsAre(design::Stop{3360, 480}))
        << "the learner's stop, not the call's";
}

TEST(SetCompiler, PlansTheBand) {
    // The form line plays Intro, Verse and Intro again. The Intro fills 2 * 1920 = 3840 ticks and
    // the Verse, in 3/4, another 1440, so the second Intro begins at 5280. What a section says
    // about itself has to be moved by these amounts each time it is played.
    const Sample sample =
        compile_sample("[Intro] 2 ramp=1-1:60 dens=3\nrh C4w *2\nch C | C G/B\n"
                       "[Verse] 1 metre=3/4 drop=1\nrh C4h.\nch G/B\nsay 1: Go\nform Intro Verse Intro");
    const BackingSpec& plan = sample.set.backing;
    // The Verse opens at 3840 with the G/B that already sounds since 2880, so no new entry is
    // made. The chord comes back only after the C at 5280.
    EXPECT_THAT(plan.chords, ElementsAre(PlanChord{0, 0, PlanQuality::Major, {}, "C"},
                                         PlanChord{2880, 7, PlanQuality::Major, 11, "G/B"},
                                         PlanChord{5280, 0, PlanQuality::Major, {}, "C"},
                                         PlanChord{8160, 7, PlanQuality::Major, 11, "G/B"}));
    EXPECT_THAT(plan.metres, ElementsAre(PlanMetre{0, 4, 4}, PlanMetre{3840, 3, 4}, PlanMetre{5280, 4, 4}));
    EXPECT_THAT(compile_sample("[A] 1 metre=3/4\nrh C4h.\nch C").set.backing.metres, // and none but this
                ElementsAre(PlanMetre{0, 3, 4}));
    // The ramp brings bar 1 from 120 to 60 in four equal steps, one a beat, and the first beat
    // already has its share: 105. The 60 then lasts through bar 2 until the Verse returns to 120.
    EXPECT_THAT(std::vector(plan.tempo.begin(), plan.tempo.begin() + 5),
                ElementsAre(PlanTempo{0, 105}, PlanTempo{480, 90}, PlanTempo{960, 75}, PlanTempo{1440, 60},
                            PlanTempo{3840, 120}));
    // The end bar is exclusive, so each section starts at the number where the one before it
    // stops.
    EXPECT_THAT(plan.sections, ElementsAre(PlanSection{PlanSectionKind::Intro, 0, 2, "Intro", 3},
                                           PlanSection{PlanSectionKind::B, 2, 3, "Verse", 1},
                                           PlanSection{PlanSectionKind::Intro, 3, 5, "Intro", 3}));
    EXPECT_THAT(plan.drop_outs, ElementsAre(DropOut{2, 3}));
    EXPECT_THAT(sample.set.cues, ElementsAre(design::Cue{2, "Go", {}}));
    // The plan and the score each carry the tempo, ramps included, and must agree on the length of
    // the piece.
    EXPECT_DOUBLE_EQ(length_ms(sample.score, plan), sample.score.duration_ms);
}

TEST(SetCompiler, TheSeedOfALessonNeverChanges) {
    std::string text = unit_with("[A] 1\nrh C4w\nch C");
    // Gives the unit another id throughout the text. The loop ends because the new id does not
    // contain the old one.
    for (std::size_t at; (at = text.find("p8_u05")) != text.npos;) text.replace(at, 6, "p8_u01");
    const auto unit = compile_unit("u.qv", text);
    ASSERT_TRUE(unit);
    // A fixed number on purpose: a change in how seeds are made shows up here, even if it is the
    // same for all lessons.
    EXPECT_EQ(unit->def.lessons[0].design->variants[0].backing.seed, 301664931064U);
}

TEST(SetCompiler, TheRivalErrs) {
    struct Case {
        std::string_view what, head, line;
        std::vector<Sounding> notes;
    };
    // At tempo 120, 100 ms are 96 ticks. Rushing grows over the phrase, so halfway through two
    // bars the note comes 48 ticks early, at 1872. Dragging by 50 ms is strongest on beat 2, at
    // 528, and has halved by beat 3, at 984, while the notes still end on time. Ringing notes last
    // until the next one starts, or to the end of the section.
    const Case cases[] = {
        {"hurries through a phrase", "2 flaw=rush:100", "C4w | D4w", {{0, 1920, 60}, {1872, 1920, 62}}},
        {"drags behind the second beat",
         "2 flaw=drag:50",
         "C4 D E r | - ",
         {{0, 480, 60}, {528, 432, 62}, {984, 456, 64}}},
        {"lets notes ring",
         "2 flaw=ring",
         "C4e re D4e re rh | E4 r rh",
         {{0, 480, 60}, {480, 1440, 62}, {1920, 1920, 64}}},
        {"lets a whole chord ring", "2 flaw=ring", "[C4_E4]e re r rh | -", {{0, 3840, 60}, {0, 3840, 64}}},
        {"plays a grace note before the section",
         "2 flaw=rush:100",
         "C4g D4w | -",
         {{0, 0, 60}, {0, 1920, 62}}},
    };
    for (const auto& [what, head, line, notes] : cases)
        EXPECT_EQ(
            notes_of(compile_sample(fmt::format("[A] {}\nrival {}\nch C *2", head, line)).score, "Bramble"),
            notes)
            << what;

    // The same grace note one section later has room before it: it sounds from 1860, still within
    // section A, and the main note stays on the bar line.
    const Sample later = compile_sample("[A] 1\nrival -\nch C\n[B] 1 flaw=rush:100\nrival C4g D4w\nch C");
    EXPECT_THAT(notes_of(later.score, "Bramble"),
                ElementsAre(Sounding{1860, 60, 60}, Sounding{1920, 1920, 62}));
}

TEST(SetCompiler, ConcertsGrowTenser) {
    // Each later section copies A and changes only its part. The tension follows from the part
    // unless it is written, as the 9 is for the second section.
    const Sample sample = compile_sample("[A] 1 part=you\nrh C4w\nch C\n[B] = A part=bramble tension=9\n[C] "
                                         "= A part=together\n[D] = A part=finale\n",
                                         "activity concert");
    std::vector<int> tension;
    for (const auto& section : sample.set.sections) tension.push_back(section.tension);
    EXPECT_THAT(tension, ElementsAre(2, 9, 7, 10));
    EXPECT_EQ(sample.def.rival_bot_id, "bramble_badger");
}

TEST(SetCompiler, HoldsStrumsPedalsIdeasAndWords) {
    const Sample guitar =
        compile_sample("[A] 2\ngtr <Em>h.v x | <Em>w^{slow}\nch Em *2", "shape Em 022000", "guitar");
    // The third value is the spread of the strum in ticks, 18 by default and 72 with {slow}. The x
    // on beat 4 is recorded as a stop and not as a strum.
    EXPECT_THAT(guitar.set.strums, ElementsAre(design::Strum{0, design::StrumDirection::Down, 18},
                                               design::Strum{1920, design::StrumDirection::Up, 72}));
    EXPECT_THAT(guitar.set.stops, ElementsAre(design::Stop{1440, 480}));

    const Sample piano =
        compile_sample("[A] 2\nrh C4 D E F | -\nidea - | G4w\nped 2\nch C *2\nly one _ two\nfree 2-2: Sing",
                       "free_notes G Bb");
    // Two bars with two pedals each, a press and a release for each pedal, and this for both
    // hands: 2 * 2 * 2 * 2 = 16.
    EXPECT_EQ(piano.score.controls.size(), 16U) << "two pedals a bar for each hand";
    // The _ leaves the second note without a word, so "two" falls on the third.
    EXPECT_EQ(piano.score.notes[2].lyric, "two");
    ASSERT_EQ(piano.set.free_regions.size(), 1U);
    EXPECT_THAT(piano.set.free_regions[0].allowed_pcs, ElementsAre(7, 10));
    // The idea for the free bar is kept with the region as a suggestion, at its tick within the
    // piece, and adds no note to the score.
    EXPECT_THAT(piano.set.free_regions[0].idea, ElementsAre(design::IdeaNote{1920, 1920, 67, {}, {}}));
    EXPECT_THAT(notes_of(piano.score, "Idea"), IsEmpty());
}

TEST(SetCompiler, MovesTheHandWithACopy) {
    struct Case {
        std::string_view what, instrument, header, line;
        int by;
        std::vector<std::optional<u8>> fingers;
    };
    // The first two fingers belong to the line as written, the last two to its copy. Two steps up,
    // D and E still lie under the five keys of the hand, so fingers 2 and 3 take them; seven up, B
    // does not, and the whole hand moves and keeps 1 and 3. On the guitar, fret 2 moved down by 2
    // becomes an open string, which needs no finger.
    const Case cases[] = {
        {"all keys in reach", "piano", "hand rh C4 D4 E4 F4 G4", "rh C4h Dh", 2, {1, 2, 2, 3}},
        {"a new position", "piano", "hand rh C4 D4 E4 F4 G4", "rh C4h Eh", 7, {1, 3, 1, 3}},
        {"frets in reach", "guitar", "pos 2", "gtr 4/2h 4/4h", 1, {1, 3, 2, 4}},
        {"further up the neck", "guitar", "pos 2", "gtr 4/2h 4/4h", 5, {1, 3, 1, 3}},
        {"down to an open string", "guitar", "pos 2", "gtr 4/2h 4/4h", -2, {1, 3, {}, 1}},
    };
    for (const auto& [what, instrument, header, line, by, fingers] : cases) {
        const Sample sample =
            compile_sample(fmt::format("[A] 1\n{}\nch C\n[B] = A {:+}", line, by), header, instrument);
        std::vector<std::optional<u8>> found;
        for (const NoteEvent& note : sample.score.notes) found.push_back(note.finger);
        EXPECT_EQ(found, fingers) << what;
    }
    // The copy would need fret 2 + 21 = 23.
    const auto beyond = compile_unit("u.qv", unit_with("[A] 1\ngtr 4/2w\nch C\n[B] = A +21", "", "guitar"));
    EXPECT_EQ(beyond.error().message(), "u.qv:30: gtr: transposing by 21 goes above fret 22");
}

TEST(SetCompiler, TiesEachStringToItself) {
    // Fret 5 on string 5 and the open string 4 are the same key, 50. Two notes of 1920 ticks show
    // that each tie follows its string; matching by key could not tell them apart.
    const Sample sample = compile_sample("[A] 1\ngtr [5/5_4/0]h~ [5/5_4/0]h\nch D", "", "guitar");
    EXPECT_THAT(notes_of(sample.score, "Guitar"), ElementsAre(Sounding{0, 1920, 50}, Sounding{0, 1920, 50}));
}

TEST(SetCompiler, SingsOneWordAtAMoment) {
    const auto words = [](const Sample& sample) {
        std::vector<std::string> words;
        for (const NoteEvent& note : sample.score.notes)
            if (note.lyric) words.push_back(fmt::format("{} {}", note.start_tick, *note.lyric));
        return words;
    };
    // A strum puts several notes on the same tick, yet only one of them may carry the word.
    const Sample strummed =
        compile_sample("[A] 1\ngtr <Em>h <Em>h\nch Em\nly one two", "shape Em 022000 -23---", "guitar");
    EXPECT_THAT(words(strummed), ElementsAre("0 one", "960 two"));
    // The two words need two notes, so they go to the tune and not to the single note of the right
    // hand.
    const Sample accompanied = compile_sample("[A] 1\nrh C4w\ntune E4h Fh\nch C\nly one two");
    EXPECT_THAT(words(accompanied), ElementsAre("0 one", "960 two")) << "the right hand has too few notes";
}

TEST(SetCompiler, FreeBarsAtTheEndBelongToThePiece) {
    // The free bars 3 and 4 have no notes. They still count as measures, but the duration ends
    // with the last note, after two bars of 2000 ms.
    const Sample sample = compile_sample("[A] 4\nrh C4w | D4w | - | -\nch C *4\nfree 3-4: Sing");
    EXPECT_EQ(sample.score.measures.size(), 4U);
    EXPECT_DOUBLE_EQ(sample.score.duration_ms, 4000);
}

TEST(SetCompiler, RefusesMusicThatDoesNotFit) {
    EXPECT_EQ(compile_error("[A] 1\nrh C4w\nch . C"), "u.qv:7: the first bar needs a chord on beat 1");
    EXPECT_EQ(compile_error("[A] 1\nrh C4w\nch C\nly one two"),
              "u.qv:27: section [A] ly bar 1: 2 words for 1 notes");
    EXPECT_EQ(compile_error("[A] 1\nrh C4w\nch C\nfree 1: x"),
              "u.qv:27: section [A] rh has notes inside free bars 1-1");
    // Both tempos fit into a double, but the distance between them, 2e308, does not, so the ramp
    // would run into infinity.
    EXPECT_EQ(compile_error("[A] 1 tempo=1e308 ramp=1:-1e308\nrh C4w\nch C"),
              "u.qv:7: the tempo of p8_u05_l1 is beyond all numbers");
}

TEST(LessonCompiler, FillsTheRecords) {
    // The bare "set" line after the music opens a second variant of the lesson, whose file gets
    // the ending _s2.
    const auto unit =
        compile_unit("u.qv", unit_with("[A] 1\nrh C4w\nch C\nset", "spec bars | It needs room"));
    ASSERT_TRUE(unit) << unit.error().message();
    EXPECT_EQ(unit->def.order, 5U);
    EXPECT_EQ(unit->def.phase_id, "p8_phase_2");
    const LessonDef& lesson = unit->def.lessons.at(0);
    // Only the first bar in a tip line separates its title from the body; a later one is part of
    // the text.
    EXPECT_EQ(lesson.tip_body, "Two | Three");
    EXPECT_EQ(lesson.default_hand, "right");
    EXPECT_THAT(lesson.tags, ElementsAre("song", "drift", "original"));
    EXPECT_EQ(lesson.design->spec_note, "It needs room");
    EXPECT_EQ(lesson.design->variants.at(1).midi_rel_path, "curriculum_v8/midi/piano/p8_u05_l1_s2.mid");
}

} // namespace
} // namespace zorv
