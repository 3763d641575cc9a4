/*
 * Measures the work around a practice session: playing the backing along with it, judging an
 * activity and composing a backing for a long song. Each benchmark builds its pieces before the
 * timed loop, so that only the work in question is counted. The first moves one session and one
 * conductor on together, the second asks the same question of a session already played through,
 * and the third composes from an unchanged score.
 */
#include "engine/pieces.hpp"
#include "perform/compose_backing.hpp"
#include "perform/conductor.hpp"
#include "perform/evaluate.hpp"

#include <benchmark/benchmark.h>
#include <cmath>

using namespace zorv;

/// A tune over chords, as many notes as wished.
static SongScore long_piece(u64 notes) {
    // Four notes start together every 250 ms, so 100,000 notes last 6,250 s. The pitches 48, 53,
    // 58 and 63 move up a semitone every 32 notes and return after five such steps.
    std::vector<test::Note> written;
    for (u64 i = 0; i < notes; ++i)
        written.push_back(
            {250.0 * static_cast<f64>(i / 4), static_cast<int>(48 + (i % 4) * 5 + i / 32 % 5), 240});
    return test::piece(std::move(written));
}

/// A piece of 36,000 notes, and what a tick of two milliseconds takes in it: session and conductor together.
/// With an argument the learner jumps each time.
static void conduct(benchmark::State& state) {
    Performance performance;
    performance.tracks = {{TrackRole::Chords, "band", 2, 0, 100, 64, {}}};
    // One note every 25 ms fills 900 s. Every eighth lasts 800 ms and overlaps many later ones.
    for (u64 i = 0; i < 36'000; ++i)
        performance.notes.push_back(
            {0, 25.0 * static_cast<f64>(i), i % 8 ? 200.0 : 800.0, static_cast<u8>(40 + i % 40), 80, {}});
    // The session's own piece has just two notes, far apart, to be about as long as the backing.
    PracticeSession session(test::piece({{0, 60}, {899'000, 60}}), {.count_in_bars = 0});
    Conductor conductor(std::move(performance), {1, 1, 1});
    SessionEvents due;
    for (u64 tick = 0; auto _ : state) {
        due.clear();
        // Jumps go both ways: the first lands at 77,777 ms, the twelfth at 933,324 - 890,000 =
        // 43,324 ms. The limit keeps them short of the last note.
        if (state.range(0)) session.seek(std::fmod(static_cast<f64>(++tick) * 77'777, 890'000));
        if (session.finished()) session.restart();
        // The session moves first, since the conductor is handed it for the same two milliseconds.
        session.advance(2);
        conductor.advance(session, 2, true, due);
    }
}
BENCHMARK(conduct)->Arg(false)->Arg(true)->Unit(benchmark::kMicrosecond);

/// Sixty times a second, under the session's lock: 2000 notes in 125 answers, all played.
static void evaluate(benchmark::State& state) {
    std::vector<test::Note> notes;
    ActivityPlan plan;
    plan.rules = {.activity = Activity::Echo,
                  .metric = SuccessMetric::Notes,
                  .target_pct = 70,
                  .goal = {},
                  .story = {},
                  .cues = {}};
    for (u32 echo = 0; echo < 125; ++echo) {
        const f64 start_ms = 8000.0 * echo;
        Echo& asked = plan.echoes.emplace_back(
            Echo{{start_ms, start_ms + 4000}, {start_ms + 4000, start_ms + 8000}, {}});
        for (u32 i = 0; i < 16; ++i) {
            // The id is the note's place in `notes`, so it has to be taken before the note is
            // added.
            asked.answer_note_ids.push_back(static_cast<u32>(notes.size()));
            notes.push_back({start_ms + 4000 + 250 * i, static_cast<int>(60 + i * 5 % 12)});
        }
    }
    PracticeSession session(test::piece(notes), {.count_in_bars = 0});
    for (const test::Note& note : notes) {
        // `advance` takes a distance, not a time: from 4,020 ms, the note at 4,250 ms needs 250 ms
        // more. Each note is thus struck 20 ms late and let go at once.
        session.advance(note.time_ms + 20 - session.playhead_ms());
        for (const bool down : {true, false})
            session.handle_input({session.playhead_ms(), static_cast<u8>(note.pitch), 80, down});
    }
    for (auto _ : state) benchmark::DoNotOptimize(evaluate_activity(plan, session, false));
}
BENCHMARK(evaluate)->Unit(benchmark::kMicrosecond);

/// An imported song of 100,000 notes.
static void arrange(benchmark::State& state) {
    const SongScore score = long_piece(100'000);
    for (auto _ : state)
        benchmark::DoNotOptimize(compose_backing({.score = score, .source = Piece{.id = "long"}}));
}
BENCHMARK(arrange)->Unit(benchmark::kMillisecond);
