/*
 * Picks the sound, a program number, for a piece or a backing style by way of its mood.
 * Moods::read builds the moods from text and refuses one that lacks a mood named in the tables
 * here, so later lookups by those names need no check. mood_for tries the tags, then the genre
 * words, then the unit. tone_for_piece and tone_for_style share pick_program, which starts at a
 * place set by the piece or the seed and passes over programs that cannot play the lowest note.
 */
#include "perform/moods.hpp"

#include "band/catalogue.hpp"
#include "base/numbers.hpp"
#include "base/text.hpp"
#include "curriculum/embedded.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

namespace {

struct Named {
    std::string_view key, mood;
};

/// Lessons of the older courses whose tags say nothing of their kind.
constexpr Named moods_of_units[] = {
    {"p_u10", "cinematic"}, {"p_u11", "romantic"},  {"p_u12", "celtic"},   {"p_u13", "cinematic"},
    {"p_u14", "blues"},     {"p_u15", "jazz"},      {"p_u16", "baroque"},  {"p_u17", "ragtime"},
    {"p_u18", "romantic"},  {"p_u19", "cinematic"}, {"p_u20", "latin"},    {"p_u21", "cinematic"},
    {"p_u22", "baroque"},   {"p_u23", "nocturne"},  {"p_u24", "romantic"}, {"g_u4", "folk"},
    {"g_u5", "folk"},       {"g_u6", "folk"},       {"g_u7", "rock"},      {"g_u8", "blues"},
    {"g_u9", "celtic"},     {"g_u10", "rock"},      {"g_u11", "pop"},      {"g_u13", "metal"},
    {"g_u14", "blues"},     {"g_u15", "rock"},      {"g_u16", "jazz"},     {"g_u17", "bossa"},
};
constexpr Named moods_of_styles[] = {
    {"chamber", "baroque"}, {"continuo", "baroque"}, {"baroquefull", "baroque"}};
constexpr Named moods_of_families[] = {
    {"rag", "ragtime"},  {"pop", "pop"},       {"rock", "rock"},          {"jazz", "jazz"},
    {"funk", "funk"},    {"soul", "funk"},     {"gospel", "funk"},        {"reggae", "funk"},
    {"folk", "folk"},    {"country", "folk"},  {"film", "cinematic"},     {"synth", "cinematic"},
    {"blues", "blues"},  {"latin", "latin"},   {"ambient", "cinematic"},  {"waltz", "waltz"},
    {"world", "celtic"}, {"celtic", "celtic"}, {"classical", "romantic"},
};
// A match with the mood "first" is weak: mood_for keeps it only when nothing better turns up.
// "any" is the fallback.
constexpr std::string_view first = "first", any = "any";

/// "Rock of Ages", "Pop Goes the Weasel", "Joy to the World"
constexpr std::string_view not_a_genre_in_titles[] = {"rock", "pop", "world", "clean", "electric", "field"};

/// What may sound instead of a recommended program, so that lessons in a row differ.
struct Family {
    // Only so many entries of the array count; the zeros after them are padding.
    u8 size;
    std::array<u8, 5> programs;
};
// Each row is looked up by its first program. A repeat gets more turns: in the first row 1 comes
// up for two starts of four.
constexpr Family families[] = {{4, {1, 3, 1, 90}},    {4, {2, 88, 2, 84}},   {5, {4, 82, 5, 4, 90}},
                               {5, {6, 6, 7, 6, 19}}, {4, {25, 83, 25, 86}}, {4, {27, 85, 27, 86}},
                               {4, {29, 29, 30, 29}}};

std::string_view mood_named(std::span<const Named> table, std::string_view key) {
    const auto found = std::ranges::find(table, key, &Named::key);
    return found == table.end() ? std::string_view() : found->mood;
}

// The order of the moods decides, not that of the tags: the first mood with a matching tag wins.
const Mood* find_by_tag(const Moods& moods, const std::vector<std::string>& tags) {
    for (const Mood& mood : moods.all())
        for (const std::string_view tag : mood.tags)
            if (std::ranges::find(tags, tag) != tags.end()) return &mood;
    return nullptr;
}

std::vector<std::string> lower_words(std::string_view text) {
    // The last word is the one being built, so an empty one may remain at the end: "Hip-Hop!"
    // gives hip, hop and an empty word.
    std::vector<std::string> words(1);
    for (const char c : lower_ascii(text)) {
        const bool is_letter = (c & 0x80) || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
        if (is_letter)
            words.back() += c;
        else if (!words.back().empty())
            words.emplace_back();
    }
    return words;
}

std::vector<std::string> genre_words(const Piece& piece) {
    // A genre that is given decides alone; title and composer only stand in for a missing one.
    if (!is_blank(piece.genre)) return lower_words(piece.genre);
    std::vector<std::string> words = lower_words(piece.title);
    std::erase_if(words, [](const std::string& word) {
        return std::ranges::find(not_a_genre_in_titles, word) != std::end(not_a_genre_in_titles);
    });
    std::ranges::move(lower_words(piece.composer), std::back_inserter(words));
    return words;
}

/// Bells and bars have no low notes.
bool can_play(u8 program, std::optional<u8> lowest_key) {
    if (program < 8 || program > 14 || !lowest_key) return true;
    // Programs 11 and 12 reach down to 48, the others from 8 to 14 only to 55.
    return *lowest_key >= (program == 11 || program == 12 ? 48 : 55);
}

u8 pick_program(std::span<const u8> programs, u64 start, const SongScore& score) {
    std::optional<u8> lowest;
    for (const NoteEvent& note : score.notes) lowest = std::min(lowest.value_or(255), note.pitch_midi);
    // One full round from start: with 3 programs and start 5 the indices are 2, 0, 1. If none
    // fits, or the list is empty, the answer is 0.
    for (u64 i = 0; i < programs.size(); ++i)
        if (const u8 program = programs[(start + i) % programs.size()]; can_play(program, lowest))
            return program;
    return 0;
}

std::span<const u8> programs_of(const Mood& mood, const SongScore& score) {
    return mood.programs[score.instrument];
}

} // namespace

// Lines are told apart by their first word. A line with = opens a mood by name and tags, and the
// lines after it add to that mood until the next one.
Result<Moods, std::string> Moods::read(std::string_view text) {
    Moods moods;
    for (const std::string_view line : split(text, '\n')) {
        const auto parts = words(line);
        if (parts.empty() || parts[0].starts_with('#')) continue;
        const std::span rest = std::span(parts).subspan(1);
        if (parts[0] == "=" && !rest.empty()) {
            moods.moods_.push_back({rest[0], {rest.begin() + 1, rest.end()}, {}, {}, false});
            std::erase_if(moods.moods_.back().tags, [](auto tag) { return tag == ":" || tag == "-"; });
            continue;
        }
        if (moods.moods_.empty()) return fail<std::string>("moods.txt starts with a mood");
        Mood& mood = moods.moods_.back();
        // The position in the string is the enum value, so b is 2. A miss gives npos, which fails
        // the range test, and the length test below keeps "pg" from matching as p.
        const auto instrument = std::string_view("pgb").find(parts[0]);
        const auto metre = std::string_view("436").find(parts[0]);
        if (parts[0] == "calm") {
            mood.calm = true;
        } else if (parts[0] == "t") {
            mood.tags.insert(mood.tags.end(), rest.begin(), rest.end());
        } else if (parts[0].size() == 1 && metre < enum_count<MetreClass>) {
            mood.styles[static_cast<MetreClass>(metre)] = {rest.begin(), rest.end()};
        } else if (parts[0].size() == 1 && instrument < enum_count<InstrumentKind>) {
            std::vector<u8>& programs = mood.programs[static_cast<InstrumentKind>(instrument)];
            // A later line for the same instrument replaces the earlier one.
            programs.clear();
            for (const std::string_view word : rest) {
                const auto program = parse_number<u8>(word);
                if (!program) return fail(fmt::format("moods.txt: a program number, not {}", word));
                programs.push_back(*program);
            }
        } else {
            return fail(fmt::format("moods.txt: {}", line));
        }
    }
    const auto has_all = [&](std::span<const Named> table) {
        return std::ranges::all_of(table, [&](const Named& entry) {
            return std::ranges::find(moods.moods_, entry.mood, &Mood::name) != moods.moods_.end();
        });
    };
    constexpr Named others[] = {{"", first}, {"", any}, {"", "quiet"}, {"", "groove"}};
    // operator[] dereferences what it finds unchecked, so a name missing here would later read
    // past the end.
    if (!has_all(moods_of_units) || !has_all(moods_of_styles) || !has_all(moods_of_families) ||
        !has_all(others))
        return fail<std::string>("moods.txt lacks a mood that the program uses");
    return moods;
}

// The text is read once, on the first call, and a failure is kept like a success, so callers have
// to look at the result.
const Result<Moods, std::string>& Moods::built_in() {
    static const Result<Moods, std::string> moods = read(embedded::text("band/moods.txt"));
    return moods;
}

const Mood& Moods::operator[](std::string_view name) const {
    return *std::ranges::find(moods_, name, &Mood::name);
}

// Title, composer and genre stay empty, so only the tags and the unit can tell a lesson's mood.
Piece piece_of(const LessonDef& lesson) {
    return {.id = lesson.id,
            .unit_id = lesson.unit_id,
            .order_in_unit = lesson.order_in_unit,
            .format = lesson.challenge_format,
            .tags = lesson.tags,
            .recommended_program = lesson.recommended_program};
}

std::optional<u32> unit_number(const Piece& piece) {
    const auto last = piece.unit_id.rfind('u');
    if (last == std::string::npos) return {};
    return parse_number<u32>(std::string_view(piece.unit_id).substr(last + 1));
}

u64 piece_number(const Piece& piece) {
    // Unit 10 and order 3 make 163, and the next lesson 164, so neighbours start one program
    // apart.
    if (const auto unit = unit_number(piece)) return u64{16} * *unit + piece.order_in_unit;
    if (piece.id.empty()) return 672;
    // Without a unit number the id is hashed, so that a piece keeps its number from run to run.
    u32 hash = 5381;
    for (const char c : piece.id) hash = hash * 33 ^ static_cast<u8>(c);
    return static_cast<u16>(hash >> 3);
}

const Mood& mood_for(const Moods& moods, const Piece& piece) {
    const Mood* tagged = find_by_tag(moods, piece.tags);
    if (tagged && tagged->name != first) return *tagged;
    if (const Mood* mood = find_by_tag(moods, genre_words(piece)); mood && mood->name != first) return *mood;
    const std::string_view id = piece.id;
    // The unit is all before the second underscore: "p_u10_x" gives p_u10. Without any underscore
    // npos + 1 wraps to 0 and the second search fails too.
    if (const auto unit_end = id.find('_', id.find('_') + 1); unit_end != std::string_view::npos)
        if (const auto name = mood_named(moods_of_units, id.substr(0, unit_end)); !name.empty())
            return moods[name];
    return tagged ? *tagged : moods[any];
}

u8 tone_for_piece(const Moods& moods, const Piece& piece, const SongScore& score) {
    const u64 number = piece_number(piece);
    if (!piece.recommended_program)
        return pick_program(programs_of(mood_for(moods, piece), score), number, score);
    const u8 recommended = *piece.recommended_program;
    const auto family =
        std::ranges::find(families, recommended, [](const Family& family) { return family.programs[0]; });
    // A recommendation outside the families is kept as it is, without a look at the lowest note.
    if (family == std::end(families)) return recommended;
    return pick_program(std::span(family->programs).first(family->size), number, score);
}

u8 tone_for_style(const Moods& moods, std::string_view style_id, const SongScore& score, u64 seed) {
    std::string_view name = mood_named(moods_of_styles, style_id);
    // An entry for the style itself wins over its family; a style found in neither table ends at
    // "any".
    if (const band::Style* style = band::find_style(style_id); name.empty() && style)
        name = mood_named(moods_of_families, style->family);
    // The mixing spreads seeds that lie close together, and the shift keeps the top 31 bits of the
    // product.
    const u64 start = (seed ^ seed >> 23) * 0x9e3779b97f4a7c15 >> 33;
    return pick_program(programs_of(moods[name.empty() ? any : name], score), start, score);
}

} // namespace zorv
