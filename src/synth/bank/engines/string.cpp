/*
 * Describes plucked and sliding strings as decaying sines plus two short noise bursts. Each engine
 * returns a closure that owns its spec; calling it with a key runs string_recipe and wraps the
 * result with a name and playback settings. No samples are computed here.
 */
#include "synth/bank/engines.hpp"
#include "synth/bank/noise.hpp"

namespace zorv::bank {

Recipe string_recipe(const StringSpec& spec, int key, f64 brightness_hz) {
    // Damping doubles every 17 keys: the spec's own value at key 64, twice that at key 81.
    const f64 pitch = key_hz(key), damping = spec.damping_db_s * std::exp2((key - 64) / 17.0);
    Noise noise(spec.name.size() + 64 * key + 589824);
    std::vector<Partial> partials;
    for (int n = 1; n <= 64; ++n) {
        const f64 hz = stiff_partial(pitch, n, spec.stiffness);
        if (hz > 0.4 * spec.sample_rate) break;
        f64 level = std::exp(-hz / brightness_hz) * std::pow(n, -spec.tilt) * comb(n, spec.pluck_at, 0.06);
        if (spec.pickup_at > 0) level *= comb(n, spec.pickup_at, 0.08);
        level *= body(hz, spec.body) * noise.scatter(1.2);
        const f64 decay = spec.damping_per_khz * hz / 1000 + damping;

        // The pick's bright start, then the string's own tone, whose upper partials beat.
        partials.push_back({hz, 0.6 * level, 0.6 * noise.swing(), 1.9 * decay + 4, 0.0007});
        // Yields -1, 0 or 1 cycles per loop; the two lowest partials stay at 0 and take no draw.
        const f64 bins = n < 3 ? 0 : std::trunc(3 * noise.unit()) - 1;
        partials.push_back({hz, 0.38 * level, 1.6 * noise.swing(), decay, 0.0015, bins});
    }
    const f64 pick = sum_of_amplitudes(partials) * spec.noise_level;
    // The player applies `damping` through fade_db_s, and add_partials subtracts it, so the slower
    // partial keeps only its per-kHz decay in the samples.
    return {.partials = std::move(partials),
            .bursts = {{spec.noise_hz, 0.7, pick, 0.0003, 0.005}, {180, 1.2, 0.5 * pick, 0.001, 0.018}},
            .sample_rate = spec.sample_rate,
            .fundamental_hz = pitch,
            .loop_start_s = spec.loop_start_s,
            .loop_length_s = spec.loop_length_s,
            .fade_db_s = damping,
            .seed = 37120u + key};
}

static Note pluck(const StringSpec& spec, int key, f64 brightness, const char* suffix = "") {
    // The fourth root of the pitch: two octaves above 247 Hz is 1.41 times as bright.
    const f64 brighter = std::pow(key_hz(key) / 247, 0.25);
    return {.name = spec.name + std::to_string(key) + suffix,
            .recipe = string_recipe(spec, key, brighter * spec.brightness_hz * brightness),
            .playback = {.release_s = spec.release_s}};
}

Engine plucked(StringSpec spec) {
    return [spec = std::move(spec)](int key, int) { return pluck(spec, key, 1); };
}

Engine plucked_soft_and_hard(StringSpec hard) {
    StringSpec soft = hard;
    soft.sample_rate = 22050;
    // The suffix keeps the layers' names apart, because Sounds keeps one sound per name.
    return [=](int key, int layer) { return layer == 0 ? pluck(soft, key, 0.55, "s") : pluck(hard, key, 1); };
}

Engine sliding(std::string name, StringSpec spec, f64 attack_s, Playback playback) {
    return [=](int key, int) {
        Note note{name + std::to_string(key), string_recipe(spec, key, spec.brightness_hz), playback};
        // Replaces both attacks that string_recipe chose; the bursts keep theirs.
        for (Partial& partial : note.recipe.partials) partial.attack_s = attack_s;
        return note;
    };
}

} // namespace zorv::bank
