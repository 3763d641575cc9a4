// What the audio thread has to do for every buffer of 5.3 ms.

#include "synth/builtin_soundfont.hpp"
#include "synth/soundfont_synth.hpp"

#include <benchmark/benchmark.h>

using namespace zorv;

// Both benchmarks use the same file in the temporary directory.
static Path builtin_soundfont() {
    return *ensure_builtin_soundfont(std::filesystem::temp_directory_path() / "quillomere-bench.sf2");
}

static void render_a_buffer_of_64_voices(benchmark::State& state) {
    const auto synth = *SoundFontSynth::load(builtin_soundfont(), 48000);
    // Eight channels with eight keys each, from 40 to 75 in steps of 5, make the 64 voices.
    for (u8 channel = 0; channel < 8; ++channel) {
        synth->handle(SynthCommand::program_change(channel, 19)); // an organ holds its notes
        for (u8 i = 0; i < 8; ++i) synth->handle(SynthCommand::note_on(channel, 40 + 5 * i, 100));
    }
    // Left and right for 256 frames, which at 48,000 a second last 5.3 ms.
    f32 stereo[512];
    for (auto _ : state) synth->render(stereo, 256);
}
BENCHMARK(render_a_buffer_of_64_voices)->Unit(benchmark::kMicrosecond);

static void load_the_builtin_soundfont(benchmark::State& state) {
    const Path file = builtin_soundfont();
    // Each turn loads anew; making the file is left out of the time.
    for (auto _ : state) benchmark::DoNotOptimize(SoundFontSynth::load(file, 48000));
}
BENCHMARK(load_the_builtin_soundfont)->Unit(benchmark::kMillisecond);
