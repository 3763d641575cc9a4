// A document like a score: 2,000 notes of 15 keys each.

#include "base/json/json.hpp"

#include <benchmark/benchmark.h>

namespace zorv {
namespace {

enum class Hand : u8 { Left, Right };
JSON_ENUM(Hand, "left", "right")

struct Note {
    u32 id{};
    u8 pitch_midi{};
    u64 start_tick{}, duration_ticks{};
    f64 start_ms{}, duration_ms{};
    u8 velocity{}, channel{};
    u64 track_idx{};
    Hand hand{};
    std::optional<u8> finger, string_num, fret;
    std::optional<std::string> dynamic_marking, lyric;
};
JSON_RECORD(Note, KEY(id), KEY(pitch_midi), KEY(start_tick), KEY(duration_ticks), KEY(start_ms),
            KEY(duration_ms), KEY(velocity), KEY(channel), KEY(track_idx, Index), KEY(hand), KEY(finger),
            KEY(string_num), KEY(fret), KEY(dynamic_marking), KEY(lyric))

const std::vector<Note>& notes() {
    // Built on the first call and then shared by the three benchmarks, which only read it.
    static const std::vector<Note> notes = [] {
        std::vector<Note> notes(2'000);
        for (u32 i = 0; i < notes.size(); ++i) {
            Note& note = notes[i];
            note.id = i;
            // 7 and 48 have no common factor, so the pitches run through all 48 keys from 36 to 83
            // before one repeats.
            note.pitch_midi = static_cast<u8>(36 + i * 7 % 48);
            note.start_tick = i * u64{240};
            note.duration_ticks = 240;
            // Half a beat at 97 beats a minute is 309.278... ms, a fraction without a short
            // decimal form, so the doubles cost as many digits as they can.
            note.start_ms = i * 60'000.0 / 97 / 2; // all digits, as tempos give them
            note.duration_ms = 60'000.0 / 97 / 2;
            note.velocity = 80;
            note.hand = i % 2 ? Hand::Left : Hand::Right;
            // Notes 0, 3 and 6 get fingers 1, 4 and 2; the two notes between them keep an empty
            // optional, so both cases are read and written.
            if (i % 3 == 0) note.finger = static_cast<u8>(1 + i % 5);
            if (i % 16 == 0) note.dynamic_marking = "mf";
        }
        return notes;
    }();
    return notes;
}

void read_notes(benchmark::State& state) {
    const std::string text = json::compact(notes());
    // The text is made once before the loop, so only parsing is timed.
    for (auto _ : state) benchmark::DoNotOptimize(json::parse<std::vector<Note>>(text));
    state.SetBytesProcessed(static_cast<i64>(state.iterations() * text.size()));
}
BENCHMARK(read_notes)->Unit(benchmark::kMicrosecond);

void write_notes(benchmark::State& state) {
    std::size_t size = 0;
    for (auto _ : state) size += json::compact(notes()).size();
    state.SetBytesProcessed(static_cast<i64>(size));
}
BENCHMARK(write_notes)->Unit(benchmark::kMicrosecond);

void value_of_notes(benchmark::State& state) {
    std::size_t size = 0;
    // Goes through a tree of values first; the difference from write_notes is what that detour
    // costs.
    for (auto _ : state) size += json::compact(json::to_value(notes())).size();
    state.SetBytesProcessed(static_cast<i64>(size));
}
BENCHMARK(value_of_notes)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace zorv
