#include "engine/fingering.hpp"

#include <benchmark/benchmark.h>

using namespace zorv;

/// Two thousand steps and chords over three octaves, black keys among them.
static void finger_long_piece(benchmark::State& state) {
    std::vector<NoteEvent> notes;
    for (u64 i = 0; i < 2000; ++i)
        for (u64 voice = 0; voice < (i % 5 == 0 ? 3U : 1U); ++voice) {
            NoteEvent& note = notes.emplace_back();
            note.pitch_midi = static_cast<u8>(55 + (i * 7 + i / 11 * 5) % 24 + voice * 4);
            note.start_tick = i * 240;
            note.start_ms = static_cast<f64>(i) * 250;
            note.duration_ms = 240;
            note.hand = Hand::Right;
        }
    for (auto _ : state) {
        assign_piano_fingers(notes);
        benchmark::DoNotOptimize(notes.data());
    }
}
BENCHMARK(finger_long_piece)->Unit(benchmark::kMillisecond);

/// The same hand lies still for long: the longest rows of chords to weigh.
static void finger_still_hand(benchmark::State& state) {
    std::vector<NoteEvent> notes;
    for (u64 i = 0; i < 2000; ++i) {
        NoteEvent& note = notes.emplace_back();
        note.pitch_midi = static_cast<u8>(std::array{62, 64, 66, 67}[(i + i / 5) % 4]);
        note.start_tick = i * 240;
        note.start_ms = static_cast<f64>(i) * 250;
        note.duration_ms = 240;
        note.hand = Hand::Right;
    }
    for (auto _ : state) assign_piano_fingers(notes);
}
BENCHMARK(finger_still_hand)->Unit(benchmark::kMillisecond);
