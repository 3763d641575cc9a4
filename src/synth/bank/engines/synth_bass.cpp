/*
 * Describes two bass sounds as bare harmonic series, a saw and a square, with no noise in them.
 * Each engine lists its partials up to a frequency limit, and held_bass adds what both share. The
 * samples hold a constant level and a fixed spectrum; the decay and the closing filter come from
 * the playback settings.
 */
#include "synth/bank/engines.hpp"

namespace zorv::bank {

static Note held_bass(const char* name, int key, std::vector<Partial> partials, f64 loop_s, u64 seed,
                      Playback playback) {
    // fade_db_s stays 0, so make_zone keeps the decay and sustain given in `playback`.
    return {.name = name + std::to_string(key),
            .recipe = {.partials = std::move(partials),
                       .bursts = {},
                       .sample_rate = 22050,
                       .fundamental_hz = key_hz(key),
                       .loop_start_s = 0.12,
                       .loop_length_s = loop_s,
                       .seed = seed},
            .playback = playback,
            .level_db = 2};
}

/// A saw with two quiet copies that drift around it.
Engine synth_bass() {
    return [](int key, int) {
        std::vector<Partial> partials;
        // Each copy is one cycle per loop off at every harmonic, so with a 0.4 s loop all of them
        // beat at about 2.5 Hz.
        for (int n = 1; n <= 80 && n * key_hz(key) <= 7000; ++n)
            for (const int bins : {0, 1, -1})
                partials.push_back({n * key_hz(key), (bins ? 0.2 : 1.0) / n, static_cast<f64>(bins * n), 0,
                                    0.0015, static_cast<f64>(bins)});
        // The filter envelope opens 2600 cents above 420 Hz, to about 1890 Hz, then falls back.
        return held_bass("SynBass", key, std::move(partials), 0.4, key,
                         {.attack_s = 0.002,
                          .decay_s = 2.5,
                          .sustain_db = 5,
                          .release_s = 0.06,
                          .filter = {420, 2600, 0.35}});
    };
}

Engine square_bass() {
    return [](int key, int) {
        std::vector<Partial> partials;
        // Odd harmonics at 1/n make the square.
        for (int n = 1; n <= 61 && n * key_hz(key) <= 6000; n += 2)
            partials.push_back({n * key_hz(key), 1.0 / n, 0, 0, 0.001});
        return held_bass("SqBass", key, std::move(partials), 0.35, key + 2,
                         {.attack_s = 0.001,
                          .decay_s = 0.9,
                          .sustain_db = 9,
                          .release_s = 0.05,
                          .filter = {300, 3000, 0.16}});
    };
}

} // namespace zorv::bank
