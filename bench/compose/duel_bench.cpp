// What a duel costs beyond its piece, and how much of the past a week has to play again.

#include "compose/duel_piece.hpp"
#include "compose/weekly.hpp"

#include <benchmark/benchmark.h>

using namespace zorv;

static DuelPieceRequest piece_request() {
    return {.tuning = default_tuning(InstrumentKind::Piano), .target_mu = 1300, .seed = 7};
}

/// Of a hundred notes, as a sight-reading duel for somebody advanced has them.
static void simulate_runs(benchmark::State& state) {
    SongScore score = compose_duel_piece(piece_request()).score;
    while (score.notes.size() < 100) {
        NoteEvent next = score.notes.back();
        next.start_ms += 400;
        score.notes.push_back(next);
    }
    score.notes.resize(100);
    u64 seed = 0;
    for (auto _ : state) benchmark::DoNotOptimize(simulate_run(score, opponents()[2], ++seed));
}
BENCHMARK(simulate_runs)->Unit(benchmark::kMicrosecond);

static void compose_duel(benchmark::State& state) {
    DuelPieceRequest request = piece_request();
    for (auto _ : state) {
        ++request.seed;
        benchmark::DoNotOptimize(compose_duel_piece(request));
    }
}
BENCHMARK(compose_duel)->Unit(benchmark::kMicrosecond);

/// With a last week to come back from: two pieces and six runs.
static void show_week(benchmark::State& state) {
    const WeeklyContext context{.today = *parse_day("2026-03-08"),
                                .tuning = default_tuning(InstrumentKind::Piano),
                                .player_mu = 1300,
                                .weeks = {{"2026-02-23", 1, 1300, 700, 3}}};
    for (auto _ : state) benchmark::DoNotOptimize(weekly_race(context));
}
BENCHMARK(show_week)->Unit(benchmark::kMicrosecond);
