/*
 * Compiles small song texts and checks the resulting records, the bass parts made from them and
 * the files on disk. Many tests start from compile, which wraps the lines that differ in a fixed
 * song header and hands back the one song; bass_part then turns that song into a second one. The
 * file test goes the whole way: write_library fills a folder, SongShelf reads the shelf back and
 * load_song_score opens a score from it. Times are in ticks, 480 to a quarter note, so a 4/4 bar
 * has 1920.
 */
#include "curriculum/library.hpp"

#include "curriculum/bass_parts.hpp"
#include "curriculum/song_shelf.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

// The song line is the second line of the text, which is why errors about the song as a whole
// start with s.qv:2.
std::string songs_text(std::string_view id, std::string_view extra, std::string_view music) {
    return fmt::format(
        "songs piano\nsong {} \"Song\"\nsub Sub\narrange A\nkey C major\nmetre 4/4\ntempo 120\ntone grand\n"
        "tip One | Two\nrange rh C4 G5\nending E\nhook H\ngenre Classical\n{}\n{}\n",
        id, extra, music);
}

constexpr std::string_view own = "composer Quillomere original\nband candle 1\n";
// Five bars of 4/4, two in A and three in B. At the header's tempo of 120 a bar lasts 2000 ms,
// which gives the 10,000 ms expected in the first test.
constexpr std::string_view two_parts = "[A] 2 drop=1\nrh C4 D E F | Gw\nlh C3w *2\nch C | G\n[B] 3 "
                                       "dens=4\nrh C4w *3\nlh C3w *3\nch Am | C/E | C\n";

Song compile(std::string_view id, std::string_view extra, std::string_view music = two_parts) {
    auto songs = compile_songs("s.qv", songs_text(id, extra, music));
    // The message is built only when the check fails, since a successful result has no error to
    // ask for.
    EXPECT_TRUE(songs) << songs.error().message();
    return songs ? std::move(songs->at(0)) : Song{};
}

TEST(SongCompiler, FillsTheEntry) {
    const Song song = compile(
        "s8_p_ode2",
        fmt::format("level 3\ncoins 0\ntags hymn slow\nreplaces lib_1 lib_2\nversion_of song s8_p_ode\n{}",
                    own));
    // The last tag is not in the tags line: the compiler puts it after those that are written.
    EXPECT_THAT(song.entry.base.tags, ElementsAre("hymn", "slow", "original"));
    EXPECT_EQ(song.entry.base.shop_cost_coins, 0U);
    EXPECT_EQ(song.entry.base.skill_level, "Intermediate");
    EXPECT_EQ(song.entry.version_of, "s8_p_ode");
    EXPECT_EQ(song.entry.bars, 5U);
    EXPECT_DOUBLE_EQ(song.entry.base.duration_ms, 10'000);
    EXPECT_EQ(song.entry.design.variants[0].score_rel_path, "library_v8/scores/s8_p_ode2.json");
    EXPECT_EQ(song.score.notes[1].finger, 5) << "the left hand's C";
}

TEST(SongCompiler, ABorrowedTuneNeedsItsRights) {
    // Meant for texts that must fail, as it asks for the error without looking first.
    const auto error = [](std::string_view extra) {
        return compile_songs("s.qv", songs_text("s1", extra, two_parts)).error().message();
    };
    // Each text adds what the one before lacked: first pd, then source, and with both the song
    // compiles.
    EXPECT_EQ(error("composer Bach\nband candle 1\nlevel 1"), "s.qv:2: s1: needs 'pd'");
    EXPECT_EQ(error("composer Bach\nband candle 1\nlevel 1\npd died 1750"), "s.qv:2: s1: needs 'source'");
    EXPECT_EQ(compile("s1", "composer Bach\nband candle 1\nlevel 1\npd died 1750\nsource BWV 1")
                  .entry.rights.status,
              "public_domain");
}

TEST(SongCompiler, ReadsTheIdMap) {
    // The # line, the empty line and the Windows line ends must leave no trace in the result. A -
    // in the third column becomes an empty id.
    const auto map =
        parse_id_map("# old\tnew\r\n\r\nlib_1\textend\ts1\tsame piece\r\nlib_2\tretire\t-\tno tune\r\n");
    ASSERT_TRUE(map);
    EXPECT_THAT(*map, ElementsAre(IdMapping{"lib_1", "extend", "s1", "same piece"},
                                  IdMapping{"lib_2", "retire", {}, "no tune"}));
    EXPECT_EQ(parse_id_map("a\tb\tc").error().message(), "id map: 4 columns in 'a\tb\tc'");
}

/// Start, length, key.
using Line = std::vector<std::tuple<u64, u64, int>>;
// Track 0 of a bass part is the bass; the notes kept from the song sit on a later track and are
// left out.
Line bass_line(const Song& part) {
    Line line;
    for (const NoteEvent& note : part.score.notes)
        if (note.track_idx == 0) line.emplace_back(note.start_tick, note.duration_ticks, note.pitch_midi);
    return line;
}

TEST(BassParts, TheLineFollowsChordsAndLevel) {
    struct Case {
        int level;
        std::string_view head, chords;
        Line line;
    };
    // Level 1 plays one note a bar in A but two in B, and F/A gives its lower note A, 33, instead
    // of F. Level 2 adds the fifth, so a bar of C G becomes 36 43 and 31 38. Level 3 repeats the
    // root after a dotted quarter and leads into the next bar from a semitone away: 30 before 29,
    // 35 before 36.
    const Case cases[] = {
        {1, "[A] 3", "C *3", {{0, 1920, 36}, {1920, 1920, 36}, {3840, 1920, 36}}},
        {1,
         "[B] 3",
         "C | G | F/A",
         {{0, 960, 36}, {960, 960, 36}, {1920, 960, 31}, {2880, 960, 31}, {3840, 1920, 33}}},
        // The last note is the bar's own; the bars before lead on.
        {2,
         "[A] 3",
         "C G | Dm | C",
         {{0, 480, 36},
          {480, 480, 43},
          {960, 480, 31},
          {1440, 480, 38},
          {1920, 960, 38},
          {2880, 960, 45},
          {3840, 1920, 36}}},
        {3,
         "[A] 3",
         "C | F | C",
         {{0, 720, 36},
          {720, 240, 36},
          {1440, 480, 30},
          {1920, 720, 29},
          {2640, 240, 29},
          {3360, 480, 35},
          {3840, 1920, 36}}},
    };
    for (const auto& [level, head, chords, line] : cases) {
        // Index 4 of a head such as "[A] 3" is the bar count, so a case can have nine bars at
        // most.
        const int bars = head[4] - '0';
        const Song song = compile("s8_p_x", fmt::format("level {}\n{}", level, own),
                                  fmt::format("{}\nrh C4w *{}\nch {}", head, bars, chords));
        const auto part = bass_part(song);
        ASSERT_TRUE(part);
        EXPECT_EQ(bass_line(*part), line) << "level " << level << " " << head;
    }
}

TEST(BassParts, LastUntilTheirLastNoteEnds) {
    // Two bars last 4000 ms, but the right hand ends on beat 3 of the second, at 3000 ms. The
    // length therefore has to come from the bass notes.
    const auto part =
        bass_part(compile("s8_p_x", fmt::format("level 1\n{}", own), "[A] 2\nrh C4w | Gh rh\nch C | G"));
    ASSERT_TRUE(part);
    EXPECT_NEAR(part->score.duration_ms, 4000, 1e-6)
        << "it holds the whole last bar, the song only half of it";
}

TEST(BassParts, TheSongPlaysBehindTheBass) {
    const auto part = bass_part(compile("s8_p_tale", fmt::format("level 3\n{}", own)));
    ASSERT_TRUE(part);
    EXPECT_EQ(part->entry.base.id, "s8_b_tale");
    EXPECT_THAT(part->entry.base.midi_rel_path, EndsWith("midi/s8_b_tale.mid"));
    EXPECT_EQ(part->entry.base.tags.back(), "bass part");
    // The plan is the song's with changes: the drop=1 of section A is gone, while section B keeps
    // its dens=4.
    const BackingSpec& plan = part->entry.design.variants.at(0).backing;
    EXPECT_EQ(plan.style_id, "folkpop") << "a style with drums";
    EXPECT_TRUE(plan.drop_outs.empty());
    EXPECT_EQ(plan.sections[0].density, 2);
    EXPECT_EQ(plan.sections[1].density, 4);

    std::vector<std::string> tracks;
    for (const TrackInfo& track : part->score.tracks)
        tracks.push_back(fmt::format("{} {}", track.name, track.channel));
    EXPECT_THAT(tracks, ElementsAre("Bass 0", "Piano 2")) << "the left hand is gone";
    // Not each song gets a part. The first is refused although its music and its level pass under
    // other ids, the second because it is a version of another song.
    EXPECT_FALSE(bass_part(compile("s8_p_ode", fmt::format("level 1\n{}", own))));
    EXPECT_FALSE(bass_part(compile("s8_p_x", fmt::format("level 1\nversion_of s8_p_y\n{}", own))));
}

class LibraryFiles : public testing::Test {
protected:
    void SetUp() override { std::filesystem::remove_all(data); }
    void TearDown() override { std::filesystem::remove_all(data); }
    // The process id keeps test programs that run side by side out of each other's folders.
    const Path data = Path(testing::TempDir()) / fmt::format("library-{}", getpid());
};

TEST_F(LibraryFiles, ReplacesOnlySongFilesThatAreGone) {
    // The map already names s8_p_new at the first write, when the library holds only s8_p_old, and
    // that write must still succeed.
    const std::vector<IdMapping> map = {{"lib_1", "extend", "s8_p_new", "same"}};
    ASSERT_TRUE(write_library(data, {compile("s8_p_old", fmt::format("level 1\n{}", own))}, map));
    // Stands for something in the folder that is no song file: the second write has to remove the
    // scores of s8_p_old and leave this alone.
    std::filesystem::create_directories(data / "library_v8/scores/kept_folder");
    ASSERT_TRUE(write_library(data, {compile("s8_p_new", fmt::format("level 1\n{}", own))}, map));

    // Directory order is unspecified; the set sorts the names so that they can be compared in
    // sequence.
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(data / "library_v8/scores"))
        names.insert(entry.path().filename());
    EXPECT_THAT(names, ElementsAre("kept_folder", "s8_b_new.json", "s8_p_new.json"));

    const auto shelf = SongShelf::load(data);
    ASSERT_TRUE(shelf) << shelf.error().message();
    EXPECT_EQ(shelf->current_id("lib_1"), "s8_p_new");
    ASSERT_EQ(shelf->entries().size(), 2U);
    const auto score = load_song_score(data, shelf->entries()[1]);
    ASSERT_TRUE(score) << score.error().message();
    EXPECT_EQ(score->instrument, InstrumentKind::Bass);

    // A score path that climbs out of the data folder is turned down with an error that names it.
    SongEntry foreign = shelf->entries()[0];
    foreign.score_rel_path = "../secret.json";
    EXPECT_EQ(load_song_score(data, foreign).error().message(),
              "Validation error: unsafe relative asset path '../secret.json'");
}

} // namespace
} // namespace zorv
