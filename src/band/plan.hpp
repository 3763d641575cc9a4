#pragma once
// What the band knows before it plays: the bars, which groove plays in each and how full, the harmony, and
// where the learner's notes lie.

#include "band/chance.hpp"
#include "band/request.hpp"
#include "band/style.hpp"

#include <bitset>

namespace zorv::band {

struct PlanBeat {
    u64 tick{}, length{};
    bool compound{}; // three units, as a dotted quarter in 6/8
};

struct PlanBar {
    u64 start{}, end{};
    std::vector<PlanBeat> beats;

    u64 groove{};         // of the style
    u64 section{};        // without sections: every eight bars are one
    u64 bar_in_section{}; // without sections: in the piece
    SectionKind kind = SectionKind::B;
    u8 density{}; // lanes that ask for more are silent
    f32 level_db{};
    bool section_start{}, fill{}; // the first and the last bar of a phrase
    bool stop{};                  // one stroke, then silence
    bool ending{};                // the last bar: the style's ending

    u64 length() const { return end - start; }
};

struct BandPlan {
    const BandRequest& request;
    const Style& written; // as in the catalogue
    Style style;          // with the kit and the instruments of this take
    std::vector<PlanBar> bars;
    std::vector<BandChord> chords;                    // changes only
    std::vector<std::vector<KeyRange>> player_ranges; // where the learner plays during each chord
    std::vector<std::vector<KeyRange>> kept_free;     // and where the band leaves room, if it can
    std::vector<PlayerNote> long_notes;               // of the learner, against which a chord would rub
    std::vector<std::bitset<128>> taken_keys;         // which a chord would leave out, see TakenKeys
    BandKey key;
    u8 density{};
    Chance chance;

    /// The last chord at or before the tick, else the first.
    std::size_t chord_at(u64 tick) const;
    /// Where the next chord begins, or the score ends.
    u64 chord_end(std::size_t chord) const;
    /// The last bar that starts at or before the tick, if any.
    const PlanBar* bar_at(u64 tick) const;
};

BandResult<BandPlan> plan_band(const BandRequest& request);

/// The beats of a full bar; their ticks count from its start.
std::vector<PlanBeat> beats_of_bar(u32 ppqn, const BandMetre& metre);
BandKey estimate_key(std::span<const BandChord> chords);

} // namespace zorv::band
