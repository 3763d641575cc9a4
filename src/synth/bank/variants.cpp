#include "synth/bank/variants.hpp"

#include <algorithm>

namespace zorv::bank {

namespace {

struct Part {
    const char* base;
    void (*tweak)(Playback&);
};

struct Variant {
    const char* name;
    u16 program;
    std::vector<Part> parts; // sound together
};

// clang-format off
const std::vector<Variant> variants = {
    {"Tremolo Electric", 82, {
        {"Electric Piano", [](Playback& p) { p.tremolo = {0, 5.2, 4}; p.reverb = 0.05; p.chorus = 0.28; p.attenuation_db = 2; }}}},
    {"Twelve String", 83, {
        {"Steel Guitar", [](Playback& p) { p.attenuation_db = 2; }},
        {"Steel Guitar", [](Playback& p) { p.tune_cents = 1205; p.chorus = 0.2; p.attenuation_db = 7; }}}},
    {"Piano and Strings", 84, {
        {"Piano", [](Playback& p) { p.attenuation_db = 1.5; }},
        {"Strings", [](Playback& p) { p.attack_s = 0.16; p.reverb = 0.2; p.attenuation_db = 10; }}}},
    {"Chorus Guitar", 85, {
        {"Clean Guitar", [](Playback& p) { p.reverb = 0.15; p.chorus = 0.55; p.attenuation_db = 1.8; }}}},
    {"Tremolo Guitar", 86, {
        {"Clean Guitar", [](Playback& p) { p.tremolo = {0, 5.6, 5}; p.reverb = 0.2; p.chorus = 0; p.attenuation_db = 1.8; }}}},
    {"Dream Keys", 88, {
        {"Glass Keys", [](Playback& p) { p.attenuation_db = 1.5; }},
        {"Warm Pad", [](Playback& p) { p.attack_s = 0.12; p.attenuation_db = 10; }}}},
    {"Slow Strings", 49, {
        {"Strings", [](Playback& p) { p.attack_s = 0.3; p.release_s = 0.55; p.filter = {2000, 0, 0.1}; p.reverb = 0.25; p.chorus = 0.15; }}}},
    {"Tremolo Strings", 44, {
        {"Strings", [](Playback& p) { p.attack_s = 0.02; p.tremolo = {0, 11.5, 5.5}; p.reverb = 0.15; p.chorus = 0.1; p.attenuation_db = 1.5; }}}},
    {"Viola", 41, {
        {"Fiddle", [](Playback& p) { p.vibrato = {0.35, 5, 9}; p.filter = {1700, 0, 0.1}; }}}},
    {"Piccolo", 72, {
        {"Flute", [](Playback& p) { p.vibrato = {0.2, 5.8, 8}; p.reverb = 0.15; p.chorus = 0; }}}},
};
// clang-format on

} // namespace

void add_variants(std::vector<Instrument>& instruments) {
    std::vector<Instrument> added;
    for (const Variant& variant : variants) {
        const Preset preset = {0, variant.program};
        Instrument& instrument = added.emplace_back(Instrument{variant.name, {preset}, {}});
        for (const auto& [name, tweak] : variant.parts)
            for (Zone zone : std::ranges::find(instruments, name, &Instrument::name)->zones) {
                tweak(zone.playback);
                instrument.zones.push_back(std::move(zone));
            }
    }
    for (Instrument& instrument : instruments)
        for (const Instrument& variant : added) std::erase(instrument.presets, variant.presets[0]);
    std::ranges::move(added, std::back_inserter(instruments));
}

} // namespace zorv::bank
