#include "compose/band_choice.hpp"

#include "base/enum_table.hpp"

#include <algorithm>

namespace zorv {

namespace {

using Row = BandChoice; // the density is also the least level that a learner needs for it
using Rows = std::span<const Row>;

// clang-format off
constexpr Row compound[] = {
    {"seapad", 1}, {"framedrum", 1}, {"nordic", 2}, {"ceilidh", 3}, {"tavern", 3}, {"sixeightrock", 3}};
constexpr Row folk_in_three[] = {{"ukewaltz", 2}, {"campfolk", 2}, {"porch", 2}, {"musette", 3}};
constexpr Row folk[] = {
    {"workshop", 1}, {"campfolk", 2}, {"porch", 2}, {"folkpop", 2}, {"islandstrum", 2}, {"desertroad", 2},
    {"indiefolk", 3}, {"trainbeat", 3}, {"gypsyswing", 3}, {"marimbagroove", 3}};
constexpr Row classical_in_three[] = {{"musicbox", 1}, {"waltzstrings", 2}, {"noble", 2}};
constexpr Row classical[] = {
    {"musicbox", 1}, {"followstrings", 1}, {"quartet", 2}, {"pizz", 2}, {"chamber", 2}, {"windquintet", 2},
    {"clockwork", 2}};
constexpr Row waltz[] = {
    {"waltzstrings", 2}, {"waltzbrush", 2}, {"ukewaltz", 2}, {"moonlounge", 2}, {"musette", 3}, {"alpinedance", 3}};
constexpr Row pop[] = {
    {"heartbeat", 1}, {"poppad", 1}, {"lofi", 2}, {"dreampop", 2}, {"popkit", 3}, {"singerband", 3},
    {"housebeat", 3}, {"skaband", 3}, {"softrock", 3}};
constexpr Row rock[] = {
    {"bassdrum", 2}, {"truckstop", 2}, {"garagerock", 3}, {"poprock", 3}, {"garage", 3}, {"powerballad", 3},
    {"surf", 3}};
constexpr Row blues[] = {
    {"porchblues", 2}, {"slowblues", 2}, {"shuffle", 3}, {"acechicago", 3}, {"boogietrain", 3}};
constexpr Row bossa[] = {
    {"bossapair", 1}, {"bossaband", 2}, {"latinperc", 2}, {"islandstrum", 2}, {"calypso", 3}, {"sambaparade", 3}};
constexpr Row baroque[] = {{"continuo", 1}, {"cathedral", 1}, {"chamber", 2}, {"windquintet", 2}};

// Behind a bass player.
constexpr Row bass_compound[] = {{"framedrum", 1}, {"ceilidh", 3}, {"tavern", 3}, {"sixeightrock", 3}};
constexpr Row bass_in_three[] = {
    {"waltzbrush", 2}, {"ukewaltz", 2}, {"moonlounge", 2}, {"musette", 3}, {"alpinedance", 3}};
constexpr Row bass_folk[] = {
    {"campfolk", 2}, {"porch", 2}, {"folkpop", 2}, {"islandstrum", 2}, {"desertroad", 2}, {"indiefolk", 3},
    {"trainbeat", 3}, {"marimbagroove", 3}};
constexpr Row bass_songs[] = {
    {"campfolk", 2}, {"porch", 2}, {"folkpop", 2}, {"islandstrum", 2}, {"desertroad", 2}, {"campstomp", 2},
    {"marketband", 2}, {"shanty", 2}, {"habanera", 2}, {"hillpop", 2}, {"reggaeband", 2}, {"train", 2},
    {"pedalsteel", 2}, {"puddles", 2}, {"toybox", 2}, {"indiefolk", 3}, {"trainbeat", 3},
    {"marimbagroove", 3}, {"countryband", 3}, {"singalong", 3}};
constexpr Row bass_classical[] = {{"marchsnare", 2}, {"clockwork", 2}, {"quartetpop", 3}};
constexpr Row bass_pop[] = {
    {"quizband", 2}, {"lofi", 2}, {"dreampop", 2}, {"popkit", 3}, {"singerband", 3}, {"housebeat", 3},
    {"skaband", 3}, {"softrock", 3}};
constexpr Row bass_blues[] = {
    {"slowblues", 2}, {"slowblues12", 2}, {"shuffle", 3}, {"acechicago", 3}, {"boogietrain", 3}};
constexpr Row bass_bossa[] = {
    {"bossaband", 2}, {"latinperc", 2}, {"islandstrum", 2}, {"calypso", 3}, {"sambaparade", 3}};

constexpr Row bass_hits[] = {
    {"quizband", 2}, {"lofi", 2}, {"dreampop", 2}, {"reggaeband", 2}, {"slowsoul", 2}, {"popkit", 3},
    {"singerband", 3}, {"housebeat", 3}, {"skaband", 3}, {"softrock", 3}, {"neosoul", 3}, {"souljam", 3},
    {"synthwave", 3}, {"jukebox", 3}};
constexpr Row bass_rock[] = {
    {"bassdrum", 2}, {"truckstop", 2}, {"machinegroove", 2}, {"garagerock", 3}, {"poprock", 3}, {"garage", 3},
    {"powerballad", 3}, {"surf", 3}, {"rooftop", 3}};
constexpr Row bass_shuffles[] = {
    {"slowblues", 2}, {"slowblues12", 2}, {"shuffle", 3}, {"acechicago", 3}, {"boogietrain", 3},
    {"bluesrock", 3}, {"jumpblues", 3}};

/// Frozen pieces know only `bass`, new ones `bass_now`.
struct StyleBands { Rows any, in_three, bass, bass_now; };
constexpr EnumTable<PracticeStyle, StyleBands> bands{{
    {folk, folk_in_three, bass_folk, bass_songs},
    {classical, classical_in_three, bass_classical, bass_classical},
    {waltz, waltz, bass_folk, bass_folk},
    {pop, pop, bass_pop, bass_hits},
    {rock, rock, rock, bass_rock},
    {blues, blues, bass_blues, bass_shuffles},
    {bossa, bossa, bass_bossa, bass_bossa},
    {baroque, baroque, bass_classical, bass_classical},
}};
// clang-format on

Rows rows_for(const Sketch& sketch) {
    const bool is_bass = sketch.request.instrument == InstrumentKind::Bass;
    const bool in_three = sketch.metre.numerator == 3;
    const StyleBands& style = bands[sketch.style];
    if (sketch.feel == Feel::Compound) return is_bass ? Rows(bass_compound) : Rows(compound);
    if (is_bass && in_three) return bass_in_three;
    if (is_bass) return sketch.request.frozen ? style.bass : style.bass_now;
    return in_three ? style.in_three : style.any;
}

/// A bass is never alone with its roots: a whole band is what makes them a song.
u8 level_of(const PieceRequest& request) {
    const bool is_bass = request.instrument == InstrumentKind::Bass;
    if (request.focus == WaveFocus::SightReading) return is_bass ? 2 : 1;
    if (is_bass && !request.frozen) return 3;
    return (request.demand.pitch + request.demand.rhythm) / 2 < 1000 ? 2 : 3;
}

} // namespace

BandChoice choose_band(const Sketch& sketch, Dice& dice) {
    std::vector<Row> rows;
    if (!sketch.request.echo) // a call needs silence around it
        std::ranges::copy_if(
            rows_for(sketch), std::back_inserter(rows),
            [level = level_of(sketch.request)](const Row& row) { return row.density <= level; });
    return rows.empty() ? BandChoice{"click", 0} : dice.pick(rows);
}

std::vector<BandUse> band_uses(InstrumentKind instrument) {
    const bool is_bass = instrument == InstrumentKind::Bass;
    std::vector<BandUse> uses;
    const auto add = [&](Rows rows, Metre metre) {
        for (const Row& row : rows) uses.push_back({row.style_id, metre});
    };
    add(is_bass ? Rows(bass_compound) : Rows(compound), {6, 8});
    for (const StyleBands& style : bands) {
        add(is_bass ? Rows(bass_in_three) : style.in_three, {3, 4});
        add(is_bass ? style.bass : style.any, {4, 4});
        if (is_bass) add(style.bass_now, {4, 4});
    }
    return uses;
}

} // namespace zorv
