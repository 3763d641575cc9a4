/*
 * Checks that the course and library files are written to a data folder, and that they are renewed
 * when they are out of date, missing or damaged. The ensure functions report whether they wrote
 * anything, and the loaders then read the files back. The fixture gives each test an empty folder,
 * without which the first call would find the files of an earlier test.
 */
#include "curriculum/course.hpp"

#include "curriculum/embedded.hpp"
#include "curriculum/library.hpp"
#include "curriculum/song_shelf.hpp"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>

namespace zorv {
namespace {

class CourseFiles : public testing::Test {
protected:
    void SetUp() override { std::filesystem::remove_all(data); }
    void TearDown() override { std::filesystem::remove_all(data); }
    // The process id keeps test programs that run at the same time out of each other's folder.
    const Path data = Path(testing::TempDir()) / fmt::format("course-{}", getpid());
};

TEST_F(CourseFiles, AreWrittenOnceAndWheneverSomethingIsOff) {
    // Failure and "nothing to do" are different answers: the first fails the test here, the second
    // returns false.
    const auto ensure = [&] {
        const auto written = ensure_course_files(data);
        EXPECT_TRUE(written) << written.error().message();
        return written && *written;
    };
    EXPECT_TRUE(ensure());
    EXPECT_FALSE(ensure());
    std::ofstream(data / "curriculum_v8/built_from.txt", std::ios::app) << "\n";
    EXPECT_FALSE(ensure()) << "a line end does not matter";
    // The unnamed stream closes at the end of the statement, so the new stamp is on disk before
    // the next call reads it.
    std::ofstream(data / "curriculum_v8/built_from.txt") << "6-0000000000000000";
    EXPECT_TRUE(ensure());
    // The stamp is right again by now, so the missing file alone must cause the writing.
    std::filesystem::remove(data / "curriculum_v8/bass_course.json");
    EXPECT_TRUE(ensure());

    const auto piano = load_course(data, InstrumentKind::Piano);
    ASSERT_TRUE(piano) << piano.error().message();
    EXPECT_EQ(piano->title, "Quillomere piano");
    for (const UnitDef& unit : piano->units)
        for (const LessonDef& lesson : unit.lessons) {
            const auto score = load_lesson_score(data, lesson);
            ASSERT_TRUE(score) << lesson.id << ": " << score.error().message();
            EXPECT_FALSE(score->notes.empty()) << lesson.id;
        }
}

TEST_F(CourseFiles, AreRenewedWhenOneIsDamaged) {
    ASSERT_TRUE(ensure_course_files(data) && ensure_library_files(data));
    // The first 100 bytes remain, so the file exists but its JSON breaks off.
    const auto cut = [&](const std::string& file) { std::filesystem::resize_file(data / file, 100); };
    cut("curriculum_v8/piano_course.json");
    cut("library_v8/manifest.json");
    // No ensure call stands between the damage and the loading: the loaders themselves must bring
    // the files back.
    const auto course = load_course(data, InstrumentKind::Piano);
    const auto shelf = SongShelf::load(data);
    ASSERT_TRUE(course && shelf);

    const LessonDef& lesson = course->units.at(0).lessons.at(0);
    const SongEntry& song = shelf->entries().at(0);
    std::filesystem::remove(data / lesson.design->variants.at(0).score_rel_path);
    cut(song.score_rel_path);
    EXPECT_TRUE(load_lesson_score(data, lesson));
    EXPECT_TRUE(load_song_score(data, song));
}

TEST_F(CourseFiles, TheLibraryToo) {
    const auto first = ensure_library_files(data), second = ensure_library_files(data);
    ASSERT_TRUE(first) << first.error().message();
    EXPECT_TRUE(*first);
    EXPECT_FALSE(*second);
    std::filesystem::remove(data / "library_v8/id_map.json");
    EXPECT_TRUE(*ensure_library_files(data)) << "without it the shelf can't be read";
}

} // namespace
} // namespace zorv
