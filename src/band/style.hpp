#pragma once
// How a band plays: a style is one or more grooves, a groove is a set of lanes, a lane is one voice of the
// band. Styles are written as recipes (recipe.hpp) in content/band.

#include "core/chords.hpp"

#include <string>
#include <vector>

namespace zorv::band {

struct BandInstrument {
    std::string_view name;
    u8 program, lowest, highest; // General MIDI from 0; keys, both included
};
std::span<const BandInstrument> band_instruments();
const BandInstrument* find_instrument(std::string_view name);

struct DrumRole {
    std::string_view name;
    u8 key;
    std::string_view instruments; // what it belongs to, separated by blanks; the usual one first
};
std::span<const DrumRole> drum_roles();
const DrumRole* find_drum_role(std::string_view name);
/// The usual instrument of a drum key: "drum_kit".
std::string_view drum_set(u8 key);

struct DrumKit {
    std::string_view name;
    u8 program; // of the drum channel
};
std::span<const DrumKit> drum_kits();
const DrumKit* find_drum_kit(std::string_view name);

/// Which tones of a chord a lane plays.
enum class Voicing : u8 { Tri, Open, Shell, Pow, Two, Oct, One, Gtr };
enum class Register : u8 { Low, Mid, High };

enum class LaneKind : u8 { Drum, Bass, Chords, Pad, Drone, Guide, Riff, Fill };

/// The steps of one beat, a character each. They share the beat evenly.
using PatternBeat = std::string;
using PatternBar = std::vector<PatternBeat>;

struct Lane {
    std::optional<u64> section_beats;           // only for bars of so many beats
    std::vector<PatternBar> bars;               // of one length; none for pads, drones and guides
    const BandInstrument* instrument = nullptr; // none for drums
    f32 volume = 1;
    LaneKind kind{};
    u8 drum_key{};
    Voicing voicing{}; // of chords and pads
    Register reg = Register::Mid;
    u8 min_density{}; // silent below
};

using Groove = std::vector<Lane>;

/// From here on the second eighth of a beat sounds like the last of three.
constexpr f64 least_swing = 0.58;

/// What may play instead of an instrument; with an empty list nothing may.
struct StandInRule {
    const BandInstrument* instrument{};
    std::vector<const BandInstrument*> stand_ins;
};

enum class Ending : u8 { None, Ring, Button, Fade, Tag };
enum class FillKind : u8 { None, Kit, Jazz, Brush, Hand, Orch };

struct Style {
    std::string id, family;
    std::vector<std::string> instruments; // all that sound, sorted; drums by the name of their set
    std::vector<Groove> grooves = {{}};   // taken in turn, section by section
    std::vector<u8> kits = {0};           // programs; the first is the style's own
    std::vector<StandInRule> stand_ins;
    f64 sw8 = 0.5;   // where the second eighth of a beat falls
    f64 sw16 = 0.5;  // and the second sixteenth of an eighth
    f64 late_ms = 0; // of the backbeat
    f32 level_db = 0;
    bool crash = false, full = false; // full: with intro, build and a stop before the last section
    Ending ending = Ending::Ring;
    FillKind fill = FillKind::None;
    u8 density = 0; // how full it plays when nobody asks for anything else
};

} // namespace zorv::band
