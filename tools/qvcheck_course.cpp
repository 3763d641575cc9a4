#include "qvcheck_course.hpp"

#include "base/text.hpp"
#include "curriculum/trail.hpp"

#include <algorithm>
#include <fmt/ranges.h>

namespace zorv {

namespace {

constexpr std::size_t lessons_of_a_unit = 8;
constexpr std::string_view tiers[] = {"Beginner I", "Beginner II", "Beginner III", "Intermediate I",
                                      "Intermediate II"};
constexpr std::string_view genres[] = {"Classical",    "Folk & World",       "Blues & Ragtime",
                                       "Jazz & Bossa", "Cinematic & Modern", "Technical Etudes",
                                       "Rock & Modern"};
constexpr std::string_view trail_words[] = {"instrument", "phase", "unit", "extra"};

bool knows(std::span<const std::string_view> names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

/// The lines of a text file that begin with `start`, as in "lesson p8_u01_l1 ".
bool has_line(const Path& file, std::string_view start) {
    const auto text = read_file(file);
    return text && ("\n" + *text).find("\n" + std::string(start)) != std::string::npos;
}

bool is_color(std::string_view text) {
    return text.size() == 7 && text[0] == '#' &&
           text.find_first_not_of("0123456789abcdefABCDEF", 1) == text.npos;
}

/// "p8_phase_3"
bool is_phase(std::string_view id) {
    const std::size_t at = id.find("_phase_");
    return at != id.npos && read_number<u32>(id.substr(at + 7));
}

bool is_unit(const Path& content, std::string_view id) {
    const std::string name = std::string(id) + ".qv";
    return std::filesystem::exists(content / "lessons" / name) ||
           std::filesystem::exists(content / "older" / name);
}

std::vector<std::string> faults_of_trail(const Path& content, std::string_view text) {
    std::vector<std::string> faults;
    std::size_t number = 0;
    for (const std::string_view raw : split(text, '\n')) {
        ++number;
        const std::string_view line = trim(raw);
        if (line.empty() || line.starts_with('#')) continue;
        const auto [word, rest] = split_once(line, ' ').value_or(SplitText{line, {}});
        const auto add = [&](std::string_view what) {
            faults.push_back(fmt::format("{}:{}: {}", (content / "trail.txt").string(), number, what));
        };
        if (!knows(trail_words, word))
            add(fmt::format("unknown word '{}': a line begins with {}", word, fmt::join(trail_words, ", ")));
        else if (word == "phase" && !is_phase(rest))
            add(fmt::format("'{}' is no phase: write e.g. p8_phase_3", rest));
        else if ((word == "unit" || word == "extra") && !is_unit(content, rest))
            add(fmt::format("there is no unit {}", rest));
    }
    return faults;
}

} // namespace

std::vector<std::string> CourseCheck::unit(const Path& file, const UnitSrc& unit) {
    std::vector<std::string> faults;
    const auto add = [&](std::size_t line, std::string_view what) {
        faults.push_back(fmt::format("{}:{}: {}", file.string(), line, what));
    };
    if (file.filename() != unit.id + ".qv") add(1, fmt::format("the file of this unit is {}.qv", unit.id));
    if (unit.lessons.size() != lessons_of_a_unit)
        add(1, fmt::format("a unit has {} lessons, this one {}", lessons_of_a_unit, unit.lessons.size()));
    if (!knows(tiers, unit.fields.at("tier")))
        add(1, fmt::format("unknown tier '{}': {}", unit.fields.at("tier"), fmt::join(tiers, ", ")));
    if (!is_color(unit.fields.at("color")))
        add(1, fmt::format("'{}' is no color: write e.g. #3F7CAC", unit.fields.at("color")));
    const Path folder = file.parent_path();
    for (const LessonSrc& lesson : unit.lessons)
        if (lesson.recall) {
            const std::string_view id = lesson.recall->lesson_id;
            const std::string home = std::string(id.substr(0, id.rfind("_l"))) + ".qv";
            if (!has_line(folder / home, fmt::format("lesson {} ", id)))
                add(lesson.line, fmt::format("recalls {}, which does not exist", id));
        }
    std::ranges::move(trail(folder.parent_path(), unit), std::back_inserter(faults));
    return faults;
}

std::vector<std::string> CourseCheck::trail(const Path& content, const UnitSrc& unit) {
    const auto text = read_file(content / "trail.txt");
    if (!text) return {};
    std::vector<std::string> faults;
    if (seen_trails_.insert(content).second) faults = faults_of_trail(content, *text);
    const auto trail = parse_trail(*text, unit.instrument);
    const auto entry = std::ranges::find(trail, unit.id, &TrailEntry::unit_id);
    const std::string phase = fmt::format("{}_phase_{}", split(unit.id, '_').front(),
                                          trim(split(unit.fields.at("phase"), '|').front()));
    if (entry == trail.end())
        faults.push_back(fmt::format("{}: {} has no line 'unit {}' below 'phase {}'",
                                     (content / "trail.txt").string(), unit.id, unit.id, phase));
    else if (entry->phase != phase)
        faults.push_back(fmt::format("{}: {} stands below {}, its own file says {}",
                                     (content / "trail.txt").string(), unit.id, entry->phase, phase));
    return faults;
}

std::vector<std::string> CourseCheck::songs(const Path& file, const UnitSrc& songs) {
    std::vector<std::string> faults;
    const auto map = read_file(file.parent_path() / "id_map.tsv");
    for (const LessonSrc& song : songs.lessons) {
        if (!knows(genres, song.field("genre")))
            faults.push_back(fmt::format("{}:{}: unknown genre '{}': {}", file.string(), song.line,
                                         song.field("genre"), fmt::join(genres, ", ")));
        for (const std::string_view old : words(song.field("replaces")))
            if (map && ("\n" + *map).find(fmt::format("\n{}\t", old)) == std::string::npos)
                faults.push_back(fmt::format("{}:{}: replaces {}, which id_map.tsv does not name",
                                             file.string(), song.line, old));
    }
    return faults;
}

} // namespace zorv
