#include "curriculum/course.hpp"

#include "curriculum/embedded.hpp"
#include "curriculum/library.hpp"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>

namespace zorv {
namespace {

class CourseFiles : public testing::Test {
protected:
    void SetUp() override { std::filesystem::remove_all(data); }
    void TearDown() override { std::filesystem::remove_all(data); }
    const Path data = Path(testing::TempDir()) / fmt::format("course-{}", getpid());
};

TEST_F(CourseFiles, AreWrittenOnceAndWheneverSomethingIsOff) {
    const auto ensure = [&] {
        const auto written = ensure_course_files(data);
        EXPECT_TRUE(written) << written.error().message();
        return written && *written;
    };
    EXPECT_TRUE(ensure());
    EXPECT_FALSE(ensure());
    std::ofstream(data / "curriculum_v8/built_from.txt", std::ios::app) << "\n";
    EXPECT_FALSE(ensure()) << "a line end does not matter";
    std::ofstream(data / "curriculum_v8/built_from.txt") << "6-0000000000000000";
    EXPECT_TRUE(ensure());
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
