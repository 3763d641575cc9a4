/*
 * Describes a timpani stroke as six inharmonic modes and a short low burst, the same for every
 * velocity layer.
 */
#include "synth/bank/engines.hpp"

namespace zorv::bank {

Engine timpani() {
    return [](int key, int) {
        // Frequency ratio to the pitch, level, and decay in dB per second. The slowest decay, 22,
        // equals fade_db_s below, so that mode stands level in the samples and the 1.5 mode loses
        // only 4 dB per second there.
        constexpr ModalSpec::Mode modes[] = {{1.0, 1.0, 22},  {1.5, 0.6, 26},    {1.98, 0.38, 34},
                                             {2.44, 0.2, 48}, {0.63, 0.35, 120}, {2.9, 0.12, 70}};
        const f64 pitch = key_hz(key);
        std::vector<Partial> partials;
        for (const auto [ratio, level, decay] : modes)
            partials.push_back({ratio * pitch, level, 0, decay, 0.003});
        return Note{.name = "Timp" + std::to_string(key),
                    .recipe = {.partials = std::move(partials),
                               .bursts = {{160, 0.8, 0.25, 0.001, 0.03}},
                               .sample_rate = 22050,
                               .fundamental_hz = pitch,
                               .loop_start_s = 0.5,
                               .loop_length_s = 0.35,
                               .fade_db_s = 22,
                               .seed = static_cast<u64>(key)},
                    .playback = {.release_s = 0.5}};
    };
}

} // namespace zorv::bank
