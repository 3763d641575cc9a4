// A package may include only packages above it. One wrong #include is how a house loses its floors.

#include "places.hpp"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <string>

namespace fs = std::filesystem;

namespace {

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
    {"desktop", "base core db engine curriculum compose midi synth guitar band perform desktop"},
};

bool names(const std::string& list, const std::string& word) {
    return (" " + list + " ").find(" " + word + " ") != std::string::npos;
}

} // namespace

TEST(Includes, PackagesIncludeOnlyPackagesAboveThem) {
    const fs::path source = zorv::test::project / "src";
    for (const auto& entry : fs::recursive_directory_iterator(source)) {
        if (entry.path().extension() != ".hpp" && entry.path().extension() != ".cpp") continue;
        const std::string package = fs::relative(entry.path(), source).begin()->string();
        ASSERT_TRUE(allowed.contains(package)) << "src/" << package << " has no place in the order";
        std::ifstream file(entry.path());
        for (std::string line; std::getline(file, line);) {
            const std::string start = "#include \"";
            if (!line.starts_with(start)) continue;
            const std::string target = line.substr(start.size(), line.find('/') - start.size());
            EXPECT_TRUE(names(allowed.at(package), target)) << entry.path() << ": " << line;
        }
    }
}
