/*
 * Builds the instruments of the sound bank from two tables. A row names an instrument, its
 * programs, its sampled keys, its velocity layers and the engine that makes its sound.
 * make_instrument() calls that engine once for each pair of root and layer and gives the resulting
 * zone its range of keys and velocities. all_instruments() joins the first table, the drums and
 * the second table in that order, then hands the whole list to add_variants().
 */
#include "synth/bank/drums/kits.hpp"
#include "synth/bank/engines.hpp"
#include "synth/bank/spectra.hpp"
#include "synth/bank/variants.hpp"

#include <algorithm>
#include <iterator>

namespace zorv::bank {

namespace {

// The tables fill this by position, so a new or moved member changes the meaning of the braces in
// the rows of both tables.
struct Row {
    // This becomes the name of the instrument. The short name inside an engine's spec, such as
    // "Nylon" for "Nylon Guitar", is a separate one.
    const char* name;
    // Program numbers count from 0, as in MIDI messages: 24 is the nylon guitar, which printed
    // General MIDI lists show as 25. No number stands in two rows, so a program leads to one
    // instrument of these tables. The ukulele, which General MIDI lacks, sits on 120, the place of
    // the guitar fret noise.
    std::vector<u16> programs;
    // They must ascend, because key_ranges() splits the keys between neighbours; a falling pair
    // would give ranges that cross. More roots mean less transposing, but also more zones to make.
    std::vector<int> roots; // the keys that are sampled
    // The position in this list is the layer number that the engine receives. The ranges should
    // follow each other without a gap from 0 to 127, since they are copied into the zones as they
    // stand.
    std::vector<Range> layers;
    // Called with a root and a layer number. A row with several layers needs an engine that can
    // answer for each of them, so change the two together.
    Engine engine;
};

// A single layer for every velocity, so the engine is asked for layer 0 alone. These shared lists
// are filled when the program starts; all_instruments() must therefore not be called while another
// file's globals are still being initialised, or it could find them empty.
const std::vector<Range> whole = {{0, 127}};
// Velocity 84 still plays layer 0, and 85 plays layer 1. Rows with these layers use an engine made
// for soft and hard, or give sustained() two specs, the soft one first.
const std::vector<Range> soft_hard = {{0, 84}, {85, 127}};
// Only "Piano" uses three layers: velocities 54, 55 and 93 fall into layers 0, 1 and 2.
const std::vector<Range> soft_medium_hard = {{0, 54}, {55, 92}, {93, 127}};

// The first root is E2, the lowest open string in standard tuning. Neighbours meet at 43, 50, 57,
// 64, 71 and 79, so key 60 plays the sample of root 61. Seven guitar rows share the list, and a
// change here alters the zones of them all; the pedal steel has its own.
const std::vector<int> guitar_roots = {40, 47, 54, 61, 68, 75, 83};
// The first root is E1, the lowest open string of a four-string bass. The ranges end at 31, 37, 43
// and 51, and the last root takes the keys from 52 up. The acoustic, electric and synth bass share
// this list, while the basses of the second table bring their own.
const std::vector<int> bass_roots = {28, 34, 40, 47, 55};
// Shared by the nylon and the steel guitar, so a change is heard in both. The other plucked rows
// write their resonances into the spec.
const std::vector<Resonance> guitar_body = {
    {105, 22, 1.2}, {205, 35, 1.0}, {410, 70, 0.6}, {1100, 500, 0.25}};
// Handed to sliding() beside the spec of the string. Members that are not named keep the defaults
// of Playback, here the chorus, and those that are named must stand in the order in which Playback
// declares them.
const Playback pedal_steel = {.attack_s = 0.09, .release_s = 0.25, .vibrato = {0.35, 4.8, 9}, .reverb = 0.15};
// Names a chorus but neither attack nor reverb, so those two keep their defaults.
const Playback fretless_bass = {.release_s = 0.09, .vibrato = {0.25, 4.9, 9}, .chorus = 0.15};

// How many copies of each harmonic sound, in cents.
const std::vector<f64> solo = {0};
// The steps of 6 and 5 cents differ on purpose of the sound: around 440 Hz the outer copies lie
// about 1.5 Hz below and 1.3 Hz above the middle one, so the two beats drift against each other
// instead of pulsing together.
const std::vector<f64> section = {-6, 0, 5};
// Five copies spread over 17.5 cents, again with uneven steps. The warm pad, strings, choir and
// oohs use it; each harmonic is made five times, where solo makes it once.
const std::vector<f64> ensemble = {-8.5, -4, 0, 3.5, 9};

using namespace spectrum;

// A row in braces is the spec of its engine, column by column as in engines.hpp. The order is that of the
// file.
// clang-format off
std::vector<Row> first_rows() { return {
    {"Piano",             {0},   {28, 36, 44, 52, 60, 67, 74, 81, 88, 96}, soft_medium_hard, grand_piano()},
    {"Bright Piano",      {1},   {31, 42, 52, 62, 71, 80, 91},             soft_hard, bright_piano()},
    {"Felt Piano",        {2},   {29, 38, 47, 55, 63, 71, 80, 90},         whole, felt_piano()},
    {"Electric Piano",    {4},   {33, 42, 51, 60, 69, 78, 88},             soft_hard, electric_piano()},
    {"Harpsichord",       {6},   {33, 42, 50, 58, 66, 74, 83},             whole, harpsichord()},
    {"Celesta",           {8},   {54, 64, 74, 84, 94},                     whole, celesta()},
    {"Vibraphone",        {11},  {53, 62, 71, 80, 89},                     whole, vibraphone()},
    {"Organ",             {16},  {36, 45, 54, 63, 72, 82},                 whole, tonewheel_organ()},
    {"Nylon Guitar",      {24},  guitar_roots,                             soft_hard, plucked_soft_and_hard(
        {"Nylon", 0,    guitar_body,
         22050, 0.19, 1.05, 1500, 12, 9,   2e-5, 0.03,  900,  0.4,  0.3,  0.12})},
    {"Steel Guitar",      {25},  guitar_roots,                             soft_hard, plucked_soft_and_hard(
        {"Steel", 0,    guitar_body,
         32000, 0.14, 0.72, 3300, 9,  3.6, 7e-5, 0.03,  3200, 0.37, 0.27, 0.12})},
    {"Jazz Guitar",       {26},  guitar_roots,                             whole, plucked(
        {"Jazz",  0.21, {{160, 60, 0.5}, {420, 180, 0.3}},
         22050, 0.26, 0.85, 1050, 10, 6,   8e-5, 0.02,  800,  0.4,  0.3,  0.12})},
    {"Clean Guitar",      {27},  guitar_roots,                             soft_hard, plucked_soft_and_hard(
        {"Clean", 0.11, {{2400, 900, 0.5}},
         32000, 0.15, 0.55, 2500, 7,  3,   6e-5, 0.018, 2400, 0.36, 0.27, 0.11})},
    {"Muted Guitar",      {28},  guitar_roots,                             whole, plucked(
        {"Mute",  0.1,  {{180, 80, 0.8}},
         22050, 0.09, 0.6,  1150, 85, 60,  6e-5, 0.05,  1200, 0.22, 0.06, 0.05})},
    {"Overdrive Guitar",  {29},  guitar_roots,                             whole, driven_guitar("Drive", 3)},
    {"Distortion Guitar", {30},  guitar_roots,                             whole, driven_guitar("Dist", 16)},
    {"Pedal Steel",       {31},  {48, 56, 64, 72, 81},                     whole, sliding("PSteel",
        {"Clean", 0.07, {{2400, 900, 0.5}},
         32000, 0.12, 0.55, 1900, 3,  1.2, 6e-5, 0,     2400, 0.3,  0.4,  0.11}, 0.02, pedal_steel)},
    {"Acoustic Bass",     {32},  bass_roots,                               whole, plucked(
        {"UBass", 0,    {{98, 30, 0.8}, {190, 70, 0.7}, {480, 200, 0.4}},
         22050, 0.24, 0.95, 560,  34, 26,  1e-4, 0.04,  420,  0.42, 0.35, 0.09})},
    {"Electric Bass",     {33},  bass_roots,                               soft_hard, plucked_soft_and_hard(
        {"EBass", 0.17, {{750, 400, 0.35}},
         22050, 0.21, 0.55, 800,  17, 11,  9e-5, 0.016, 900,  0.42, 0.3,  0.08})},
    {"Synth Bass",        {38},  bass_roots,                               whole, synth_bass()},
    {"Pizzicato",         {45},  {36, 45, 53, 61, 69, 78, 88},             whole, plucked(
        {"Pizz",  0,    {{280, 60, 1.0}, {460, 90, 0.9}, {800, 300, 0.4}},
         22050, 0.17, 1.15, 1400, 48, 22,  5e-5, 0.04,  600,  0.26, 0.1,  0.12})},
    {"Harp",              {46},  {36, 45, 54, 63, 72, 81, 91},             whole, plucked(
        {"Harp",  0,    {{220, 120, 0.6}},
         22050, 0.36, 1.15, 1900, 9,  7,   2e-5, 0.015, 700,  0.42, 0.35, 0.6})},
    {"Timpani",           {47},  {40, 47, 54},                             whole, timpani()},
    {"Banjo",             {105}, {48, 56, 64, 72, 81},                     whole, plucked(
        {"Banjo", 0,    {{620, 220, 1.3}, {1500, 500, 0.6}},
         32000, 0.08, 0.45, 3000, 34, 11,  5e-5, 0.05,  2600, 0.3,  0.15, 0.08})},

    {"Warm Pad",  {89, 91, 92, 93, 94, 95}, {43, 52, 61, 70, 79},     whole, sustained(
        {"Pad",    pad,        ensemble,    {},                                    22050,
         0.05,  0.05,  0,    1000, 0,    0.32, 1.1,  0.15, 0.25, -1,   0.22,  0.55, 0,    0,   0,  0})},
    {"Strings",   {48, 49, 50, 51, 44},     {41, 51, 61, 71, 81},     whole, sustained(
        {"Str",    strings,    ensemble,    {{3000, 0.6, 0.015}},                  32000,
         0.035, 0.02,  0,    1000, 0,    0.25, 0.9,  0,    0.1,  0,    0.08,  0.24, 0.2,  5.2, 3,  0})},
    {"Choir",     {52, 54},                 {45, 54, 63, 72},         whole, sustained(
        {"Choir",  choir,      ensemble,    {{1800, 0.5, 0.03}},                   22050,
         0.06,  0.02,  0,    1000, 0,    0.28, 0.95, 0.2,  0,    -1,   0.12,  0.3,  0.2,  4.9, 6,  0})},
    {"Cello",     {42, 43},                 {36, 43, 50, 57, 65},     whole, sustained(
        {"Cello",  cello,      solo,        {{1800, 0.5, 0.018}},                  22050,
         0.035, 0.02,  0.05, 900,  0.05, 0.22, 0.45, 0.05, 0,    0,    0.045, 0.16, 0.35, 5.3, 11, 0})},
    {"Fiddle",    {110, 40, 41},            {55, 61, 67, 73, 80, 88}, whole, sustained(
        {"Fiddle", fiddle,     solo,        {{3800, 0.5, 0.02}},                   32000,
         0.018, 0.008, 0.05, 2500, 0.08, 0.18, 0.32, 0.05, 0,    -1,   0.02,  0.09, 0.22, 5.8, 10, 0})},
    {"Flute",     {73, 72, 74, 79},         {60, 67, 74, 81, 89},     whole, sustained(
        {"Flute",  flute,      solo,        {{2, 1.5, 0.028}, {3500, 0.5, 0.018}}, 32000,
         0.03,  0.012, 0.04, 1800, 0.14, 0.18, 0.32, 0.1,  0,    0,    0.02,  0.09, 0.3,  5,   8,  1})},
    {"Clarinet",  {71},                     {50, 57, 64, 71, 79},     whole, sustained(
        {"Clar",   clarinet,   solo,        {{2500, 0.5, 0.01}},                   32000,
         0.022, 0.012, 0.03, 1500, 0.05, 0.18, 0.32, 0.05, 0,    0,    0.015, 0.07, 0.5,  4.8, 3,  0})},
    {"Accordion", {21},                     {43, 50, 57, 64, 71, 79}, whole, sustained(
        {"Accord", accordion,  {-5.5, 5.5}, {{2500, 0.5, 0.008}},                  32000,
         0.018, 0.004, 0.02, 1500, 0.05, 0.14, 0.45, 0.05, 0,    -1.5, 0.018, 0.07, 0,    0,   0,  0})},
    {"Harmonica", {22},                     {58, 65, 72, 79, 86},     whole, sustained(
        {"Harmca", harmonica,  solo,        {{3000, 0.5, 0.02}},                   32000,
         0.016, 0.006, 0.07, 2200, 0.06, 0.15, 0.34, 0.1,  0,    -1.5, 0.02,  0.08, 0.25, 4.6, 7,  2})},
    {"Brass",     {61},                     {48, 55, 62, 69, 77},     soft_hard, sustained(
        {"BrassP", brass_soft, section,     {},                                    22050,
         0.018, 0.022, 0,    500,  0.08, 0.18, 0.5,  0.1,  0,    0,    0.012, 0.09, 0.4,  5.2, 5,  0},
        {"BrassF", brass_loud, section,     {},                                    32000,
         0.01,  0.011, 0,    700,  0.1,  0.18, 0.5,  0.1,  0,    0,    0.006, 0.09, 0.4,  5.2, 5,  0})},
    {"Horn",      {60},                     {41, 48, 55, 62, 70},     whole, sustained(
        {"Horn",   horn,       {-4, 3},     {},                                    22050,
         0.03,  0.04,  0,    350,  0.08, 0.26, 0.6,  0.15, 0,    -0.5, 0.03,  0.16, 0,    0,   0,  0})},
    {"Tuba",      {58},                     {28, 35, 42, 50},         whole, sustained(
        {"Tuba",   tuba,       solo,        {},                                    22050,
         0.018, 0.05,  0.03, 250,  0.12, 0.22, 0.32, 0,    0,    0,    0.01,  0.08, 0,    0,   0,  0})},
    {"Sax",       {66, 64, 65, 67},         {46, 53, 60, 67, 75},     soft_hard, sustained(
        {"SaxP",   sax_soft,   solo,        {{2200, 0.5, 0.03}},                   22050,
         0.022, 0.012, 0.05, 1200, 0.1,  0.18, 0.35, 0.08, 0,    0,    0.02,  0.09, 0.3,  5.1, 11, 0},
        {"SaxF",   sax_loud,   solo,        {{2800, 0.5, 0.025}},                  32000,
         0.012, 0.007, 0.05, 1600, 0.1,  0.18, 0.35, 0.08, 0,    0,    0.01,  0.08, 0.3,  5.1, 11, 0})},
};}

// A table of its own because its instruments come after the drums in the bank; a row added here
// lands behind them, in the place that it has in the table. Rows with soft_hard need an engine for
// two layers, as in the first table: "Trumpet" gives two specs, "Marimba" uses
// modal_soft_and_hard(). Only "Synth Brass" fills the last column of sustained(); the other rows
// leave it at its default.
std::vector<Row> further_rows() { return {
    {"Honky-tonk Piano", {3},      {31, 41, 51, 61, 71, 82}, soft_hard, honky_tonk_piano()},
    {"Glass Keys",       {5},      {33, 43, 53, 63, 73, 85}, soft_hard, modal_soft_and_hard(
        {"GlEP",  32000, 6,  3000, 0.01, 0.003, 0.4,  0.2,  0.0012, 0.22,
         {{1, 1, 0}, {2, 0.18, 4}, {3, 0.1, 8}, {4, 0.05, 14}, {13, 0.07, 55}, {14, 0.16, 45}, {15, 0.07, 60}}})},
    {"Clavinet",         {7},      {33, 42, 51, 60, 69, 79}, soft_hard, plucked_soft_and_hard(
        {"Clavi", 0.14, {{900, 400, 0.6}, {2300, 800, 0.5}},
         32000, 0.05, 0.35, 2300, 17, 7,   6e-5,   0.05, 2600, 0.32, 0.2,  0.045})},
    {"Percussive Organ", {17},     {36, 45, 54, 63, 72, 82}, whole, percussive_organ()},
    {"Rock Organ",       {18},     {36, 45, 54, 63, 72, 82}, whole, rock_organ()},
    {"Warm Keys",        {90},     {36, 46, 56, 66, 76, 87}, soft_hard, warm_keys()},
    {"Marimba",          {12},     {45, 54, 63, 72, 82},     soft_hard, modal_soft_and_hard(
        {"Marim", 22050, 26, 500,  0.07, 0.008, 0.34, 0.12, 0.0016, 0.3,
         {{1, 1, 0}, {3.93, 0.26, 45}, {9.6, 0.08, 220}}})},
    {"Glockenspiel",     {9},      {67, 76, 85, 94},         whole, modal(
        {"Glock", 44100, 7,  5000, 0.03, 0.003, 0.3,  0.12, 0.0004, 0.5,
         {{1, 1, 0}, {2.76, 0.28, 12}, {5.4, 0.16, 45}, {8.93, 0.06, 120}}})},
    {"Music Box",        {10},     {55, 64, 73, 82, 92},     whole, modal(
        {"MBox",  32000, 11, 3800, 0.05, 0.004, 0.34, 0.14, 0.0005, 0.7,
         {{1, 1, 0}, {2, 0.1, 6}, {3, 0.16, 12}, {6.27, 0.22, 60}, {10.1, 0.05, 160}}})},
    {"Xylophone",        {13},     {60, 69, 78, 88},         whole, modal(
        {"Xylo",  32000, 50, 2600, 0.1,  0.004, 0.24, 0.08, 0.0005, 0.15,
         {{1, 1, 0}, {3, 0.45, 25}, {6.1, 0.22, 90}, {10.2, 0.08, 200}}})},
    {"Tubular Bells",    {14},     {55, 63, 71, 79},         whole, modal(
        {"Tubul", 32000, 6,  1800, 0.06, 0.008, 0.4,  0.42, 0.001,  0.9,
         {{1, 1, 0}, {0.5, 0.18, 0}, {1.5, 0.42, 1}, {2.01, 0.6, 3}, {2.56, 0.34, 6}, {3.16, 0.2, 12}, {4.5, 0.1, 30}}})},
    {"Kalimba",          {108},    {52, 61, 70, 79},         whole, modal(
        {"Kalim", 22050, 17, 900,  0.08, 0.007, 0.36, 0.14, 0.0012, 0.35,
         {{1, 1, 0}, {2, 0.07, 10}, {5.9, 0.16, 70}, {8.2, 0.05, 120}}})},
    {"Steel Drums",      {114},    {52, 60, 68, 76, 85},     whole, modal(
        {"SPan",  32000, 15, 1400, 0.06, 0.006, 0.36, 0.18, 0.004,  0.22,
         {{1, 1, 0}, {2, 0.7, 3}, {3, 0.3, 12}, {4, 0.22, 20}, {5.08, 0.1, 40}, {6.3, 0.05, 60}}})},
    {"Dulcimer",         {15},     {50, 59, 68, 77},         whole, plucked(
        {"Dulci", 0,    {{330, 120, 0.7}, {1300, 600, 0.4}},
         32000, 0.1,  0.65, 3600, 13, 4,   9e-5,   0.06, 2400, 0.34, 0.3,  0.45})},
    {"Mandolin",         {106},    {55, 63, 71, 79, 87},     whole, plucked(
        {"Mando", 0,    {{400, 120, 1.0}, {950, 300, 0.6}},
         32000, 0.11, 0.55, 3400, 24, 7,   6e-5,   0.05, 3000, 0.3,  0.22, 0.1})},
    {"Sitar",            {104},    {48, 56, 64, 73},         whole, plucked(
        {"Sitar", 0,    {{1500, 500, 1.2}, {2800, 900, 0.9}},
         32000, 0.07, 0.18, 2600, 10, 3.5, 4e-5,   0.03, 3000, 0.36, 0.34, 0.25})},
    {"Koto",             {107},    {48, 57, 66, 75, 84},     whole, plucked(
        {"Koto",  0,    {{240, 80, 0.8}, {700, 250, 0.6}},
         22050, 0.07, 0.75, 2200, 17, 7,   3e-5,   0.06, 1800, 0.38, 0.26, 0.35})},
    {"Ukulele",          {120},    {55, 62, 69, 77},         whole, plucked(
        {"Uke",   0,    {{290, 60, 1.2}, {560, 150, 0.7}},
         22050, 0.21, 0.95, 1900, 27, 12,  2e-5,   0.04, 1000, 0.3,  0.18, 0.1})},
    {"Pick Bass",        {34},     {28, 35, 43, 52},         whole, plucked(
        {"PBass", 0.1,  {{850, 400, 0.5}},
         22050, 0.08, 0.45, 1500, 19, 9,   9e-5,   0.05, 1800, 0.4,  0.28, 0.06})},
    {"Slap Bass",        {36, 37}, {28, 35, 43, 52},         whole, plucked(
        {"SBass", 0.07, {{2600, 900, 0.6}},
         32000, 0.05, 0.25, 2200, 24, 12,  1.1e-4, 0.1,  3200, 0.34, 0.24, 0.05})},
    {"Fretless Bass",    {35},     {28, 35, 43, 52},         whole, sliding("FBass",
        {"FBass", 0.12, {{620, 220, 0.9}},
         22050, 0.27, 0.75, 900,  9,  9,   4e-5,   0,    700,  0.4,  0.34, 0.09}, 0.011, fretless_bass)},
    {"Square Bass",      {39},     {28, 35, 43, 52},         whole, square_bass()},

    {"Oboe",          {68},     {58, 65, 72, 79, 87},     whole, sustained(
        {"Oboe",   oboe,          solo,        {{3200, 0.5, 0.008}},                32000,
         0.02,  0.006, 0.035, 1800, 0.05, 0.18, 0.26, 0.1,  0,    -1,   0.02,  0.09, 0.3,  5.4, 9,  1})},
    {"English Horn",  {69},     {52, 59, 66, 74},         whole, sustained(
        {"EngHn",  english_horn,  solo,        {},                                  22050,
         0.024, 0.008, 0.035, 1300, 0.05, 0.18, 0.26, 0.12, 0,    -0.5, 0.02,  0.09, 0.35, 5.1, 9,  0})},
    {"Bassoon",       {70},     {36, 43, 50, 57, 65},     whole, sustained(
        {"Bsoon",  bassoon,       solo,        {{1500, 0.5, 0.01}},                 22050,
         0.02,  0.012, 0.03,  700,  0.07, 0.18, 0.34, 0.08, 0,    0,    0.02,  0.07, 0.5,  5.0, 6,  0})},
    {"Pan Flute",     {75},     {60, 67, 74, 81},         whole, sustained(
        {"PanFl",  pan_flute,     solo,        {{1, 2.5, 0.09}, {2600, 0.5, 0.05}}, 22050,
         0.035, 0.01,  0.05,  1500, 0.55, 0.18, 0.32, 0.2,  0,    0,    0.02,  0.16, 0.4,  4.8, 8,  1.5})},
    {"Whistle",       {78},     {67, 74, 81, 89},         whole, sustained(
        {"Whist",  whistle,       solo,        {{1, 6, 0.06}},                      22050,
         0.04,  0,     0.05,  2200, 0.1,  0.18, 0.32, 0.2,  0,    0,    0.02,  0.12, 0.2,  5.6, 16, 1})},
    {"Bagpipe",       {109},    {55, 62, 69, 76},         whole, sustained(
        {"Pipes",  bagpipe,       {-2.5, 2.5}, {{3000, 0.5, 0.006}},                32000,
         0.01,  0.002, 0,     1000, 0,    0.18, 0.5,  0,    0,    -2.5, 0.01,  0.05, 0,    0,   0,  0})},
    {"Trumpet",       {56},     {52, 59, 66, 73, 81},     soft_hard, sustained(
        {"TptP",   trumpet_soft,  solo,        {},                                  22050,
         0.016, 0.014, 0.04,  900,  0.07, 0.18, 0.26, 0.12, 0,    0,    0.01,  0.09, 0.4,  5.4, 9,  0},
        {"TptF",   trumpet_loud,  solo,        {},                                  32000,
         0.008, 0.007, 0.04,  1200, 0.09, 0.18, 0.26, 0.12, 0,    0,    0.005, 0.09, 0.4,  5.4, 9,  0})},
    {"Muted Trumpet", {59},     {52, 59, 66, 74, 82},     whole, sustained(
        {"MTpt",   muted_trumpet, solo,        {},                                  32000,
         0.012, 0.004, 0.04,  2200, 0.08, 0.18, 0.26, 0.12, 0,    -1.5, 0.008, 0.07, 0.3,  5.5, 10, 0})},
    {"Trombone",      {57},     {40, 47, 54, 61, 69},     soft_hard, sustained(
        {"TbnP",   trombone_soft, solo,        {},                                  22050,
         0.022, 0.022, 0.03,  500,  0.08, 0.18, 0.34, 0.12, 0,    0,    0.012, 0.09, 0.45, 5.0, 8,  0},
        {"TbnF",   trombone_loud, solo,        {},                                  22050,
         0.012, 0.012, 0.03,  700,  0.1,  0.18, 0.34, 0.12, 0,    0,    0.006, 0.09, 0.45, 5.0, 8,  0})},
    {"Oohs",          {53},     {48, 57, 66, 75},         whole, sustained(
        {"Oohs",   oohs,          ensemble,    {{900, 0.5, 0.03}},                  22050,
         0.06,  0.02,  0,     1000, 0,    0.28, 0.95, 0.25, 0,    -1,   0.1,   0.3,  0.25, 4.9, 6,  0})},
    {"Church Organ",  {19},     {36, 45, 54, 63, 72, 82}, whole, sustained(
        {"Church", church_organ,  {-4, 4},     {{2400, 0.5, 0.01}},                 32000,
         0.03,  0.006, 0,     1200, 0.08, 0.2,  0.6,  0.45, 0,    -1.5, 0.02,  0.45, 0,    0,   0,  0})},
    {"Reed Organ",    {20},     {41, 50, 59, 68, 77},     whole, sustained(
        {"ReedO",  reed_organ,    {-3, 3},     {{1500, 0.5, 0.015}},                22050,
         0.03,  0.006, 0.02,  900,  0.05, 0.18, 0.55, 0.1,  0,    -1,   0.025, 0.1,  0,    0,   0,  0})},
    {"Bandoneon",     {23},     {43, 52, 61, 70, 79},     whole, sustained(
        {"Bando",  bandoneon,     {-1.5, 1.5}, {{2200, 0.5, 0.01}},                 32000,
         0.014, 0.004, 0.02,  1400, 0.06, 0.18, 0.5,  0.1,  0,    -1.5, 0.014, 0.06, 0,    0,   0,  0})},
    {"Square Lead",   {80},     {52, 61, 70, 79},         whole, sustained(
        {"SqLd",   square_lead,   solo,        {},                                  32000,
         0.004, 0,     0,     1000, 0,    0.18, 0.3,  0.1,  0.15, -1,   0.004, 0.08, 0.25, 5.5, 9,  0})},
    {"Saw Lead",      {81},     {48, 57, 66, 75},         whole, sustained(
        {"SawLd",  saw_lead,      section,     {},                                  32000,
         0.004, 0.001, 0,     1000, 0,    0.18, 0.55, 0.1,  0.2,  -1,   0.004, 0.1,  0.3,  5.2, 7,  0})},
    {"Synth Brass",   {62, 63}, {45, 54, 63, 72},         whole, sustained(
        {"SynBr",  synth_brass,   section,     {},                                  32000,
         0.012, 0.01,  0,     1000, 0,    0.18, 0.6,  0.1,  0.25, 1,    0.01,  0.12, 0,    0,   0,  0,   {900, 2200, 0.5}})},
};}
// clang-format on

/// The key halfway between two roots belongs to the lower one.
std::vector<Range> key_ranges(const std::vector<int>& roots) {
    // One range for each root, at the same index. The low end of the first and the high end of the
    // last are not assigned below, so they keep what Range has by default.
    std::vector<Range> ranges(roots.size());
    // Starts at the second root, as each step settles the border to the one before. With a single
    // root nothing is done and it keeps the default range; with none the result is empty.
    for (std::size_t i = 1; i < roots.size(); ++i) {
        // The division rounds down: roots 40 and 47 add up to 87, so the lower range ends at 43.
        // Roots 28 and 36 meet exactly at 32, which goes to 28.
        ranges[i - 1].high = static_cast<u8>((roots[i - 1] + roots[i]) / 2);
        // Starting one key above the neighbour's end leaves no key without a range and none with
        // two. After 43 the range of root 47 begins at 44.
        ranges[i].low = ranges[i - 1].high + 1;
    }
    return ranges;
}

// Makes a zone for each root in each layer, grouped by root. "Piano" has ten roots and three
// layers, which gives 30 zones and 30 calls of its engine; "Tubular Bells" has four roots and one
// layer, which gives four.
Instrument make_instrument(const Row& row) {
    Instrument instrument{row.name, {}, {}};
    // All presets of a row lead to the same zones. "Strings" is made once and answers to programs
    // 48, 49, 50, 51 and 44, so another program costs no further samples.
    for (const u16 program : row.programs) instrument.presets.push_back({0, program});
    // Worked out once for the row, since all its layers divide the keys in the same way.
    const std::vector<Range> keys = key_ranges(row.roots);
    // The index runs over keys and row.roots together, which works because key_ranges() returns as
    // many ranges as there are roots.
    for (std::size_t i = 0; i < keys.size(); ++i)
        for (std::size_t layer = 0; layer < row.layers.size(); ++layer) {
            // The root goes both to the engine and to make_zone(), so that they agree on the key
            // that the sample stands for. Passing different keys would put the zone out of tune.
            Zone zone = make_zone(row.engine(row.roots[i], static_cast<int>(layer)), row.roots[i]);
            // Set here because neither the engine nor make_zone() is told how far the zone
            // reaches; they get just the root.
            zone.keys = keys[i];
            // The same index chose the sound above, so the loud sample is tied to the loud
            // velocities. Reordering the layers of a row would swap its soft and hard sounds.
            zone.velocities = row.layers[layer];
            instrument.zones.push_back(std::move(zone));
        }
    return instrument;
}

} // namespace

// Nothing is cached: each call builds both tables, runs the engines again and returns a new list,
// so a caller that needs the bank more than once should keep the result.
std::vector<Instrument> all_instruments() {
    std::vector<Instrument> all;
    // Appending keeps the order of the table. The rows are temporary and are gone after this
    // statement, so an instrument must not refer to the lists inside its row.
    std::ranges::transform(first_rows(), std::back_inserter(all), make_instrument);
    // The drum kits arrive as finished instruments, so they are moved into the list without
    // passing through make_instrument().
    std::ranges::move(drum_instruments(), std::back_inserter(all));
    std::ranges::transform(further_rows(), std::back_inserter(all), make_instrument);
    // Comes last, when the list holds the instruments of both tables and the drums. It works on
    // the list in place, so a row added after this call would not be there for it.
    add_variants(all);
    return all;
}

} // namespace zorv::bank
