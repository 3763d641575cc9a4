/*
 * Checks that recipes, a JSON list of styles, take rules and levels join into one list of styles,
 * and that a seed then varies a style repeatably. The fixture supplies one small set of texts; the
 * tests build from it, swap a single text to provoke an error, or vary copies of a built style.
 * Errors are compared as text because they name the source and the offending word.
 */
#include "band/catalogue.hpp"
#include "band/chance.hpp"
#include "band/takes.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace zorv;
using namespace zorv::band;
using testing::ElementsAre;

// Exact comparison is meant: a different last bit would mean different draws for the same seed.
// Chance{1} must agree with unit given 1 xored with the constant.
TEST(Chance, IsFrozen) {
    EXPECT_EQ(unit(1 ^ 0x9e3779b97f4a7c26, 0, 0), 0.38365384883649734);
    EXPECT_EQ(Chance{1}(Draw::Take), 0.38365384883649734);
}

class Catalogue : public testing::Test {
protected:
    // The texts cover one rule each: lost has no recipe, punkfull borrows that of punk, surf has
    // its own.
    CatalogueTexts texts{
        {{"rock.txt", "= surf end=ring\nk@3 : x\nc:clean_gtr@1 : x\nc:chorus_gtr@1 : x\n"
                      "= punk end=ring\nk@2 : x\n~\nst@1 : x\n"}},
        R"({"schema": "quillomere.backing/1", "styles": [
                             {"id": "lost", "family": "rock", "density": 1, "variant_of": "nothing"},
                             {"id": "punkfull", "family": "rock", "density": 5, "variant_of": "punk"},
                             {"id": "surf", "family": "rock", "density": 2, "variant_of": null}]})",
        "# who\n@rock kit=rock/studio clean_gtr=chorus_gtr/trem_gtr organ=-\n\nsurf kit=jazz\n",
        "# levels\nsurf -5.2\nsurf 1.0\npunkfull loud\n"};
};

TEST_F(Catalogue, JoinsItsTexts) {
    const auto styles = build_catalogue(texts);
    ASSERT_TRUE(styles) << styles.error();
    ASSERT_EQ(styles->size(), 2u) << "an entry without recipe is left out";
    const Style &punk = styles->front(), &surf = styles->back();
    EXPECT_EQ(punk.id, "punkfull");
    EXPECT_TRUE(punk.full);
    EXPECT_THAT(punk.kits, ElementsAre(16, 0));
    EXPECT_THAT(punk.instruments, ElementsAre("bass_drum", "drum_kit"));
    // The level "loud" is no number, so 0 stays. Of surf's two levels the first, -5.2, holds.
    EXPECT_EQ(punk.level_db, 0);
    EXPECT_FALSE(surf.full);
    EXPECT_THAT(surf.kits, ElementsAre(32));
    EXPECT_EQ(surf.stand_ins.size(), 2u);
    EXPECT_FLOAT_EQ(surf.level_db, -5.2f);
}

TEST_F(Catalogue, NamesWhatIsWrong) {
    const auto error_with = [&](std::string_view CatalogueTexts::*text, std::string_view content) {
        CatalogueTexts changed = texts;
        changed.*text = content;
        const auto styles = build_catalogue(changed);
        return styles ? "" : styles.error();
    };
    EXPECT_EQ(error_with(&CatalogueTexts::takes, "@rock kit=rock/metal"),
              "takes.txt: unknown kit metal (known: studio rock electronic analogue jazz brushes orchestra "
              "hands)");
    EXPECT_EQ(error_with(&CatalogueTexts::takes, "@rock electric_bass"), "takes.txt: electric_bass");
    EXPECT_THAT(error_with(&CatalogueTexts::takes, "surf organ=x"),
                testing::StartsWith("takes.txt: unknown instrument x (known: felt celesta"));
    EXPECT_THAT(error_with(&CatalogueTexts::entries, "{"), testing::StartsWith("built-in catalogue parses"));
    // This changes the fixture's own texts, so it comes last: error_with copies them and would
    // carry the second surf along.
    texts.recipes.push_back({"more.txt", "= surf"});
    EXPECT_EQ(build_catalogue(texts).error(), "built-in recipes: more.txt: surf is written twice");
}

TEST_F(Catalogue, TakesVaryWithinTheirRules) {
    const Style written = build_catalogue(texts)->back();
    std::set<std::string_view> guitars;
    for (u64 seed = 1; seed < 50; ++seed) {
        // The variation edits a style in place, so each seed starts from fresh copies of the
        // written one.
        Style take = written, again = written;
        apply_take_variation(take, seed);
        apply_take_variation(again, seed);
        const Groove& groove = take.grooves.front();
        EXPECT_EQ(groove[1].instrument, again.grooves.front()[1].instrument);
        EXPECT_EQ(groove[2].instrument->name, "chorus_gtr");
        guitars.insert(groove[1].instrument->name);
    }
    EXPECT_THAT(guitars, ElementsAre("clean_gtr", "trem_gtr")) << "the chorus guitar has its own lane";
}
