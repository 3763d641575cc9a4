/*
 * Turns a rendered wave into 16-bit points at the common loudness. finish measures the note
 * through preview, which repeats the loop and applies the player's fade, so the level fits what is
 * heard and not the raw samples.
 */
#include "synth/bank/level.hpp"

#include "base/biquad.hpp"
#include "base/numbers.hpp"

#include <algorithm>
#include <cmath>

namespace zorv::bank {

namespace {

/// Half a second of the note as the player will sound it.
std::vector<f64> preview(const Wave& wave, f64 sample_rate, f64 fade_db_s) {
    std::vector<f64> heard(saturate<std::size_t>(sample_rate * 0.5));
    // The factor per sample: a fade of 20 dB per second leaves a tenth after one second.
    const f64 decay = std::pow(10, -fade_db_s / 20 / sample_rate);
    f64 left = 1;
    std::size_t at = 0;
    for (f64& sample : heard) {
        sample = wave.samples[at] * left;
        left *= decay;
        // loop_end is one past the last sample of the loop, so it is never read here.
        if (++at == wave.loop_end) at = wave.loop_start;
    }
    return heard;
}

} // namespace

f64 loudness(std::vector<f64> samples, f64 sample_rate) {
    const f64 window = 0.5 * sample_rate;
    // Only ever shortens; the sum below is still divided by the full window.
    samples.resize(std::min(samples.size(), saturate<std::size_t>(window)));
    auto head = Biquad::high_shelf(1500, 4, sample_rate);
    auto rumble = Biquad::high_pass(38, 0.5, sample_rate);
    f64 energy = 0;
    for (const f64 sample : samples) {
        const f64 weighed = rumble(head(sample));
        energy += weighed * weighed;
    }
    return std::sqrt(energy / window);
}

Sample finish(Wave wave, f64 sample_rate, f64 fade_db_s, f64 level_db) {
    f64 peak = 1e-9;
    for (const f64 sample : wave.samples) peak = std::max(peak, std::abs(sample));
    const f64 heard = std::max(loudness(preview(wave, sample_rate, fade_db_s), sample_rate), 1e-9);
    // The peak limit wins over the loudness: with peak 1 and heard 0.1 at 0 dB, 0.97 is taken and
    // not 1.85, and the note stays quieter.
    const f64 scale = std::min(0.97 / peak, std::pow(10, level_db / 20) * 0.185 / heard) * 32767;

    // Players interpolate across the end of the loop, so what follows it is its start.
    wave.samples.push_back(wave.samples[wave.loop_start]);
    Sample sample{.rate = saturate<u32>(sample_rate),
                  .loop_start = static_cast<u32>(wave.loop_start),
                  .loop_end = static_cast<u32>(wave.loop_end)};
    sample.points.reserve(wave.samples.size());
    for (const f64 x : wave.samples) sample.points.push_back(round_to<i16>(x * scale));
    return sample;
}

} // namespace zorv::bank
