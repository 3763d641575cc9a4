/*
 * Checks how the program turns its arguments and surroundings into options, folders and opened
 * contents. Arguments go through `read_options`, which yields either `Options` or a `Farewell`.
 * The path tests build a real folder tree in the fixture, since `choose_paths` looks at settings
 * files and folders on disk. The last two tests open the contents once to create them, spoil
 * files, and open them again.
 */
#include "desktop/app/options.hpp"
#include "desktop/app/paths.hpp"
#include "progress/contents.hpp"

#include <gmock/gmock.h>
#include <unistd.h>

namespace zorv {
namespace {

namespace fs = std::filesystem;

std::variant<Options, Farewell> read(std::vector<const char*> arguments) { return read_options(arguments); }

// A refused value leaves the earlier one in place: 70000 does not fit a port, so 8080 stays. A
// trailing `--ui-dist` without a value leaves the option unset.
TEST(Options, AreReadInOrder) {
    const auto all = std::get<Options>(read(
        {"--server-only", "--port", "+8080", "--port", "70000", "-psn_0_1", "--data-dir", "a", "--ui-dist"}));
    EXPECT_TRUE(all.server_only);
    EXPECT_EQ(all.port, 8080);
    EXPECT_TRUE(all.port_given);
    EXPECT_EQ(all.data_dir, "a");
    EXPECT_EQ(all.ui_dist, std::nullopt);
    EXPECT_FALSE(std::get<Options>(read({"--port", "x"})).port_given);

    // The first argument that ends the program decides, so swapping the two turns a version text
    // into a refusal with exit code 2.
    EXPECT_EQ(std::get<Farewell>(read({"-V", "--wrong"})).text, "quillomere 1.0.0\n");
    const auto refusal = std::get<Farewell>(read({"--wrong", "-V"}));
    EXPECT_EQ(refusal.exit_code, 2);
    EXPECT_THAT(refusal.text,
                testing::StartsWith("quillomere: unknown option '--wrong'\n\nUsage: quillomere"));
}

struct PathsTest : testing::Test {
    // The process id keeps test processes that run at the same time out of each other's folders.
    // `deep` is built from this member, so it must be declared after it.
    const Path folder = fs::path(testing::TempDir()) / ("paths-" + std::to_string(::getpid()));
    const Path deep = folder / "a" / "b" / "c" / "d";

    PathsTest() {
        fs::create_directories(deep);
        fs::create_directories(folder / "ops");
    }
    ~PathsTest() { fs::remove_all(folder); }

    void write_settings(std::string_view text) { (void)write_file(folder / "ops" / "config.env", text); }
};

TEST_F(PathsTest, FollowTheNearestSettingsFile) {
    // One line for each form the reader must cope with: a comment, `export` with spaces and
    // quotes, an empty value that counts as unset, and a line without an equals sign.
    write_settings("# where\nexport DATA_ROOT = 'my data'\nSCRATCH_ROOT=\nnonsense\n");
    const DataPaths paths = choose_paths({deep, "", {}}, {});
    EXPECT_EQ(paths.project_root, folder);
    EXPECT_EQ(paths.data_root, folder / "my data");
    EXPECT_EQ(paths.scratch_root, std::nullopt);
    // A relative path belongs to where it came from: the file's is resolved against the project
    // root, the environment's against the starting folder.
    EXPECT_EQ(choose_paths({deep, "", {{"DATA_ROOT", "x"}}}, {}).data_root, deep / "x");
    // A blank second argument puts the environment's x aside, and the file's value applies again.
    EXPECT_EQ(choose_paths({deep, "", {{"DATA_ROOT", "x"}}}, " ").data_root, folder / "my data");
    EXPECT_EQ(choose_paths({deep, "", {{"DATA_ROOT", "x"}}}, "/y").data_root, "/y");

    fs::create_directories(deep / "e");
    EXPECT_EQ(choose_paths({deep / "e", "", {}}, {}).data_root, deep / "e" / "data")
        << "five folders up is too far";

    fs::permissions(folder / "ops" / "config.env", fs::perms::others_write, fs::perm_options::add);
    EXPECT_EQ(choose_paths({deep, "", {}}, {}).data_root, deep / "data")
        << "somebody else may have written it";
}

TEST_F(PathsTest, AvoidTheDisksRootAndTheCloud) {
    const Settings home{{"HOME", "/home/ada"}};
    const Path share = "/home/ada/.local/share/Quillomere/data";
    const Path cloud = folder / "Dropbox (Ada)" / "music";
    fs::create_directories(cloud);
    EXPECT_EQ(choose_paths({deep, "", home}, {}).data_root, deep / "data");
    EXPECT_EQ(choose_paths({"/", "", home}, {}).data_root, share);
    EXPECT_EQ(choose_paths({cloud, "", home}, {}).data_root, share);
    EXPECT_EQ(choose_paths({cloud, "", {}}, {}).data_root, cloud / "data");
    EXPECT_EQ(choose_paths({"", "", {}}, {}).data_root, "./data");

    fs::create_directory(cloud / "data"); // a learner's progress is there already
    // The same call led to `share` before `data` existed here.
    EXPECT_EQ(choose_paths({cloud, "", home}, {}).data_root, cloud / "data");
}

TEST_F(PathsTest, OlderLessonsServeWhenNewOnesCannotBeWritten) {
    const DataPaths paths{{}, folder, {}};
    ASSERT_TRUE(open_contents(paths));
    const Path lessons = folder / "curriculum_v8";
    ASSERT_TRUE(write_file(lessons / "built_from.txt", "an older version"));
    fs::remove_all(lessons / "midi");
    // A plain file where a folder is needed makes writing below it fail whatever the user's rights
    // are.
    ASSERT_TRUE(write_file(lessons / "midi", "no folder"));
    const auto contents = open_contents(paths);
    ASSERT_TRUE(contents) << contents.error();
    EXPECT_GT(contents->courses.lesson_count(InstrumentKind::Piano), 0U);
}

TEST_F(PathsTest, DamagedLessonsAndSongsAreWrittenAnew) {
    const DataPaths paths{{}, folder, {}};
    ASSERT_TRUE(open_contents(paths));
    for (const char* file : {"curriculum_v8/piano_course.json", "library_v8/manifest.json"}) {
        ASSERT_TRUE(fs::exists(folder / file));
        // The text breaks off in the middle of a key, so the file exists but cannot be parsed.
        ASSERT_TRUE(write_file(folder / file, "{\"schema_"));
        const auto contents = open_contents(paths);
        EXPECT_TRUE(contents) << file << ": " << contents.error();
    }
}

} // namespace
} // namespace zorv
