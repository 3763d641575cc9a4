#pragma once
// A SoundFont that is made at once: steady tones, so that a test can tell what sounds and how loud.

#include "synth/bank/soundfont.hpp"

#include <cmath>
#include <numbers>

namespace zorv::test {

/// Programs 0 and 5 hold their notes at full level, program 7 lets them fall by 40 dB a second, program 9 is
/// program 0 with much chorus; a kit.
inline std::string small_soundfont() {
    const auto tone = [](std::string name, double level) {
        return std::make_shared<bank::Sound>(std::move(name), u8{69}, [level] {
            bank::Sample sample{{}, 44000, 100, 4100}; // 440 Hz: 100 points a turn
            for (int i = 0; i < 4200; ++i)
                sample.points.push_back(static_cast<i16>(level * std::sin(i * std::numbers::pi / 50)));
            return sample;
        });
    };
    const bank::Playback steady = {.release_s = 0.01f};
    const bank::Playback falling = {.decay_s = 80.13f / 40, .sustain_db = 100, .release_s = 0.01f};
    const bank::Playback wide = {.release_s = 0.01f, .chorus = 0.55f};
    const auto loud = tone("Loud", 20000), soft = tone("Soft", 5000);
    return bank::write_soundfont({{"Loud", {{0, 0}}, {{loud, steady}}},
                                  {"Soft", {{0, 5}}, {{soft, steady}}},
                                  {"Falling", {{0, 7}}, {{loud, falling}}},
                                  {"Wide", {{0, 9}}, {{loud, wide}}},
                                  {"Kit", {{128, 0}}, {{soft, steady}}}},
                                 1);
}

} // namespace zorv::test
