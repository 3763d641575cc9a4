// A session must cost the same in the middle of a symphony as in a first lesson: it is advanced every two
// milliseconds under a lock that the player's own notes wait for.

#include "engine/session.hpp"

#include <benchmark/benchmark.h>

namespace zorv {
namespace {

/// Four notes every 100 ms, half of them accompaniment.
SongScore long_piece(u64 notes) {
    SongScore score;
    score.ppqn = 500;
    score.tempo_map = make_tempo_map(500, {}, {}, {});
    score.tracks.resize(1);
    for (u64 i = 0; i < notes; ++i) {
        NoteEvent& note = score.notes.emplace_back();
        note.id = static_cast<u32>(i);
        note.pitch_midi = static_cast<u8>(40 + i % 4 * 7 + i % 11);
        note.start_tick = i / 4 * 100;
        note.duration_ticks = 400;
        note.start_ms = static_cast<f64>(note.start_tick);
        note.duration_ms = 400;
        note.velocity = 80;
        note.hand = i % 2 ? Hand::Right : Hand::Accompaniment;
    }
    score.duration_ms = score.notes.back().start_ms + 400;
    score.measures = score.tempo_map.measures(score.notes.back().start_tick + 400);
    return score;
}

SessionConfig config(PracticeMode mode) { return {.mode = mode, .count_in_bars = 0}; }

void advance(benchmark::State& state, PracticeMode mode) {
    PracticeSession session(long_piece(state.range(0)), config(mode));
    Passages passages;
    std::vector<GradedEvent> graded;
    f64 since_rest_ms = 0;
    for (auto _ : state) {
        session.advance(2);
        session.take_passages(passages);
        session.take_graded(graded);
        benchmark::DoNotOptimize(passages.data());
        if ((since_rest_ms += 2) < 10'000) continue;
        state.PauseTiming();
        since_rest_ms = 0;
        session.seek(session.duration_ms() / 2);
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(advance, running, PracticeMode::Continuous)->Arg(1'000)->Arg(100'000);
BENCHMARK_CAPTURE(advance, waiting, PracticeMode::WaitForNotes)->Arg(1'000)->Arg(100'000);

void open(benchmark::State& state) {
    const auto score = std::make_shared<const SongScore>(long_piece(state.range(0)));
    for (auto _ : state) {
        PracticeSession session(score, config(PracticeMode::Continuous));
        benchmark::DoNotOptimize(&session);
    }
}
BENCHMARK(open)->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void play_note(benchmark::State& state) {
    PracticeSession session(long_piece(100'000), config(PracticeMode::Continuous));
    session.seek(session.duration_ms() / 2);
    std::vector<GradedEvent> graded;
    PlayedInputEvent event{.pitch_midi = 60, .velocity = 80, .is_note_on = true};
    for (auto _ : state) {
        session.handle_input(event);
        event.is_note_on = !event.is_note_on;
        session.take_graded(graded);
    }
}
BENCHMARK(play_note);

/// What every telemetry frame and the end of a run ask for, half of the piece having been played.
template <auto Question> void ask(benchmark::State& state) {
    PracticeSession session(long_piece(state.range(0)), config(PracticeMode::Continuous));
    session.advance(session.duration_ms() / 2);
    for (auto _ : state) benchmark::DoNotOptimize((session.*Question)());
}
BENCHMARK(ask<&PracticeSession::status>)->Name("status")->Arg(1'000)->Arg(100'000);
BENCHMARK(ask<&PracticeSession::live_score>)->Name("live_score")->Arg(1'000)->Arg(100'000);
BENCHMARK(ask<&PracticeSession::summary>)->Name("summary")->Arg(1'000)->Arg(100'000);
BENCHMARK(ask<&PracticeSession::score_timeline>)
    ->Name("score_timeline")
    ->Arg(1'000)
    ->Arg(100'000) // 4,000 steps
    ->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv
