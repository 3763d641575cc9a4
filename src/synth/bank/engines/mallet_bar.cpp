/*
 * Builds celesta and vibraphone notes from short tables of modes, which strike turns into a recipe
 * for the key.
 */
#include "synth/bank/engines.hpp"

namespace zorv::bank {

static Note strike(const std::string& name, int key, f64 decay_db_s, f64 attack_s, f64 mallet_hz,
                   std::initializer_list<ModalSpec::Mode> modes, Lfo motor) {
    // A mode's own decay comes on top of damping, which doubles every 20 keys: for the celesta 13
    // dB/s at key 65 and 26 at key 85.
    const f64 pitch = key_hz(key), damping = decay_db_s * std::exp2((key - 65) / 20.0);
    std::vector<Partial> partials;
    // The limit is 0.4 of the sample rate. The celesta's ratio 8.9 drops out once the pitch passes
    // 1438 Hz.
    for (const auto& [ratio, level, decay] : modes)
        if (ratio * pitch < 12800) partials.push_back({ratio * pitch, level, 0, decay + damping, attack_s});
    return {.name = name + std::to_string(key),
            .recipe = {.partials = std::move(partials),
                       .bursts = {{mallet_hz, 0.7, 0.035, 0.0005, 0.006}},
                       .sample_rate = 32000,
                       .fundamental_hz = pitch,
                       .loop_start_s = 0.36,
                       .loop_length_s = 0.15,
                       .fade_db_s = damping,
                       .seed = static_cast<u64>(key)},
            .playback = {.release_s = 0.35, .tremolo = motor}};
}

Engine celesta() {
    return [](int key, int) {
        return strike("Celesta", key, 13, 0.0008, 2500,
                      {{1, 1, 0}, {2, 0.22, 9}, {4.02, 0.3, 24}, {8.9, 0.14, 110}}, {});
    };
}

Engine vibraphone() {
    return [](int key, int) {
        // The last braces are the motor, which becomes the playback's tremolo; the celesta passes
        // an empty one.
        return strike("Vibes", key, 7, 0.002, 900, {{1, 1, 0}, {3.99, 0.18, 22}, {9.9, 0.07, 90}},
                      {0, 4.6, 2.2});
    };
}

} // namespace zorv::bank
