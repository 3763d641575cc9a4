/*
 * Times the planning of whole waves and the drafting of single pieces. Both raise the seed before
 * each call, so a result is the mean over many different outcomes and not the cost of one lucky
 * seed.
 */
#include "compose/draft.hpp"
#include "compose/wave.hpp"
#include "curriculum/skills.hpp"

#include <benchmark/benchmark.h>

using namespace zorv;

/// A whole wave with its fingers, at a rating, on an instrument.
static void plan_waves(benchmark::State& state) {
    const auto instrument = static_cast<InstrumentKind>(state.range(0));
    WaveRequest request{.instrument = instrument,
                        .tuning = default_tuning(instrument),
                        .rating = static_cast<f64>(state.range(1)),
                        .learner = LearnerState{.pitch_evidence = 30, .rhythm_evidence = 30}};
    // Of the ratings below, only 850 takes this branch; the other two leave learned_skills as the
    // request starts out.
    if (state.range(1) < 900) request.learned_skills.emplace();
    for (auto _ : state) {
        ++request.seed;
        benchmark::DoNotOptimize(plan_wave(request));
    }
}
BENCHMARK(plan_waves)->ArgsProduct({{0, 1, 2}, {850, 1300, 1850}})->Unit(benchmark::kMicrosecond);

/// The worst case: nothing is new to the learner, and all candidates are tried.
static void try_all_candidates(benchmark::State& state) {
    PieceRequest request{.tuning = default_tuning(InstrumentKind::Piano),
                         .skills = skills_by_rating(InstrumentKind::Piano, 1850),
                         .demand = {1850, 1850}};
    // Chosen once and outside the timing: the 96 drafts of an iteration share this setting and
    // differ in their seed. The reported time is for all 96 together.
    const Setting setting = choose_setting(request);
    for (auto _ : state)
        for (u64 i = 0; i < 96; ++i)
            benchmark::DoNotOptimize(draft_piece(request, setting, request.demand, ++request.seed));
}
BENCHMARK(try_all_candidates)->Unit(benchmark::kMillisecond);
