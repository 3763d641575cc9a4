/*
 * Checks the small helpers that the rest builds on: number conversion, Unicode text, time stamps,
 * random names, files, paths and threads. The cases sit mostly at the edges, where a plain cast,
 * comparison or byte-wise loop would go wrong. The file test works in a new folder with a random
 * name, so parallel runs do not meet.
 */
#include "base/files.hpp"
#include "base/numbers.hpp"
#include "base/random.hpp"
#include "base/text.hpp"
#include "base/threads.hpp"
#include "base/time.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits>
#include <set>

using namespace zorv;
using namespace std::chrono;
using testing::ElementsAre;

TEST(Numbers, FloatsOutsideTheRangeGiveItsLimits) {
    EXPECT_EQ(saturate<u8>(300.0), 255);
    EXPECT_EQ(saturate<u8>(-1.5f), 0);
    EXPECT_EQ(saturate<i16>(-2.9), -2);
    EXPECT_EQ(saturate<u64>(1e30), std::numeric_limits<u64>::max());
    // This is 2^63, one more than the largest i64. A plain cast would be undefined, so the limit
    // has to be checked before the conversion.
    EXPECT_EQ(saturate<i64>(9223372036854775808.0), std::numeric_limits<i64>::max());
    EXPECT_EQ(saturate<i32>(std::numeric_limits<f64>::quiet_NaN()), 0);
    EXPECT_EQ(saturate<u8>(-1), 0);
    EXPECT_EQ(round_to<int>(2.5), 3);
    // Halves are rounded away from zero, whereas saturate cuts the fraction off, as -2.9 shows.
    EXPECT_EQ(round_to<int>(-2.5), -3);
}

TEST(Numbers, EveryFloatHasItsPlace) {
    const f64 nan = std::numeric_limits<f64>::quiet_NaN(), inf = std::numeric_limits<f64>::infinity();
    std::vector<f64> values = {nan, 1, -0.0, -inf, 0.0, inf, -2};
    // With NaN in the list, plain < is no valid order for std::sort. The expected order is -inf,
    // -2, -0.0, 0.0, 1, inf, NaN.
    std::ranges::sort(values, total_less);
    EXPECT_EQ(values[0], -inf);
    EXPECT_TRUE(std::signbit(values[2]));
    EXPECT_EQ(values[5], inf);
    EXPECT_TRUE(std::isnan(values[6]));
}

TEST(Text, TrimsUnicodeWhiteSpaceOnly) {
    EXPECT_EQ(trim(" \t\u00a0\u3000 a b \u2003\r\n"), "a b");
    EXPECT_EQ(trim("\u200b"), "\u200b"); // a zero-width space is no white space
    // The broken byte is kept, but the space after it is still found and removed.
    EXPECT_EQ(trim("\x80 "), "\x80");
    EXPECT_EQ(trim(" \u2028 "), "");
}

TEST(Text, InvalidUtf8IsSeenAndReplaced) {
    // In turn: an overlong form, a surrogate, a value above U+10FFFF, a sequence cut short, a lone
    // continuation byte and an overlong form of four bytes.
    for (const char* bad :
         {"\xC0\x80", "\xED\xA0\x80", "\xF5\x80\x80\x80", "\xE2\x82", "\x80", "\xF0\x80\x80\x80"})
        EXPECT_FALSE(is_utf8(bad));
    EXPECT_TRUE(is_utf8("na\u00efve \U0001F3B9"));
    // The two bytes of the unfinished character give one replacement sign together, not one each.
    EXPECT_EQ(lossy_utf8("a\xE2\x82z\xFF"), "a\uFFFDz\uFFFD");
    EXPECT_EQ(first_chars("\u00e9\u00e8a", 2), "\u00e9\u00e8");
    std::string out;
    for (std::string_view rest = "a\u00e9\u20ac\U0001F3B9"; !rest.empty();) append_char(out, take_char(rest));
    EXPECT_EQ(out, "a\u00e9\u20ac\U0001F3B9");
}

TEST(Text, SplitKeepsEmptyPieces) {
    EXPECT_THAT(split("a,,b,", ','), ElementsAre("a", "", "b", ""));
    // Even empty text has one piece, so callers get at least one element.
    EXPECT_THAT(split("", ','), ElementsAre(""));
}

TEST(Time, WritesTheFewestDigitsAndReadsEveryForm) {
    const Instant base = sys_days(2025y / 3 / 1) + 14h + 5min + 9s;
    EXPECT_EQ(store_text(base), "2025-03-01 14:05:09+00:00");
    EXPECT_EQ(store_text(base + 123ms), "2025-03-01 14:05:09.123+00:00");
    EXPECT_EQ(answer_text(base + 123456us), "2025-03-01T14:05:09.123456+00:00");
    // Fractions are written in groups of three digits: seven digits are needed here, so nine are
    // written.
    EXPECT_EQ(bundle_text(base + 123456700ns), "2025-03-01T14:05:09.123456700Z");
    // A time without a zone counts as UTC, and an offset is subtracted: 16:35 at +02:30 is 14:05.
    for (const char* text : {"2025-03-01 14:05:09.5+00:00", "2025-03-01T14:05:09.5Z", "2025-03-01T14:05:09.5",
                             "2025-03-01T16:35:09.500+02:30", "2025-03-01 11:05:09.5-0300"})
        EXPECT_EQ(parse_instant(text), base + 500ms) << text;
    for (const char* text :
         {"", "2025-02-30 00:00:00", "2025-03-01", "2025-03-01 24:00:00", "2025-03-01 1:05:09",
          "2025-03-01 14:05:09.Z", "2025-03-01 14:05:09 x", "9999-01-01 00:00:00"})
        EXPECT_FALSE(parse_instant(text)) << text;
}

TEST(Time, WeeksBelongToTheYearOfTheirThursday) {
    // This is a Friday. The Thursday of its week is 31 December 2026, so the day belongs to week
    // 53 of 2026.
    EXPECT_EQ(iso_week(sys_days(2027y / 1 / 1)), (IsoWeek{2026, 53}));
    EXPECT_EQ(iso_week(sys_days(2024y / 12 / 30)), (IsoWeek{2025, 1}));
    EXPECT_EQ(iso_week(sys_days(2026y / 7 / 6)), (IsoWeek{2026, 28}));
}

TEST(Random, UuidsAreVersionFourAndDiffer) {
    std::set<std::string> seen;
    for (int i = 0; i < 100; ++i) {
        const std::string id = new_uuid();
        ASSERT_EQ(id.size(), 36u);
        // Counted with the hyphens, place 14 holds the version and place 19 the variant, which may
        // be 8, 9, a or b.
        EXPECT_EQ(id[14], '4');
        EXPECT_THAT("89ab", testing::HasSubstr(std::string(1, id[19])));
        EXPECT_TRUE(seen.insert(id).second);
    }
    EXPECT_EQ(fnv1a("a"), 0xaf63dc4c8601ec8cu);
}

TEST(Files, AWrittenFileReplacesTheOldOneWhole) {
    const Path folder = std::filesystem::temp_directory_path() / new_uuid();
    std::filesystem::create_directory(folder);
    EXPECT_TRUE(write_file(folder / "a", "one"));
    // The zero byte must survive, so content is handled by length and not as a C string.
    EXPECT_TRUE(write_file(folder / "a", std::string("t\0o", 3), Flush::later));
    EXPECT_EQ(read_file(folder / "a").value(), std::string("t\0o", 3));
    // The folder must hold the target alone, even after two writes.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1)
        << "a temporary file was left";
    EXPECT_EQ(read_file(folder / "b").error(), std::errc::no_such_file_or_directory);
    EXPECT_EQ(read_file(folder).error(), std::errc::is_a_directory);
    EXPECT_FALSE(write_file(folder / "none" / "a", "x"));
    std::filesystem::remove_all(folder);
}

// Backslashes separate folders here too. A full drive or network path is invalid, while a path
// that is rooted, relative to a drive or climbs out with ".." is unsafe. Dots inside a name, as in
// a..b, do no harm.
TEST(Files, RelativePathsStayBelowTheirFolder) {
    for (const char* good : {"library/imports/a.mid", "./a.mid", "library\\a.mid", "a..b/c"})
        EXPECT_TRUE(join_relative("/data", good)) << good;
    EXPECT_EQ(*join_relative("/data", "library\\a.mid"), "/data/library/a.mid");
    for (const char* invalid : {"", "  ", "C:\\x.mid", "c:/x", "\\\\server\\share\\x"})
        EXPECT_EQ(join_relative("/data", invalid).error(), PathFault::invalid) << invalid;
    for (const char* unsafe :
         {"\\x.mid", "/etc/passwd", "C:x.mid", "library/../../x.mid", "..", "a\\..\\..\\b"})
        EXPECT_EQ(join_relative("/data", unsafe).error(), PathFault::unsafe) << unsafe;
}

TEST(Threads, EveryIndexIsVisitedOnce) {
    std::vector<int> visits(1000);
    // Each call touches only its own element, so the counter needs no lock. An index missed or run
    // twice would show as 0 or 2.
    parallel_for(visits.size(), [&](std::size_t i) { ++visits[i]; });
    EXPECT_THAT(visits, testing::Each(1));
}

// Closing may happen before anything is received. The loop ends only when the channel is both
// closed and empty, and a received 0 does not end it, because the optional is tested and not its
// value.
TEST(Threads, AClosedChannelStillGivesWhatItHolds) {
    Channel<int> channel;
    std::thread sender = start_thread("sender", [&] {
        for (int i = 0; i < 3; ++i) channel.send(i);
        channel.close();
    });
    std::vector<int> got;
    while (auto value = channel.receive()) got.push_back(*value);
    sender.join();
    EXPECT_THAT(got, ElementsAre(0, 1, 2));
}
