#include "band/takes.hpp"

#include "band/chance.hpp"
#include "base/text.hpp"
#include "curriculum/notation.hpp"

#include <algorithm>
#include <set>

namespace zorv::band {

namespace {

Parsed<std::vector<u8>> read_kits(std::string_view names) {
    std::vector<u8> kits;
    for (const std::string_view name : split(names, '/')) {
        const DrumKit* kit = find_drum_kit(name);
        if (!kit) return refuse("takes.txt: unknown kit {}{}", name, known(drum_kits(), &DrumKit::name));
        kits.push_back(kit->program);
    }
    return kits;
}

Parsed<const BandInstrument*> read_instrument(std::string_view name) {
    const BandInstrument* instrument = find_instrument(name);
    if (!instrument)
        return refuse("takes.txt: unknown instrument {}{}", name,
                      known(band_instruments(), &BandInstrument::name));
    return instrument;
}

// A "-" adds nobody, so "organ=-" gives a rule with an empty list. Once applied, it displaces an
// earlier rule for the organ, which then stays as written.
Parsed<StandInRule> read_stand_ins(std::string_view name, std::string_view others) {
    StandInRule rule{TRY(read_instrument(name)), {}};
    for (const std::string_view other : split(others, '/'))
        if (other != "-") rule.stand_ins.push_back(TRY(read_instrument(other)));
    return rule;
}

void apply(const TakeRules& rules, Style& style) {
    if (!rules.kits.empty()) style.kits = rules.kits;
    for (const StandInRule& rule : rules.stand_ins) {
        // A newer rule replaces the older one for the same instrument. If both stayed, the
        // variation would draw from the two lists together.
        std::erase_if(style.stand_ins, [&](auto& old) { return old.instrument == rule.instrument; });
        style.stand_ins.push_back(rule);
    }
}

u64 hash_name(std::string_view name) {
    u64 hash = 7;
    // Unsigned arithmetic wraps on long names. The cast keeps bytes above 127 from counting as
    // negative where char is signed. "ab" gives (7 * 31 + 97) * 31 + 98 = 9832.
    for (const char byte : name) hash = hash * 31 + static_cast<u8>(byte);
    return hash;
}

} // namespace

Result<std::vector<TakeRules>, std::string> parse_takes(std::string_view text) {
    std::vector<TakeRules> table;
    for (const std::string_view line : split(text, '\n')) {
        const auto parts = words(line);
        if (parts.empty() || parts.front().starts_with('#')) continue;
        TakeRules rules{std::string(parts.front()), {}, {}};
        for (const std::string_view word : std::span(parts).subspan(1)) {
            const auto setting = split_once(word, '=');
            if (!setting) return refuse("takes.txt: {}", word);
            if (setting->before == "kit")
                rules.kits = TRY(read_kits(setting->after));
            else
                rules.stand_ins.push_back(TRY(read_stand_ins(setting->before, setting->after)));
        }
        table.push_back(std::move(rules));
    }
    return table;
}

void apply_take_rules(std::span<const TakeRules> table, Style& style) {
    for (const std::string& key : {"@" + style.family, style.id})
        for (const TakeRules& rules : table)
            if (rules.key == key) apply(rules, style);
}

void apply_take_variation(Style& style, u64 seed) {
    const Chance chance{seed};
    style.kits = {style.kits[chance.pick(style.kits.size(), Draw::Take)]};

    std::set<std::string_view> used;
    for (const Groove& groove : style.grooves)
        for (const Lane& lane : groove)
            if (lane.instrument) used.insert(lane.instrument->name);
    // A copy, because the loop below adds to `used` and must not visit the instruments it has just
    // chosen.
    const std::vector<std::string_view> written(used.begin(), used.end());

    for (const std::string_view name : written) {
        std::vector<const BandInstrument*> candidates = {find_instrument(name)};
        for (const StandInRule& rule : style.stand_ins)
            if (rule.instrument->name == name)
                for (const BandInstrument* other : rule.stand_ins)
                    if (!used.contains(other->name)) candidates.push_back(other);
        const BandInstrument* chosen =
            candidates[chance.pick(candidates.size(), Draw::Take, hash_name(name))];
        // Names in `used` are no candidates, so two written instruments never end up as the same
        // one. Nor can a lane changed here match a later name and be changed again.
        used.insert(chosen->name);
        for (Groove& groove : style.grooves)
            for (Lane& lane : groove)
                if (lane.instrument && lane.instrument->name == name) lane.instrument = chosen;
    }
}

} // namespace zorv::band
