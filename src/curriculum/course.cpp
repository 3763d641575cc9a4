#include "curriculum/course.hpp"

#include "base/threads.hpp"
#include "core/midi_file.hpp"
#include "curriculum/build_stamp.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/older_content.hpp"

#include <algorithm>

namespace zorv {

namespace {

std::string manifest_path(InstrumentKind instrument) {
    return fmt::format("curriculum_v8/{}_course.json", id(instrument));
}

/// A unit, and the files of all its sets.
struct UnitFiles {
    UnitDef def;
    std::vector<ContentFile> files;
};

Result<UnitFiles, CurriculumError> compile_files(const embedded::File& source) {
    CompiledUnit unit = TRY(compile_unit(source.name(), source.text));
    std::vector<ContentFile> files;
    for (std::size_t lesson = 0; lesson < unit.scores.size(); ++lesson)
        for (std::size_t set = 0; set < unit.scores[lesson].size(); ++set) {
            const SongScore& score = unit.scores[lesson][set];
            const design::Variant& variant = unit.def.lessons[lesson].design->variants[set];
            auto midi = write_midi_bytes(score);
            if (!midi) return fail(score_error(midi.error()));
            files.push_back({variant.score_rel_path, json::compact(score)});
            files.push_back({variant.midi_rel_path, std::move(*midi)});
        }
    return UnitFiles{std::move(unit.def), std::move(files)};
}

/// All files of the courses, the manifests last.
Result<std::vector<ContentFile>, CurriculumError> compile_courses() {
    std::vector<embedded::File> sources;
    for (const embedded::File& file : embedded::files)
        if (file.path.starts_with("lessons/")) sources.push_back(file);
    std::vector<Result<UnitFiles, CurriculumError>> units(sources.size());
    parallel_for(sources.size(), [&](std::size_t i) { units[i] = compile_files(sources[i]); });

    std::vector<ContentFile> files;
    std::vector<CourseManifest> courses;
    for (const InstrumentKind instrument : all_instruments)
        courses.push_back(
            {course_schema_version, instrument, fmt::format("Quillomere {}", id(instrument)), {}});
    for (auto& unit : units) {
        auto [def, unit_files] = TRY(std::move(unit));
        std::ranges::move(unit_files, std::back_inserter(files));
        courses[static_cast<std::size_t>(def.instrument)].units.push_back(std::move(def));
    }
    for (const CourseManifest& course : courses)
        files.push_back({manifest_path(course.instrument), json::pretty(course)});
    return files;
}

} // namespace

Result<bool, CurriculumError> ensure_course_files(const Path& data_dir, bool anew) {
    const BuildStamp stamp{data_dir / "curriculum_v8/built_from.txt", embedded::course_stamp};
    const bool complete = std::ranges::all_of(all_instruments, [&](InstrumentKind instrument) {
        std::error_code ignored;
        return std::filesystem::is_regular_file(data_dir / manifest_path(instrument), ignored);
    });
    if (!anew && complete && stamp.is_current()) return false;

    const auto files = TRY(compile_courses());
    if (const auto cleared = stamp.clear(); !cleared) return fail(io_error(cleared.error()));
    TRY(write_content(data_dir, files));
    if (const auto written = stamp.write(); !written) return fail(io_error(written.error()));
    return true;
}

Result<CourseManifest, CurriculumError> load_course(const Path& data_dir, InstrumentKind instrument) {
    return read_or_renew(data_dir, ensure_course_files,
                         [&] { return read_content<CourseManifest>(data_dir / manifest_path(instrument)); });
}

Result<SongScore, CurriculumError> load_lesson_score(const Path& data_dir, const LessonDef& lesson,
                                                     std::size_t variant) {
    if (lesson.design && variant < lesson.design->variants.size())
        return read_or_renew(data_dir, ensure_course_files, [&] {
            return load_score_file(data_dir, lesson.design->variants[variant].score_rel_path);
        });
    return load_older_score(data_dir, lesson);
}

} // namespace zorv
