/*
 * Pins down how JSON is read and written, using small enums and records that are tied to their
 * keys by macros. Most tests are tables run through outcome, which gives either the value written
 * back or the text of the error, so that success and refusal are both compared as strings. The
 * later tests turn to depth limits, to errors in request bodies, which also carry a path, and to
 * json::Value in memory, which has a reader with messages of its own.
 */
#include "base/json/json.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

enum class Quality : u8 { Major, Minor, HalfDiminished };
// The texts stand in the order of the enumerators.
JSON_ENUM(Quality, "major", "minor", "half_diminished")
enum class Direction : u8 { Down, Up };
JSON_ENUM(Direction, "down", "up")

struct DropOut {
    u32 start_bar{}, end_bar{};
};
// The order of the keys counts twice: they are written in it, and a record given as an array is
// read in it, so [1,2] means start_bar 1 and end_bar 2.
JSON_RECORD(DropOut, KEY(start_bar), KEY(end_bar))

struct Chord {
    u64 tick{};
    u8 root{};
    Quality quality{};
    std::optional<u8> bass;
    std::string symbol = "?";
};
// An empty bass is left out when writing, and a missing or null one reads as empty. A missing
// symbol keeps the "?" of its initializer, but is still written.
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
// The texts follow the order of the variant's alternatives. The fields of the chosen one stand
// beside kind in the same object, not in an object of their own.
JSON_TAGGED(Opponent, "kind", "matched", "relative")

struct Everything {
    Chord base;
    std::vector<Chord> chords;
    // A pair is written as an array of two, here [4,3].
    std::vector<std::pair<u8, u8>> frets;
    std::array<f64, 2> loop{};
    // The numbers become keys in quotes but keep the order of numbers: "2" comes before "10",
    // which as texts would be the other way round.
    std::map<u64, Quality> overrides;
    // Two layers tell a missing key from a null: the outer one is empty if the key is absent, the
    // inner one if it is null. That is why "price":null survives a round trip.
    std::optional<std::optional<u32>> price;
    Opponent opponent;
    f32 swing = 0.66f;
    json::Value extra;
};
// Flat puts the keys of base among the record's own. A record with such keys is read from an
// object only; an array is refused, even an empty one.
JSON_RECORD(Everything, KEY(base, Flat), KEY(chords), KEY(frets), KEY(loop), KEY(overrides, Index),
            KEY(price, Omit), KEY(opponent), KEY(swing, Dflt), KEY(extra, Dflt))

struct Config {
    Quality mode{};
    Opponent opponent;
    std::vector<DropOut> drop_outs;
    u64 track_idx{};
};
// Index makes errors speak of usize where a plain u64 field would say u64. As mode has no default,
// an empty array is too short for this record.
JSON_RECORD(Config, KEY(mode), KEY(opponent, Dflt), KEY(drop_outs, Dflt), KEY(track_idx, Dflt | Index))
struct Request {
    std::string id;
    Config setup;
};
// The default stands in for a missing key, not for null: {"setup":null} is refused.
JSON_RECORD(Request, KEY(id), KEY(setup, Dflt))

template <class T> std::string outcome(std::string_view text) {
    const auto result = json::parse<T>(text);
    return result ? json::compact(*result) : result.error().text();
}

// Written just as the writer does it, with the keys of base first and no spaces, because the test
// expects the same text back. The outer chord has no bass and the inner one has, which covers both
// ways of an Omit field.
const std::string everything =
    R"({"tick":480,"root":7,"quality":"minor","symbol":"Gm","chords":[{"tick":0,"root":0,)"
    R"("quality":"major","bass":4,"symbol":"C/E"}],"frets":[[4,3]],"loop":[0.0,1.5],)"
    R"("overrides":{"2":"major","10":"minor"},"price":null,)"
    R"("opponent":{"kind":"relative","offset":-200.0},"swing":0.66,"extra":{"a":[-1,null]}})";

TEST(Json, WritesAndReadsEveryKindOfField) {
    EXPECT_EQ(outcome<Everything>(everything), everything);
    // The way through a json::Value has its own writer and reader and must lose nothing either.
    const json::Value value = json::to_value(*json::parse<Everything>(everything));
    EXPECT_EQ(json::compact(*json::from_value<Everything>(value)), everything);
}

TEST(Json, SurvivesDamagedText) {
    for (std::size_t place = 0; place < everything.size(); ++place) {
        // Only the last character closes the outer object, so no shorter beginning is complete.
        EXPECT_FALSE(json::parse<Everything>(everything.substr(0, place)));
        // The length is given because the last of the 14 bytes is 0, where a C string would end.
        // The byte before it opens a UTF-8 character of two bytes that nothing here completes.
        for (const char damage : std::string_view("\"\\{}[],:-.e0\xC3\0", 14)) {
            std::string text = everything;
            text[place] = damage;
            const auto result = json::parse<Everything>(text);
            // Some damage leaves valid text, such as a 0 in place of another digit. What was read
            // must then be fit to be written and read again. Otherwise the error must name a line,
            // and lines count from 1.
            if (result)
                EXPECT_TRUE(json::parse<Everything>(json::pretty(*result))) << text;
            else
                EXPECT_GT(result.error().line, 0) << text;
        }
    }
}

TEST(Json, ReadsWhatTheRulesAllow) {
    struct Case {
        // A pointer to one instance of outcome, so that cases of different types fit in one table.
        std::string (*read)(std::string_view);
        std::string text, written;
    };
    const Case cases[] = {
        {outcome<DropOut>, " [ 1 , 2 ]\r\n", R"({"start_bar":1,"end_bar":2})"},
        {outcome<DropOut>, R"({"end_bar":2,"new":[{"deep":"\ud800"}],"st\u0061rt_bar":1})",
         R"({"start_bar":1,"end_bar":2})"},
        {outcome<Chord>, R"([0,7,{"minor":null},null])",
         R"({"tick":0,"root":7,"quality":"minor","symbol":"?"})"},
        {outcome<Opponent>, R"({"offset":1,"x":{},"kind":"relative"})",
         R"({"kind":"relative","offset":1.0})"},
        {outcome<Opponent>, R"(["relative",1])", R"({"kind":"relative","offset":1.0})"},
        {outcome<Opponent>, R"(["matched"])", R"({"kind":"matched"})"},
        {outcome<std::string>, R"("\ud834\udd1E \/\b\f\n\r\t")", R"("𝄞 /\b\f\n\r\t")"},
        {outcome<std::vector<f32>>, "[1e300,0.1,-0,1e13,1e12]", "[null,0.1,-0.0,1e13,1000000000000.0]"},
        {outcome<std::vector<f64>>, "[1e-400,-0.1e-400,1E2,1e16,1e-6,0.00001,12345678901234567890123]",
         "[0.0,-0.0,100.0,1e16,1e-6,0.00001,1.2345678901234568e22]"},
        {outcome<json::Value>, R"({"b":18446744073709551615,"a":-9223372036854775808,"b":2.50})",
         R"({"a":-9223372036854775808,"b":2.5})"},
    };
    for (const Case& each : cases) EXPECT_EQ(each.read(each.text), each.written) << each.text;
}

TEST(Json, RefusesWithReasonAndPlace) {
    struct Case {
        std::string (*read)(std::string_view);
        std::string text, error;
    };
    // A column counts the characters consumed when the fault was noticed, so it is 0 if nothing
    // was. A wrong number is consumed first, and 256 fails at column 3; an unwanted array is
    // refused at its bracket, at column 0. Of several missing fields the first in key order is
    // named. -0 counts as floating point, as does 18446744073709551616, one more than u64 can
    // hold. In {"root":300} the missing chords are reported and not the 300, because the record's
    // own keys are judged before the flat ones.
    const Case cases[] = {
        // the document
        {outcome<DropOut>, "", "EOF while parsing a value at line 1 column 0"},
        {outcome<DropOut>, "\xEF\xBB\xBF{}", "expected value at line 1 column 1"},
        {outcome<DropOut>, "[1,2]\n x", "trailing characters at line 2 column 2"},
        // objects
        {outcome<DropOut>, R"({"a":1})", "missing field `start_bar` at line 1 column 7"},
        {outcome<DropOut>, R"({"start_bar":1,"start_bar" :2,"end_bar":3})",
         "duplicate field `start_bar` at line 1 column 27"},
        {outcome<DropOut>, R"({"start_bar":1,})", "trailing comma at line 1 column 16"},
        {outcome<DropOut>, R"({"start_bar":12a})", "expected `,` or `}` at line 1 column 16"},
        {outcome<DropOut>, R"({"start_bar" 1})", "expected `:` at line 1 column 14"},
        {outcome<DropOut>, "{1:1}", "key must be a string at line 1 column 2"},
        {outcome<DropOut>, R"({"a":1)", "EOF while parsing an object at line 1 column 6"},
        {outcome<DropOut>, R"({"a":1,)", "EOF while parsing a value at line 1 column 7"},
        {outcome<DropOut>, "5", "invalid type: integer `5`, expected struct DropOut at line 1 column 1"},
        // arrays
        {outcome<DropOut>, "[1]",
         "invalid length 1, expected struct DropOut with 2 elements at line 1 column 3"},
        {outcome<DropOut>, "[1,2,3]", "trailing characters at line 1 column 6"},
        {outcome<DropOut>, "[1,2,]", "trailing comma at line 1 column 6"},
        {outcome<Config>, "[]",
         "invalid length 0, expected struct Config with 4 elements at line 1 column 2"},
        {outcome<std::vector<u8>>, "[1 2]", "expected `,` or `]` at line 1 column 4"},
        {outcome<std::vector<u8>>, "[1", "EOF while parsing a list at line 1 column 2"},
        {outcome<std::pair<u8, u8>>, "[1]",
         "invalid length 1, expected a tuple of size 2 at line 1 column 3"},
        // numbers
        {outcome<u8>, "256", "invalid value: integer `256`, expected u8 at line 1 column 3"},
        {outcome<u8>, "-1", "invalid value: integer `-1`, expected u8 at line 1 column 2"},
        {outcome<i8>, "128", "invalid value: integer `128`, expected i8 at line 1 column 3"},
        {outcome<u32>, "-0", "invalid type: floating point `-0.0`, expected u32 at line 1 column 2"},
        {outcome<u64>, "18446744073709551616",
         "invalid type: floating point `1.8446744073709552e19`, expected u64 at line 1 column 20"},
        {outcome<f64>, "-1e400", "number out of range at line 1 column 6"},
        {outcome<f64>, "01", "invalid number at line 1 column 2"},
        {outcome<f64>, "1.", "EOF while parsing a value at line 1 column 2"},
        {outcome<f64>, "null", "invalid type: null, expected f64 at line 1 column 4"},
        {outcome<std::optional<f64>>, "nul", "EOF while parsing a value at line 1 column 3"},
        {outcome<std::optional<f64>>, "nulL", "expected ident at line 1 column 4"},
        // texts
        {outcome<std::string>, "[", "invalid type: sequence, expected a string at line 1 column 0"},
        {outcome<u8>, R"("a\"b")", R"(invalid type: string "a\"b", expected u8 at line 1 column 6)"},
        {outcome<std::string>, "\"a\tb\"",
         "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
        {outcome<std::string>, R"("\x")", "invalid escape at line 1 column 3"},
        {outcome<std::string>, R"("\u00g0")", "invalid escape at line 1 column 6"},
        {outcome<std::string>, R"("\udc00")", "lone leading surrogate in hex escape at line 1 column 7"},
        {outcome<std::string>, R"("\ud800x")", "unexpected end of hex escape at line 1 column 8"},
        {outcome<std::string>, "\"ab\xC3\"", "invalid unicode code point at line 1 column 4"},
        {outcome<std::string>, "\"ab", "EOF while parsing a string at line 1 column 3"},
        // names
        {outcome<Direction>, R"("left")",
         "unknown variant `left`, expected `down` or `up` at line 1 column 6"},
        {outcome<Quality>, R"({"Major":1})",
         "unknown variant `Major`, expected one of `major`, `minor`, `half_diminished` at line 1 column 8"},
        {outcome<Direction>, R"({"up":1})", "invalid type: integer `1`, expected unit at line 1 column 7"},
        {outcome<Direction>, R"({"up":null,"down":null})", "expected value at line 1 column 10"},
        {outcome<Direction>, "{}", "expected value at line 1 column 2"},
        {outcome<Direction>, "5", "expected value at line 1 column 1"},
        // one of several records: the whole value is read before its fields are judged
        {outcome<Opponent>, "{}", "missing field `kind` at line 1 column 2"},
        {outcome<Opponent>, R"(["relative"])",
         "invalid length 0, expected struct variant Opponent::Relative with 1 element at line 1 column 12"},
        {outcome<Opponent>, R"(["relative",1,2])",
         "invalid length 2, expected 1 element in sequence at line 1 column 16"},
        {outcome<std::vector<Opponent>>, R"([{"kind":"relative","offset":null} , 1])",
         "invalid type: null, expected f64 at line 1 column 37"},
        // keys among those of another record
        {outcome<Everything>, R"({"root":300})", "missing field `chords` at line 1 column 12"},
        {outcome<std::vector<Everything>>,
         R"([{"chords":[],"frets":[],"loop":[0,0],"overrides":{},"opponent":["matched"]} ,1])",
         "missing field `tick` at line 1 column 76"},
        {outcome<Everything>, "[]", "invalid type: sequence, expected struct Everything at line 1 column 0"},
        // counts and indices
        {outcome<Config>, R"({"track_idx":-1})",
         "invalid value: integer `-1`, expected usize at line 1 column 15"},
        {outcome<std::map<u64, u8>>, R"({"a":1})",
         "invalid value: expected key to be a number in quotes at line 1 column 5"},
    };
    for (const Case& each : cases) EXPECT_EQ(each.read(each.text), each.error) << each.text;
}

TEST(Json, LimitsDepthWhereValuesAreKept) {
    // A depth of 2 gives [[]].
    const auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_EQ(outcome<json::Value>(nested(127)), nested(127));
    // 127 levels are allowed, so the bracket at column 128 is the one refused.
    EXPECT_EQ(outcome<json::Value>(nested(128)), "recursion limit exceeded at line 1 column 128");
    // The value of an unknown key is skipped, not kept, and so has no limit. Skipping must
    // therefore not call itself for each level: a million calls could exhaust the stack.
    EXPECT_TRUE(json::parse<DropOut>(R"({"start_bar":1,"x":)" + nested(1'000'000) + R"(,"end_bar":2})"));
}

TEST(Json, TellsBodiesApartBySyntaxAndPath) {
    struct Case {
        std::string text, error;
        // True if the text is not JSON at all, false if it is JSON that does not fit the record.
        bool is_syntax;
    };
    // The path joins keys with dots and counts array elements from 0, so drop_outs[1] is the
    // second one. It ends at setup.opponent, without offset, because a tagged record is read whole
    // before its fields are judged. A missing field is reported under the record that lacks it,
    // and trailing characters have no path.
    const Case cases[] = {
        {R"({"id":"a","setup":{"mode":"x"}})",
         "setup.mode: unknown variant `x`, expected one of `major`, `minor`, `half_diminished` at line 1 "
         "column 29",
         false},
        {R"({"id":"a","setup":{"mode":5}})",
         "setup.mode: invalid type: integer `5`, expected string or map at line 1 column 27", false},
        {R"({"id":"a","setup":{"mode":?}})", "setup.mode: expected value at line 1 column 27", true},
        {R"({"id":"a","setup":{"mode":"major","drop_outs":[[1,2],{"start_bar":"1"}]}})",
         "setup.drop_outs[1].start_bar: invalid type: string \"1\", expected u32 at line 1 column 69", false},
        {R"({"id":"a","setup":{"mode":"major","opponent":{"kind":"relative","offset":""}}})",
         "setup.opponent: invalid type: string \"\", expected f64 at line 1 column 77", false},
        {R"({"id":"a","setup":{}})", "setup: missing field `mode` at line 1 column 20", false},
        {R"({"setup":null})", "setup: invalid type: null, expected struct Config at line 1 column 13", false},
        {R"(["a",["major"]] x)", "trailing characters at line 1 column 17", true},
    };
    for (const Case& each : cases) {
        const auto result = json::parse<Request>(each.text, json::Source::body);
        ASSERT_FALSE(result) << each.text;
        EXPECT_EQ(result.error().text_with_path(), each.error);
        EXPECT_EQ(result.error().is_syntax, each.is_syntax) << each.text;
    }
}

TEST(Json, ReadsValuesInMemoryByTheirOwnRules) {
    // The first argument only tells the type; its value is not used.
    const auto error = []<class T>(T, json::Value value) {
        const auto result = json::from_value<T>(value);
        // A value that is wrongly accepted gives an empty text, which none of the cases expects.
        return result ? "" : result.error().text();
    };
    using json::Array, json::Object;
    // There is no text to point into, so no line or column follows. The wording can differ from
    // that for text as well: an object without keys is "expected value" there, but asks for a
    // single key here.
    EXPECT_EQ(error(Quality{}, 3), "invalid type: integer `3`, expected string or map");
    EXPECT_EQ(error(Quality{}, Object{}), "invalid value: map, expected map with a single key");
    EXPECT_EQ(error(Quality{}, {{"minor", 0}}), "invalid type: integer `0`, expected unit");
    EXPECT_EQ(error(DropOut{}, Array{1, 2, 3}), "invalid length 3, expected fewer elements in array");
    // The key is a text, yet it is read as a number before it is refused, so the message speaks of
    // an integer.
    EXPECT_EQ(error(std::map<u64, u8>{}, {{"-1", 0}}), "invalid value: integer `-1`, expected u64");
}

TEST(Json, WritesPrettyText) {
    // Covers what differs from compact text: an empty array stays on one line, and 1e16 gets a
    // plus sign in its exponent. Of the special characters, 0x01 must be escaped, while é and 0x7F
    // go out as they are.
    const json::Value value{{"list", json::Array{1, json::Array{}, json::Value{{"x", 1e16}}}},
                            {"text", "\"\\\x01é\x7F"}};
    // The literal is split because a raw string cannot express \x7F.
    EXPECT_EQ(json::pretty(value), R"({
  "list": [
    1,
    [],
    {
      "x": 1e+16
    }
  ],
  "text": "\"\\\u0001é)"
                                   "\x7F\"\n}");
}

TEST(Json, ValuesLookUpSafely) {
    // An empty optional becomes null and keeps its key. So find gives a pointer for device but
    // nullptr for volume, which has no key.
    const json::Value value{{"audio", {{"tone", "grand"}, {"gain", -3}, {"device", std::optional<u8>()}}},
                            {"swing", 0.1f}};
    EXPECT_EQ(value["audio"]["tone"].text(), "grand");
    // A whole number can also be read as floating point.
    EXPECT_EQ(value["audio"]["gain"].number(), -3.0);
    // A step that leads nowhere, such as an index into an object, gives a value that can be
    // searched further, so a chain needs only one check at its end.
    EXPECT_EQ(value["audio"][0]["none"].whole(), std::nullopt);
    EXPECT_NE(value["audio"].find("device"), nullptr);
    EXPECT_EQ(value["audio"].find("volume"), nullptr);
    // A json::Value holds the f32 widened to f64 and shows the digits of that, while a list of f32
    // writes 0.1.
    EXPECT_EQ(json::compact(value["swing"]), "0.10000000149011612");
    EXPECT_EQ(json::to_value(0.1f), value["swing"]);
}

} // namespace
} // namespace zorv
