/*
 * Builds organ notes by adding steady sines at fixed ratios to the key's pitch, two for each
 * drawbar in range. rotating_organ serves both the percussive and the rock organ: drive 0 adds a
 * dying partial, a drive above 0 sends the sum through a valve curve. The tonewheel organ has its
 * own engine without either. The recipes give half the pitch as their fundamental, since the
 * lowest drawbar sounds there.
 */
#include "synth/bank/engines.hpp"
#include "synth/bank/noise.hpp"

namespace zorv::bank {

namespace {

// The ratio is to the pitch of the key. Keep it a multiple of sub_octave, as 1.5 is three times
// 0.5, so that a loop of whole sub-octave periods holds whole periods of it too.
struct Drawbar {
    f64 ratio, level;
};

// The lowest drawbar. The loop must hold whole periods of it, or it sounds up to half a semitone sharp.
constexpr f64 sub_octave = 0.5;

// The 0.12 moves the curve off centre: 1 gives 0.81 but -1 gives -0.71. Bending the two halves
// unequally adds even harmonics.
f64 warm_valve(f64 x) { return std::tanh(x + 0.12); }

/// The organs with a rotating speaker: clean with a percussive third harmonic, or driven.
Engine rotating_organ(std::string name, std::vector<Drawbar> drawbars, f64 drive) {
    return [=](int key, int) {
        const f64 pitch = key_hz(key);
        Noise noise(key + 35061760);
        std::vector<Partial> partials;
        for (const auto [ratio, level] : drawbars) {
            // Skipping instead of stopping lets the drawbars stand in any order. At 880 Hz ratio 8
            // would be 7040 Hz and falls out, while 6 stays.
            if (ratio * pitch >= 7000) continue;
            const f64 phase = noise.phase();
            partials.push_back({ratio * pitch, level, phase, 0, 0.002});
            // This copy, a tenth as strong, takes the same phase and so starts in step with the
            // first.
            partials.push_back({ratio * pitch, 0.1 * level, phase, 0, 0.002, static_cast<f64>(noise.sign())});
        }
        // The percussion loses 52 dB/s, which makes 17.7 dB by the loop's start at 0.34 s, while
        // the drawbars have decay 0 and hold.
        if (drive == 0) partials.push_back({3 * pitch, 0.9, 0, 52, 0.001});
        Note note{.name = name + std::to_string(key),
                  .recipe = {.partials = std::move(partials),
                             .bursts = {{2200, 0.6, 0.12, 0.0003, 0.004}},
                             .sample_rate = 32000,
                             .fundamental_hz = sub_octave * pitch,
                             .loop_start_s = 0.34,
                             .loop_length_s = 0.3,
                             .seed = 5u + key},
                  .playback = {.attack_s = 0.002,
                               .release_s = 0.05,
                               .vibrato = {0, 6.7, 8},
                               .tremolo = {0, 6.7, 2.4},
                               .reverb = 0.05,
                               .chorus = 0.35},
                  .level_db = -1};
        // partials has been moved from by now, so the level is read from the note. Dividing by it
        // evens out the drive when high keys lose drawbars.
        if (drive > 0) note.drive = {warm_valve, drive / (2.2 * mean_level(note.recipe.partials)), 3};
        return note;
    };
}

} // namespace

Engine percussive_organ() { return rotating_organ("PercOrg", {{sub_octave, 0.7}, {1, 0.9}, {1.5, 0.75}}, 0); }

Engine rock_organ() {
    return rotating_organ("RockOrg",
                          {{sub_octave, 0.8},
                           {1, 1},
                           {1.5, 0.8},
                           {2, 0.7},
                           {3, 0.45},
                           {4, 0.35},
                           {5, 0.15},
                           {6, 0.2},
                           {8, 0.25}},
                          2.6);
}

Engine tonewheel_organ() {
    return [](int key, int) {
        constexpr Drawbar drawbars[] = {{sub_octave, 0.4}, {1, 1},    {1.5, 0.3}, {2, 0.55},
                                        {3, 0.3},          {4, 0.22}, {6, 0.07},  {8, 0.08}};
        const f64 pitch = key_hz(key);
        Noise noise(19267584 + key);
        std::vector<Partial> partials;
        for (const auto [ratio, level] : drawbars) {
            if (ratio * pitch >= 9000) continue;
            partials.push_back({ratio * pitch, level, noise.phase(), 0, 0.003});
            // Drawn before the copy's phase; the other order would give both different values.
            const f64 bins = noise.sign();
            partials.push_back({ratio * pitch, 0.12 * level, noise.phase(), 0, 0.003, bins});
        }
        return Note{.name = "Organ" + std::to_string(key),
                    .recipe = {.partials = std::move(partials),
                               .bursts = {{2400, 0.6, 0.1, 0.0003, 0.004}},
                               .sample_rate = 32000,
                               .fundamental_hz = sub_octave * pitch,
                               .loop_start_s = 0.1,
                               .loop_length_s = 0.3,
                               .seed = static_cast<u64>(key)},
                    .playback = {.attack_s = 0.002,
                                 .release_s = 0.045,
                                 .vibrato = {0, 5.8, 5},
                                 .tremolo = {0, 5.8, 1},
                                 .chorus = 0.2},
                    .level_db = -1};
    };
}

} // namespace zorv::bank
