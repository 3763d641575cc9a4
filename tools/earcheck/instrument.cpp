/*
 * Holds a fixed table of named instruments and builds one on request. Each name stands for the
 * figures of one of two kinds of strings, and the kind that an entry holds decides which maker is
 * called. Adding a row is enough to make a new one known by name.
 */
#include "instrument.hpp"

#include <algorithm>
#include <variant>

namespace zorv::earcheck {

namespace {

struct Known {
    std::string_view name;
    std::variant<WaveStrings, SampledStrings> strings;
};
// A row with a file has the guitar's program before the bass's.
constexpr Known all[] = {
    {"neck", WaveStrings{0.24, 2200, 9, false}},
    {"bridge", WaveStrings{0.09, 4500, 7, false}},
    {"wooden", WaveStrings{0.17, 3200, 5, true}},
    {"fluid-nylon", SampledStrings{"sf2/FluidR3_GM.sf2", 24, 32}},
    {"fluid-steel", SampledStrings{"sf2/FluidR3_GM.sf2", 25, 33}},
    {"fluid-jazz", SampledStrings{"sf2/FluidR3_GM.sf2", 26, 35}},
    {"fluid-clean", SampledStrings{"sf2/FluidR3_GM.sf2", 27, 34}},
    {"tim-nylon", SampledStrings{"sf2/TimGM6mb.sf2", 24, 32}},
    {"tim-steel", SampledStrings{"sf2/TimGM6mb.sf2", 25, 33}},
    {"tim-jazz", SampledStrings{"sf2/TimGM6mb.sf2", 26, 35}},
    {"tim-clean", SampledStrings{"sf2/TimGM6mb.sf2", 27, 34}},
};

} // namespace

std::vector<std::string_view> instrument_names() {
    std::vector<std::string_view> names;
    for (const Known& known : all) names.push_back(known.name);
    return names;
}

std::unique_ptr<Instrument> make_instrument(std::string_view name, InstrumentKind kind, u64 seed) {
    const auto known = std::ranges::find(all, name, &Known::name);
    // An unknown name gives null, just as an instrument that cannot be made does, so callers test
    // for one thing.
    if (known == std::end(all)) return nullptr;
    if (const auto* waves = std::get_if<WaveStrings>(&known->strings))
        return make_wave_strings(*waves, kind, seed);
    // The variant has two alternatives and the other is ruled out above, so this access cannot
    // throw.
    return make_sampled_strings(std::get<SampledStrings>(known->strings), kind, seed);
}

} // namespace zorv::earcheck
