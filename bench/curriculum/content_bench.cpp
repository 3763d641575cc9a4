/*
 * Times how course and library content gets from the embedded texts to the disk and back into
 * memory. The disk benchmarks share one folder: those that measure writing empty it before each
 * round with the clock paused, while those that measure a later start fill it first and then find
 * the files in place. The last benchmark parses a manifest from memory, so the disk has no part in
 * its time.
 */
#include "base/json/json.hpp"
#include "curriculum/course.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/lesson_text.hpp"
#include "curriculum/library.hpp"
#include "curriculum/older_content.hpp"

#include <benchmark/benchmark.h>

using namespace zorv;

namespace {

// A fixed name, so content written by one benchmark is still there for the next one and for a
// later run.
const Path data = std::filesystem::temp_directory_path() / "quillomere-content-bench";

void parse_lesson_text(benchmark::State& state) {
    i64 bytes = 0;
    for (auto _ : state)
        for (const embedded::File& file : embedded::files)
            if (file.path.starts_with("lessons/")) {
                // Only lesson files are parsed, and only their bytes are counted, so the
                // throughput is that of lesson text alone.
                benchmark::DoNotOptimize(parse_unit(file.name(), file.text));
                bytes += static_cast<i64>(file.text.size());
            }
    state.SetBytesProcessed(bytes);
}
BENCHMARK(parse_lesson_text)->Unit(benchmark::kMillisecond);

void write_all_content(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // With the files gone, the two calls below have to write everything again instead of
        // finding it there.
        std::filesystem::remove_all(data);
        state.ResumeTiming();
        if (!ensure_course_files(data) || !ensure_library_files(data)) state.SkipWithError("cannot write");
    }
}
// Waiting for the disk uses hardly any processor time, so real time is what counts here.
BENCHMARK(write_all_content)->Unit(benchmark::kMillisecond)->UseRealTime();

void start_with_fresh_content(benchmark::State& state) {
    // This first call is not timed. It makes sure that the loop measures a start at which the
    // content already exists.
    if (!ensure_course_files(data) || !ensure_library_files(data)) state.SkipWithError("cannot write");
    for (auto _ : state) {
        benchmark::DoNotOptimize(ensure_course_files(data));
        benchmark::DoNotOptimize(ensure_library_files(data));
    }
}
BENCHMARK(start_with_fresh_content)->Unit(benchmark::kMillisecond);

/// Every piece of the older courses and songs, from its text to a file that is safe on the disk.
void write_older_content(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // Just these two folders are removed; whatever else lies in the data folder stays.
        std::filesystem::remove_all(data / "curriculum");
        std::filesystem::remove_all(data / "library");
        state.ResumeTiming();
        if (!ensure_older_files(data)) state.SkipWithError("cannot write");
    }
}
BENCHMARK(write_older_content)->Unit(benchmark::kMillisecond)->UseRealTime();

/// What the older courses add to a later start.
void load_older_courses(benchmark::State& state) {
    if (!ensure_older_files(data)) state.SkipWithError("cannot write");
    for (auto _ : state) {
        benchmark::DoNotOptimize(ensure_older_files(data));
        for (const InstrumentKind instrument : {InstrumentKind::Piano, InstrumentKind::Guitar})
            benchmark::DoNotOptimize(load_older_course(data, instrument));
    }
}
BENCHMARK(load_older_courses)->Unit(benchmark::kMillisecond);

/// A manifest of 34 units, as many as content/lessons has for all instruments.
void load_full_course(benchmark::State& state) {
    if (!ensure_course_files(data)) state.SkipWithError("cannot write");
    CourseManifest course = *load_course(data, InstrumentKind::Piano);
    // A copy of the original units, so that the index below wraps at their number while the course
    // grows. With 10 units, the eleventh is unit 0 again. The course must have at least one unit,
    // as the index is taken modulo their number.
    const auto units = course.units;
    while (course.units.size() < 34) course.units.push_back(units[course.units.size() % units.size()]);
    const std::string text = json::pretty(course);
    for (auto _ : state) benchmark::DoNotOptimize(json::parse<CourseManifest>(text));
    state.SetBytesProcessed(static_cast<i64>(state.iterations() * text.size()));
    // Megabytes of 1,000,000 bytes, to show how large the parsed manifest is.
    state.counters["MB"] = static_cast<f64>(text.size()) / 1e6;
}
BENCHMARK(load_full_course)->Unit(benchmark::kMillisecond);

} // namespace
