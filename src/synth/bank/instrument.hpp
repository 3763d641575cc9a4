#pragma once
// What a bank is made of. An instrument answers to presets; its zones share out the keys and velocities, and
// each plays one sound. A sound is only described until the bank is written, and may serve many zones.

#include "base/types.hpp"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace zorv::bank {

struct Sample {
    std::vector<i16> points = {};
    u32 rate;
    u32 loop_start = 0, loop_end = 0; // no loop when the end is not behind the start
};

struct Sound {
    std::string name; // unique in a bank
    u8 root_key;      // the key that plays it as recorded
    std::function<Sample()> render;
};

struct Lfo {
    f32 delay_s = 0, rate_hz = 0, depth = 0;
};

struct Filter {
    f32 cutoff_hz = 0, envelope_cents = 0, envelope_decay_s = 0;
};

/// How a zone plays its sound. Zero switches off whatever may be left out.
struct Playback {
    f32 attack_s = 0.0009f, decay_s = 1;
    f32 sustain_db = 0; // below full level; 100 is silence
    f32 release_s = 0;
    Lfo vibrato = {}; // in cents
    Lfo tremolo = {}; // in dB
    Filter filter = {};
    f32 reverb = 0, chorus = 0; // shares from 0 to 1
    f32 attenuation_db = 0;
    f32 tune_cents = 0;
};

struct Range {
    u8 low = 0, high = 127;
    bool holds(int value) const { return low <= value && value <= high; }
};

struct Zone {
    std::shared_ptr<const Sound> sound;
    Playback playback = {};
    Range keys = {}, velocities = {};
    i16 exclusive_class = 0; // a new note silences those of its class
    bool loops = true;
    bool fixed_pitch = false; // every key plays the sound as recorded
};

struct Preset {
    u16 bank, program;
    auto operator<=>(const Preset&) const = default;
};

struct Instrument {
    std::string name;
    std::vector<Preset> presets;
    std::vector<Zone> zones;
};

/// Everything that the built-in SoundFont plays.
std::vector<Instrument> all_instruments();

} // namespace zorv::bank
