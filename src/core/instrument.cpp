/*
 * Keeps the tunings offered for guitar and bass and finds strings and frets in them. The first
 * tuning of each list is the default, which the lookups fall back on when an id is unknown or a
 * tuning doesn't suit the instrument. Open strings are stored from the lowest up but numbered from
 * the highest down; open_midi_for_string turns one into the other, and the search for a position
 * goes through it.
 */
#include "core/instrument.hpp"

#include "base/enum_table.hpp"
#include "base/json/json.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {
namespace {

// Inside functions, because other tables built before main start from them.
// clang-format off
const std::vector<GuitarTuning>& guitar_tunings() {
    // The first entry is the default for the guitar and also for the piano, so the order matters.
    static const std::vector<GuitarTuning> list{
        {"standard",              "Standard (E A D G B E)",             {40, 45, 50, 55, 59, 64}},
        {"drop_d",                "Drop D (D A D G B E)",               {38, 45, 50, 55, 59, 64}},
        {"d_standard",            "D Standard (D G C F A D)",           {38, 43, 48, 53, 57, 62}},
        {"half_step_down",        "Half-Step Down (Eb Ab Db Gb Bb Eb)", {39, 44, 49, 54, 58, 63}},
        {"open_g",                "Open G (D G D G B D)",               {38, 43, 50, 55, 59, 62}},
        {"dadgad",                "DADGAD (D A D G A D)",               {38, 45, 50, 55, 57, 62}},
        {"seven_string_standard", "7-String Standard (B E A D G B E)",  {35, 40, 45, 50, 55, 59, 64}},
        {"seven_string_drop_a",   "7-String Drop A (A E A D G B E)",    {33, 40, 45, 50, 55, 59, 64}},
    };
    return list;
}

const std::vector<GuitarTuning>& bass_tunings() {
    // Here too the first entry is the default.
    static const std::vector<GuitarTuning> list{
        {"bass_standard",       "Standard (E A D G)",           {28, 33, 38, 43}},
        {"bass_five_string",    "5-String (B E A D G)",         {23, 28, 33, 38, 43}},
        {"bass_drop_d",         "Drop D (D A D G)",             {26, 33, 38, 43}},
        {"bass_half_step_down", "Half-Step Down (Eb Ab Db Gb)", {27, 32, 37, 42}},
    };
    return list;
}
// clang-format on

} // namespace

std::string_view id(InstrumentKind kind) { return json::name(kind); }

std::string_view label(InstrumentKind kind) {
    constexpr EnumTable<InstrumentKind, std::string_view> labels{{"Piano", "Guitar", "Bass"}};
    return labels[kind];
}

std::optional<InstrumentKind> parse_instrument(std::string_view text) {
    for (const InstrumentKind kind : all_instruments)
        if (equal_ignoring_case(trim(text), id(kind))) return kind;
    return {};
}

std::span<const GuitarTuning> tunings(InstrumentKind kind) {
    switch (kind) {
    case InstrumentKind::Piano: return {};
    case InstrumentKind::Guitar: return guitar_tunings();
    case InstrumentKind::Bass: return bass_tunings();
    }
    return {};
}

const GuitarTuning& default_tuning(InstrumentKind kind) {
    // Doesn't ask tunings(), whose list is empty for the piano and so has no front.
    return kind == InstrumentKind::Bass ? bass_tunings().front() : guitar_tunings().front();
}

const GuitarTuning& tuning_by_id(InstrumentKind kind, std::string_view id) {
    const auto offered = tunings(kind);
    const auto found = std::ranges::find(offered, id, &GuitarTuning::id);
    // Either way the reference is to an entry of a static list and stays valid after the call.
    return found == offered.end() ? default_tuning(kind) : *found;
}

GuitarTuning tuning_for_open_strings(InstrumentKind kind, const GuitarTuning& tuning) {
    const auto& open = tuning.open_midi;
    // The size is tested first because an empty list has no minimum. Four strings 28, 33, 38, 43
    // pass for a bass; 50, 55, 59, 64 don't, as their lowest is not below 36.
    const bool playable = kind == InstrumentKind::Bass
                              ? (open.size() == 4 || open.size() == 5) && std::ranges::min(open) < 36
                              : open.size() > 3;
    return playable ? tuning : default_tuning(kind);
}

std::optional<u8> open_midi_for_string(const GuitarTuning& tuning, u8 string_num) {
    const std::size_t strings = tuning.open_midi.size();
    if (string_num == 0 || string_num > strings) return {};
    // With six strings, string 1 is at place 5 and string 6 at place 0.
    return tuning.open_midi[strings - string_num];
}

std::optional<StringPosition> lowest_position(const GuitarTuning& tuning, u8 pitch, u8 top_fret) {
    std::optional<StringPosition> best;
    // Ends at the first number that has no string, so an empty tuning gives no position.
    for (u8 string = 1; const auto open = open_midi_for_string(tuning, string); ++string) {
        // A pitch below the open string is passed over before the subtraction, which would wrap
        // around in a u8.
        if (*open > pitch || pitch - *open > top_fret) continue;
        const u8 fret = pitch - *open;
        // For pitch 60 in standard tuning string 1 is too high, string 2 gives fret 1 and string 3
        // fret 5, so string 2 stays.
        if (!best || fret < best->fret) best = StringPosition{string, fret};
    }
    return best;
}

} // namespace zorv
