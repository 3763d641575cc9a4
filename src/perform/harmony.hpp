#pragma once
// The chords of a piece, found from its notes alone.

#include "band/request.hpp"
#include "core/score.hpp"
#include "curriculum/backing.hpp"

#include <span>

namespace zorv {

/// The shortest stretch that may have a chord of its own.
struct ChordSlot {
    u64 start{};
    bool begins_bar{};
};

struct HarmonySearch {
    std::vector<ChordSlot> slots;
    u64 end{};             // of the last slot
    f64 cost_within_bar{}; // of a change of chord there
    bool sevenths{};       // major and minor sevenths may be heard in it
    bool blues{};          // the first, the fourth and the fifth chord have theirs, heard or not
};

struct Harmony {
    std::vector<PlanChord> chords; // changes only
    f64 covered{}, clashing{};     // shares of the notes that are tones of their chord, or beside one
    band::BandKey key;
};

/// When the last note begins.
u64 last_onset(const SongScore& score);

/// Slots are in order of time, the first at or before the first note that counts.
Harmony find_harmony(const SongScore& score, const HarmonySearch& search);

} // namespace zorv
