/*
 * Describes a soft keyboard tone as harmonics in three slightly detuned copies, rolled off above a
 * cutoff that the velocity layer picks.
 */
#include "synth/bank/engines.hpp"
#include "synth/bank/noise.hpp"

namespace zorv::bank {

Engine warm_keys() {
    return [](int key, int layer) {
        constexpr f64 copies[][2] = {{0, 1}, {7, 0.45}, {-6, 0.45}}; // cents, level
        constexpr f64 loop_s = 0.8;
        const f64 pitch = key_hz(key), cutoff = layer == 0 ? 900 : 2000;
        // The seed leaves out the layer, so both layers start from the same phases.
        Noise noise(key + 9437184);
        std::vector<Partial> partials;
        for (int n = 1; n <= 40 && n * pitch <= 6500; ++n)
            for (const auto [cents, level] : copies) {
                const f64 hz = n * pitch;
                // High partials fade faster: 1800 Hz in layer 0 is scaled by 0.24 and loses 23 dB
                // per second, 5 of which the player adds. At 440 Hz the copies are 1 and -1 cycles
                // off; low partials round to 0 and do not beat.
                partials.push_back({hz, level / n * steep(hz, cutoff), noise.phase(), 9 * hz / cutoff + 5,
                                    0.004, beats(hz, cents, loop_s)});
            }
        return Note{.name = "WKeys" + std::to_string(key) + "v" + std::to_string(layer),
                    .recipe = {.partials = std::move(partials),
                               .bursts = {},
                               .sample_rate = 22050,
                               .fundamental_hz = pitch,
                               .loop_start_s = 0.3,
                               .loop_length_s = loop_s,
                               .fade_db_s = 5,
                               .seed = 23u + key},
                    .playback = {.attack_s = 0.004, .release_s = 0.28, .reverb = 0.12, .chorus = 0.35}};
    };
}

} // namespace zorv::bank
