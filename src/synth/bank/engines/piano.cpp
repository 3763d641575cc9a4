/*
 * Builds three pianos from one strike function and a table of specs. The layer picks brightness,
 * sample rate and hammer from the spec, while the key sets stiffness, damping and loop. The
 * partials are gathered first, because the hammer's bursts are scaled to their sum.
 */
#include "synth/bank/engines.hpp"
#include "synth/bank/noise.hpp"

#include <algorithm>

namespace zorv::bank {

namespace {

struct PianoSpec {
    struct Layer {
        f64 brightness_hz, sample_rate, hammer;
    };
    std::string name;
    u64 seed;
    f64 tilt;
    std::vector<Layer> layers;
};

const PianoSpec grand = {"Pno", 0, 0.8, {{620, 22050, 0.02}, {1250, 32000, 0.035}, {2500, 32000, 0.055}}};
const PianoSpec bright = {"Bri", 1, 0.55, {{1700, 32000, 0.03}, {3600, 32000, 0.05}}};
const PianoSpec felt = {"Felt", 2, 0.8, {{430, 22050, 0.05}}};

Note strike(const PianoSpec& piano, int key, int layer) {
    // The index is unchecked: layer must be below 3 for grand, 2 for bright and 1 for felt.
    const auto [base_hz, sample_rate, hammer] = piano.layers[layer];
    const f64 pitch = key_hz(key), brightness = base_hz * std::pow(pitch / 261.6, 0.42);
    // The floor takes over from key 46 downwards.
    const f64 stiffness = std::max(0.0004 * std::exp2((key - 60) / 7.5), 0.00011);
    const f64 damping = 5 * std::exp2((key - 60) / 15.0);
    // The piano's seed sits in the low four bits under 16 * key, so it must stay below 16: key 60
    // with seed 1 gives 961 before the offset. The layer is left out, so partial n is scattered
    // alike in soft and hard notes.
    Noise noise((16 * key | piano.seed) + 5242880);
    std::vector<Partial> partials;
    for (int n = 1; n <= 60; ++n) {
        const f64 hz = stiff_partial(pitch, n, stiffness);
        if (hz > 0.4 * sample_rate || hz > 11500) break;
        const f64 soundboard = body(hz, {{190, 120, 0.35}, {420, 260, 0.25}});
        const f64 level = std::exp(-hz / brightness) * std::pow(n, -piano.tilt) * noise.scatter(2.2) *
                          soundboard * hz * hz / (hz * hz + 5625) * comb(n, 0.122, 0.12);
        const f64 decay = 0.0016 * hz + damping;

        // A piano tone drops fast at first, then sings on, its strings beating against each other.
        partials.push_back({hz, 0.78 * level, 0.5 * noise.swing(), 5 * std::sqrt(n) + 2.3 * decay,
                            0.25 / brightness + 0.0008});
        // At key 60 the first copy of the lowest partial loses about 17.5 dB/s and the second 5.4,
        // so the second, 9.5 dB weaker at first, takes over after some 0.8 s.
        const f64 phase = 1.6 * noise.swing();
        // Draws of 0.2, 0.5 and 0.9 give -1, 0 and 1.
        const f64 bins = n < 3 ? 0 : std::trunc(3 * noise.unit()) - 1;
        partials.push_back({hz, 0.26 * level, phase, decay, 0.004, bins});
    }
    const f64 blow = sum_of_amplitudes(partials) * hammer;
    std::vector<Burst> bursts = {{0.35 * pitch + 240, 0.7, blow, 0.0008, 0.016}};
    if (layer > 0) bursts.push_back({std::min(pitch + 2200, 6000.0), 0.8, 0.35 * blow, 0.0003, 0.004});
    return {.name = piano.name + std::to_string(key) + "v" + std::to_string(layer),
            .recipe = {.partials = std::move(partials),
                       .bursts = std::move(bursts),
                       .sample_rate = sample_rate,
                       .fundamental_hz = pitch,
                       .loop_start_s = std::clamp(0.62 - 0.005 * (key - 40), 0.36, 0.62),
                       .loop_length_s = std::clamp(0.42 - 0.003 * (key - 40), 0.28, 0.42),
                       .fade_db_s = 0.0016 * pitch + damping,
                       .seed = 7u + key},
            .playback = {.release_s = key >= 89 ? 0.9f : 0.2f}}; // the top strings have no dampers
}

Engine piano(const PianoSpec& spec) {
    // The spec is held by reference and must outlive the engine, as the constants above do; a
    // temporary would dangle.
    return [&spec](int key, int layer) { return strike(spec, key, layer); };
}

} // namespace

Engine grand_piano() { return piano(grand); }
Engine bright_piano() { return piano(bright); }
Engine felt_piano() { return piano(felt); }

} // namespace zorv::bank
