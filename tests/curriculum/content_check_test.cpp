// That the faults of lessons are found. That the program's own have none is qvcheck's business.

#include "curriculum/content_check.hpp"
#include "lesson_sample.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::HasSubstr;

/// The sample is the lesson in which both hands play together for the first time.
std::string faults_of(std::string_view music, std::string_view header, std::string_view instrument) {
    // The music passes through the parser and the compiler before the check, so a case must be
    // valid in both to reach check_lesson. EXPECT is used because ASSERT can't leave a function
    // that returns a value. The empty string after a failure looks like "no faults", but the test
    // has failed by then.
    const auto unit = parse_unit("u.qv", unit_with(music, header, instrument));
    EXPECT_TRUE(unit) << unit.error().message();
    if (!unit) return {};
    const auto compiled = compile_lesson(*unit, unit->lessons.front(), 1, {});
    EXPECT_TRUE(compiled) << compiled.error().message();
    if (!compiled) return {};
    std::string all;
    // unit_with writes "band drift 1", so this name has to be in the list.
    const std::string bands[] = {"drift"};
    for (const ContentFault& fault : check_lesson(*unit, unit->lessons.front(), *compiled, bands))
        all += fault.text + "\n";
    return all;
}

TEST(ContentCheck, FindsWhatATeacherWould) {
    struct Case {
        std::string_view instrument, music, fault;
    };
    // An empty fault means that the music must pass. Several rows stand in pairs on both sides of
    // a limit: C3 to D4 is 14 semitones and passes, C3 to E4 is 16 and doesn't; frets 1 to 4 pass,
    // 1 to 5 don't. In the last row three beats of rest stand before a single quarter, hence
    // "pickup 1".
    const Case cases[] = {
        {"piano", "rh C4h:1 Dh:2\nlh [C3:5_G:1]w", ""},
        {"piano", "rh C4.:1 De:2 Eh:3\nlh C3w:5", "a dotted quarter comes only in p8_u07_l3"},
        {"piano", "rh C4e:1 D:2 Ee:3 Fh:4\nlh C3w:5", "a syncopation comes only in p8_u09_l1"},
        {"piano", "rh C4h:1 F#h:4\nlh C3w:5", "black and white keys comes only in p8_u06_l1"},
        {"piano", "rh C4w:1", "teaches both hands at once and never asks for it"},
        {"piano", "rh C4w:1\nlh [C3:5_D4:1]w", ""},
        {"piano", "rh C4w:1\nlh [C3:5_E4:1]w", "one hand holds C3 and E4"},
        {"piano", "rh [C4:1_E:2]w\nrh2 F5w:5\nlh C3w:5", "one hand holds C4 and F5"},
        {"guitar", "gtr [6/1:1_3/4:4]w", ""},
        {"guitar", "gtr [6/1:1_3/5:4]w", "one hand on frets 1 to 5"},
        {"guitar", "gtr [5/2:1_4/3:1]w", "finger 1 on two frets at once"},
        {"guitar", "gtr 5/0w\ngtr2 rh 5/2h:2", "two notes at once on string 5"},
        {"guitar", "gtr 2/1h:1 3/2h:2{ho}", "{ho} joins two notes of one string"},
        {"piano", "rh [C4:3_E:1]w\nlh C3w:5", "finger 3 lies across finger 1"},
        {"piano", "rh C4h:3 Dh:2\nlh [C3:5_G:1]w", "finger 3 lies across finger 2"},
        {"piano", "rh (p) (<) C4h:1 (p) Dh:2\nlh [C3:5_G:1]w", "write the louder level"},
        {"piano", "rh (p) (<) C4h:1 (>) Dh:2\nlh [C3:5_G:1]w", "the hairpin leads nowhere"},
        {"piano", "rh rh. C4:1\nlh rh. C3:5", "the piece begins with an upbeat: pickup 1"},
    };
    for (const Case& c : cases) {
        const bool is_piano = c.instrument == "piano";
        // unit_with gives a range for the right hand or the guitar only, so the left hand's is
        // added for the piano.
        const std::string found = faults_of(fmt::format("[A] 1\n{}\nch C", c.music),
                                            is_piano ? "range lh C2 C6\n" : "", c.instrument);
        // Music without a fault must yield no text at all. Otherwise a part of the text is enough,
        // since one piece of music may have several faults.
        if (c.fault.empty())
            EXPECT_EQ(found, "") << c.music;
        else
            EXPECT_THAT(found, HasSubstr(c.fault)) << c.music;
    }
}

TEST(ContentCheck, FindsWhatNobodyCanMean) {
    struct Case {
        std::string_view header, options, fault;
    };
    // The parser and the compiler accept all of these, so it falls to the check to report them.
    // The music is the row that passes in the test above, which leaves the header line or the
    // section option as the cause.
    const Case cases[] = {
        {"tempo 8", "", "tempo 8: between 30 and 240"},
        {"count 40", "", "count 40"},
        {"pickup 9", "", "begins on the first beat: no pickup"},
        {"range flute C4 C5", "", "range flute"},
        {"card A | b | circle | E4", "", "unknown diagram 'circle' (known: keyboard"},
        {"", " kind=z", "kind=z"},
        {"", " tempo=300", "tempo 300"},
        {"", " flaw=rush:200", "needs a rival line"},
        {"", " tension=3", "belongs to concerts"},
    };
    for (const Case& c : cases)
        EXPECT_THAT(faults_of(fmt::format("[A] 1{}\nrh C4h:1 Dh:2\nlh [C3:5_G:1]w\nch C", c.options),
                              fmt::format("range lh C2 C6\n{}\n", c.header), "piano"),
                    HasSubstr(c.fault));
}

TEST(ContentCheck, KnowsAPhraseAgainInAnotherKey) {
    const auto phrases = [](std::string_view music) {
        const Sample sample = compile_sample(music);
        return tune_facts(sample.score, sample.set).phrases;
    };
    const auto tune = phrases("[A] 4\nrh C4 D E C | C D E C | E F Gh | E F Gh\nch C *4");
    ASSERT_EQ(tune.size(), 1U);
    // The steps are the same a fourth higher: C D E C and F G A F both go +2, +2, -4. The next
    // line changes just the last bar, and that must be enough to tell the tunes apart.
    EXPECT_EQ(tune, phrases("[A] 4\nrh F4 G A F | F G A F | A Bb C5h | A4 Bb C5h\nch F *4"));
    EXPECT_NE(tune, phrases("[A] 4\nrh C4 D E C | C D E C | E F Gh | E D Ch\nch C *4"));
}

} // namespace
} // namespace zorv
