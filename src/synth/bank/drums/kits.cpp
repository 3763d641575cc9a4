/*
 * Builds the instrument list of the built-in drum bank: a pitched woodblock, seven themed drum
 * kits and the standard kit. The sounds are written down as tables of strokes, and make_zones
 * turns each stroke into a zone whose Sound holds a callback that renders it. A themed kit lists
 * just its own strokes, and complete fills the keys it leaves free with zones of the standard kit.
 * Those standard zones are made once and copied from kit to kit, so the copies share their Sound
 * objects. drum_instruments runs these steps in order and returns the result.
 */
#include "synth/bank/drums/kits.hpp"

#include "synth/bank/drums/sounds.hpp"

#include <algorithm>

namespace zorv::bank {

namespace {

// One row of a kit table, which make_zone turns into one zone. A row covers a single unbroken
// range of keys, so a sound wanted on separate keys needs a row for each stretch: SoftKickLow on 0
// to 26 and SoftKick on 34 repeat the same recipe.
struct Stroke {
    // Both ends are inclusive. Where a key has a soft and a hard row, their velocities meet
    // without gap or overlap, as 0 to 70 and 71 to 127 do for the standard snare.
    Range keys, velocities;
    const char* name; // of its sample
    // Must fit in a u8, since make_zone casts it. It need not lie inside keys: SnareFat sits on
    // key 40 with root 38. The values 42, 44 and 46 also put the stroke into the group of hats
    // that cut each other off, so another kind of sound must not use them as its root.
    int root_key;
    // Handed to the renderer together with the sound, not stored as a setting of the zone.
    f64 level;
    DrumSound sound;
};

// A themed kit before it is completed. It isn't playable over the whole keyboard by itself,
// because keys without a stroke here get theirs from the standard kit in complete.
struct Kit {
    const char* name;
    // Has to differ from kit to kit and from 0, which the standard kit takes, because all of them
    // go into the same bank.
    u16 program;
    // A key named here is taken over at all velocities, even if the stroke covers only some of
    // them. A kit that replaces the soft snare on 38 must therefore bring the hard one too, or
    // loud notes on that key find no zone.
    std::vector<Stroke> strokes;
};

// The full span of MIDI data values, used in the tables for strokes that sound the same recipe at
// any velocity.
constexpr Range all = {0, 127};

// clang-format off
std::vector<Stroke> standard_kit() { return {
    {{0, 26},   all,       "SoftKickLow", 34, 0.74, {22050, 8820, seed(0xab2d9590df485dbd), {
        tone(52, 1, 0.12, 0.9, 0.025), noise(200, 1200, 0.06, 0.001, 0.008)}}},
    {{27, 27},  all,       "BrushTap",    27, 0.42, {44100, 7056, seed(0x4451c51c54dcd990), {
        tone(190, 0.25, 0.03), noise(700, 9000, 1, 0.0012, 0.032)}}},
    {{28, 28},  all,       "BrushSlap",   28, 0.56, {44100, 13230, seed(0x386c10e2f50424ad), {
        tone(185, 0.35, 0.05), noise(900, 10000, 1, 0.003, 0.06),
        noise(2500, 9000, 0.5, 0.002, 0.04, 0.012)}}},
    {{29, 30},  all,       "BrushSweep",  29, 0.24, {32000, 19840, seed(0x633f393fb4259b26), {
        noise(1200, 8000, 1, 0.14, 0.17)}}},
    {{31, 31},  all,       "Stomp",       31, 0.85, {22050, 7717, seed(0x1bab43ef9bfd72d1), {
        tone(72, 1, 0.07, 0.5, 0.015), noise(120, 1400, 0.6, 0.0008, 0.018)}}},
    {{32, 32},  all,       "CajonBass",   32, 0.82, {22050, 7717, seed(0x5f4234a6e75ded91), {
        tone(88, 1, 0.075, 0.3, 0.02), noise(200, 2500, 0.25, 0.0008, 0.012)}}},
    {{33, 33},  all,       "CajonSlap",   33, 0.62, {32000, 7040, seed(0xc3eca0c577a3ca22), {
        tone(230, 0.5, 0.03), noise(1500, 9000, 1, 0.0005, 0.035)}}},
    {{34, 34},  all,       "SoftKick",    34, 0.74, {22050, 8820, seed(0xab2d9590df485dbd), {
        tone(52, 1, 0.12, 0.9, 0.025), noise(200, 1200, 0.06, 0.001, 0.008)}}},
    {{35, 35},  all,       "ConcertBD",   35, 0.85, {22050, 17640, seed(0x574ab3c5dab6e571), {
        tone(54, 1, 0.24, 0.35, 0.03), tone(83, 0.3, 0.12, 0.2, 0.03), noise(80, 900, 0.4, 0.001, 0.02)}}},
    {{36, 36},  all,       "Kick",        36, 0.92, {32000, 13440, seed(0xdc8d15700349f60b), {
        tone(49, 1, 0.11, 2.4, 0.026), tone(98, 0.25, 0.05, 1, 0.02),
        noise(1800, 7000, 0.28, 0.0002, 0.004)}}},
    {{37, 37},  all,       "Rim",         37, 0.6,  {44100, 4410, seed(0x2753b7646653982b), {
        tone(430, 0.8, 0.012), tone(1720, 1, 0.008), noise(1500, 9000, 0.5, 0.0002, 0.003)}}},
    {{38, 38},  {0, 70},   "SnareSoft",   38, 0.66, snare(0.7, 0.8, 0.085)},
    {{38, 38},  {71, 127}, "SnareHard",   38, 0.88, snare(0.8, 1.2, 0.062)},
    {{39, 39},  all,       "Clap",        39, 0.66, {44100, 13230, seed(0x31e5f408e8e6b6b5), {
        noise(800, 5000, 0.8, 0.0004, 0.004), noise(800, 5000, 0.8, 0.0004, 0.004, 0.011),
        noise(800, 5500, 1, 0.0004, 0.004, 0.021), noise(850, 5000, 0.9, 0.0005, 0.045, 0.031)}}},
    {{40, 40},  all,       "SnareFat",    38, 0.88, snare(1.2, 0.9, 0.095)},
    {{41, 41},  all,       "TomFloor",    41, 0.82, tom(41, 74)},
    {{42, 42},  all,       "HatClosed",   42, 0.42, hi_hat(0.12, 0.024)},
    {{43, 43},  all,       "TomLow",      43, 0.82, tom(43, 92)},
    {{44, 44},  all,       "HatPedal",    44, 0.3,  hi_hat(0.14, 0.03)},
    {{45, 45},  all,       "TomMid",      45, 0.82, tom(45, 118)},
    {{46, 46},  all,       "HatOpen",     46, 0.4,  hi_hat(0.75, 0.22)},
    {{47, 47},  all,       "TomMidHi",    47, 0.82, tom(47, 141)},
    {{48, 48},  all,       "TomHi",       48, 0.82, tom(48, 168)},
    {{49, 49},  all,       "Crash",       49, 0.5,  cymbal(49, 1.5, 900, 0.75)},
    {{50, 50},  all,       "TomTop",      50, 0.82, tom(50, 204)},
    {{51, 52},  all,       "Ride",        51, 0.34, ride(51, 0.16)},
    {{53, 53},  all,       "RideBell",    53, 0.4,  ride(53, 0.9)},
    {{54, 54},  all,       "Tambourine",  54, 0.36, {44100, 11466, seed(0x99ba9a5a3788ec7e), {
        cloud(26, 5200, 13500, 1, 0.06, 0.0015), noise(5000, 14000, 0.6, 0.002, 0.035)}}},
    {{55, 55},  all,       "Splash",      55, 0.42, cymbal(55, 0.8, 1600, 0.22)},
    {{56, 56},  all,       "Cowbell",     56, 0.46, {44100, 13230, silent, {
        tone(562, 1, 0.06), tone(845, 0.8, 0.05), tone(1690, 0.25, 0.02)}}},
    {{57, 59},  all,       "Crash2",      57, 0.48, cymbal(57, 1.0, 1100, 0.45)},
    {{60, 60},  all,       "BongoHi",     60, 0.72, hand_drum(60, 420, 0.045, 0.4)},
    {{61, 61},  all,       "BongoLo",     61, 0.72, hand_drum(61, 310, 0.055, 0.35)},
    {{62, 62},  all,       "CongaMute",   62, 0.72, hand_drum(62, 245, 0.022, 0.9)},
    {{63, 63},  all,       "CongaOpen",   63, 0.72, hand_drum(63, 228, 0.095, 0.25)},
    {{64, 68},  all,       "CongaLow",    64, 0.72, hand_drum(64, 168, 0.115, 0.2)},
    {{69, 69},  all,       "Cabasa",      69, 0.34, {44100, 4851, seed(0x6ff79ebd3affd689), {
        noise(5200, 14500, 1, 0.006, 0.02)}}},
    {{70, 74},  all,       "Shaker",      70, 0.36, {44100, 6615, seed(0x9ce8a6686909b59d), {
        noise(4000, 12000, 1, 0.014, 0.026)}}},
    {{75, 75},  all,       "Claves",      75, 0.46, {44100, 6174, silent, {
        tone(2480, 1, 0.024), tone(5210, 0.12, 0.008)}}},
    {{76, 76},  all,       "WoodHi",      76, 0.62, wood_block(76, 1080)},
    {{77, 80},  all,       "WoodLo",      77, 0.62, wood_block(77, 740)},
    {{81, 83},  all,       "Triangle",    81, 0.22, {32000, 22400, silent, {
        tone(4420, 0.6, 0.4), tone(7150, 0.5, 0.35), tone(11030, 0.3, 0.22)}}},
    {{84, 84},  all,       "FrameDum",    84, 0.84, {22050, 13230, seed(0x3da61b68735c884b), {
        tone(82, 1, 0.17, 0.12, 0.03), tone(131, 0.45, 0.1), tone(176, 0.25, 0.07),
        noise(150, 1800, 0.3, 0.0008, 0.012)}}},
    {{85, 85},  all,       "FrameTak",    85, 0.5,  {32000, 7040, seed(0x7b1c8c33e6b041cc), {
        tone(340, 0.5, 0.03), noise(1200, 8000, 1, 0.0004, 0.014)}}},
    {{86, 127}, all,       "FrameTip",    86, 0.34, {32000, 5120, seed(0xbd9cd1a845f68b7e), {
        tone(240, 0.7, 0.025), noise(600, 4000, 0.8, 0.002, 0.012)}}},
};}

// The other kits name only what sets them apart.
std::vector<Kit> other_kits() { return {
{"Rock Kit", 16, {
    {{36, 36}, all,       "RkKick",      36, 0.95, {32000, 17600, seed(0x4c415d8213d8b747), {
        tone(44, 1, 0.17, 2.8, 0.03), tone(88, 0.3, 0.07, 1.2, 0.02), noise(2200, 9000, 0.55, 0.0002, 0.005),
        noise(80, 500, 0.1, 0.004, 0.12, 0.004)}}},
    {{40, 40}, all,       "RkSnareRim",  38, 0.92, rock_snare(1.5)},
    {{41, 41}, all,       "RkTom1",      41, 0.88, rock_tom(41, 66)},
    {{43, 43}, all,       "RkTom2",      43, 0.88, rock_tom(43, 82)},
    {{45, 45}, all,       "RkTom3",      45, 0.88, rock_tom(45, 104)},
    {{47, 47}, all,       "RkTom4",      47, 0.88, rock_tom(47, 126)},
    {{48, 48}, all,       "RkTom5",      48, 0.88, rock_tom(48, 150)},
    {{42, 42}, all,       "RkHat",       42, 0.46, hi_hat(0.16, 0.034)},
    {{46, 46}, all,       "RkHatOpen",   46, 0.44, hi_hat(0.95, 0.34)},
    {{49, 49}, all,       "RkCrash",     49, 0.56, cymbal(49, 2.0, 650, 1.05)},
    {{38, 38}, {0, 74},   "RkSnareSoft", 38, 0.7,  rock_snare(0.8)},
    {{38, 38}, {75, 127}, "RkSnare",     38, 0.92, rock_snare(1.2)},
}},
{"Electronic Kit", 24, {
    {{34, 36}, all, "ElKick",    36, 0.92, {32000, 11520, seed(0x300675cbd5ddb834), {
        tone(52, 1, 0.085, 4.5, 0.016), noise(2500, 11000, 0.35, 0.0002, 0.003)}}},
    {{38, 38}, all, "ElSnare",   38, 0.8,  {44100, 11466, seed(0xeceb13ea75436ba7), {
        tone(205, 0.9, 0.04, 0.7, 0.008), noise(900, 13000, 1.2, 0.0002, 0.055)}}},
    {{37, 37}, all, "ElRim",     37, 0.5,  {44100, 3528, silent, {
        tone(1750, 1, 0.01), tone(495, 0.4, 0.012)}}},
    {{39, 40}, all, "ElClap",    39, 0.66, {44100, 17640, seed(0x6899bb3ff5ff4b40), {
        noise(1100, 4200, 0.9, 0.0003, 0.003), noise(1100, 4200, 0.9, 0.0003, 0.003, 0.01),
        noise(1100, 4200, 1, 0.0003, 0.05, 0.02)}}},
    {{42, 42}, all, "ElHat",     42, 0.34, synth_hat(0.1, 0.02)},
    {{44, 44}, all, "ElHatMid",  44, 0.26, synth_hat(0.12, 0.028)},
    {{46, 46}, all, "ElHatOpen", 46, 0.34, synth_hat(0.55, 0.16)},
    {{41, 43}, all, "ElTomLow",  41, 0.8,  synth_tom(82)},
    {{45, 47}, all, "ElTomMid",  45, 0.8,  synth_tom(124)},
    {{48, 48}, all, "ElTomHigh", 48, 0.8,  synth_tom(178)},
    {{56, 56}, all, "ElBell",    56, 0.42, {44100, 14994, silent, {
        tone(540, 0.8, 0.07), tone(800, 0.8, 0.07), tone(1620, 0.3, 0.03)}}},
}},
{"Analogue Kit", 25, {
    {{34, 36}, all, "AnKick",    36, 0.92, {22050, 20947, seed(0x3317cb5217734cae), {
        tone(46, 1, 0.3, 1.5, 0.018), noise(800, 5000, 0.08, 0.0002, 0.003)}}},
    {{38, 38}, all, "AnSnare",   38, 0.8,  {44100, 13230, seed(0x4351e553784636c), {
        tone(182, 1, 0.05, 0.15, 0.01), tone(334, 0.5, 0.035, 0.1, 0.01),
        noise(1800, 9000, 0.75, 0.0003, 0.075)}}},
    {{37, 37}, all, "AnRim",     37, 0.5,  {44100, 3528, silent, {
        tone(1750, 1, 0.01), tone(495, 0.4, 0.012)}}},
    {{39, 40}, all, "AnClap",    39, 0.66, {44100, 17640, seed(0x6899bb3ff5ff4b40), {
        noise(900, 2600, 0.9, 0.0003, 0.003), noise(900, 2600, 0.9, 0.0003, 0.003, 0.01),
        noise(900, 2600, 1, 0.0003, 0.085, 0.02)}}},
    {{42, 42}, all, "AnHat",     42, 0.34, analogue_hat(0.1, 0.02)},
    {{44, 44}, all, "AnHatMid",  44, 0.26, analogue_hat(0.12, 0.028)},
    {{46, 46}, all, "AnHatOpen", 46, 0.34, analogue_hat(0.55, 0.16)},
    {{41, 43}, all, "AnTomLow",  41, 0.8,  analogue_tom(82)},
    {{45, 47}, all, "AnTomMid",  45, 0.8,  analogue_tom(124)},
    {{48, 48}, all, "AnTomHigh", 48, 0.8,  analogue_tom(178)},
    {{56, 56}, all, "AnBell",    56, 0.42, {44100, 14994, silent, {
        tone(540, 0.8, 0.07), tone(800, 0.8, 0.07), tone(1620, 0.3, 0.03)}}},
}},
{"Jazz Kit", 32, {
    {{36, 36}, all,       "JzKick",      36, 0.8,  {22050, 13230, seed(0x26e22b82e8d3f0ea), {
        tone(66, 1, 0.17, 0.35, 0.03), tone(101, 0.35, 0.1), noise(150, 1400, 0.12, 0.0008, 0.01)}}},
    {{42, 42}, all,       "JzHat",       42, 0.34, hi_hat(0.14, 0.03)},
    {{44, 44}, all,       "JzHatFoot",   44, 0.32, hi_hat(0.2, 0.045)},
    {{51, 52}, all,       "JzRide",      51, 0.36, jazz_ride(51, 0.1)},
    {{53, 53}, all,       "JzRideBell",  53, 0.4,  jazz_ride(53, 0.7)},
    {{41, 43}, all,       "JzTomLow",    41, 0.82, tom(41, 108)},
    {{45, 47}, all,       "JzTomMid",    45, 0.82, tom(45, 152)},
    {{48, 48}, all,       "JzTomHigh",   48, 0.82, tom(48, 196)},
    {{38, 38}, {0, 74},   "JzSnareSoft", 38, 0.6,  jazz_snare(0.7, 0.09)},
    {{38, 38}, {75, 127}, "JzSnare",     38, 0.8,  jazz_snare(1.0, 0.075)},
}},
{"Brush Kit", 40, {
    {{36, 36}, all,       "BrKick",    36, 0.74, {22050, 9922, seed(0x4805e2d8a251d523), {
        tone(60, 1, 0.13, 0.4, 0.03), noise(150, 900, 0.1, 0.002, 0.014)}}},
    {{39, 40}, all,       "BrSlap",    38, 0.64, brush_stroke(0.0015, 0.07, 0.5)},
    {{42, 42}, all,       "BrHat",     42, 0.24, hi_hat(0.11, 0.022)},
    {{49, 49}, all,       "BrCrash",   49, 0.36, {32000, 41600, seed(0x9b9da74c5178bc7b), {
        cloud(56, 900, 11500, 0.9, 0.7, 0.006), noise(3000, 11000, 0.6, 0.004, 0.035)}}},
    {{51, 53}, all,       "BrRide",    51, 0.28, {32000, 41600, seed(0xcee4894206a428c9), {
        cloud(56, 900, 11500, 0.9, 0.45, 0.006), noise(3000, 11000, 0.6, 0.004, 0.035)}}},
    {{41, 43}, all,       "BrTomLow",  41, 0.62, {22050, 11025, seed(0x6bc738f8d61e2886), {
        tone(84, 1, 0.15, 0.2, 0.03), noise(400, 5000, 0.35, 0.003, 0.03)}}},
    {{45, 48}, all,       "BrTomHigh", 45, 0.6,  {22050, 8820, seed(0x8a7659f3e1f43e9e), {
        tone(138, 1, 0.12, 0.2, 0.03), noise(400, 5000, 0.35, 0.003, 0.03)}}},
    {{38, 38}, {0, 74},   "BrTapSoft", 38, 0.46, brush_stroke(0.004, 0.055, 0.18)},
    {{38, 38}, {75, 127}, "BrTapHard", 38, 0.6,  brush_stroke(0.0015, 0.055, 0.4)},
}},
{"Orchestra Kit", 48, {
    {{34, 36}, all, "OrGran",      36, 0.9,  {22050, 28665, seed(0xbb83e37cb482c387), {
        tone(43, 1, 0.42, 0.25, 0.04), tone(71, 0.35, 0.2, 0.15, 0.03), noise(60, 600, 0.35, 0.002, 0.03)}}},
    {{38, 38}, all, "OrSnare",     38, 0.72, {44100, 13230, seed(0x9b42e15f72c55565), {
        tone(212, 0.7, 0.05, 0.1, 0.01), noise(1700, 11500, 1.1, 0.0005, 0.06)}}},
    {{40, 40}, all, "OrRoll",      40, 0.7,  snare_roll()},
    {{49, 49}, all, "OrCymbals",   49, 0.52, {32000, 70400, seed(0xab3a0a9b683ea4b8), {
        cloud(80, 500, 12500, 1, 1.1, 0.004), noise(2500, 12500, 0.9, 0.004, 0.12)}}},
    {{51, 53}, all, "OrSuspended", 51, 0.3,  cymbal(51, 1.8, 800, 0.8)},
}},
{"Hand Percussion", 56, {
    {{36, 36}, all,       "HdBass",      36, 0.86, {22050, 9922, seed(0xf92f3f5fe073a5c5), {
        tone(76, 1, 0.11, 0.25, 0.02), tone(144.4, 0.25, 0.05), noise(200, 2200, 0.22, 0.0008, 0.011)}}},
    {{37, 37}, all,       "HdTip",       37, 0.44, {32000, 4480, seed(0x640d01ba42ff3d4a), {
        tone(330, 0.6, 0.02), noise(900, 6000, 0.6, 0.0005, 0.01)}}},
    {{42, 42}, all,       "HdShake",     42, 0.32, {44100, 5733, seed(0xaafbdffecfa58d25), {
        noise(4200, 13000, 1, 0.01, 0.02)}}},
    {{44, 44}, all,       "HdShakeLong", 44, 0.28, {44100, 7056, seed(0xd71d5230019c3097), {
        noise(3600, 12000, 1, 0.018, 0.026)}}},
    {{46, 46}, all,       "HdJingle",    46, 0.34, {44100, 14994, seed(0xab5d3ff4dc20bd94), {
        cloud(22, 4800, 13000, 1, 0.085, 0.002), noise(5000, 14000, 0.6, 0.003, 0.05)}}},
    {{51, 53}, all,       "HdSeeds",     51, 0.32, {44100, 8820, seed(0x942ed45d3d1314ae), {
        tone(3300, 0.06, 0.04), noise(4500, 13500, 1, 0.008, 0.03)}}},
    {{41, 43}, all,       "HdTumba",     41, 0.72, hand_drum(41, 132, 0.14, 0.2)},
    {{45, 47}, all,       "HdConga",     45, 0.72, hand_drum(45, 190, 0.11, 0.25)},
    {{48, 48}, all,       "HdQuinto",    48, 0.72, hand_drum(48, 262, 0.08, 0.35)},
    {{38, 38}, {0, 74},   "HdSlapSoft",  38, 0.52, hand_slap(0.6)},
    {{38, 38}, {75, 127}, "HdSlap",      38, 0.74, hand_slap(1.1)},
}}};}

// The two samples split the keyboard about midway between their roots: key 70 plays the low one 6
// semitones above root 64, and key 71 plays the high one 5 semitones below root 76. That keeps the
// shift small around the split. It relies on drum_instruments clearing fixed_pitch on these zones.
std::vector<Stroke> woodblock() { return {
    {{0, 70},   all, "Wood_Low",  64, 0.62, wood_block(64, 660)},
    {{71, 127}, all, "Wood_High", 76, 0.62, wood_block(76, 990)},
};}
// clang-format on

Zone make_zone(const Stroke& stroke) {
    // Hats, and the shakers that stand in for them, silence each other.
    const bool hat = stroke.root_key == 42 || stroke.root_key == 44 || stroke.root_key == 46;
    // Captures copies of the sound and level, not a reference to the stroke. The tables are
    // temporaries that are gone once the zones are made, while the callback lives on inside the
    // Sound.
    auto render = [sound = stroke.sound, level = stroke.level] { return bank::render(sound, level); };
    // The fields must stay in the order in which Zone declares them, as designated initializers
    // require. The settings suit one-shot drums: no loop, and the same pitch on each key of the
    // range, so that a tom spread over 41 to 43 doesn't change its tuning.
    return {.sound =
                std::make_shared<Sound>(stroke.name, static_cast<u8>(stroke.root_key), std::move(render)),
            .playback = {.attack_s = 0.0005, .release_s = 0.12},
            .keys = stroke.keys,
            .velocities = stroke.velocities,
            .exclusive_class = hat,
            .loops = false,
            .fixed_pitch = true};
}

// Gives one zone per stroke, in table order. Each call creates new Sound objects, so zones that
// are to share their sounds have to be copied from one result instead of being made again.
std::vector<Zone> make_zones(const std::vector<Stroke>& strokes) {
    std::vector<Zone> zones;
    for (const Stroke& stroke : strokes) zones.push_back(make_zone(stroke));
    return zones;
}

/// Adds the zone on those of its keys that are wanted.
void add_parts(std::vector<Zone>& zones, const Zone& zone, auto wanted) {
    // Cuts the zone into unbroken runs of wanted keys and adds a copy for each run. With keys 41
    // to 43 and 42 unwanted, it adds 41 to 41, skips 42, then adds 43 to 43. If no key is wanted,
    // nothing is added. The zone must not be an element of the vector being filled, since growing
    // that vector could move it while it is still being read.
    for (int key = zone.keys.low; key <= zone.keys.high; ++key) {
        if (!wanted(key)) continue;
        // The inner loop advances the outer counter to the last key of the run, so the outer
        // increment moves on to the first key after it.
        const int first = key;
        while (key < zone.keys.high && wanted(key + 1)) ++key;
        // The copy keeps the velocities, playback settings and shared Sound of the original; just
        // its keys are narrowed.
        zones.push_back(zone);
        zones.back().keys = {static_cast<u8>(first), static_cast<u8>(key)};
    }
}

/// The kit's own sounds, behind those of the standard kit on the keys that it leaves free. Toms that reach
/// over several keys leave out the hats between them.
std::vector<Zone> complete(const std::vector<Zone>& kit, const std::vector<Zone>& standard) {
    // The kit's zones are collected apart from the result because the test for free keys needs
    // them complete before the first standard zone is looked at.
    std::vector<Zone> own, zones;
    for (const Zone& zone : kit) {
        // Single-key zones are exempt, otherwise a kit's own hat on 42 or 46 would be dropped as
        // well. In the Brush Kit, BrTomHigh on 45 to 48 becomes 45 and 47 to 48; the kit has no
        // stroke of its own on 46, so the standard open hat fills it.
        const bool is_wide = zone.keys.low < zone.keys.high;
        add_parts(own, zone, [&](int key) { return !is_wide || (key != 42 && key != 46); });
    }
    // Looks at keys alone, not velocities, and at the kit's zones after the hats were cut out of
    // them. Testing the uncut ranges would count 46 as taken in kits whose toms merely reach
    // across it, and leave that key silent.
    const auto is_free = [&](int key) {
        return std::ranges::none_of(own, [&](const Zone& zone) { return zone.keys.holds(key); });
    };
    // A standard zone whose keys are all taken vanishes here: a kit with its own ride on 51 to 53
    // loses both Ride and RideBell.
    for (const Zone& zone : standard) add_parts(zones, zone, is_free);
    zones.insert(zones.end(), own.begin(), own.end());
    return zones;
}

} // namespace

// Returns the woodblock first, then the themed kits in table order, then the standard kit. Each
// call builds the whole list anew, with Sound objects of its own.
std::vector<Instrument> drum_instruments() {
    constexpr u16 drum_bank = 128;
    std::vector<Instrument> instruments = {{"Woodblock", {{0, 115}}, make_zones(woodblock())}};
    // make_zone fixes the pitch, as drums need, but the woodblock is played as a melody. This must
    // run while the woodblock is the first entry.
    for (Zone& zone : instruments[0].zones) zone.fixed_pitch = false;
    // Made once, before the loop, so that the kits borrow the same Sound objects. The standard
    // table covers keys 0 to 127 without a gap, and the completed kits depend on that to have a
    // zone on each key.
    const std::vector<Zone> base = make_zones(standard_kit());
    for (const Kit& kit : other_kits())
        instruments.push_back(
            {kit.name, {{drum_bank, kit.program}}, complete(make_zones(kit.strokes), base)});
    // The standard kit needs no completing and goes in as it is. Its zones are copies that share
    // their sounds with the kits above.
    instruments.push_back({"DrumKit", {{drum_bank, 0}}, base});
    return instruments;
}

} // namespace zorv::bank
