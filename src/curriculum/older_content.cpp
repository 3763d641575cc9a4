#include "curriculum/older_content.hpp"

#include "base/json/json.hpp"
#include "base/log.hpp"
#include "base/text.hpp"
#include "base/threads.hpp"
#include "core/difficulty.hpp"
#include "core/hands.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "curriculum/build_stamp.hpp"
#include "curriculum/older_compiler.hpp"
#include "engine/fingering.hpp"

#include <algorithm>
#include <set>

namespace zorv {

namespace {

struct OlderCourse {
    InstrumentKind instrument;
    std::string_view manifest, title;
};
constexpr OlderCourse older_courses[] = {
    {InstrumentKind::Piano, "curriculum/piano_course.json", "Quillomere Conservatory & Modern Piano Path"},
    {InstrumentKind::Guitar, "curriculum/guitar_course.json", "Quillomere Guitar Mastery Path"},
};
constexpr std::string_view library_manifest = "library/library_manifest.json";

struct ManifestVersion {
    u32 schema_version{};
};
JSON_RECORD(ManifestVersion, KEY(schema_version))

/// Whether the files may stay. Those without a stamp come from a version of the program that wrote none, and
/// those of a newer version are not ours to replace.
bool are_current(const Path& data_dir, const BuildStamp& stamp) {
    std::vector<Path> manifests = {data_dir / library_manifest};
    for (const OlderCourse& course : older_courses) manifests.push_back(data_dir / course.manifest);
    std::error_code ignored;
    if (!std::ranges::all_of(
            manifests, [&](const Path& file) { return std::filesystem::is_regular_file(file, ignored); }))
        return false;
    bool is_newer = false;
    for (const Path& file : manifests) {
        const auto manifest = read_content<ManifestVersion>(file);
        if (!manifest || manifest->schema_version < course_schema_version) return false;
        is_newer |= manifest->schema_version > course_schema_version;
    }
    // A manifest of another version beside our own stamp was put back from a backup.
    return stamp.is_current() ? !is_newer : is_newer || !std::filesystem::exists(stamp.file, ignored);
}

/// What one source file becomes: a unit or songs.
struct Compiled {
    std::optional<UnitDef> unit;
    std::vector<LibraryEntryDef> songs;
    std::vector<ContentFile> files;
};

/// `record` is a lesson or a song: both name their files alike.
Result<void, CurriculumError> add_files(const auto& record, const SongScore& score,
                                        std::vector<ContentFile>& files) {
    auto midi = write_midi_bytes(score);
    if (!midi) return fail(score_error(midi.error()));
    files.push_back({record.midi_rel_path, std::move(*midi)});
    if (record.musicxml_rel_path) files.push_back({*record.musicxml_rel_path, write_musicxml_str(score)});
    return {};
}

Result<Compiled, CurriculumError> compile_file(const embedded::File& source) {
    Compiled compiled;
    if (source.name().starts_with("songs")) {
        for (auto& [entry, score] : TRY(compile_older_songs(source.name(), source.text))) {
            TRY(add_files(entry, score, compiled.files));
            compiled.songs.push_back(std::move(entry));
        }
    } else {
        auto [unit, scores] = TRY(compile_older_unit(source.name(), source.text));
        for (std::size_t i = 0; i < scores.size(); ++i)
            TRY(add_files(unit.lessons[i], scores[i], compiled.files));
        compiled.unit = std::move(unit);
    }
    return compiled;
}

/// Each lesson of a course requires the one before it, across its units too.
void join_units(std::vector<UnitDef>& units) {
    std::ranges::sort(units, {}, &UnitDef::order);
    for (std::size_t i = 1; i < units.size(); ++i)
        if (!units[i].lessons.empty() && !units[i - 1].lessons.empty())
            units[i].lessons.front().prerequisites = {units[i - 1].lessons.back().id};
}

/// Tracks with one of these words in their name are played for the learner.
constexpr std::string_view accompanying[] = {
    "accompaniment", "strings", "pad",   "bass",        "drums",    "percussion", "kit",
    "cajon",         "rhythm",  "flute", "oboe",        "clarinet", "horn",       "brass",
    "sax",           "harp",    "cello", "harpsichord", "tuba",
};

bool accompanies(const TrackInfo& track) {
    const std::string name = lower_ascii(track.name);
    return track.is_percussion || std::ranges::any_of(accompanying, [&](std::string_view word) {
               return name.find(word) != name.npos;
           });
}

void mark_accompaniment(SongScore& score) {
    std::set<u64> marked;
    for (TrackInfo& track : score.tracks) {
        if (!accompanies(track)) continue;
        track.default_hand = Hand::Accompaniment;
        marked.insert(track.index);
    }
    for (NoteEvent& note : score.notes)
        if (note.channel == percussion_channel || marked.contains(note.track_idx))
            note.hand = Hand::Accompaniment;
}

/// MusicXML files carry no pedal.
Result<void, CurriculumError> add_missing_pedal(SongScore& score, std::string_view midi) {
    const auto is_pedal = [](const ControlEvent& control) {
        return std::holds_alternative<SustainPedal>(control);
    };
    if (std::ranges::any_of(score.controls, is_pedal)) return {};
    const auto played = read_midi_bytes(midi, "");
    if (!played) return fail(score_error(played.error()));
    std::ranges::copy_if(played->controls, std::back_inserter(score.controls), is_pedal);
    std::ranges::stable_sort(score.controls, {}, &ControlEvent::tick);
    return {};
}

GuitarTuning tuning_of(const LessonDef& lesson) {
    if (lesson.instrument == InstrumentKind::Guitar)
        for (const std::string_view name : {"dadgad", "drop_d"})
            if (std::ranges::find(lesson.tags, name) != lesson.tags.end())
                return tuning_by_id(lesson.instrument, name);
    return default_tuning(lesson.instrument);
}

/// MIDI knows no strings and MusicXML no velocities: the text that both were made of has everything.
std::optional<SongScore> score_as_written(const LessonDef& lesson) {
    const std::string path = fmt::format("older/{}.qv", lesson.unit_id);
    const std::string_view text = embedded::text(path);
    if (text.empty()) return {};
    auto score = compile_older_score(path, text, lesson.id);
    return score ? std::optional(make_playable(lesson, std::move(*score))) : std::nullopt;
}

} // namespace

SongScore make_playable(const LessonDef& lesson, SongScore score) {
    mark_accompaniment(score);
    if (lesson.instrument == InstrumentKind::Piano) settle_piano_fingers(score.notes);
    compute_score_difficulty(score);
    return score;
}

Result<SongScore, CurriculumError> read_older_score(const LessonDef& lesson, std::string_view midi,
                                                    const std::optional<std::string>& musicxml) {
    auto score = musicxml ? read_musicxml_str(*musicxml, lesson.title) : read_midi_bytes(midi, lesson.title);
    if (!score) return fail(score_error(score.error()));
    mark_accompaniment(*score);
    TRY(add_missing_pedal(*score, midi));
    score->instrument = lesson.instrument;
    if (lesson.instrument == InstrumentKind::Piano) {
        apply_hand_config(*score, {});
        settle_piano_fingers(score->notes);
    } else {
        assign_string_frets(*score, tuning_of(lesson));
        compute_score_difficulty(*score);
    }
    return std::move(*score);
}

Result<std::vector<ContentFile>, CurriculumError>
compile_older_content(std::span<const embedded::File> sources) {
    std::vector<Result<Compiled, CurriculumError>> compiled(sources.size());
    parallel_for(sources.size(), [&](std::size_t i) { compiled[i] = compile_file(sources[i]); });

    std::vector<ContentFile> files;
    std::vector<UnitDef> units;
    LibraryManifest library{course_schema_version, {}};
    for (auto& result : compiled) {
        auto [unit, songs, own] = TRY(std::move(result));
        if (unit) units.push_back(std::move(*unit));
        std::ranges::move(songs, std::back_inserter(library.entries));
        std::ranges::move(own, std::back_inserter(files));
    }
    for (const auto& [instrument, path, title] : older_courses) {
        CourseManifest course{course_schema_version, instrument, std::string(title), {}};
        std::ranges::copy_if(units, std::back_inserter(course.units),
                             [&](const UnitDef& unit) { return unit.instrument == instrument; });
        join_units(course.units);
        files.push_back({std::string(path), json::pretty(course)});
    }
    files.push_back({std::string(library_manifest), json::pretty(library)});
    return files;
}

Result<bool, CurriculumError> ensure_older_files(const Path& data_dir, bool anew) {
    const BuildStamp stamp{data_dir / "curriculum/built_from.txt", embedded::older_stamp};
    if (!anew && are_current(data_dir, stamp)) return false;
    log::info(log::program, "Curriculum manifests missing or outdated in {}; generating v{} content...",
              data_dir.string(), course_schema_version);

    std::vector<embedded::File> sources;
    for (const embedded::File& file : embedded::files)
        if (file.path.starts_with("older/")) sources.push_back(file);
    const auto files = TRY(compile_older_content(sources));
    if (const auto cleared = stamp.clear(); !cleared) return fail(io_error(cleared.error()));
    TRY(write_content(data_dir, files));
    if (const auto written = stamp.write(); !written) return fail(io_error(written.error()));
    return true;
}

Result<CourseManifest, CurriculumError> load_older_course(const Path& data_dir, InstrumentKind instrument) {
    const auto known = std::ranges::find(older_courses, instrument, &OlderCourse::instrument);
    const Path file = data_dir / known->manifest;
    auto course =
        TRY(read_or_renew(data_dir, ensure_older_files, [&] { return read_content<CourseManifest>(file); }));
    if (course.schema_version != course_schema_version)
        return fail(
            CurriculumError{CurriculumError::Kind::Validation,
                            fmt::format("{} schema_version {} != expected {}", file.filename().string(),
                                        course.schema_version, course_schema_version)});
    return course;
}

Result<SongScore, CurriculumError> load_older_score(const Path& data_dir, const LessonDef& lesson) {
    if (auto written = score_as_written(lesson)) return std::move(*written);
    const auto read = [&](std::string_view kind,
                          std::string_view rel_path) -> Result<std::string, CurriculumError> {
        const Path path = TRY(resolve_content_path(data_dir, rel_path));
        auto bytes = read_file(path);
        if (bytes) return std::move(*bytes);
        return fail(CurriculumError{CurriculumError::Kind::NotFound,
                                    fmt::format("cannot read {} '{}' for lesson '{}': {}", kind,
                                                path.string(), lesson.id, bytes.error().message())});
    };
    return read_or_renew(data_dir, ensure_older_files, [&]() -> Result<SongScore, CurriculumError> {
        const std::string midi = TRY(read("MIDI", lesson.midi_rel_path));
        std::optional<std::string> sheet;
        if (lesson.musicxml_rel_path) sheet = TRY(read("MusicXML", *lesson.musicxml_rel_path));
        return read_older_score(lesson, midi, sheet);
    });
}

} // namespace zorv
