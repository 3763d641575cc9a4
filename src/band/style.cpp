#include "band/style.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace zorv::band {

namespace {

// clang-format off
constexpr BandInstrument instruments[] = {
    {"felt", 2, 36, 96},            {"celesta", 8, 60, 98},          {"harpsichord", 6, 36, 88},    {"electric_piano", 4, 36, 92},
    {"steel_gtr", 25, 40, 86},      {"nylon_gtr", 24, 40, 84},       {"clean_gtr", 27, 40, 88},     {"overdrive_gtr", 29, 40, 88},
    {"distortion_gtr", 30, 38, 86}, {"acoustic_bass", 32, 28, 55},   {"electric_bass", 33, 28, 55}, {"synth_bass", 38, 28, 55},
    {"tuba", 58, 28, 53},           {"strings", 48, 43, 93},         {"woodblock", 115, 60, 84},    {"timpani", 47, 38, 57},
    {"organ", 16, 36, 93},          {"warm_pad", 89, 36, 91},        {"flute", 73, 60, 94},         {"clarinet", 71, 50, 88},
    {"fiddle", 110, 55, 93},        {"cello", 42, 36, 72},           {"pizz", 45, 40, 92},          {"accordion", 21, 45, 90},
    {"harmonica", 22, 58, 90},      {"brass", 61, 46, 82},           {"horn", 60, 41, 75},          {"vibraphone", 11, 53, 89},
    {"sax", 66, 46, 78},            {"choir", 52, 45, 82},           {"banjo", 105, 48, 86},        {"harp", 46, 36, 96},
    {"pedal_steel", 31, 48, 86},    {"honky_tonk", 3, 36, 96},       {"glass_keys", 5, 36, 96},     {"clavinet", 7, 36, 88},
    {"glockenspiel", 9, 67, 98},    {"music_box", 10, 60, 98},       {"marimba", 12, 45, 90},       {"xylophone", 13, 60, 96},
    {"tubular_bells", 14, 55, 79},  {"dulcimer", 15, 50, 88},        {"perc_organ", 17, 36, 93},    {"rock_organ", 18, 36, 93},
    {"church_organ", 19, 36, 91},   {"reed_organ", 20, 41, 88},      {"bandoneon", 23, 43, 90},     {"jazz_gtr", 26, 40, 84},
    {"muted_gtr", 28, 40, 80},      {"pick_bass", 34, 28, 55},       {"fretless_bass", 35, 28, 55}, {"slap_bass", 36, 28, 55},
    {"square_bass", 39, 28, 55},    {"viola", 41, 48, 88},           {"trem_strings", 44, 43, 93},  {"slow_strings", 49, 43, 93},
    {"oohs", 53, 45, 82},           {"trumpet", 56, 54, 84},         {"trombone", 57, 40, 71},      {"muted_trumpet", 59, 54, 86},
    {"synth_brass", 62, 45, 84},    {"oboe", 68, 58, 84},            {"english_horn", 69, 52, 82},  {"bassoon", 70, 34, 70},
    {"pan_flute", 75, 60, 92},      {"whistle", 78, 65, 98},         {"square_lead", 80, 48, 93},   {"saw_lead", 81, 48, 91},
    {"trem_piano", 82, 36, 92},     {"twelve_string", 83, 40, 84},   {"chorus_gtr", 85, 40, 88},    {"trem_gtr", 86, 40, 88},
    {"dream_keys", 88, 43, 92},     {"warm_keys", 90, 36, 93},       {"sitar", 104, 48, 80},        {"mandolin", 106, 55, 91},
    {"koto", 107, 48, 90},          {"kalimba", 108, 52, 86},        {"bagpipe", 109, 55, 81},      {"steel_drums", 114, 52, 90},
    {"ukulele", 120, 55, 84},
};

// The order inside the third field matters: drum_set takes its first word as the usual instrument,
// so "tambourine drum_kit" makes key 54 a tambourine although it belongs to the drum kit too. Keep
// each key in one entry, because the search by key stops at the first match.
constexpr DrumRole roles[] = {
    {"k", 36, "drum_kit ride_kit"},          {"sk", 34, "soft_kick"},      {"bd", 35, "bass_drum"},          {"st", 31, "bass_drum"},
    {"s", 38, "drum_kit ride_kit snare"},    {"sf", 40, "drum_kit"},       {"rim", 37, "drum_kit ride_kit rimshot"},
    {"h", 42, "drum_kit"},                   {"hp", 44, "drum_kit ride_kit"}, {"ho", 46, "drum_kit"},
    {"rd", 51, "drum_kit ride_kit"},         {"rb", 53, "drum_kit ride_kit"}, {"cr", 49, "drum_kit"},      {"cow", 56, "drum_kit"},
    {"t1", 48, "drum_kit toms"},             {"t2", 45, "drum_kit toms"},  {"t3", 41, "drum_kit toms"},
    {"bt", 27, "brushes"},                   {"bs", 28, "brushes"},        {"bw", 29, "brushes"},
    {"clap", 39, "clap"},                    {"tamb", 54, "tambourine drum_kit"}, {"shk", 70, "shaker"},
    {"co", 63, "congas"},                    {"cm", 62, "congas"},         {"cl", 64, "congas"},             {"clv", 75, "claves"},
    {"cjb", 32, "cajon"},                    {"cjs", 33, "cajon"},
    {"fd", 84, "frame_drum"},                {"ft", 85, "frame_drum"},     {"fp", 86, "frame_drum"},
    {"wh", 76, "woodblock"},                 {"wl", 77, "woodblock"},
};

// A style stores only the program of a kit, not its name. Program 0, the default in Style::kits,
// is "studio" here.
constexpr DrumKit kits[] = {{"studio", 0}, {"rock", 16}, {"electronic", 24}, {"analogue", 25},
                            {"jazz", 32}, {"brushes", 40}, {"orchestra", 48}, {"hands", 56}};
// clang-format on

template <class T, std::size_t N> const T* find_named(const T (&table)[N], std::string_view name) {
    // Compares the text of the names and stops at the first match, so a second entry with the same
    // name would not be found.
    const T* found = std::ranges::find(table, name, &T::name);
    // The end of the array only marks a failed search and must not be read, so callers get null to
    // test instead.
    return found == std::end(table) ? nullptr : found;
}

} // namespace

std::span<const BandInstrument> band_instruments() { return instruments; }
std::span<const DrumRole> drum_roles() { return roles; }
std::span<const DrumKit> drum_kits() { return kits; }

const BandInstrument* find_instrument(std::string_view name) { return find_named(instruments, name); }
// Expects the short name of the role, not an instrument from its third field: "s" finds key 38,
// while "snare" finds nothing.
const DrumRole* find_drum_role(std::string_view name) { return find_named(roles, name); }
// The key has to be one from the roles table. 38 gives "drum_kit", 84 gives "frame_drum".
std::string_view drum_set(u8 key) {
    const DrumRole* role = std::ranges::find(roles, key, &DrumRole::key);
    return split(role->instruments, ' ').front();
}

const DrumKit* find_drum_kit(std::string_view name) { return find_named(kits, name); }

} // namespace zorv::band
