// The first start waits for this.

#include "synth/bank/soundfont.hpp"

#include <benchmark/benchmark.h>

// Wall-clock time is taken, so that work done on threads other than this one would count as well.
static void write_whole_soundfont(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(zorv::bank::write_soundfont(zorv::bank::all_instruments(), state.range(0)));
}
BENCHMARK(write_whole_soundfont)->Arg(1)->Arg(6)->UseRealTime()->Unit(benchmark::kMillisecond);
