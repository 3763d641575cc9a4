/*
 * Checks the numeric side of the sound bank against formulas worked out by hand. Sine adders are
 * compared sample by sample with the library's sine, a one-partial recipe is rendered to test the
 * loop and the driven path, and loudness is measured on plain tones. The last test builds on those
 * readings: it predicts the peak of a finished sample from the loudness of a 1000 Hz tone.
 */
#include "synth/bank/level.hpp"
#include "synth/bank/recipe.hpp"
#include "synth/bank/sine.hpp"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

using namespace zorv;
using namespace zorv::bank;

constexpr f64 pi = std::numbers::pi;

TEST(Sines, FollowTheFormulaToTheLastSample) {
    // Odd lengths, steps of a quarter and an eighth of a turn, a sharp attack.
    for (const f64 step : {0.0004, pi / 4, pi / 2, 2.9})
        for (const f64 onset : {0.0, 0.99}) {
            // Starting from 1 instead of 0 shows that the functions add to what the buffer holds
            // and don't overwrite it.
            std::vector<f64> steady(70001, 1), struck(70001, 1);
            add_steady(steady, {0.5, 0.3, step});
            add_struck(struck, {0.5, 0.3, step}, 0.9999, onset);
            f64 worst = 0;
            for (std::size_t i = 0; i < steady.size(); ++i) {
                const f64 sine = 0.5 * std::sin(0.3 + i * step);
                // The onset factor is 0 at the first sample. With an onset of 0 it is 1 from the
                // second sample on; with 0.99 it has reached about 0.63 after 100 samples.
                const f64 scale = std::pow(0.9999, i) * (1 - std::pow(onset, i));
                worst =
                    std::max({worst, std::abs(steady[i] - 1 - sine), std::abs(struck[i] - 1 - scale * sine)});
            }
            EXPECT_LT(worst, 1e-9) << step;
        }
}

/// One partial, asked for a little beside a frequency that fits the loop.
static Recipe whistle(f64 hz) {
    return {.partials = {{hz, 1, 0.5, 20, 0.002, 1}},
            .bursts = {},
            .sample_rate = 32000,
            .fundamental_hz = 440,
            .loop_start_s = 0.1,
            .loop_length_s = 0.3,
            .fade_db_s = 5,
            .seed = 1};
}

TEST(Rendering, TheLoopJoinsItsStart) {
    const Wave wave = render(whistle(881));
    ASSERT_EQ(wave.loop_end - wave.loop_start, 9600u); // 132 periods
    const auto& s = wave.samples;
    // For a steady sine the next sample is 2 cos(w) times the last one minus the one before, so
    // the two samples at the loop's end predict its start. 880 Hz makes 264 turns in 9600 samples;
    // 32000 / 9600 Hz more makes 265.
    const f64 turn = 2 * std::cos(2 * pi * (880 + 32000 / 9600.0) / 32000);
    EXPECT_NEAR(turn * s[wave.loop_end - 1] - s[wave.loop_end - 2], s[wave.loop_start], 1e-9);
    // It has lost 15 dB per second, of the 20, until it settled 12 ms before the loop.
    const f64 loudest = *std::max_element(s.begin() + wave.loop_start, s.end());
    // The partial starts at level 1 and falls for 0.1 - 0.012 = 0.088 s, which gives -1.32 dB or a
    // peak of about 0.86.
    EXPECT_NEAR(20 * std::log10(loudest), -15 * 0.088, 0.01);
}

TEST(Rendering, ADrivenNoteKeepsItsPitchAndPlace) {
    const Wave clean = render(whistle(880));
    // The curve returns its input, so a difference in pitch, delay or level must come from the
    // driven path itself.
    const Wave driven = render(whistle(880), {[](f64 x) { return x; }, 1, 4});
    ASSERT_EQ(driven.samples.size(), clean.samples.size());
    for (std::size_t i = 0; i < clean.samples.size(); i += 97)
        EXPECT_NEAR(driven.samples[i], clean.samples[i], 0.002) << i;
}

TEST(Loudness, WeighsToneLikeTheEar) {
    const auto tone = [](f64 hz) {
        std::vector<f64> samples(24000, 1);
        // At 0 Hz the loop doesn't run and the samples stay at 1, a constant offset that the ear
        // can't hear.
        for (std::size_t i = 0; i < samples.size() && hz > 0; ++i)
            samples[i] = std::sin(2 * pi * hz * i / 48000);
        return samples;
    };
    EXPECT_NEAR(loudness(tone(1000), 48000), 0.763, 0.001);
    EXPECT_NEAR(loudness(tone(100), 48000), 0.616, 0.001);
    EXPECT_NEAR(loudness(tone(0), 48000), 0.047, 0.001);
}

TEST(Loudness, NotesAreLevelledButNeverClipped) {
    // The spike is copied while the samples are still silent, so it holds a single peak and none
    // of the tone written next.
    Wave quiet{std::vector<f64>(16000), 0, 16000}, spike = quiet;
    for (std::size_t i = 0; i < 16000; ++i) quiet.samples[i] = 1e-5 * std::sin(2 * pi * i / 32);
    spike.samples[100] = -50;
    const auto peak = [](const Sample& sample) {
        int loudest = 0;
        for (const int point : sample.points) loudest = std::max(loudest, std::abs(point));
        return loudest;
    };
    // A period of 32 samples at 32000 Hz is 1000 Hz, whose loudness at full level is 0.763.
    // Levelling to 0.185 therefore gives a peak of about 7945, however faint the tone was.
    EXPECT_NEAR(peak(finish(quiet, 32000, 0, 0)), 32767 * 0.185 / 0.763, 100);
    // One sample of -50 weighs little in the loudness, so here the ceiling of 0.97 of full scale
    // decides: about 31784.
    EXPECT_NEAR(peak(finish(spike, 32000, 0, 0)), 32767 * 0.97, 1);
}
