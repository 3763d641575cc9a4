#pragma once
// The band's notes while it is being worked out. Lanes write them, then each pass of render.cpp changes them.

#include "band/plan.hpp"
#include "band/render.hpp"

namespace zorv::band {

/// What struck a note. Notes of one group at one tick are one stroke: they stay or go together.
/// Lanes count from 1; these are not of a lane:
namespace groups {
constexpr u64 crash = 900, fill = 901, anchor = 902, click = 903;
}

struct BandNote {
    u64 group{};
    u64 channel_index{};
    u64 tick{}, duration{};
    f64 offset_ms{}; // on purpose, as within a strum
    f32 velocity{};
    f32 weight{}; // the heavier notes stay when a bar is too full
    u8 key{};
};

struct Ensemble {
    const BandPlan& plan;
    std::vector<BandChannel> channels;
    std::vector<BandNote> notes;
    std::vector<std::string> warnings;
    u64 thinned = 0; // strokes that found no room in their bar

    /// The channel that plays this lane: made when there is none yet.
    u64 channel_for_lane(const Lane& lane);
    std::optional<u64> drum_channel() const;
    bool is_drum(const BandNote& note) const {
        return channels[note.channel_index].family == ChannelFamily::Drums;
    }
};

/// One stroke of a lane's pattern, or one stretch that a lane without pattern holds.
struct LaneHit {
    u64 start{}, length{};
    u64 bar{}, beat{}; // indices in the plan and in the bar
    char symbol = 'x';
    bool on_beat = true;
};

/// With only the keys on which a band uses it so: a bass stays low, and who accompanies leaves what is below
/// to the bass, and the top octave to melodies.
BandInstrument as_used(BandInstrument instrument, LaneKind kind, Register reg = {});

/// What a lane has to play, and where it writes its notes.
struct LanePart {
    Ensemble& ensemble;
    const BandPlan& plan;
    const Lane& lane;
    u64 groove{}, index{}; // of the lane in the style
    u64 ordinal{};         // over all grooves, from 1
    u64 channel_index{};
    std::vector<LaneHit> hits;

    BandInstrument instrument() const { return as_used(*lane.instrument, lane.kind, lane.reg); }
    std::span<const KeyRange> kept_free(std::size_t chord) const { return plan.kept_free[chord]; }
    const PlanBeat& beat_of(const LaneHit& hit) const { return plan.bars[hit.bar].beats[hit.beat]; }

    /// Velocity as if the lane's volume were 1.
    void add(u64 tick, u64 duration, int key, f32 velocity, f32 weight, f64 offset_ms = 0) const;
};

/// Everything that the band plays, before it is given a human touch.
Ensemble arrange_band(const BandPlan& plan);

/// Folds a key by octaves into what the instrument plays.
int fold(int key, const BandInstrument& instrument);

} // namespace zorv::band
