#include "progress/takes.hpp"

#include "base/random.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;

struct TakesTest : testing::Test {
    ~TakesTest() override { std::filesystem::remove_all(folder); }

    static FreeplayTake take(std::vector<PlayedInputEvent> events = {}, f64 duration_ms = 0) {
        FreeplayTake take;
        take.account_id = "ada";
        take.meta.duration_ms = duration_ms;
        take.events = std::move(events);
        return take;
    }
    static PlayedInputEvent on(f64 ms, u8 pitch = 60) { return {ms, pitch, 80, true}; }
    static PlayedInputEvent off(f64 ms, u8 pitch = 60) { return {ms, pitch, 0, false}; }
    static std::vector<std::string> titles(const Takes& takes) {
        std::vector<std::string> titles;
        for (const auto& take : takes.list("ada")) titles.push_back(take.title);
        return titles;
    }

    const Path folder = std::filesystem::temp_directory_path() / ("takes-" + new_uuid());
    const Path file = folder / "ada" / "takes.json";
};

TEST_F(TakesTest, ProgramsOnOneFolderKeepEachOthersTakes) {
    Takes first(folder), second(folder);
    ASSERT_TRUE(first.add(take()));
    ASSERT_TRUE(second.add(take()));
    ASSERT_TRUE(first.add(take()));
    EXPECT_EQ(Takes(folder).list("ada").size(), 3u);
}

TEST_F(TakesTest, ADamagedFileIsSetAside) {
    std::filesystem::create_directories(file.parent_path());
    ASSERT_TRUE(write_file(file, "[{\"meta\":"));
    Takes takes(folder);
    ASSERT_TRUE(takes.add(take()));
    EXPECT_EQ(Takes(folder).list("ada").size(), 1u);
    int damaged = 0;
    for (const auto& entry : std::filesystem::directory_iterator(file.parent_path()))
        damaged += entry.path().filename().string().starts_with("takes-damaged-") && entry.file_size() == 9;
    EXPECT_EQ(damaged, 1);
}

TEST_F(TakesTest, WhatCouldNotBeSavedIsSavedAtTheEnd) {
    Takes takes(folder);
    ASSERT_TRUE(write_file(folder, "no folder"));
    EXPECT_FALSE(takes.add(take()));
    std::filesystem::remove(folder);
    takes.save_rest();
    EXPECT_EQ(Takes(folder).list("ada").size(), 1u);
}

TEST_F(TakesTest, NoNumberMakesTheFileUnreadable) {
    const f64 nan = std::numeric_limits<f64>::quiet_NaN();
    PlayedInputEvent bent = on(nan);
    bent.cents_offset = nan;
    ASSERT_TRUE(Takes(folder).add(take({bent}, nan)));
    EXPECT_EQ(Takes(folder).list("ada").size(), 1u);
}

TEST_F(TakesTest, TheNewestComesFirstWhateverTheOffset) {
    const auto stored = [](const char* title, const char* time) {
        FreeplayTake one = take();
        one.meta = {title, title, {}, 0, 0, time};
        return one;
    };
    std::filesystem::create_directories(file.parent_path());
    ASSERT_TRUE(write_file(file, json::pretty(std::vector{stored("noon", "2025-03-01T12:00:00+00:00"),
                                                          stored("evening", "2025-03-01T09:00:00-09:00"),
                                                          stored("morning", "2025-03-01T13:00:00+05:00")})));
    EXPECT_THAT(titles(Takes(folder)), ElementsAre("evening", "noon", "morning"));
}

TEST_F(TakesTest, AnAccountCannotWriteElsewhere) {
    for (const char* id : {"..", ".", "a/b", "../x", ""}) {
        FreeplayTake one = take();
        one.account_id = id;
        EXPECT_EQ(Takes(folder).add(one).error(), "unsafe account_id for takes directory") << id;
    }
}

TEST_F(TakesTest, BecomePiecesToListenTo) {
    struct Case {
        std::vector<PlayedInputEvent> events;
        f64 duration_ms;
        std::vector<std::pair<f64, f64>> notes; // start and length
        f64 piece_ms;
    };
    const Case cases[] = {
        {{on(100), off(130)}, 130, {{100, 80}}, 500},
        {{on(0)}, 300, {{0, 500}}, 500},
        {{on(2000)}, 2050, {{2000, 120}}, 2120},
        {{on(0), on(200), off(400)}, 400, {{200, 200}}, 500},
        {{}, 0, {}, 500},
    };
    for (const Case& one : cases) {
        const auto score = take_score(take(one.events, one.duration_ms));
        ASSERT_TRUE(score);
        std::vector<std::pair<f64, f64>> notes;
        for (const NoteEvent& note : score->notes) notes.emplace_back(note.start_ms, note.duration_ms);
        EXPECT_EQ(notes, one.notes);
        EXPECT_EQ(score->duration_ms, one.piece_ms);
        EXPECT_EQ(score->measures.size(), one.piece_ms > 2000 ? 2u : 1u);
    }
    EXPECT_FALSE(take_score(take({on(0), off(1e11)}, 1e11))) << "bars without end";
}

} // namespace
} // namespace zorv
