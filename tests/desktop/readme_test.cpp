// What the README tells people to paste.

#include "base/text.hpp"
#include "desktop/program.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::HasSubstr;

/// The indented lines from the one that names the program's address.
std::string first_lesson(const std::string& readme, u16 port) {
    std::string script;
    // The lesson begins at the line that sets `api`; if the README has none, substr throws
    // std::out_of_range and the test fails.
    for (const std::string_view line :
         split(std::string_view(readme).substr(readme.find("    api=http")), '\n')) {
        // Blank lines belong to the script; the first other line without four spaces ends it.
        if (!line.empty() && !line.starts_with("    ")) break;
        script.append(line) += '\n';
    }
    // Only the first 3457 gives way to the port of this run.
    return script.replace(script.find("3457"), 4, std::to_string(port));
}

TEST(Readme, ShowsAFirstLessonThatWorks) {
    Program program({"--server-only", "--port", "0"});
    const Path script = std::filesystem::temp_directory_path() / ("readme-" + new_uuid());
    ASSERT_TRUE(write_file(script, first_lesson(*read_file(test::project / "README.md"), program.port())));
    std::string said;
    // timeout ends a hanging script after 60 seconds with a nonzero status, which the pclose check
    // reports, and 2>&1 brings error text into `said`.
    if (std::FILE* shell = ::popen(("timeout 60 bash " + script.string() + " 2>&1").c_str(), "r")) {
        for (char line[4096]; std::fgets(line, sizeof line, shell);) said += line;
        EXPECT_EQ(::pclose(shell), 0);
    }
    std::filesystem::remove(script);
    EXPECT_THAT(said, HasSubstr(R"("title":"Two and Three")"));
    EXPECT_THAT(said, HasSubstr(R"("passed":true)"));
    EXPECT_THAT(said, HasSubstr(R"("newly_unlocked_lessons":["Late Bells"])"));
}

} // namespace
} // namespace zorv
