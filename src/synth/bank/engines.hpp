#pragma once
// The instrument engines, one short file each in engines/. A new engine is a file there and a line here; a
// new instrument is a row in catalogue.cpp.

#include "synth/bank/note.hpp"

namespace zorv::bank {

/// A plucked string.
struct StringSpec {
    std::string name; // of its samples
    f64 pickup_at;    // fraction of the string's length; 0: heard through the air
    std::vector<Resonance> body;
    f64 sample_rate;
    f64 pluck_at, tilt;
    f64 brightness_hz;                 // at B3, rising with pitch
    f64 damping_db_s, damping_per_khz; // at E4
    f64 stiffness;
    f64 noise_level, noise_hz;
    f64 loop_start_s, loop_length_s;
    f32 release_s;
};
Recipe string_recipe(const StringSpec& spec, int key, f64 brightness_hz);
Engine plucked(StringSpec spec);
/// With a duller layer for soft notes.
Engine plucked_soft_and_hard(StringSpec spec);
/// Swells and sings like a string under a sliding finger. `playback` is complete.
Engine sliding(std::string name, StringSpec spec, f64 attack_s, Playback playback);
Engine driven_guitar(std::string name, f64 drive);

/// A tone that lasts as long as the key is held: bowed, blown, sung or electronic.
struct SustainedSpec {
    std::string name;
    f64 (*spectrum)(int n, f64 hz); // the level of harmonic n
    std::vector<f64> detune_cents;  // one copy of every harmonic each
    std::vector<Breath> breaths;    // a frequency below 20 is a multiple of the note's
    f64 sample_rate;
    f64 attack_s, attack_per_khz_s; // of the harmonics, at middle C
    f64 unison_level;               // of two more copies that beat slowly
    f64 noise_hz, noise_level;      // the tongue, the bow's bite
    f64 loop_start_s, loop_length_s;
    f32 reverb, chorus;
    f64 level_db;
    f32 envelope_attack_s, release_s;
    f32 lfo_delay_s, lfo_rate_hz, vibrato_cents, tremolo_db;
    Filter filter = {};
};
Engine sustained(SustainedSpec spec);
Engine sustained(SustainedSpec soft, SustainedSpec hard);

/// A bar, tine or bell that is struck.
struct ModalSpec {
    struct Mode {
        f64 ratio, level, decay_db_s;
    };
    std::string name;
    f64 sample_rate;
    f64 decay_db_s; // at F4, on top of the modes' own
    f64 strike_hz, strike_level, strike_decay_s;
    f64 loop_start_s, loop_length_s;
    f64 attack_s;
    f32 release_s;
    std::vector<Mode> modes;
};
Engine modal(ModalSpec spec);
/// Harder notes ring brighter.
Engine modal_soft_and_hard(ModalSpec spec);

Engine grand_piano();
Engine bright_piano();
Engine felt_piano();
Engine honky_tonk_piano();
Engine electric_piano();
Engine warm_keys();
Engine harpsichord();
Engine celesta();
Engine vibraphone();
Engine timpani();
Engine tonewheel_organ();
Engine percussive_organ();
Engine rock_organ();
Engine synth_bass();
Engine square_bass();

} // namespace zorv::bank
