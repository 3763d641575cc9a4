/*
 * Checks how the files of a course fit together, beyond what a single file can show: whether
 * names, tiers and colors are allowed, whether recalled lessons, unlocks and replaced songs exist,
 * and whether trail.txt agrees with the units. unit() looks at one unit and then hands it to
 * trail(), while songs() looks at a songs file. Faults come back as finished lines of text, and an
 * empty list means that none was found. The object remembers phases and the trails it has read, so
 * one CourseCheck has to serve all files of a course.
 */
#include "qvcheck_course.hpp"

#include "base/json/json.hpp"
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
    // A file that can't be read has no lines. With a line break in front, the first line is found
    // like the others; `start` should end in its separator, or l1 would match l10.
    const auto text = read_file(file);
    return text && ("\n" + *text).find("\n" + std::string(start)) != std::string::npos;
}

bool is_color(std::string_view text) {
    return text.size() == 7 && text[0] == '#' &&
           text.find_first_not_of("0123456789abcdefABCDEF", 1) == text.npos;
}

/// "p8_phase_3"
bool is_phase(std::string_view id) {
    // The number begins 7 characters after the find, behind "_phase_": in "p8_phase_3" that is at
    // index 9.
    const std::size_t at = id.find("_phase_");
    return at != id.npos && read_number<u32>(id.substr(at + 7));
}

bool is_unit(const Path& content, std::string_view id) {
    const std::string name = std::string(id) + ".qv";
    return std::filesystem::exists(content / "lessons" / name) ||
           std::filesystem::exists(content / "older" / name);
}

/// A warm-up is made of bars that the learner has played.
std::string recall_fault(const Path& folder, const UnitSrc& unit, const LessonSrc& lesson) {
    // The caller has made sure that the lesson recalls something.
    const auto& [id, first_bar, end_bar] = *lesson.recall;
    // "p8_u03_l7" lives in p8_u03.qv. The lesson's own unit is already parsed and isn't read
    // again.
    const std::string home = id.substr(0, id.rfind("_l"));
    const auto text = home == unit.id ? std::string() : read_file(folder / (home + ".qv")).value_or("");
    const auto other = parse_unit(home, text);
    // If no other unit could be parsed, the search goes through this unit's own lessons. An id
    // from a missing file isn't found there and is reported as one that does not exist.
    const auto& lessons = other ? other->lessons : unit.lessons;
    const auto recalled = std::ranges::find(lessons, id, &LessonSrc::id);
    if (recalled == lessons.end()) return fmt::format("recalls {}, which does not exist", id);
    // Ids count up through a course: "p8_u03_l7".
    if (id.front() != lesson.id.front() || id >= lesson.id)
        return fmt::format("recalls {}, which is no earlier lesson of this course", id);
    // Bars are counted as played, not as written: with 8 bars in each section, the form A A B has
    // 24. The first set stands for the lesson.
    std::size_t bars = 0;
    for (const std::string& name : recalled->form)
        bars += std::ranges::find(recalled->sets.front(), name, &Section::name)->bars;
    if (end_bar > bars) return fmt::format("recalls bar {} of {}, which has {}", end_bar, id, bars);
    return {};
}

std::vector<std::string> faults_of_trail(const Path& content, std::string_view text) {
    std::vector<std::string> faults;
    std::set<std::string_view> units;
    // Holds from its line until the next "instrument" line.
    std::string_view instrument; // of the units below
    std::size_t number = 0;
    for (const std::string_view raw : split(text, '\n')) {
        ++number;
        const std::string_view line = trim(raw);
        if (line.empty() || line.starts_with('#')) continue;
        // A line of one word has no space to split at: it is the word, and the rest is empty.
        const auto [word, rest] = split_once(line, ' ').value_or(SplitText{line, {}});
        const auto add = [&](std::string_view what) {
            faults.push_back(fmt::format("{}:{}: {}", (content / "trail.txt").string(), number, what));
        };
        if (word == "instrument") instrument = rest;
        const bool is_instrument = json::from_name<InstrumentKind>(instrument).has_value();
        if (!knows(trail_words, word))
            add(fmt::format("unknown word '{}': a line begins with {}", word, fmt::join(trail_words, ", ")));
        else if (word == "instrument" && !is_instrument)
            add(fmt::format("unknown instrument '{}'{}", rest, known(json::names_of<InstrumentKind>)));
        else if (word == "phase" && !is_phase(rest))
            add(fmt::format("'{}' is no phase: write e.g. p8_phase_3", rest));
        // What follows is only about lines that name a unit. At most one of these faults is added
        // for each line.
        if (word != "unit" && word != "extra") continue;
        if (!is_unit(content, rest))
            add(fmt::format("there is no unit {}", rest));
        else if (!units.insert(rest).second)
            add(fmt::format("{} stands here twice", rest));
        else if (is_instrument && rest.front() != instrument.front())
            add(fmt::format("{} is no unit of the {}", rest, instrument));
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
    // The fields "tier", "color" and "phase" have to be present in the unit, since at() doesn't
    // put up with a missing key.
    if (!knows(tiers, unit.fields.at("tier")))
        add(1, fmt::format("unknown tier '{}': {}", unit.fields.at("tier"), fmt::join(tiers, ", ")));
    if (!is_color(unit.fields.at("color")))
        add(1, fmt::format("'{}' is no color: write e.g. #3F7CAC", unit.fields.at("color")));
    const Path folder = file.parent_path();
    std::set<std::string_view> titles;
    for (const LessonSrc& lesson : unit.lessons) {
        if (!titles.insert(lesson.title).second)
            add(lesson.line, fmt::format("two lessons are called \"{}\"", lesson.title));
        if (lesson.recall)
            if (const std::string fault = recall_fault(folder, unit, lesson); !fault.empty())
                add(lesson.line, fault);
    }
    // The unit lies in a folder below the content, such as content/lessons, so trail.txt is looked
    // for one folder higher.
    std::ranges::move(trail(folder.parent_path(), unit), std::back_inserter(faults));
    return faults;
}

std::vector<std::string> CourseCheck::trail(const Path& content, const UnitSrc& unit) {
    const auto text = read_file(content / "trail.txt");
    // Without a trail.txt nothing about the trail is checked, not even the wording of the phases.
    if (!text) return {};
    std::vector<std::string> faults;
    // The faults of trail.txt itself are reported with the first unit of its folder only, not
    // again for each unit.
    if (seen_trails_.insert(content).second) faults = faults_of_trail(content, *text);
    const auto trail = parse_trail(*text, unit.instrument);
    const auto entry = std::ranges::find(trail, unit.id, &TrailEntry::unit_id);
    const std::string& told = unit.fields.at("phase");
    // Unit p8_u03 with a phase line that begins "3 |" gives "p8_phase_3".
    const std::string phase =
        fmt::format("{}_phase_{}", split(unit.id, '_').front(), trim(split(told, '|').front()));
    // The first unit of a phase sets the wording, and the line of each later one has to equal it
    // in full.
    const PhaseText& first = phases_.try_emplace(phase, PhaseText{told, unit.id}).first->second;
    if (first.text != told)
        faults.push_back(fmt::format("{}: {} and {} tell {} in other words: copy its line", unit.file,
                                     first.unit, unit.id, phase));
    if (entry == trail.end())
        faults.push_back(fmt::format("{}: {} has no line 'unit {}' below 'phase {}'",
                                     (content / "trail.txt").string(), unit.id, unit.id, phase));
    else if (entry->phase != phase)
        faults.push_back(fmt::format("{}: {} stands below {}, its own file says {}",
                                     (content / "trail.txt").string(), unit.id, entry->phase, phase));
    return faults;
}

std::vector<std::string> CourseCheck::songs(const Path& file, std::span<const LessonSrc> songs) {
    std::vector<std::string> faults;
    const Path shelf = file.parent_path();
    for (const LessonSrc& song : songs) {
        const auto add = [&](std::string_view what) {
            faults.push_back(fmt::format("{}:{}: {}", file.string(), song.line, what));
        };
        if (!knows(genres, song.field("genre")))
            add(fmt::format("unknown genre '{}': {}", song.field("genre"), fmt::join(genres, ", ")));
        // The tab ends the id in the table, so an id that only begins the same way doesn't count.
        for (const std::string_view old : words(song.field("replaces")))
            if (!has_line(shelf / "id_map.tsv", fmt::format("{}\t", old)))
                add(fmt::format("replaces {}, which id_map.tsv does not name", old));
        // The other song may be in any file of the folder, so all are searched until one has its
        // line.
        for (const std::string_view other : words(song.field("version_of")))
            if (std::ranges::none_of(std::filesystem::directory_iterator(shelf), [&](const auto& entry) {
                    return has_line(entry.path(), fmt::format("song {} ", other));
                }))
                add(fmt::format("is a version of {}, which does not exist", other));
        // Unlock "p8_u03_l7" leads to p8_u03.qv, in the same folder as the songs file. Without an
        // unlock the name built here is not used.
        const std::string_view unlock = song.field("unlock");
        const std::string unit = std::string(unlock.substr(0, unlock.rfind('_'))) + ".qv";
        if (!unlock.empty() && !has_line(shelf / unit, fmt::format("lesson {} ", unlock)))
            add(fmt::format("unlock {}: there is no such lesson", unlock));
    }
    return faults;
}

} // namespace zorv
