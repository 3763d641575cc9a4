/*
 * Adds crashes where sections begin and fills over the last one or two beats of a bar. The style's
 * kind of fill and the feel of the bar choose a table, a draw chooses the row, and each letter is
 * turned into a drum the band has. While the bars are played in order, new notes and the spans of
 * the fills are only collected. The last step clears the old drum notes from those spans and then
 * adds the new ones, so it has to follow all the bars.
 */
#include "band/fills.hpp"

#include "band/steps.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <array>

namespace zorv::band {

namespace {

/// Two beats, the last of a bar. Letters are drums, see `key_of`.
using Row = std::array<std::string_view, 2>;
using Rows = std::span<const Row>;

// clang-format off
constexpr Row kit_straight[] = {
    {"s..s", "s.hl"}, {"hh.h", "mm.l"}, {"s.hh", "s.ll"}, {"....", "ssss"}, {"k.s.", "k.ss"},
    {"..hh", "mmll"}, {"s.s.", "s.ss"}, {"s.ss", "hhll"}, {"ssss", "h.l."}, {"..ss", "hmll"},
    {"s..s", "..sl"}, {"s.s.", "sshl"}, {"k.ss", "k.ll"},
};
// Three steps to a beat instead of four. The length of a string sets the grid on which its steps
// are placed, and a dot is a rest.
constexpr Row kit_triplet[] = {
    {"hhh", "mll"}, {"..s", "sss"}, {"s.h", "m.l"}, {"sss", "hml"}, {"s.s", "hhl"},
    {"..s", "sml"}, {"shm", "s.l"},
};
constexpr Row jazz_triplet[] = {
    {"h.s", "m.k"}, {"..s", "shl"}, {"s..", "s.s"}, {"s.s", "..k"}, {"sss", "k.s"},
    {"..s", "s.k"}, {"s.k", "sss"},
};
constexpr Row brush_straight[] = {
    {"..t.", "t.bt"}, {"b..t", "t.b."}, {"....", "tttb"}, {"t.tt", "tbtb"}, {"..tt", "b.tt"},
    {"tttt", "b.b."},
};
constexpr Row brush_triplet[] = {
    {"b.t", "tbb"}, {"...", "ttb"}, {"t.t", "ttb"}, {"ttt", "b.t"}, {"..t", "tbt"},
};
// H and L are looked up among the drums that play in the bar, while the small letters depend on
// the style's instruments.
constexpr Row hand_straight[] = {
    {"L..H", "H.LL"}, {"....", "HHHL"}, {"H.L.", "H.HL"}, {"H.HH", "L.HL"}, {"HHHH", "L.L."},
    {"..HH", "HHLL"},
};
constexpr Row hand_triplet[] = {
    {"...", "HHL"}, {"H.L", "H.L"}, {"HHH", "L.H"}, {"L.H", "HHL"}, {"..H", "LHL"},
};
constexpr Row orch_straight[] = {
    {"....", "s.ss"}, {"l...", "ssss"}, {"l.l.", "llll"}, {"....", "lmlm"},
};
constexpr Row orch_triplet[] = {
    {"...", "sss"}, {"l..", "lll"}, {"...", "lml"},
};
/// For one or two drums of any kind.
constexpr Row few_straight[] = {
    {"....", "H.HH"}, {"..H.", "H.L."}, {"L..H", "..H."}, {"H.L.", "H.HL"},
};
constexpr Row few_triplet[] = {
    {"...", "H.H"}, {"..H", "H.L"}, {"H.L", "HHL"},
};
// clang-format on

bool has_triplets(const BandPlan& plan, const PlanBar& bar) {
    // A compound last beat is enough by itself. Otherwise the written swing has to be strong
    // enough and the band must not be playing evenly.
    return bar.beats.back().compound || (plan.written.sw8 >= least_swing && !plays_evenly(plan));
}

Rows rows_for(const BandPlan& plan, const PlanBar& bar) {
    const bool triplets = has_triplets(plan, bar);
    switch (plan.style.fill) {
    case FillKind::Kit: return triplets ? Rows(kit_triplet) : kit_straight;
    // Jazz asks only about even playing, so it takes triplet rows even where has_triplets would
    // say no.
    case FillKind::Jazz: return plays_evenly(plan) ? Rows(kit_straight) : jazz_triplet;
    case FillKind::Brush: return triplets ? Rows(brush_triplet) : brush_straight;
    case FillKind::Hand: return triplets ? Rows(hand_triplet) : hand_straight;
    case FillKind::Orch: return triplets ? Rows(orch_triplet) : orch_straight;
    // No rows means no fill: the caller returns before it draws or clears anything.
    default: return {};
    }
}

/// Whether the style has an instrument to which this drum belongs.
bool can_sound(const Style& style, u8 key) {
    // A role names its instruments in one string with spaces between them; one name shared with
    // the style is enough.
    return std::ranges::any_of(drum_roles(), [&](const DrumRole& role) {
        return role.key == key &&
               std::ranges::any_of(split(role.instruments, ' '), [&](std::string_view name) {
                   return std::ranges::find(style.instruments, name) != style.instruments.end();
               });
    });
}

/// The key of a letter of the tables, if the band has such a drum. `H` and `L` are the higher and the lower
/// hand drum of the bar.
std::optional<u8> key_of(char letter, const Style& style, std::span<const Lane* const> lanes) {
    constexpr std::pair<char, u8> drums[] = {{'s', 38}, {'k', 36}, {'h', 48}, {'m', 45},
                                             {'l', 41}, {'c', 42}, {'t', 27}, {'b', 28}};
    // The order is the preference: the first key that a lane of the bar plays is taken. With lanes
    // on 62 and 64, H gives 62 and L gives 64.
    constexpr u8 high[] = {85, 62, 33, 54, 37}, low[] = {84, 63, 64, 32, 41};
    for (const auto& [name, key] : drums)
        if (name == letter && can_sound(style, key)) return key;
    if (letter != 'H' && letter != 'L') return {};
    for (const u8 key : letter == 'H' ? high : low)
        if (std::ranges::any_of(lanes, [&](const Lane* lane) { return lane->drum_key == key; })) return key;
    return {};
}

/// The higher or the lower of the bar's drums, whatever they are.
std::optional<u8> own_drum(char letter, std::span<const Lane* const> lanes) {
    // Searched from high to low. H stops at the first match, while L runs on and keeps the last
    // one, the lowest. Lanes on 42 and 36 give 42 for H and 36 for L; a single drum serves for
    // both.
    constexpr u8 from_high[] = {76, 75, 54, 70, 56, 42, 85, 86, 62, 33, 39, 37, 27, 28, 29,
                                38, 40, 48, 45, 63, 77, 64, 41, 84, 32, 36, 34, 35, 31};
    std::optional<u8> found;
    for (const u8 key : from_high)
        if (std::ranges::any_of(lanes, [&](const Lane* lane) { return lane->drum_key == key; })) {
            found = key;
            if (letter == 'H') break;
        }
    return letter == '.' ? std::nullopt : found;
}

bool has_player_note(const BandRequest& request, u64 from, u64 until) {
    // The binary search needs the player's notes sorted by tick. A note exactly at the end does
    // not count.
    const auto note = std::ranges::lower_bound(request.player_notes, from, {}, &PlayerNote::tick);
    return note != request.player_notes.end() && note->tick < until;
}

// Works on one ensemble, which must outlive it. What it adds stays apart until the end, so a fill
// in one bar does not change what is decided for the next.
class Drummer {
public:
    explicit Drummer(Ensemble& ensemble) : ensemble_(ensemble), plan_(ensemble.plan) {}

    void play(std::size_t index, u64 channel) {
        const PlanBar& bar = plan_.bars[index];
        auto lanes = active_lanes(plan_, bar);
        // A bar where only other instruments play gets neither a crash nor a fill.
        std::erase_if(lanes, [](const Lane* lane) { return lane->kind != LaneKind::Drum; });
        if (lanes.empty()) return;
        // The first bar of the piece gets no crash, though it too may begin a section.
        if (index > 0 && bar.section_start && plan_.style.crash && bar.density > 2)
            added_.push_back({groups::crash, channel, bar.start, bar.beats.front().length, 0, 84, 3.5, 49});
        if (wants_fill(index)) fill(index, channel, lanes);
    }

    /// A fill takes the place of what the drums would play, but for the feet.
    void finish() {
        constexpr u8 feet[] = {34, 35, 36, 44};
        std::erase_if(ensemble_.notes, [&](const BandNote& note) {
            // Each span lies in its own bar and they are stored in order, so only the last one
            // that starts at or before the note can hold it.
            const auto after = std::ranges::upper_bound(fills_, note.tick, {}, &Span::start);
            return after != fills_.begin() && note.tick < (after - 1)->end && ensemble_.is_drum(note) &&
                   std::ranges::find(feet, note.key) == std::end(feet);
        });
        // Added after the clearing, or the fills would be erased along with the notes they
        // replace.
        ensemble_.notes.insert(ensemble_.notes.end(), added_.begin(), added_.end());
    }

private:
    struct Span {
        u64 start{}, end{};
    };

    bool wants_fill(std::size_t index) const {
        const PlanBar& bar = plan_.bars[index];
        // The fill reads the last two beats of the bar, so a bar with fewer must be turned away
        // here.
        if (bar.ending || bar.stop || bar.density <= 1 || bar.beats.size() < 2) return false;
        // Beyond the planned fills, a seeded request may get one in every fourth bar of a section,
        // at higher densities and when the draw falls below 0.4.
        return bar.fill || (plan_.request.seed != 0 && bar.density > 2 && bar.bar_in_section % 4 == 3 &&
                            plan_.chance(Draw::ExtraFill, index) < 0.4);
    }

    void fill(std::size_t index, u64 channel, std::span<const Lane* const> lanes) {
        const PlanBar& bar = plan_.bars[index];
        Rows rows = rows_for(plan_, bar);
        if (rows.empty()) return;
        // Without the drums of its kind a band plays on those that it has.
        const bool has_drums = std::ranges::any_of(rows, [&](const Row& row) {
            return std::ranges::any_of(
                row[1], [&](char letter) { return key_of(letter, plan_.style, lanes).has_value(); });
        });
        if (!has_drums) rows = has_triplets(plan_, bar) ? Rows(few_triplet) : few_straight;
        const Row& row = rows[plan_.chance.pick(rows.size(), Draw::FillRow, index)];

        // Two beats only where a phrase ends and the learner leaves them free.
        const std::size_t beats = bar.beats.size();
        // The learner's note may come slightly early and still count. With 480 ticks to the
        // quarter and a beat at 960, the search starts at 961 - 60 = 901. The inner minimum keeps
        // the unsigned subtraction from wrapping near tick 0.
        const u64 earliest = bar.beats[beats - 2].tick + 1, early = plan_.request.ppqn / 8;
        const bool is_long = beats >= 3 && bar.fill &&
                             !has_player_note(plan_.request, earliest - std::min(early, earliest), bar.end);
        const u64 start = bar.beats[beats - (is_long ? 2 : 1)].tick;

        const std::size_t before = added_.size();
        // A short fill skips the first half of the row, so the second half falls on the last beat
        // either way.
        for (std::size_t i = is_long ? 0 : 1; i < 2; ++i) {
            const PlanBeat& beat = bar.beats[beats - 2 + i];
            // A band that swings keeps to the beats where the learner plays even eighths.
            const std::size_t steps = plays_evenly(plan_) ? 1 : row[i].size();
            for (std::size_t step = 0; step < steps; ++step) {
                const auto key =
                    has_drums ? key_of(row[i][step], plan_.style, lanes) : own_drum(row[i][step], lanes);
                // The grid comes from the full length of the string, even when just its first step
                // is played.
                const auto at = step_in_beat(plan_, beat, row[i].size(), step);
                if (!key || !at) continue;
                // Runs from 0 at the start of the fill towards 1 at the bar line and makes it grow
                // louder. Halfway through, a step off the beat gets 66 + 13 = 79; the first step
                // of a beat gets 8 more.
                const f32 progress = static_cast<f32>(at->start - start) / static_cast<f32>(bar.end - start);
                added_.push_back({groups::fill, channel, at->start, std::max<u64>(beat.length / 4, 1), 0,
                                  66 + 26 * progress + (step == 0 ? 8 : 0), 2.2f, *key});
            }
        }
        // A fill that found no drum or no place leaves no span, or the clearing would silence the
        // groove with nothing to replace it.
        if (added_.size() > before) fills_.push_back({start, bar.end});
    }

    Ensemble& ensemble_;
    const BandPlan& plan_;
    std::vector<BandNote> added_;
    std::vector<Span> fills_; // in order
};

} // namespace

void add_crashes_and_fills(Ensemble& ensemble) {
    const auto channel = ensemble.drum_channel();
    if (!channel) return;
    Drummer drummer(ensemble);
    // Going up through the bars keeps the spans sorted, which the search in finish relies on.
    for (std::size_t i = 0; i < ensemble.plan.bars.size(); ++i) drummer.play(i, *channel);
    drummer.finish();
}

} // namespace zorv::band
