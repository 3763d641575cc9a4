/*
 * Feeds GuitarMonitor a sine tone through a SampleQueue and measures what it mixes into a stereo
 * buffer. play() imitates both sides of the clock: for each output buffer of 256 frames it pushes
 * as many samples as the recording device would have delivered meanwhile, then lets the monitor
 * mix them. Two tests fill the queue by hand instead, to see what becomes of a backlog.
 */
#include "live/audio/guitar_monitor.hpp"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>

namespace zorv {

/// A guitar that plays one steady tone, and what comes out of the speakers.
struct GuitarMonitorTest : testing::Test {
    std::vector<f32> play(int buffers, f32 level, f64 hz = 200, u32 rate = 48000) {
        std::vector<f32> left;
        for (int i = 0; i < buffers; ++i) {
            // Both counters outlive the call, so the tone goes on without a jump and fractions are
            // not lost. At 44100 Hz a buffer is worth 235.2 samples: the first gets 236, later
            // ones mostly 235.
            for (recorded += rate * 256.0 / 48000; played < recorded; ++played)
                input.push(level * static_cast<f32>(std::sin(2 * std::numbers::pi * hz * played / rate)));
            std::vector<f32> stereo(512);
            monitor.mix(input, rate, stereo.data(), 256, 48000);
            for (std::size_t j = 0; j < stereo.size(); j += 2) {
                EXPECT_EQ(stereo[j], stereo[j + 1]);
                left.push_back(stereo[j]);
            }
        }
        return left;
    }
    // The sound must not be empty, because the found element is read without a check.
    static f32 loudest(const std::vector<f32>& sound) {
        return std::abs(*std::ranges::max_element(sound, {}, [](f32 s) { return std::abs(s); }));
    }

    GuitarMonitor monitor;
    SampleQueue input;
    f64 recorded = 0, played = 0;
};

TEST_F(GuitarMonitorTest, EveryGuitarIsHeardAsLoudAsItsAmplifierAllows) {
    const std::pair<u8, f32> limits[] = {{24, 0.72f}, {27, 0.65f}, {29, 0.52f}, {30, 0.45f}, {33, 0.72f}};
    for (const auto& [program, limit] : limits) {
        monitor.set({.gain = 1, .program = program});
        // The result is dropped: these 20 buffers, about 107 ms, let the level settle after the
        // change of program.
        play(20, 0.8f);
        const f32 level = loudest(play(20, 0.8f));
        EXPECT_GT(level, 0.75f * limit) << int{program};
        EXPECT_LT(level, 1.02f * limit) << int{program};
    }
    monitor.set({.enabled = false});
    EXPECT_EQ(loudest(play(20, 0.8f)), 0);
    EXPECT_EQ(input.read_available(), 0u) << "nothing old sounds when it is switched on again";
}

TEST_F(GuitarMonitorTest, KeepsThePitchOfAnyRecordingRate) {
    for (const u32 rate : {44100u, 48000u, 96000u}) {
        recorded = played = 0;
        play(100, 0.3f, 200, rate);
        // 188 buffers are 48128 frames. Rising zero crossings are counted, and the whole-number
        // division below expects 200 of them, one more or less.
        const auto sound = play(188, 0.3f, 200, rate); // a second
        int waves = 0;
        for (std::size_t i = 1; i < sound.size(); ++i) waves += sound[i - 1] < 0 && sound[i] >= 0;
        EXPECT_NEAR(waves, 200 * 188 * 256 / 48000, 1) << rate;
    }
}

TEST_F(GuitarMonitorTest, ClosesOnNoiseAndOpensForNotes) {
    monitor.set({.gain = 1, .gate_db = -40}); // 0.4 % of full level, after 8 dB of margin
    // 400 buffers give the gate about 2 s to close. The noise lies at 0.05 %, well below the
    // threshold, and the note afterwards at 5 %, well above it.
    play(400, 0.0005f);
    EXPECT_LT(loudest(play(20, 0.0005f)), 0.0001f);
    EXPECT_GT(loudest(play(20, 0.05f)), 0.08f);
}

TEST_F(GuitarMonitorTest, LosesNothingWhenTheRecordingComesUnevenly) {
    std::vector<f32> stereo(2 * 512);
    for (int i = 0; i < 256; ++i) input.push(0.1f);
    // The deliveries add up to 16 blocks, just what eight buffers of 512 take. Before each mix
    // between 512 and 1024 samples wait, so the monitor neither runs dry nor may drop any, and the
    // 256 from the start remain.
    for (const int blocks : {3, 1, 3, 1, 2, 2, 1, 3}) {
        for (int i = 0; i < blocks * 256; ++i) input.push(0.1f);
        monitor.mix(input, 48000, stereo.data(), 512, 48000);
    }
    EXPECT_EQ(input.read_available(), 256u);
}

TEST_F(GuitarMonitorTest, NeverLagsBehindThePlayer) {
    for (int i = 0; i < 10'000; ++i) input.push(0.1f);
    play(1, 0.1f);
    // Old samples must be dropped at once and not played late: after a single buffer no more than
    // one buffer's worth may wait.
    EXPECT_LE(input.read_available(), 256u);
}

} // namespace zorv
