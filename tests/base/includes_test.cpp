// A package may include only packages above it. One wrong #include is how a house loses its floors.

#include "places.hpp"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <regex>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Each package with the packages it may include, itself among them. The lists are written out, not
// derived from each other: live leaves out db, although engine may include it.
const std::map<std::string, std::string> allowed = {
    {"base", "base"},
    {"core", "base core"},
    {"db", "base core db"},
    {"engine", "base core db engine"},
    {"curriculum", "base core db engine curriculum"},
    {"compose", "base core db engine curriculum compose"},
    {"midi", "base core db engine curriculum midi"},
    {"synth", "base core db engine curriculum synth"},
    {"guitar", "base core db engine curriculum guitar"},
    {"band", "base core db engine curriculum band"},
    {"perform", "base core db engine curriculum band perform"},
    {"live", "base core engine curriculum compose midi synth guitar band perform live"},
    {"progress", "base core db engine curriculum compose band perform progress"},
    {"desktop",
     "base core db engine curriculum compose midi synth guitar band perform live progress desktop"},
};

// The spaces put around both keep a part of a name from matching: "mid" is not found in "midi".
bool names(const std::string& list, const std::string& word) {
    return (" " + list + " ").find(" " + word + " ") != std::string::npos;
}

} // namespace

TEST(Includes, PackagesIncludeOnlyPackagesAboveThem) {
    const fs::path source = zorv::test::project / "src";
    for (const auto& entry : fs::recursive_directory_iterator(source)) {
        if (entry.path().extension() != ".hpp" && entry.path().extension() != ".cpp") continue;
        // The first step of the path below src is the package: src/base/json/json.hpp belongs to
        // base.
        const std::string package = fs::relative(entry.path(), source).begin()->string();
        ASSERT_TRUE(allowed.contains(package)) << "src/" << package << " has no place in the order";
        std::ifstream file(entry.path());
        for (std::string line; std::getline(file, line);) {
            const std::string start = "#include \"";
            if (!line.starts_with(start)) continue;
            // Takes what lies between the quote and the first slash: "base/fft.hpp" gives base.
            // Without a slash the rest of the line is taken, closing quote included, which no list
            // names, so such an include fails.
            const std::string target = line.substr(start.size(), line.find('/') - start.size());
            EXPECT_TRUE(names(allowed.at(package), target)) << entry.path() << ": " << line;
        }
    }
}

/// Of the functions that a template makes for both, the linker keeps one: it corrupts the other type's
/// memory.
TEST(Includes, NoTwoHeadersDefineTypesOfOneName) {
    // Matches only at the start of a line and only if a brace follows before any semicolon.
    // Forward declarations, indented types and templates that begin with the word template are
    // passed over.
    const std::regex definition(R"(^(?:struct|class|enum class) (\w+)[^;]*\{)");
    std::map<std::string, fs::path> homes;
    for (const auto& entry : fs::recursive_directory_iterator(zorv::test::project / "src")) {
        if (entry.path().extension() != ".hpp") continue;
        std::ifstream file(entry.path());
        // The namespaces open at this line, innermost last. The innermost one is part of the key
        // below, so one name may occur in two namespaces. Headers must open and close them in just
        // the form tested here, or the stack falls out of step.
        std::vector<std::string> spaces;
        for (std::string line; std::getline(file, line);) {
            if (line.starts_with("namespace ") && line.ends_with('{')) spaces.push_back(line);
            if (line.starts_with("} // namespace")) spaces.pop_back();
            std::smatch type;
            if (!std::regex_search(line, type, definition)) continue;
            const auto [home, is_new] = homes.emplace(spaces.back() + type.str(1), entry.path());
            EXPECT_TRUE(is_new) << type.str(1) << " is in " << home->second << " and in " << entry.path();
        }
    }
}
