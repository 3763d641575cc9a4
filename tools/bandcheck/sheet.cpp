/*
 * Renders what a band would play as a text grid. The request is planned and arranged, the notes of
 * learner and band are regrouped into voices, and sheet() walks the bars and beats, two bars to a
 * block. For each beat columns_for() picks one column count for all voices, and cell() gives a
 * voice its entry in a column. Each column starts where the one before ended, across beats and
 * blocks too, so no note is shown as beginning twice. A plan that fails comes back as its error
 * text instead of a grid.
 */
#include "sheet.hpp"

#include "base/enum_table.hpp"
#include "core/note_names.hpp"
#include "curriculum/notation.hpp"

#include <algorithm>
#include <cmath>
#include <map>

namespace zorv::bandcheck {

namespace {

using namespace band;

constexpr std::size_t bars_a_line = 2;

struct SheetNote {
    u64 tick{}, end{};
    u8 key{};
    f32 velocity{};
};
/// Voices in the order of a score: the learner, the melodies, the chords, the bass, the drums.
using Voices = std::map<std::pair<int, std::string>, std::vector<SheetNote>>;

// Lower numbers print higher, and 0 is left to the learner. The 9 is more than a place: sheet()
// takes a voice with that number for a drum and shows strokes instead of key names.
constexpr EnumTable<ChannelFamily, int> order_of_family{{9, 8, 4, 5, 6, 2, 3}};

std::string drum_name(u8 key) {
    const auto roles = drum_roles();
    const auto role = std::ranges::find(roles, key, &DrumRole::key);
    return role == roles.end() ? fmt::format("drum {}", key) : std::string(role->name);
}

Voices voices_of(const BandPlan& plan, const Ensemble& ensemble) {
    Voices voices;
    // The velocity given here does not show, as cell() uses velocity for drums only.
    for (const PlayerNote& note : plan.request.player_notes)
        voices[{0, "learner"}].push_back({note.tick, note.tick + note.duration, note.key, 84});
    for (const BandNote& note : ensemble.notes) {
        const BandChannel& channel = ensemble.channels[note.channel_index];
        const bool drum = ensemble.is_drum(note);
        // The name is part of the key, so each drum gets a line of its own, while channels equal
        // in order and name share one.
        voices[{order_of_family[channel.family], drum ? drum_name(note.key) : channel.name}].push_back(
            {note.tick, note.tick + note.duration, note.key, note.velocity});
    }
    return voices;
}

/// How many columns show the beat without bending a note too far.
std::size_t columns_for(const PlanBeat& beat, const Voices& voices) {
    constexpr f64 most = 0.07; // of a beat
    // Takes the first count whose worst note lies near enough to a column. In a beat of 480 ticks,
    // a note at 320 is off by 0.33 of a beat with one column, 0.17 with two and 0 with three, so
    // three it is. A note 20 ticks late is off by 0.04 and still fits one column. A beat without
    // notes gets one.
    for (const std::size_t columns : {1, 2, 3, 4}) {
        f64 worst = 0;
        for (const auto& [name, notes] : voices)
            for (const SheetNote& note : notes) {
                if (note.tick < beat.tick || note.tick >= beat.tick + beat.length) continue;
                const f64 at =
                    static_cast<f64>((note.tick - beat.tick) * columns) / static_cast<f64>(beat.length);
                worst = std::max(worst, std::abs(at - std::round(at)) / static_cast<f64>(columns));
            }
        if (worst < most) return columns;
    }
    // Taken without measuring, when even four columns bend some note too far.
    return 6;
}

/// What a voice does in a column: "C4" or "C4EG" for what begins there, "-" for what goes on, "." for
/// nothing.
std::string cell(const std::vector<SheetNote>& notes, u64 start, u64 end, bool drum) {
    std::vector<u8> keys;
    f32 velocity = 0;
    bool goes_on = false;
    for (const SheetNote& note : notes) {
        if (note.tick >= start && note.tick < end) {
            keys.push_back(note.key);
            velocity = std::max(velocity, note.velocity);
        }
        // An earlier note must sound past the middle of the column to count. In a column from 120
        // to 360, one that ends at 432 goes on; in the next, from 360 to 600, it no longer does,
        // as the middle is 480.
        goes_on |= note.tick < start && note.end > start + (end - start) / 2;
    }
    if (keys.empty()) return goes_on && !drum ? "-" : ".";
    // The loudest stroke in the column decides.
    if (drum) return velocity > 95 ? "X" : velocity < 50 ? "g" : "x";
    // The lowest key comes first and is the only one to keep its octave number. The minus sign is
    // in the search below because octaves under zero are written with one.
    std::ranges::sort(keys);
    std::string text = midi_note_name(keys.front());
    for (std::size_t i = 1; i < keys.size(); ++i) {
        const std::string name = midi_note_name(keys[i]);
        text += name.substr(0, name.find_first_of("-0123456789"));
    }
    return text;
}

std::string chord_name(const BandChord& chord) {
    constexpr std::string_view names[] = {"C", "Db", "D", "Eb", "E", "F", "F#", "G", "Ab", "A", "Bb", "B"};
    std::string text = fmt::format("{}{}", names[chord.root], chord_suffix(chord.quality));
    if (chord.bass) text += fmt::format("/{}", names[*chord.bass]);
    return text;
}

} // namespace

std::string sheet(const BandRequest& request, std::size_t most_bars) {
    const auto plan = plan_band(request);
    if (!plan) return plan.error().text() + "\n";
    const Ensemble ensemble = arrange_band(*plan);
    const Voices voices = voices_of(*plan, ensemble);
    std::string text;
    // Kept outside the loop over blocks, so that the first column of a block takes in what began
    // after the last column of the block before.
    u64 shown_until = 0;
    for (std::size_t first = 0; first < std::min(most_bars, plan->bars.size()); first += bars_a_line) {
        std::map<std::pair<int, std::string>, std::string> lines;
        // The 16 blanks stand above the voice names, which are padded to 16 below; width starts
        // from the same number.
        std::string chords(16, ' ');
        std::size_t width = 16;
        for (std::size_t i = first; i < std::min(first + bars_a_line, plan->bars.size()); ++i)
            for (const PlanBeat& beat : plan->bars[i].beats) {
                const bool new_bar = beat.tick == plan->bars[i].start;
                const std::size_t chord = plan->chords.empty() ? 0 : plan->chord_at(beat.tick);
                // Pads up to where this beat begins in the lines below. The larger of the two
                // sizes keeps a long chord name from being cut off.
                chords.resize(std::max(width, chords.size()), ' ');
                // A chord is named where it begins, and the one in force is named again at the
                // start of a block.
                if (!plan->chords.empty() &&
                    (plan->chords[chord].tick == beat.tick || (i == first && new_bar)))
                    chords += " " + chord_name(plan->chords[chord]);
                const std::size_t columns = columns_for(beat, voices);
                for (std::size_t column = 0; column < columns; ++column) {
                    // Swung and late steps belong to the column that they lie next to.
                    const u64 start = shown_until;
                    // The column ends halfway to the next one. With two columns in a beat of 480
                    // from tick 0 the ends are 120 and 360, so a note at 470 falls to the first
                    // column of the next beat.
                    shown_until = beat.tick + (2 * column + 1) * beat.length / columns / 2 + (columns == 1);
                    std::size_t widest = 1;
                    // All cells are made before any is printed, because the widest sets the
                    // padding for every voice.
                    std::map<std::pair<int, std::string>, std::string> cells;
                    for (const auto& [name, notes] : voices) {
                        cells[name] = cell(notes, start, shown_until, name.first == 9);
                        widest = std::max(widest, cells[name].size());
                    }
                    for (const auto& [name, shown] : cells)
                        lines[name] += fmt::format("{}{:<{}}",
                                                   column > 0 ? " "
                                                   : new_bar  ? " | "
                                                              : "  ",
                                                   shown, widest);
                    // Has to add up the same separators as the format above: one character between
                    // columns, three at a bar, two at another beat.
                    width += widest + (column > 0 ? 1 : new_bar ? 3 : 2);
                }
            }
        text += chords + "\n";
        // A voice with nothing but rests in this block is left out; a held note is enough to keep
        // it.
        for (const auto& [name, line] : lines)
            if (line.find_first_not_of(" .|") != line.npos)
                text += fmt::format("{:<16}{}\n", name.second, line);
        text += "\n";
    }
    for (const std::string& warning : ensemble.warnings) text += warning + "\n";
    if (ensemble.thinned > 0) text += fmt::format("{} strokes found no room\n", ensemble.thinned);
    return text;
}

} // namespace zorv::bandcheck
