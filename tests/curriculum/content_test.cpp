// The content that the program carries. What its authors could get wrong is qvcheck's business, which CTest
// runs over the same files.

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "base/threads.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/older_compiler.hpp"
#include "curriculum/song_compiler.hpp"
#include "curriculum/trail.hpp"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>

namespace zorv {
namespace {

/// What a compiler says to the text: nothing when it takes it.
std::string complaint(const embedded::File& file, std::string_view text) {
    // The path chooses the compiler, and "older/" is looked at first because it holds both songs
    // and units. An empty result stands for success, so a compiler that failed without a message
    // would pass unnoticed.
    if (file.path.starts_with("older/")) {
        if (file.name().starts_with("songs")) {
            const auto songs = compile_older_songs(file.name(), text);
            return songs ? "" : songs.error().message();
        }
        const auto unit = compile_older_unit(file.name(), text);
        return unit ? "" : unit.error().message();
    }
    if (file.path.starts_with("songs/")) {
        const auto songs = compile_songs(file.name(), text);
        return songs ? "" : songs.error().message();
    }
    const auto unit = compile_unit(file.name(), text);
    return unit ? "" : unit.error().message();
}

TEST(Content, AFileCutAnywhereGivesAResultOrAMessage) {
    constexpr std::size_t lines_apart = 7; // each file is cut at other lines, and all have the same parts
    // Each file writes to its own slot, so the parallel calls share no string. The expectations
    // follow once all are done.
    std::vector<std::string> wrong(embedded::files.size());
    parallel_for(embedded::files.size(), [&](std::size_t i) {
        const embedded::File& file = embedded::files[i];
        // Other files, such as trail.txt, are embedded too and have no compiler here. The return
        // skips just this file.
        if (!file.path.ends_with(".qv")) return;
        // Starting at the file's index shifts the cuts: file 0 is first cut after six lines, while
        // file 6 begins with the empty text.
        std::size_t line = i;
        for (std::size_t end = 0; end != file.text.npos; end = file.text.find('\n', end + 1)) {
            if (++line % lines_apart != 0) continue;
            const std::string message = complaint(file, file.text.substr(0, end));
            // A cut file may still compile, but if it is refused, the message must begin with the
            // file's name and a colon.
            if (!message.empty() && !message.starts_with(std::string(file.name()) + ":")) wrong[i] = message;
        }
        // The whole file must compile, so here any message counts as wrong.
        if (const std::string message = complaint(file, file.text); !message.empty()) wrong[i] = message;
    });
    for (const std::string& message : wrong) EXPECT_EQ(message, "");
}

TEST(Content, TheTrailNamesTheUnitsInTheirPhases) {
    for (const embedded::File& file : embedded::files) {
        if (!file.path.starts_with("lessons/")) continue;
        const auto unit = compile_unit(file.name(), file.text);
        ASSERT_TRUE(unit) << unit.error().message();
        // The trail is read for the unit's own instrument, so a unit listed under another one is
        // not found.
        const auto trail = parse_trail(embedded::text("trail.txt"), unit->def.instrument);
        const auto entry = std::ranges::find(trail, unit->def.id, &TrailEntry::unit_id);
        // ASSERT stops here because the next line dereferences the entry.
        ASSERT_NE(entry, trail.end()) << unit->def.id;
        EXPECT_EQ(entry->phase, unit->def.phase_id) << unit->def.id;
        EXPECT_EQ(unit->def.id + ".qv", file.name());
        EXPECT_EQ(unit->def.lessons.size(), 8U) << unit->def.id;
    }
}

TEST(Content, OlderSongsAndTheirSuccessorsNameEachOther) {
    // Pairs of old and new id, collected from both sides. As sets they can be compared whatever
    // the order of rows and files.
    std::set<std::pair<std::string, std::string>> mapped, replaced;
    const auto map = parse_id_map(embedded::text("songs/id_map.tsv"));
    ASSERT_TRUE(map) << map.error().message();
    // A row may have no new id; no song can name it, so it is left out.
    for (const IdMapping& row : *map)
        if (row.new_id) mapped.emplace(row.old_id, *row.new_id);
    for (const embedded::File& file : embedded::files) {
        if (!file.path.starts_with("songs/") || !file.path.ends_with(".qv")) continue;
        const auto songs = compile_songs(file.name(), file.text);
        ASSERT_TRUE(songs) << songs.error().message();
        for (const Song& song : *songs)
            for (const std::string& old : song.entry.replaces) replaced.emplace(old, song.entry.base.id);
    }
    // Equality works in both directions: a pair known only to the map or only to a song fails.
    EXPECT_EQ(mapped, replaced);
}

} // namespace
} // namespace zorv
