/*
 * Builds a plucked note from up to 48 stiff-string partials; the layer is ignored, so soft and
 * hard notes are the same.
 */
#include "synth/bank/engines.hpp"

namespace zorv::bank {

Engine harpsichord() {
    return [](int key, int) {
        const f64 pitch = key_hz(key), damping = 11 * std::exp2((key - 60) / 18.0);
        std::vector<Partial> partials;
        for (int n = 1; n <= 48; ++n) {
            const f64 hz = stiff_partial(pitch, n, 5e-5);
            // hz rises with n, so the first partial over the limit ends the loop. At 1000 Hz that
            // leaves about 12.
            if (hz > 12800) break;
            const f64 level = std::pow(n, -0.62) * comb(n, 0.16, 0.1) * std::exp(-hz / 7000) *
                              body(hz, {{1300, 700, 0.4}, {350, 180, 0.5}});
            // Stepping the phase by 0.3 keeps the peaks from stacking at the start. High partials
            // die faster: 0.004 * hz adds 20 dB/s at 5000 Hz.
            partials.push_back({hz, level, 0.3 * n, 0.004 * hz + damping, 0.0004});
        }
        return Note{.name = "Harpsi" + std::to_string(key),
                    .recipe = {.partials = std::move(partials),
                               .bursts = {{3500, 0.6, 0.1, 0.0002, 0.004}},
                               .sample_rate = 32000,
                               .fundamental_hz = pitch,
                               .loop_start_s = 0.4,
                               .loop_length_s = 0.3,
                               .fade_db_s = damping,
                               .seed = static_cast<u64>(key)},
                    .playback = {.release_s = 0.09}};
    };
}

} // namespace zorv::bank
