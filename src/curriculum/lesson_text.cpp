#include "curriculum/lesson_text.hpp"

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "curriculum/lesson_parser.hpp"

#include <algorithm>
#include <array>

namespace zorv {

namespace {

std::vector<TextLine> text_lines(std::string_view text) {
    std::vector<TextLine> lines;
    bool continues = false;
    std::size_t number = 0;
    for (std::string_view line : split(text, '\n')) {
        ++number;
        line = trim(line);
        if (line.empty() || line.starts_with('#')) continue;
        const bool goes_on = line.ends_with('\\');
        if (goes_on) line = trim(line.substr(0, line.size() - 1));
        if (continues)
            lines.back().text.append(" ").append(line);
        else
            lines.push_back({number, std::string(line)});
        continues = goes_on;
    }
    return lines;
}

/// The lines from one that begins with `word` up to the next such line, again and again.
std::vector<TextLines> blocks(TextLines lines, std::string_view word) {
    const auto starts = [&](const TextLine& line) { return line.text.starts_with(word); };
    std::vector<TextLines> found;
    for (auto begin = std::ranges::find_if(lines, starts); begin != lines.end();) {
        const auto end = std::find_if(begin + 1, lines.end(), starts);
        found.emplace_back(begin, end);
        begin = end;
    }
    return found;
}

Parsed<UnitSrc> read_unit(LessonParser& parser, TextLines lines) {
    if (lines.empty()) return refuse("empty file");
    parser.line = lines.front().number;
    const auto head = words(lines.front().text);
    if (head.size() != 3 || head[0] != "unit")
        return refuse("the first line must be: unit <id> piano|guitar|bass");
    const auto instrument = json::from_name<InstrumentKind>(head[2]);
    if (!instrument) return refuse("unknown instrument '{}'", head[2]);
    parser.playing.instrument = *instrument;

    UnitSrc unit;
    unit.id = head[1];
    unit.instrument = *instrument;
    const auto lessons = blocks(lines.subspan(1), "lesson ");
    const std::size_t header = lessons.empty() ? lines.size() : &lessons.front().front() - &lines.front();
    for (const TextLine& line : lines.first(header).subspan(1)) {
        parser.line = line.number;
        const auto pair = split_once(line.text, ' ');
        if (!pair) return refuse("expected: <key> <value>");
        unit.fields.insert_or_assign(std::string(pair->before), trim(pair->after));
    }
    for (const std::string_view key : {"title", "about", "tier", "color", "phase"})
        if (!unit.fields.contains(key)) return refuse("unit header needs '{}'", key);

    for (const TextLines block : lessons) {
        LessonSrc lesson = TRY(parser.read_block(block, false));
        parser.line = lesson.line;
        if (!lesson.id.starts_with(unit.id + (parser.playing.edition == Edition::Older ? "_" : "_l")))
            return refuse("lesson id {} does not belong to {}", lesson.id, unit.id);
        unit.lessons.push_back(std::move(lesson));
    }
    return unit;
}

Parsed<SongsSrc> read_songs(LessonParser& parser, TextLines lines) {
    if (lines.empty()) return refuse("empty file");
    parser.line = lines.front().number;
    const std::string_view head = lines.front().text;
    const auto instrument =
        head.starts_with("songs ") ? json::from_name<InstrumentKind>(trim(head.substr(6))) : std::nullopt;
    if (!instrument) return refuse("the first line must be: songs piano|guitar|bass");
    parser.playing.instrument = *instrument;
    if (lines.size() < 2 || !lines[1].text.starts_with("song "))
        return refuse("expected: song <id> \"Title\"");

    SongsSrc songs{*instrument, {}};
    for (const TextLines block : blocks(lines.subspan(1), "song "))
        songs.songs.push_back(TRY(parser.read_block(block, true)));
    return songs;
}

template <class T>
Result<T, CurriculumError> read_file_text(std::string_view file, std::string_view text, Edition edition,
                                          Parsed<T> (*read)(LessonParser&, TextLines)) {
    LessonParser parser;
    parser.playing.edition = edition;
    const auto lines = text_lines(text);
    auto result = read(parser, lines);
    if (!result) return fail(source_error(file, parser.line, result.error()));
    return std::move(*result);
}

} // namespace

Result<UnitSrc, CurriculumError> parse_unit(std::string_view file, std::string_view text, Edition edition) {
    UnitSrc unit = TRY(read_file_text(file, text, edition, read_unit));
    unit.file = file;
    return unit;
}

Result<SongsSrc, CurriculumError> parse_songs(std::string_view file, std::string_view text, Edition edition) {
    return read_file_text(file, text, edition, read_songs);
}

std::string_view LessonSrc::field(std::string_view key) const {
    const auto found = fields.find(key);
    return found == fields.end() ? std::string_view{} : found->second;
}

bool is_player_voice(std::string_view voice) {
    constexpr std::array<std::string_view, 6> played = {"rh", "lh", "rh2", "lh2", "gtr", "gtr2"};
    return std::ranges::find(played, voice) != played.end();
}

CurriculumError source_error(std::string_view file, std::size_t line, std::string_view message) {
    return {CurriculumError::Kind::Source, fmt::format("{}:{}: {}", file, line, message)};
}

} // namespace zorv
