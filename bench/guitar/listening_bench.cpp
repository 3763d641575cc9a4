// Listening must keep up with the strings: 5.3 ms of sound have to be analysed and judged in far less, at the
// worst moment too. And it must be right: `taken` is the share of a lesson's notes that are heard as such,
// `wrong` that of other notes which pass for them, `late_ms` half of them are known by then.

#include "guitar/listening.hpp"

#include <benchmark/benchmark.h>
#include <ctime>

namespace zorv {
namespace {

using test::Stroke, test::Touch, test::PlayedStep;

struct Tune {
    std::vector<Stroke> strokes;
    std::vector<PlayedStep> steps;
    f64 length_ms = 600;
};

/// A walk over the strings, each of which rings on until it is struck again.
Tune random_tune(InstrumentKind instrument, u32 seed, int notes, Touch touch) {
    std::mt19937 random(seed);
    const auto any = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    const auto& open = default_tuning(instrument).open_midi;
    Tune tune;
    for (int i = 0; i < notes; ++i) {
        const auto string = static_cast<std::size_t>(any(0, static_cast<int>(open.size()) - 1));
        const u8 pitch = static_cast<u8>(open[string] + any(0, 7));
        tune.strokes.push_back({tune.length_ms, string, pitch, touch, 0.01 * any(50, 120)});
        tune.steps.push_back({tune.length_ms, {pitch}});
        tune.length_ms += any(250, 600);
    }
    return tune;
}

void analyse(benchmark::State& state) {
    const Tune tune = random_tune(InstrumentKind::Guitar, 1, 20, Touch::pluck);
    const auto samples = test::StringModel({}).play(tune.strokes, tune.length_ms);
    GuitarDsp analyser;
    std::size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(analyser.analyse(std::span<const f32, string_hop>(&samples[i], string_hop)));
        i = i + 2 * string_hop <= samples.size() ? i + string_hop : 48000;
    }
}
BENCHMARK(analyse)->Unit(benchmark::kMicrosecond);

/// With three steps expected at once, none of which is played, so that every pluck is judged to its end.
void match(benchmark::State& state, InstrumentKind instrument) {
    const Tune tune = random_tune(instrument, 1, 40, Touch::pluck);
    const auto samples = test::StringModel({.instrument = instrument}).play(tune.strokes, tune.length_ms);
    GuitarDsp analyser;
    std::vector<GuitarDetection> detections;
    for (std::size_t i = 0; i + string_hop <= samples.size(); i += string_hop)
        detections.push_back(analyser.analyse(std::span<const f32, string_hop>(&samples[i], string_hop)));
    const std::vector<ChordTarget> targets = {{.pitches = {39}, .first_index = 0},
                                              {.pitches = {42}, .first_index = 1},
                                              {.pitches = {46}, .first_index = 2}};
    std::clock_t worst = 0; // of the processor's time: others may use it, too
    for (auto _ : state) {
        StringMatcher matcher;
        matcher.set_instrument(instrument, default_tuning(instrument));
        for (const GuitarDetection& now : detections) {
            const std::clock_t start = std::clock();
            benchmark::DoNotOptimize(matcher.evaluate(now, targets));
            worst = std::max(worst, std::clock() - start);
        }
    }
    state.counters["worst_ms"] = 1000.0 * static_cast<f64>(worst) / CLOCKS_PER_SEC;
    state.counters["call"] =
        benchmark::Counter(static_cast<f64>(detections.size()),
                           benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK_CAPTURE(match, guitar, InstrumentKind::Guitar)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(match, bass, InstrumentKind::Bass)->Unit(benchmark::kMillisecond);

void hear(benchmark::State& state, InstrumentKind instrument, Touch touch) {
    std::vector<f64> late_ms;
    f64 steps = 0, wrong = 0;
    for (auto _ : state)
        for (u32 seed = 1; seed <= 4; ++seed) {
            Tune tune = random_tune(instrument, seed, 25, touch);
            steps += static_cast<f64>(tune.steps.size());
            for (const auto& heard :
                 test::listen({.instrument = instrument, .acoustic = seed % 2 == 0, .seed = seed},
                              tune.strokes, tune.length_ms, tune.steps))
                if (heard.step) late_ms.push_back(heard.at_ms - tune.steps[*heard.step].at_ms);
            for (PlayedStep& step : tune.steps) ++step.expected[0]; // now every note is a semitone off
            for (const auto& heard : test::listen({.instrument = instrument, .seed = seed}, tune.strokes,
                                                  tune.length_ms, tune.steps))
                wrong += heard.step.has_value();
        }
    std::ranges::sort(late_ms);
    state.counters["taken"] = static_cast<f64>(late_ms.size()) / steps;
    state.counters["wrong"] = wrong / steps;
    state.counters["late_ms"] = late_ms.empty() ? 0 : late_ms[late_ms.size() / 2];
}
BENCHMARK_CAPTURE(hear, guitar, InstrumentKind::Guitar, Touch::pluck)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(hear, guitar_damped, InstrumentKind::Guitar, Touch::palm_mute)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(hear, bass, InstrumentKind::Bass, Touch::pluck)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
} // namespace zorv
