/*
 * Builds held notes from harmonics that do not decay, doubled by detuned copies, with a burst at
 * the start and breath noise throughout. The engines capture their specs by value, and sustain
 * turns one spec and key into a note. Noise levels are set last, since they are relative to the
 * mean level of the finished partials.
 */
#include "synth/bank/engines.hpp"
#include "synth/bank/noise.hpp"

namespace zorv::bank {

static Note sustain(const SustainedSpec& spec, int key) {
    const f64 pitch = key_hz(key);
    // Two copies or more get random phases; four or more also count as an ensemble, whose detuned
    // copies are quieter.
    const bool chorus = spec.detune_cents.size() >= 2, ensemble = spec.detune_cents.size() >= 4;
    Noise noise(spec.name.size() + 31 * key + 7340032);
    std::vector<Partial> partials;
    for (int n = 1; n <= 70; ++n) {
        const f64 hz = pitch * n;
        if (hz > 0.4 * spec.sample_rate || hz > 12000) break;
        const f64 level = spec.spectrum(n, hz);
        // The fixed part of the attack doubles for every 24 keys down: at key 36 it is twice that
        // at key 60.
        const f64 attack = spec.attack_per_khz_s * hz / 1000 + spec.attack_s * std::exp2((60 - key) / 24.0);
        const std::size_t first = partials.size();
        for (const f64 cents : spec.detune_cents) {
            // Detuning becomes whole cycles per loop: 5 cents at 440 Hz over 1 s is 1.27, so 1.
            const f64 bins = beats(hz, cents, spec.loop_length_s);
            // Drawn even if the next step replaces it, so the draws that follow do not depend on
            // that choice.
            f64 phase = chorus ? noise.phase() : n * 0.35;
            // Two that don't beat against each other would stay apart for ever, or silence each other.
            if (!ensemble && partials.size() > first && partials[first].detune_bins == bins)
                phase = partials[first].phase;
            partials.push_back({hz, ensemble && cents != 0 ? 0.42 * level : level, phase, 0, attack, bins});
            if (spec.unison_level > 0)
                for (const int side : {-1, 1})
                    partials.push_back(
                        {hz, level * spec.unison_level, noise.phase(), 0, attack, bins + side});
        }
    }
    // Needed before `partials` is moved into the recipe.
    const f64 mean = mean_level(partials);
    std::vector<Breath> breaths = spec.breaths;
    for (Breath& breath : breaths) {
        // A value below 20 is a multiple of the pitch, not a frequency: 2 at 440 Hz becomes 880
        // Hz.
        if (breath.hz < 20) breath.hz *= pitch;
        breath.level *= mean;
    }
    return {.name = spec.name + std::to_string(key),
            .recipe = {.partials = std::move(partials),
                       .bursts = {{spec.noise_hz, 0.8, mean * spec.noise_level, 0.004, 0.03}},
                       .breaths = std::move(breaths),
                       .sample_rate = spec.sample_rate,
                       .fundamental_hz = pitch,
                       .loop_start_s = spec.loop_start_s,
                       .loop_length_s = spec.loop_length_s,
                       .seed = 1792u + key},
            .playback = {.attack_s = spec.envelope_attack_s,
                         .release_s = spec.release_s,
                         .vibrato = {spec.lfo_delay_s, spec.lfo_rate_hz, spec.vibrato_cents},
                         .tremolo = {spec.lfo_delay_s, spec.lfo_rate_hz, spec.tremolo_db},
                         .filter = spec.filter,
                         .reverb = spec.reverb,
                         .chorus = spec.chorus},
            .level_db = spec.level_db};
}

Engine sustained(SustainedSpec spec) {
    return [spec = std::move(spec)](int key, int) { return sustain(spec, key); };
}

Engine sustained(SustainedSpec soft, SustainedSpec hard) {
    // The spec's name is all that tells the layers apart in the bank, so `soft` and `hard` need
    // different names.
    return [soft = std::move(soft), hard = std::move(hard)](int key, int layer) {
        return sustain(layer == 0 ? soft : hard, key);
    };
}

} // namespace zorv::bank
