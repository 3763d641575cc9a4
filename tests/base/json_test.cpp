#include "base/json/json.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

enum class Quality : u8 { Major, Minor, HalfDiminished };
JSON_ENUM(Quality, "major", "minor", "half_diminished")
enum class Direction : u8 { Down, Up };
JSON_ENUM(Direction, "down", "up")

struct Chord {
    u64 tick{};
    u8 root{};
    Quality quality{};
    std::optional<u8> bass;
    std::string symbol = "?";
    bool operator==(const Chord&) const = default;
};
JSON_RECORD(Chord, KEY(tick), KEY(root), KEY(quality), KEY(bass, Omit), KEY(symbol, Dflt))

struct Matched {};
JSON_RECORD(Matched)
struct Relative {
    f64 offset{};
};
JSON_RECORD(Relative, KEY(offset))
struct Opponent : std::variant<Matched, Relative> {
    using variant::variant;
};
JSON_TAGGED(Opponent, "kind", "matched", "relative")

struct Plan {
    Chord base;
    std::vector<Chord> chords;
    std::vector<std::pair<u8, u8>> frets;
    std::array<f64, 2> loop{};
    std::map<u64, Quality> overrides;
    std::optional<std::optional<u32>> price;
    Opponent opponent;
    f32 swing = 0.66f;
    json::Value extra;
};
JSON_RECORD(Plan, KEY(base, Flat), KEY(chords), KEY(frets), KEY(loop), KEY(overrides, Index),
            KEY(price, Omit), KEY(opponent), KEY(swing, Dflt), KEY(extra, Dflt))

TEST(Json, WritesAndReadsEveryKindOfField) {
    const std::string text =
        R"({"tick":480,"root":7,"quality":"minor","symbol":"Gm","chords":[{"tick":0,"root":0,)"
        R"("quality":"major","bass":4,"symbol":"C/E"}],"frets":[[4,3]],"loop":[0.0,1.5],)"
        R"("overrides":{"2":"major","10":"minor"},"price":null,)"
        R"("opponent":{"kind":"relative","offset":-200.0},"swing":0.66,"extra":{"a":[-1,null]}})";
    const auto plan = json::parse<Plan>(text);
    ASSERT_TRUE(plan) << plan.error().text();
    EXPECT_EQ(json::compact(*plan), text);
    EXPECT_EQ(json::compact(*json::from_value<Plan>(json::to_value(*plan))), text);
}

} // namespace
} // namespace zorv
