/*
 * Builds the built-in SoundFont in a folder of its own, which is made before each test and removed
 * after it. A first build is read back whole and serves as the reference; later calls then meet
 * damaged, altered or missing files and are judged by the bytes on disk.
 */
#include "synth/bank/soundfont.hpp"
#include "synth/builtin_soundfont.hpp"

#include <fstream>
#include <gtest/gtest.h>

using namespace zorv;
namespace fs = std::filesystem;

class BuiltinSoundFont : public testing::Test {
protected:
    // The process number keeps test processes that run side by side out of each other's folder.
    const Path folder_ = Path(testing::TempDir()) / ("soundfont-" + std::to_string(getpid()));
    const Path file_ = folder_ / "quillomere_gm.sf2";
    void SetUp() override { fs::create_directories(folder_); }
    void TearDown() override { fs::remove_all(folder_); }
};

TEST_F(BuiltinSoundFont, StandsAfterwardsWhateverWasThere) {
    ASSERT_EQ(ensure_builtin_soundfont(folder_).value(), file_);
    const std::string whole = read_file(file_).value();
    ASSERT_GT(whole.size(), 20'000'000u);

    std::string older = whole;
    // Changing the marker's last character keeps the length, so this file can be told from a
    // current one by its content but not by its size.
    older[older.find(bank::soundfont_marker) + bank::soundfont_marker.size() - 1] = '0';
    const std::string stumps[] = {"", "RIFF", whole.substr(0, 4096), whole.substr(0, whole.size() - 1),
                                  older};
    for (const std::string& stump : stumps) {
        ASSERT_TRUE(write_file(file_, stump, Flush::later));
        ASSERT_TRUE(ensure_builtin_soundfont(file_));
        EXPECT_TRUE(read_file(file_).value() == whole) << "after " << stump.size() << " bytes";
    }
}

TEST_F(BuiltinSoundFont, AWholeFileIsKeptUntilARebuild) {
    ASSERT_TRUE(ensure_builtin_soundfont(folder_));
    // Opening for reading as well as writing keeps the old bytes. The stream is a temporary, so it
    // is closed and flushed before the next line reads the file.
    std::fstream(file_, std::ios::in | std::ios::out | std::ios::binary).seekp(1'000'000).put('x').put('y');
    const std::string touched = read_file(file_).value();
    ASSERT_TRUE(ensure_builtin_soundfont(folder_));
    EXPECT_TRUE(read_file(file_).value() == touched);
    ASSERT_TRUE(rebuild_builtin_soundfont(folder_));
    EXPECT_FALSE(read_file(file_).value() == touched);
}

TEST_F(BuiltinSoundFont, MakesMissingFoldersAndReportsWhatItCannot) {
    const Path deep = folder_ / "a" / "b" / "own.sf2";
    EXPECT_EQ(ensure_builtin_soundfont(deep).value(), deep);
    EXPECT_TRUE(fs::exists(deep));
    // A regular file stands where a folder is needed, so the call has to hand back an error.
    EXPECT_FALSE(ensure_builtin_soundfont(deep / "below a file" / "own.sf2"));
}
