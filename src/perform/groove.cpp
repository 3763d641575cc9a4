/*
 * Turns drum patterns written as text into a groove of eight bars that can be played step by step.
 * metronome_groove() looks up a style by name, writes its normal lanes into the first seven bars
 * and its fill lanes into the last. Each lane adds its hits to the same row of steps, so drums
 * that sound together end up in one step.
 */
#include "perform/groove.hpp"

#include <algorithm>
#include <span>

namespace zorv {

namespace {

/// A drum's hits in one bar of four beats: "." is a rest, a digit its loudness.
struct GrooveLane {
    // Passed on unchanged as the key of each hit.
    u8 key;
    std::string_view steps;
};

// Every lane string has to hold exactly four times steps_per_beat characters. A longer one would
// run into the next bar, and in the last bar past the end of the steps.
struct GrooveStyle {
    std::string_view name;
    u32 steps_per_beat;
    u8 kit;
    std::span<const GrooveLane> lanes, fill_lanes;
};

// clang-format off
constexpr GrooveLane rock[] = {
    {36, "8.....5.8...5..."},
    {38, "....8.......8..."},
    {42, "6.4.6.4.6.4.6.4."},
};
// A fill replaces all the lanes of its bar, so a drum that should go on has to be written out
// again. It may use keys that the normal bars do not have.
constexpr GrooveLane rock_fill[] = {
    {36, "8.....5.8......."},
    {38, "....8.......6678"},
    {42, "6.4.6.4........."},
    {48, "........77......"},
    {45, "..........77...."},
};
constexpr GrooveLane funk[] = {
    {36, "8..5..6...5..6.."},
    {38, "....8..2.2..8..2"},
    {42, "6454645464546454"},
};
constexpr GrooveLane funk_fill[] = {
    {36, "8..5..6........."},
    {38, "....8..2.5.56.78"},
    {42, "64546454........"},
    {46, "..............6."},
};
// Three steps to a beat, twelve to a bar. Leaving the middle one empty, as the last lane does,
// gives the long and short of a shuffle.
constexpr GrooveLane shuffle[] = {
    {36, "7.....7....."},
    {38, "...7..2..7.."},
    {42, "6.46.46.46.4"},
};
constexpr GrooveLane shuffle_fill[] = {
    {36, "7.....7....."},
    {38, "...7..456678"},
    {42, "6.46.4......"},
};
constexpr GrooveLane swing[] = {
    {36, "3..2..3..2.."},
    {51, "6..6.46..6.4"},
    {44, "...5.....5.."},
};
constexpr GrooveLane swing_fill[] = {
    {36, "3..2..3....5"},
    {51, "6..6.4......"},
    {44, "...5.....5.."},
    {38, "......3.45.6"},
};
// Only eight steps to a bar, two for each beat.
constexpr GrooveLane brushes[] = {
    {36, "6...5..."},
    {38, "2.6.2.6."},
    {42, "4.4.4.4."},
};
constexpr GrooveLane brushes_fill[] = {
    {36, "6...5..."},
    {38, "2.6.4456"},
    {42, "4.4....."},
};
constexpr GrooveLane bossa[] = {
    {36, "6..46..46..46..4"},
    {37, "6..6..6...6..6.."},
    {70, "5343534353435343"},
};
constexpr GrooveLane bossa_fill[] = {
    {36, "6..46..46..46..4"},
    {37, "6..6..6...6....."},
    {70, "5343534353435343"},
    {63, "..........5.66.7"},
};
constexpr GrooveLane electronic[] = {
    {36, "8...8...8...8..."},
    {39, "....7.......7..."},
    {42, "3.3.3.3.3.3.3.34"},
    {46, "..6...6...6...6."},
};
constexpr GrooveLane electronic_fill[] = {
    {36, "8...8...8......."},
    {39, "....7.......7.77"},
    {46, "..6...6........."},
    {38, "........45566778"},
};
constexpr GrooveLane handdrums[] = {
    {64, "7.......7...6..."},
    {63, "...5..6....5..6."},
    {62, "....4.......4..."},
    {70, "4.3.4.3.4.3.4.3."},
};
constexpr GrooveLane handdrums_fill[] = {
    {64, "7.......7......."},
    {63, "...5..6..566.677"},
    {62, "....4..........."},
    {70, "4.3.4.3.4.3.4.3."},
};

// The number after the name has to fit the strings: 4 goes with 16 characters, 3 with 12 and 2
// with 8.
constexpr GrooveStyle grooves[] = {
    {"rock", 4, 16, rock, rock_fill},
    {"funk", 4, 0, funk, funk_fill},
    {"shuffle", 3, 0, shuffle, shuffle_fill},
    {"swing", 3, 32, swing, swing_fill},
    {"brushes", 2, 40, brushes, brushes_fill},
    {"bossa", 4, 56, bossa, bossa_fill},
    {"electronic", 4, 24, electronic, electronic_fill},
    {"handdrums", 4, 56, handdrums, handdrums_fill},
};
// clang-format on

} // namespace

std::optional<MetronomeGroove> metronome_groove(std::string_view name) {
    const auto style = std::ranges::find(grooves, name, &GrooveStyle::name);
    // The name has to match exactly, capitals included; any other gives no groove.
    if (style == std::end(grooves)) return {};
    constexpr std::size_t bars = 8;
    const std::size_t bar_steps = 4 * style->steps_per_beat;
    // Rests stay as empty steps, so a step's index is also its time: rock has 8 * 16 = 128 of
    // them.
    MetronomeGroove groove{std::vector<GrooveStep>(bars * bar_steps), style->steps_per_beat, style->kit};
    for (std::size_t bar = 0; bar < bars; ++bar)
        for (const auto& [key, steps] : bar + 1 < bars ? style->lanes : style->fill_lanes)
            for (std::size_t step = 0; step < steps.size(); ++step) {
                if (steps[step] == '.') continue;
                // An 8 on the first step of the second bar becomes 24 + 80 + 5 = 109. The last
                // term varies from 0 to 6 by bar and step, without chance, so a groove is the same
                // each time. A 9 reaches at most 120, within the 127 that MIDI allows.
                const std::size_t loudness = static_cast<std::size_t>(steps[step] - '0');
                // No two strokes of a drummer are the same.
                const std::size_t velocity = 24 + 10 * loudness + (5 * bar + 3 * step) % 7;
                groove.steps[bar * bar_steps + step].push_back({key, static_cast<u8>(velocity)});
            }
    return groove;
}

} // namespace zorv
