/*
 * Gives a note three strings a few cents apart, whose partials beat against one another, plus two
 * short bursts at the strike.
 */
#include "synth/bank/engines.hpp"
#include "synth/bank/noise.hpp"

namespace zorv::bank {

Engine honky_tonk_piano() {
    return [](int key, int layer) {
        constexpr f64 strings[][2] = {{0, 0.62}, {13, 0.36}, {-9, 0.24}}; // cents, level
        // beats() has to be given the same length as the loop that repeats the beating. 13 cents
        // at 440 Hz are 3.3 Hz, about 2 beats in 0.62 s.
        constexpr f64 loop_s = 0.62;
        const f64 pitch = key_hz(key), brightness = std::pow(pitch / 261.6, 0.4) * (layer == 0 ? 1500 : 3200);
        const f64 damping = 0.0016 * pitch + 6 * std::exp2((key - 60) / 15.0);
        // The seed leaves out the layer, so soft and hard notes get the same scatter and phases
        // and differ through brightness.
        Noise noise(key + 4194304);
        std::vector<Partial> partials;
        for (int n = 1; n <= 48; ++n) {
            const f64 hz = stiff_partial(pitch, n, 0.00022);
            if (hz > 11520) break;
            const f64 soundboard = body(hz, {{1900, 700, 0.35}, {420, 260, 0.3}});
            const f64 level = std::exp(-hz / brightness) * std::pow(n, -0.6) * noise.scatter(2) *
                              comb(n, 0.11, 0.15) * soundboard;
            // The strings share the level scattered once above; only the phase is drawn anew for
            // each.
            for (const auto [cents, share] : strings)
                partials.push_back({hz, share * level, noise.swing(), 0.002 * hz + 1.3 * damping,
                                    0.2 / brightness + 0.0007, beats(hz, cents, loop_s)});
        }
        // Taken before the partials are moved into the recipe. It scales the bursts with the
        // strength of the tone.
        const f64 sum = sum_of_amplitudes(partials);
        return Note{.name = "Honky" + std::to_string(key) + "v" + std::to_string(layer),
                    .recipe = {.partials = std::move(partials),
                               .bursts = {{0.3 * pitch + 420, 0.7, 0.045 * sum, 0.0005, 0.012},
                                          {3200, 0.8, 0.02 * sum, 0.0003, 0.004}},
                               .sample_rate = 32000,
                               .fundamental_hz = pitch,
                               .loop_start_s = 0.34,
                               .loop_length_s = loop_s,
                               .fade_db_s = damping,
                               .seed = 11u + key},
                    .playback = {.release_s = 0.18}};
    };
}

} // namespace zorv::bank
