/*
 * Compiles each song of a songs file as if it were a lone lesson of a made-up library unit, and
 * turns the outcome into a library entry plus the score of its first set. The sources come from
 * parse_songs, each is handled by a SongCompiler of its own, and the first error ends the whole
 * run without any songs. The file paths of an entry follow from its id and are set last, once the
 * design that repeats them is in place. The table of older song ids is read separately, line by
 * line.
 */
#include "curriculum/song_compiler.hpp"

#include "base/text.hpp"
#include "core/difficulty.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/set_compiler.hpp"
#include "engine/fingering.hpp"

namespace zorv {

namespace {

// Levels 1 and 2 share a name, and whatever is not 1 to 4 counts as Advanced, 0 included.
std::string_view level_name(u8 level) {
    switch (level) {
    case 1:
    case 2: return "Beginner";
    case 3: return "Intermediate";
    case 4: return "Upper Intermediate";
    default: return "Advanced";
    }
}

class SongCompiler {
public:
    // The level must already read as a number, since a constructor has no Result to report it
    // with. The file name and the source are only referred to and must outlive the compiler.
    SongCompiler(std::string_view file, InstrumentKind instrument, const LessonSrc& source)
        : file_(file), instrument_(instrument), source_(source),
          level_(*read_number<u8>(source.field("level"))) {}

    Result<Song, CurriculumError> compile() const {
        const Rights rights = TRY(read_rights());
        const UnitSrc library{
            std::string(file_), "library", instrument_, {{"tier", std::string(level_name(level_))}}, {}};
        auto [lesson, scores] = TRY(compile_lesson(library, source_, 1, {}));
        const std::string genre = TRY(needed("genre"));

        Song song{{}, std::move(scores.front())};
        // Fingers are settled first, so the rating is computed on the notes as they will be
        // stored. The entry copies tier and rating from the score further down and needs both
        // steps done.
        if (instrument_ == InstrumentKind::Piano) settle_piano_fingers(song.score.notes);
        compute_score_difficulty(song.score);
        const BackingSpec& plan = lesson.design->variants.front().backing;
        const bool original = rights.status == "original";

        SongEntry& entry = song.entry;
        entry.base.title = source_.title;
        entry.base.composer = source_.field("composer");
        entry.base.instrument = instrument_;
        entry.base.genre = genre;
        entry.base.skill_level = level_name(level_);
        entry.base.difficulty_tier = song.score.difficulty.tier;
        entry.base.difficulty_mu = song.score.difficulty.rating_mu;
        entry.base.duration_ms = length_ms(song.score, plan);
        entry.base.license_notice = original ? "Original Quillomere composition"
                                             : "Public-domain composition, original Quillomere arrangement";
        entry.base.tags = word_list("tags");
        entry.base.tags.push_back(rights.status);
        entry.base.shop_cost_coins = read_number<u32>(source_.field("coins"));
        // Only a field that gives no number falls back on the price of the level. A stated 0 is a
        // value and stays, so a song of level 4 with 0 coins does not get the usual 150.
        if (!entry.base.shop_cost_coins) entry.base.shop_cost_coins = price_for_level(level_);
        entry.level = level_;
        entry.blurb = source_.field("sub");
        entry.key = source_.field("key");
        entry.metre = source_.field("metre");
        entry.tempo_bpm = source_.tempo;
        entry.bars = plan.sections.back().end_bar;
        if (const auto versions = word_list("version_of"); !versions.empty())
            entry.version_of = versions.back();
        entry.replaces = word_list("replaces");
        entry.rights = rights;
        entry.tip_title = lesson.tip_title;
        entry.tip_body = lesson.tip_body;
        // The plan refers into this design, so the design is moved out only after the last bar has
        // been read from it.
        entry.design = std::move(*lesson.design);
        set_song_id(source_.id, entry);
        return song;
    }

private:
    Result<std::string, CurriculumError> needed(std::string_view key) const {
        if (source_.field(key).empty())
            return fail(source_error(file_, source_.line, fmt::format("{}: needs '{}'", source_.id, key)));
        return std::string(source_.field(key));
    }

    // A composer field that begins with the house name makes the song an original, which needs no
    // evidence. For all others both 'pd' and 'source' must be filled in, or the song fails.
    Result<Rights, CurriculumError> read_rights() const {
        if (source_.field("composer").starts_with("Quillomere"))
            return Rights{"original", "Composed for Quillomere", ""};
        std::string evidence = TRY(needed("pd")), source = TRY(needed("source"));
        return Rights{"public_domain", std::move(evidence), std::move(source)};
    }

    std::vector<std::string> word_list(std::string_view key) const {
        const auto found = words(source_.field(key));
        return {found.begin(), found.end()};
    }

    std::string_view file_;
    InstrumentKind instrument_;
    const LessonSrc& source_;
    u8 level_;
};

} // namespace

Result<std::vector<Song>, CurriculumError> compile_songs(std::string_view file, std::string_view text) {
    const auto [instrument, sources] = TRY(parse_songs(file, text));
    std::vector<Song> songs;
    for (const LessonSrc& source : sources)
        songs.push_back(TRY(SongCompiler(file, instrument, source).compile()));
    return songs;
}

// Blank lines and lines that start with # are skipped, and a carriage return at the end is
// dropped. A line with more or fewer than four columns fails the whole map.
Result<std::vector<IdMapping>, CurriculumError> parse_id_map(std::string_view text) {
    std::vector<IdMapping> map;
    for (std::string_view line : split(text, '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (is_blank(line) || line.starts_with('#')) continue;
        const auto columns = split_trimmed(line, '\t');
        if (columns.size() != 4)
            return fail(CurriculumError{CurriculumError::Kind::Source,
                                        fmt::format("id map: 4 columns in '{}'", line)});
        map.push_back({std::string(columns[0]), std::string(columns[1]), {}, std::string(columns[3])});
        if (columns[2] != "-") map.back().new_id = columns[2];
    }
    return map;
}

std::optional<u32> price_for_level(u8 level) {
    if (level < 3) return {};
    return level == 3 ? 120 : level == 4 ? 150 : 180;
}

// The design must already be in the entry, because its sets are pointed at the same score and MIDI
// files here. The id is moved from only after the paths have been made from it.
void set_song_id(std::string id, SongEntry& entry) {
    entry.score_rel_path = fmt::format("library_v8/scores/{}.json", id);
    entry.base.midi_rel_path = fmt::format("library_v8/midi/{}.mid", id);
    entry.base.musicxml_rel_path = fmt::format("library_v8/musicxml/{}.musicxml", id);
    for (design::Variant& set : entry.design.variants) {
        set.score_rel_path = entry.score_rel_path;
        set.midi_rel_path = entry.base.midi_rel_path;
    }
    entry.base.id = std::move(id);
}

} // namespace zorv
