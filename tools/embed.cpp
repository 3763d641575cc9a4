// Part of the build: embed PROJECT OUTPUT. Writes a source file that carries all of content/, and the stamps
// that tell a learner's compiled files from outdated ones.

#include "curriculum/build_stamp.hpp"

#include <algorithm>
#include <fmt/format.h>

using namespace zorv;

namespace {

using Paths = std::vector<std::string>;

Paths files_below(const Path& project, std::string_view folder) {
    Paths paths;
    if (!std::filesystem::exists(project / folder)) return paths;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(project / folder))
        if (entry.is_regular_file())
            paths.push_back(std::filesystem::relative(entry.path(), project).generic_string());
    // Directories are listed in no fixed order. Sorted, the same files give the same stamps and
    // the same numbering.
    std::ranges::sort(paths);
    return paths;
}

/// Of the content in `folder` and everything that shapes what becomes of it.
std::string stamp(const Path& project, std::string_view folder) {
    std::vector<std::string> texts;
    // A change in one of the shared sources alters all three stamps, a change below `folder` only
    // the stamp of that folder.
    for (const std::string_view source :
         {folder, std::string_view("src/base/json"), std::string_view("src/core"),
          std::string_view("src/curriculum"), std::string_view("src/engine/fingering.cpp")}) {
        const bool is_file = source.ends_with(".cpp");
        for (const std::string& path : is_file ? Paths{std::string(source)} : files_below(project, source)) {
            // The path goes in beside the text, so renaming or moving a file changes the stamp as
            // well.
            texts.push_back(path);
            texts.push_back(read_file(project / path).value());
        }
    }
    return fingerprint(texts);
}

} // namespace

int main(int, char** argv) {
    const Path project = std::filesystem::absolute(argv[1]);
    Paths files = files_below(project, "content");
    std::erase_if(files, [](const std::string& path) { return path.ends_with(".md"); });

    std::string assembly, symbols, table;
    for (std::size_t i = 0; i < files.size(); ++i) {
        // The assembler reads the file itself through .incbin, by its absolute path. The label
        // content_N is the symbol that the declaration in `symbols` refers to.
        assembly += fmt::format("    \"content_{}: .incbin \\\"{}\\\"\\n\"\n", i,
                                (project / files[i]).generic_string());
        symbols += fmt::format("extern \"C\" const char content_{}[];\n", i);
        // The first folder is cut off: content/songs/a.qv is listed as songs/a.qv. The size is
        // written down because .incbin puts neither a length nor a closing zero behind the bytes.
        table += fmt::format("    {{\"{}\", {{content_{}, {}}}}},\n", files[i].substr(files[i].find('/') + 1),
                             i, std::filesystem::file_size(project / files[i]));
    }
    // A doubled brace comes out of fmt as a single one. The arguments fill the holes in order:
    // assembly, symbols, table, then the three stamps.
    const std::string source = fmt::format(R"(#include "curriculum/embedded.hpp"

asm(".pushsection .rodata\n"
{}    ".popsection\n");
{}
namespace zorv::embedded {{
static const File table[] = {{
{}}};
const std::span<const File> files = table;
const std::string_view course_stamp = "{}";
const std::string_view library_stamp = "{}";
const std::string_view older_stamp = "{}";
}} // namespace zorv::embedded
)",
                                           assembly, symbols, table, stamp(project, "content/lessons"),
                                           stamp(project, "content/songs"), stamp(project, "content/older"));
    return write_file(argv[2], source) ? 0 : 1;
}
