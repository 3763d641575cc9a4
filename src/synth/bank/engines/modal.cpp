/*
 * Turns a ModalSpec into notes: strike picks and scales the modes for one key, and the two engines
 * differ only in the hardness they pass.
 */
#include "synth/bank/engines.hpp"

#include "base/numbers.hpp"

namespace zorv::bank {

/// `hardness` is the level of everything above the fundamental.
static Note strike(const ModalSpec& spec, int key, f64 hardness) {
    const f64 pitch = key_hz(key), damping = spec.decay_db_s * std::exp2((key - 65) / 20.0);
    std::vector<Partial> partials;
    // ratio == 1 is an exact test, so the fundamental must stand in the table as precisely 1. An
    // overtone of level 0.2 becomes 0.12 in the soft layer and 0.25 in the hard one.
    for (const auto [ratio, level, decay] : spec.modes)
        if (ratio * pitch < 0.4 * spec.sample_rate)
            partials.push_back(
                {ratio * pitch, ratio == 1 ? level : level * hardness, 0, decay + damping, spec.attack_s});
    // The hardness goes into the name to tell the layers apart. Two values that convert to the
    // same whole number after the factor 10 would share a name.
    return {.name = spec.name + std::to_string(key) + "h" + std::to_string(saturate<u32>(hardness * 10)),
            .recipe = {.partials = std::move(partials),
                       .bursts = {{spec.strike_hz, 0.7, spec.strike_level * hardness, 0.0004,
                                   spec.strike_decay_s}},
                       .sample_rate = spec.sample_rate,
                       .fundamental_hz = pitch,
                       .loop_start_s = spec.loop_start_s,
                       .loop_length_s = spec.loop_length_s,
                       .fade_db_s = damping,
                       .seed = 3u + key},
            .playback = {.release_s = spec.release_s}};
}

Engine modal(ModalSpec spec) {
    return [spec = std::move(spec)](int key, int) { return strike(spec, key, 1); };
}

Engine modal_soft_and_hard(ModalSpec spec) {
    return
        [spec = std::move(spec)](int key, int layer) { return strike(spec, key, layer == 0 ? 0.6 : 1.25); };
}

} // namespace zorv::bank
