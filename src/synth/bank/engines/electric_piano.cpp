/*
 * Sums a fundamental, five weaker harmonics and two fast-dying high tines into a note, with layer
 * 0 as the softer and duller one.
 */
#include "synth/bank/engines.hpp"

namespace zorv::bank {

Engine electric_piano() {
    return [](int key, int layer) {
        constexpr f64 harmonics[][3] = {
            {2, 0.42, 3}, {3, 0.2, 6}, {4, 0.11, 10}, {5, 0.06, 14}, {6, 0.03, 18}};
        constexpr f64 tines[][3] = {{7.12, 0.16, 130}, {14.3, 0.05, 260}}; // ratio, level, decay
        // Damping is 5 dB/s at key 60 and doubles every 20 keys. The fundamental loses just this,
        // the same rate as fade_db_s.
        const f64 pitch = key_hz(key), damping = 5 * std::exp2((key - 60) / 20.0);
        const f64 sample_rate = layer == 0 ? 22050 : 32000, hardness = layer == 0 ? 0.45 : 1;
        std::vector<Partial> partials = {{pitch, 1, 0, damping, 0.0015}};
        for (const auto [ratio, level, decay] : harmonics)
            partials.push_back({ratio * pitch, level * hardness, 0, damping + decay, 0.0015});
        // Tines too near half the sample rate are left out, as they would alias. At 660 Hz the
        // upper one lies at 9438 Hz, above the limit of 8379 Hz in layer 0 but below the 12160 Hz
        // of the hard layer.
        for (const auto [ratio, level, decay] : tines)
            if (ratio * pitch < 0.38 * sample_rate)
                partials.push_back({ratio * pitch, level * hardness, 0, decay, 0.0006});
        return Note{.name = "EP" + std::to_string(key) + "v" + std::to_string(layer),
                    .recipe = {.partials = std::move(partials),
                               .bursts = {{700, 0.8, 0.02, 0.0005, 0.008}},
                               .sample_rate = sample_rate,
                               .fundamental_hz = pitch,
                               .loop_start_s = 0.42,
                               .loop_length_s = 0.22,
                               .fade_db_s = damping,
                               .seed = static_cast<u64>(key)},
                    .playback = {.release_s = 0.16, .chorus = 0.15}};
    };
}

} // namespace zorv::bank
