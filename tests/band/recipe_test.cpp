/*
 * Checks how the line-based recipe text becomes styles with grooves and lanes, and how mistakes in
 * it are reported. A header starts a style, "~" starts its next groove, a bracketed beat count
 * applies to the lanes after it, and each other line is a lane. Parsing goes on after a fault, so
 * one error text can list several, each with file name and line number.
 */
#include "band/recipe.hpp"

#include <gmock/gmock.h>

using namespace zorv::band;
using testing::AllOf, testing::EndsWith, testing::HasSubstr, testing::StartsWith;

// The text also holds what the parser must forgive: a comment, Windows line ends, surplus brackets
// and no line end at the close.
TEST(Recipes, BecomeStyles) {
    const auto styles = parse_backing_recipes("# a comment\r\n"
                                              "= two beats=2 sw8=64 late=8 end=tag fill=hand crash\r\n"
                                              "k@1%70 : x. .x | X. .g\r\n"
                                              "p:warm_pad/open/h@2\r\n"
                                              "[3]]]\r\n"
                                              "h@0 : xo xx x.x\r\n"
                                              "~\r\n"
                                              "c:strings/h/shell/guide/l@4 : x-- 1.8\r\n"
                                              "= bare end=none fill=none");
    ASSERT_TRUE(styles) << styles.error();
    ASSERT_EQ(styles->size(), 2u);
    const Style& two = styles->front();
    EXPECT_EQ(two.sw8, 0.64);
    EXPECT_EQ(two.late_ms, 8);
    EXPECT_EQ(two.ending, Ending::Tag);
    EXPECT_EQ(two.fill, FillKind::Hand);
    EXPECT_TRUE(two.crash);
    ASSERT_EQ(two.grooves.size(), 2u);
    const Groove& groove = two.grooves[0];
    ASSERT_EQ(groove.size(), 3u);
    EXPECT_EQ(groove[0].drum_key, 36);
    EXPECT_FLOAT_EQ(groove[0].volume, 0.7f);
    // A bar sign divides the pattern into bars and a space divides a bar into beats, so this lane
    // has two bars of two beats.
    EXPECT_EQ(groove[0].bars, (std::vector<PatternBar>{{"x.", ".x"}, {"X.", ".g"}}));
    EXPECT_EQ(groove[1].instrument, find_instrument("warm_pad"));
    EXPECT_EQ(groove[1].voicing, Voicing::Open);
    EXPECT_EQ(groove[1].reg, Register::High);
    EXPECT_EQ(groove[2].section_beats, 3u);
    // The beat count ends with its groove: after "~" the lanes have none again.
    EXPECT_EQ(two.grooves[1][0].section_beats, std::nullopt);
    EXPECT_EQ(two.grooves[1][0].voicing, Voicing::Shell);
    // The lane names h and later l, and the later register wins.
    EXPECT_EQ(two.grooves[1][0].reg, Register::Low);
    // A style without lanes still has one groove, an empty one, so the first groove can be read
    // without a check.
    ASSERT_EQ(styles->back().grooves.size(), 1u);
    EXPECT_TRUE(styles->back().grooves.front().empty());
}

TEST(Recipes, TellEveryFault) {
    const std::pair<const char*, const char*> faults[] = {
        {"=anthem", "no density level"},
        {"= ", "no density level"}, // trimmed, it is no header any more
        {"= a sw8=x", "bad number in sw8=x"},
        {"= a end=bang", "unknown ending bang (known: none ring button fade tag)"},
        {"= a fill=", "unknown fill "},
        {"= a loud", "unknown setting loud"},
        {"[]", "bad beat count"},
        {"[-1]", "bad beat count"},
        {"kk@1 : x...", "unknown drum kk (known: k sk bd"},
        {"q:strings@1 : x", "unknown role q"},
        {"b:bass@1 : 1...", "unknown instrument bass"},
        {"k%70@1 : x...", "no density level"},
        {"k@1%loud : x...", "bad volume"},
        {"k@256 : x...", "bad density level"},
        {"c:strings/wide/m@1 : x...", "unknown option wide"},
        {"b:electric_bass@1 : 4...", "symbol '4' not allowed here"},
        {"s@1 : xxox", "symbol 'o' not allowed here"},
        {"k@1 : x..é", "symbol 'é' not allowed here"},
        {"k@1 : x.... ....", "a beat has an unsupported number of steps"},
        {"k@1 : x... .... | x...", "bars differ in length"},
        {"p:warm_pad/open/m@1 : x...", "pattern missing or not allowed"},
        {"b:electric_bass@1", "pattern missing or not allowed"},
    };
    for (const auto& [line, fault] : faults) {
        const auto styles = parse_backing_recipes("= first end=ring\n" + std::string(line), "rock.txt");
        ASSERT_FALSE(styles) << line;
        std::string trimmed = line;
        if (trimmed == "= ") trimmed = "=";
        EXPECT_THAT(styles.error(),
                    AllOf(StartsWith("rock.txt line 2: " + std::string(fault)), EndsWith(": " + trimmed)));
    }
    EXPECT_THAT(parse_backing_recipes("~\n\n[3]\n= a\nkk@1 : x").error(),
                AllOf(StartsWith("styles.txt line 1: lane before the first style: ~\n"
                                 "styles.txt line 3: lane before the first style: [3]\n"),
                      HasSubstr("\nstyles.txt line 5: unknown drum kk")));
}
