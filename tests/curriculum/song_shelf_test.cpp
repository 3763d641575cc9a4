/*
 * Checks which songs an account owns, what a song costs and how replaced songs lead to their
 * successors. The tests share one constant shelf, so none can disturb another. Ownership follows
 * from the bought ids and best results passed to each call, where an old id counts for its
 * successor.
 */
#include "curriculum/song_shelf.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

SongEntry song(std::string id, std::optional<u32> price) {
    SongEntry song;
    song.base.id = std::move(id);
    song.base.shop_cost_coins = price;
    return song;
}

// old1 and old2 both lead to dear, whereas gone is retired without a successor and so keeps its
// own id.
const SongShelf
    shelf({song("free", {}), song("gift", 0), song("dear", 120)},
          {{"old1", "extend", "dear", ""}, {"old2", "replace", "dear", ""}, {"gone", "retire", {}, ""}});

TEST(SongShelf, NobodyLosesASong) {
    EXPECT_EQ(shelf.current_id("old1"), "dear");
    EXPECT_EQ(shelf.current_id("gone"), "gone");
    EXPECT_EQ(shelf.current_id("imported"), "imported");
    EXPECT_EQ(shelf.successors().size(), 2U);

    struct Case {
        std::string_view id;
        std::set<std::string> bought;
        BestResults results;
        bool owned;
    };
    // A price of 0 counts as free, like no price at all, and a result for old1 proves ownership of
    // dear as well as a purchase does.
    const Case cases[] = {
        {"free", {}, {}, true},
        {"gift", {}, {}, true},
        {"dear", {}, {}, false},
        {"dear", {"dear"}, {}, true},
        {"dear", {"old2"}, {}, true},
        {"dear", {}, {{"old1", {50, 0}}}, true},
        {"dear", {}, {{"dear", {95, 3}}}, true}, // it was free once
        {"dear", {"gone"}, {{"gone", {99, 3}}}, false},
        {"imported", {}, {}, false},
        {"imported", {"imported"}, {}, true},
    };
    for (const auto& [id, bought, results, owned] : cases)
        EXPECT_EQ(shelf.owned(id, bought, results), owned) << id;
}

TEST(SongShelf, TellsWhatASongCostsAndWhatCameBefore) {
    ASSERT_EQ(shelf.for_sale().size(), 1U);
    EXPECT_EQ(shelf.for_sale()[0].price, 120U);
    // Best accuracy and best stars are picked separately: 91.0 comes from old1, the 3 stars from
    // old2.
    const auto details = shelf.details("dear", {}, {{"old1", {91.0, 2}}, {"old2", {85.5, 3}}});
    ASSERT_TRUE(details);
    EXPECT_EQ(details->previous_best_pct, 91.0);
    EXPECT_EQ(details->previous_best_stars, 3);
    EXPECT_EQ(details->cost_coins, 120U);
    EXPECT_FALSE(shelf.details("gift", {}, {})->cost_coins);
    EXPECT_FALSE(shelf.details("unknown", {}, {}));
}

TEST(SongShelf, CarriesTheSplitOverButNoTracks) {
    const auto split_of = [](const json::Value& old) {
        return carried_hand_config(old)["split_midi"].whole();
    };
    EXPECT_EQ(split_of({{"split_midi", 55}, {"track_overrides", json::Object{{"1", "left"}}}}), 55U);
    // 200 lies beyond the highest MIDI note, 127, and 55.5 is not whole, so both give way to 60,
    // as does a missing split.
    EXPECT_EQ(split_of({{"split_midi", 200}}), 60U);
    EXPECT_EQ(split_of({{"split_midi", 55.5}}), 60U);
    EXPECT_EQ(split_of({}), 60U);
    EXPECT_TRUE(carried_hand_config({{"track_overrides", json::Object{{"1", "left"}}}})["track_overrides"]
                    .object()
                    .empty());
}

} // namespace
} // namespace zorv
