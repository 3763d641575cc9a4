// For authors of lessons and songs: says what is wrong in a .qv file, or what it holds.

#include "base/files.hpp"
#include "core/note_names.hpp"
#include "curriculum/lesson_text.hpp"

#include <algorithm>
#include <fmt/format.h>

using namespace zorv;

namespace {

struct Contents {
    std::size_t bars{}, notes{};
    u8 low = 127, high = 0;
};

Contents count(const LessonSrc& lesson, const std::vector<Section>& set) {
    Contents contents;
    for (const std::string& name : lesson.form) {
        const Section& section = *std::ranges::find(set, name, &Section::name);
        contents.bars += section.bars;
        for (const auto& [voice, bars] : section.voices) {
            if (!is_player_voice(voice)) continue;
            for (const Bar& bar : bars)
                for (const Item& item : bar.items)
                    for (const Pitch& pitch : item.pitches) {
                        ++contents.notes;
                        contents.low = std::min(contents.low, pitch.midi);
                        contents.high = std::max(contents.high, pitch.midi);
                    }
        }
    }
    return contents;
}

Result<std::vector<LessonSrc>, CurriculumError> read_lessons(const std::string& file, std::string_view text) {
    if (text.find("\nsong ") != text.npos) return TRY(parse_songs(file, text)).songs;
    return TRY(parse_unit(file, text)).lessons;
}

bool check(const std::string& file) {
    const auto text = read_file(file);
    if (!text) {
        fmt::print(stderr, "{}: {}\n", file, text.error().message());
        return false;
    }
    const auto lessons = read_lessons(file, *text);
    if (!lessons) {
        fmt::print(stderr, "{}\n", lessons.error().message());
        return false;
    }
    fmt::print("{:<14} {:<3} {:<13} {:>5} {:>5}  {:<8} {}\n", "lesson", "set", "activity", "bars", "notes", "range",
               "title");
    for (const LessonSrc& lesson : *lessons)
        for (std::size_t set = 0; set < lesson.sets.size(); ++set) {
            const Contents contents = count(lesson, lesson.sets[set]);
            const std::string range =
                contents.notes == 0
                    ? "-"
                    : fmt::format("{}-{}", midi_note_name(contents.low), midi_note_name(contents.high));
            fmt::print("{:<14} {:<3} {:<13} {:>5} {:>5}  {:<8} {}\n", lesson.id, set + 1, lesson.field("activity"),
                       contents.bars, contents.notes, range, lesson.title);
        }
    return true;
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        fmt::print(stderr, "usage: qvcheck FILE…\n");
        return 2;
    }
    bool good = true;
    for (int i = 1; i < argc; ++i) good &= check(argv[i]);
    return good ? 0 : 1;
}
