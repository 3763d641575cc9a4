#include "base/biquad.hpp"
#include "synth/bank/engines.hpp"

#include <algorithm>

namespace zorv::bank {

static f64 two_valves(f64 x) { return std::tanh(x + 0.18) + 0.12 * std::tanh(0.4 * x); }

/// The loudspeaker's cabinet, with a presence peak where the drive asks for one.
static void play_through_cabinet(Wave& wave, f64 presence_hz, f64 rate) {
    auto& samples = wave.samples;
    const std::size_t start = wave.loop_start, end = wave.loop_end, length = end - start;
    // A second pass of the loop, in which the filters have forgotten the attack.
    const std::vector<f64> loop(samples.begin() + start, samples.begin() + end);
    samples.insert(samples.end(), loop.begin(), loop.end());

    Biquad cabinet[] = {Biquad::high_pass(85, 0.7, rate), Biquad::low_pass(4300, 0.9, rate),
                        Biquad::low_pass(5200, 0.7, rate)};
    auto presence = Biquad::band_pass(presence_hz, 0.8, rate);
    for (f64& x : samples) {
        for (Biquad& filter : cabinet) x = filter(x);
        x += 0.6 * presence(x);
    }

    // That pass becomes the loop, and what leads to it fades into what leads to its repetition.
    constexpr std::size_t fade = 640;
    std::copy_n(samples.begin() + end, length, samples.begin() + start);
    for (std::size_t i = 0; i < fade; ++i) {
        const f64 share = static_cast<f64>(i) / fade;
        f64& x = samples[start - fade + i];
        x = share * samples[end + length - fade + i] + (1 - share) * x;
    }
    samples.resize(end);
}

Engine driven_guitar(std::string name, f64 drive) {
    const StringSpec guitar = {
        "Clean", 0.09, {{2400, 900, 0.5}}, 32000, 0.13, 0.6, 2100, 7, 3, 6e-5, 0.02, 2400, 0.34, 0.26, 0.11};
    const f64 fade_db_s = drive > 10 ? 6 : 9, presence_hz = drive > 10 ? 2300 : 1100;
    return [=](int key, int) {
        Note note{name + std::to_string(key),
                  string_recipe(guitar, key, guitar.brightness_hz),
                  {.release_s = 0.07}};
        // The string drives the amplifier with its whole decay; the fade comes on top.
        note.recipe.fade_db_s = fade_db_s;
        for (Partial& partial : note.recipe.partials) partial.decay_db_s += fade_db_s;
        note.drive = {two_valves, drive / (2.6 * mean_level(note.recipe.partials)), 4};
        note.amplifier = [=](Wave& wave) { play_through_cabinet(wave, presence_hz, guitar.sample_rate); };
        return note;
    };
}

} // namespace zorv::bank
