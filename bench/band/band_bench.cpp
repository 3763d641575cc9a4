/*
 * Times two steps of the band: building the catalogue from the built-in texts, and rendering one
 * fixed request of five minutes. The request is made before the timed loop, so RenderFunk measures
 * render_band alone.
 */
#include "band/catalogue.hpp"
#include "band/render.hpp"

#include <benchmark/benchmark.h>

namespace zorv::band {
namespace {

/// Five minutes at 100 beats a minute, two chords a bar, under a part of so many notes.
BandRequest five_minutes(std::size_t player_notes) {
    BandRequest request;
    request.style_id = "funk";
    request.tempo = {{0, 100}};
    // 500 beats of 480 ticks are 240,000 ticks, which the 250 chords of 960 ticks below fill
    // exactly.
    request.length = 500 * 480;
    request.channels = {2, 3, 4, 5, 6, 7, 8};
    request.density = 4;
    request.seed = 7;
    for (u64 i = 0; i < 250; ++i)
        request.chords.push_back(
            {i * 960, static_cast<u8>(i * 5 % 12), i % 2 ? ChordQuality::Dominant7 : ChordQuality::Minor7});
    // Multiplying before dividing spreads the notes over the whole length: 600 of them start 400
    // ticks apart, 100,000 start at 0, 2, 4, 7 and so on.
    for (u64 i = 0; i < player_notes; ++i)
        request.player_notes.push_back(
            {i * request.length / player_notes, 200, static_cast<u8>(60 + i * 7 % 13)});
    return request;
}

void BuildCatalogue(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(build_catalogue(built_in_texts()));
}
BENCHMARK(BuildCatalogue)->Unit(benchmark::kMillisecond);

void RenderFunk(benchmark::State& state) {
    const BandRequest request = five_minutes(static_cast<std::size_t>(state.range(0)));
    std::size_t notes = 0;
    for (auto _ : state) notes = render_band(request)->events.size();
    state.counters["notes"] = static_cast<f64>(notes);
}
BENCHMARK(RenderFunk)->Arg(600)->Arg(100'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv::band
