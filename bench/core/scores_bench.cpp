/*
 * Times the work on a score from file to screen data: reading MIDI, assigning hands and frets, and
 * writing and reading JSON and MusicXML. The inputs are made up here by piece and dense_midi,
 * without any file on the disk, and are ready before the timed loops begin. Where a step changes
 * its score, the loop works on a fresh copy, and that copy is part of the time.
 */
#include "base/json/json.hpp"
#include "base/platform.hpp"
#include "core/difficulty.hpp"
#include "core/finish.hpp"
#include "core/hands.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"

#include <benchmark/benchmark.h>

namespace zorv {
namespace {

/// Chords of three and a moving bass, eight a second.
SongScore piece(std::size_t notes, InstrumentKind instrument = InstrumentKind::Piano) {
    SongScore score{.title = "Long piece", .instrument = instrument, .ppqn = 480};
    score.tempo_map = make_tempo_map(480, {}, {}, {});
    score.tracks = {{.name = "Piano", .note_count = notes}};
    for (std::size_t i = 0; i < notes; ++i) {
        // Four notes in a row share a tick: one bass note and a chord of three.
        const u64 tick = i / 4 * 120;
        // The bass stays within 40 to 51 and the chords within 60 to 79, so the two never cross.
        // Note 4 is a bass at 40 + 7 = 47, and note 5 above it is 56 + 5 + 4 = 65.
        const u8 pitch = static_cast<u8>(i % 4 == 0 ? 40 + i / 4 * 7 % 12 : 56 + i / 4 * 5 % 12 + i % 4 * 4);
        score.notes.push_back(
            {.pitch_midi = pitch, .start_tick = tick, .duration_ticks = 110, .velocity = 80});
    }
    score.tuning = default_tuning(instrument);
    finish_score(score);
    return score;
}

/// The densest file there is: six bytes a note, 1 MB.
std::string dense_midi() {
    std::string events;
    for (int i = 0; i < 166'000; ++i) {
        const char key = static_cast<char>(30 + i % 60);
        // Only the first note carries the status byte 0x90; the later ones rely on running status,
        // which is what brings a note down to six bytes. The lengths are given because a literal
        // would otherwise end at its zero byte.
        events += i == 0 ? std::string("\0\x90", 2) : std::string("\0", 1);
        // The second key has velocity 0, which ends the note 16 ticks after it began without a new
        // status byte.
        events += {key, '\x50', '\x10', key, '\0'};
    }
    const u32 size = static_cast<u32>(events.size());
    // The header declares format 0, one track and 480 ticks a beat (0x01E0). The length of 18
    // keeps the zero bytes inside the literal.
    std::string bytes("MThd\0\0\0\6\0\0\0\1\x01\xE0MTrk", 18);
    // MIDI stores the track length with its highest byte first: 996,001 bytes become 00 0F 32 A1.
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(size >> shift);
    return bytes + events;
}

void ReadMidi(benchmark::State& state) {
    platform::return_freed_memory(); // as the program does
    const std::string bytes = dense_midi();
    for (auto _ : state) benchmark::DoNotOptimize(read_midi_bytes(bytes, ""));
    state.SetBytesProcessed(static_cast<i64>(state.iterations() * bytes.size()));
}
/// In a program that has read none yet, its memory comes fresh from the system.
BENCHMARK(ReadMidi)->Name("ReadFirstMidi")->Unit(benchmark::kMillisecond)->Iterations(1);
// Benchmarks run in the order of their registration, so this one must stay below ReadFirstMidi, or
// that would no longer measure a first read.
BENCHMARK(ReadMidi)->Unit(benchmark::kMillisecond);

void AssignHands(benchmark::State& state) {
    const SongScore score = piece(100'000);
    for (auto _ : state) {
        // Without a new copy, the second iteration would start from a score whose hands are
        // already assigned.
        SongScore copy = score;
        apply_hand_config(copy, {});
        benchmark::DoNotOptimize(copy);
    }
}
BENCHMARK(AssignHands)->Unit(benchmark::kMillisecond);

void AssignFrets(benchmark::State& state) {
    const SongScore score = piece(100'000, InstrumentKind::Guitar);
    for (auto _ : state) {
        SongScore copy = score;
        assign_string_frets(copy, score.tuning);
        compute_score_difficulty(copy);
        benchmark::DoNotOptimize(copy);
    }
}
BENCHMARK(AssignFrets)->Unit(benchmark::kMillisecond);

void WriteJson(benchmark::State& state) {
    const SongScore score = piece(7'600);
    std::size_t bytes = 0;
    for (auto _ : state) bytes += json::compact(score).size();
    state.SetBytesProcessed(static_cast<i64>(bytes));
}
BENCHMARK(WriteJson)->Unit(benchmark::kMillisecond);

void ReadJson(benchmark::State& state) {
    const std::string text = json::compact(piece(7'600)); // 2 MB
    for (auto _ : state) benchmark::DoNotOptimize(json::parse<SongScore>(text));
    state.SetBytesProcessed(static_cast<i64>(state.iterations() * text.size()));
    state.counters["size"] = static_cast<f64>(text.size());
}
BENCHMARK(ReadJson)->Unit(benchmark::kMillisecond);

void WriteMusicXml(benchmark::State& state) {
    const SongScore score = piece(10'000);
    for (auto _ : state) benchmark::DoNotOptimize(write_musicxml_str(score));
}
BENCHMARK(WriteMusicXml)->Unit(benchmark::kMillisecond);

void ReadMusicXml(benchmark::State& state) {
    // The text comes from our own writer, so the reader is timed on the elements that
    // write_musicxml_str produces.
    const std::string text = write_musicxml_str(piece(10'000));
    for (auto _ : state) benchmark::DoNotOptimize(read_musicxml_str(text, ""));
    state.SetBytesProcessed(static_cast<i64>(state.iterations() * text.size()));
}
BENCHMARK(ReadMusicXml)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv
