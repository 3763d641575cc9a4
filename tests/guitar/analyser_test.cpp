#include "core/note_names.hpp"
#include "guitar/analyser.hpp"
#include "guitar/levels.hpp"
#include "guitar/test_pluck.hpp"

#include <gtest/gtest.h>
#include <limits>

namespace zorv {

namespace {

/// After the whole sound.
GuitarDetection analyse(std::vector<f32> samples, const GuitarConfig& config = {}) {
    GuitarDsp analyser(config);
    GuitarDetection last;
    for (std::size_t i = 0; i + string_hop <= samples.size(); i += string_hop)
        last = analyser.analyse(std::span<const f32, string_hop>(&samples[i], string_hop));
    return last;
}

std::vector<f32> pluck(u8 note) {
    return render_test_pluck(midi_to_frequency(note), 0.4, string_rate, 0.72f, note);
}

} // namespace

TEST(GuitarDsp, TunesEveryString) {
    for (const u8 note : {40, 45, 50, 55, 59, 64, 76}) {
        const auto now = analyse(pluck(note));
        ASSERT_TRUE(now.pitch) << int{note};
        EXPECT_EQ(now.pitch->midi_note, note);
        EXPECT_NEAR(now.pitch->cents_offset, 0, 4) << int{note};
        EXPECT_GT(now.pitch->confidence, 0.62) << int{note};
    }
}

TEST(GuitarDsp, HasNoPitchForSilenceOrWhatIsNoNumber) {
    for (const f32 sample :
         {0.0f, std::numeric_limits<f32>::quiet_NaN(), std::numeric_limits<f32>::infinity()}) {
        const auto now = analyse(std::vector<f32>(24000, sample));
        EXPECT_FALSE(now.pitch);
        EXPECT_EQ(now.rms_db, silence_db);
    }
}

TEST(GuitarDsp, GuessesAChordWhenAsked) {
    std::vector<f32> chord;
    for (const u8 note : {40, 47, 52, 55, 59, 64}) {
        const auto string = pluck(note);
        chord.resize(string.size());
        for (std::size_t i = 0; i < string.size(); ++i) chord[i] += string[i] / 6;
    }
    EXPECT_FALSE(analyse(chord).experimental_chord);
    const auto guess = analyse(chord, {.polyphonic_experimental = true}).experimental_chord;
    ASSERT_TRUE(guess);
    EXPECT_EQ(guess->name, "Em");
}

TEST(TestPluck, IsTheSameForTheSameWishAndNeverTooLoud) {
    const auto samples = pluck(40);
    EXPECT_EQ(samples.size(), 19200u);
    EXPECT_EQ(samples, pluck(40));
    EXPECT_LE(*std::ranges::max_element(samples), 0.851f);
    for (const f64 senseless : {0.0, -1.0, std::numeric_limits<f64>::infinity(), std::nan("")}) {
        EXPECT_TRUE(render_test_pluck(senseless, 1, 48000, 0.7f, 1).empty());
        EXPECT_TRUE(render_test_pluck(440, senseless, 48000, 0.7f, 1).empty());
    }
}

TEST(Levels, RecommendAGateAboveTheNoise) {
    EXPECT_EQ(recommended_noise_gate_db(-60), -52);
    EXPECT_EQ(recommended_noise_gate_db(-100), -70);
    EXPECT_EQ(recommended_noise_gate_db(-20), -25);
    EXPECT_EQ(recommended_noise_gate_db(std::nanf("")), -52);
}

} // namespace zorv
