#pragma once
// A new piece for one learner: as hard as asked, made of what they have been taught, and worth humming.

#include "core/score.hpp"
#include "curriculum/backing.hpp"
#include "curriculum/notation.hpp"
#include "curriculum/skill_set.hpp"
#include "engine/piece_difficulty.hpp"

#include <span>

namespace zorv {

enum class PracticeStyle : u8 { Folk, Classical, Waltz, Pop, Rock, Blues, Bossa, Baroque };
JSON_ENUM(PracticeStyle, "folk", "classical", "waltz", "pop", "rock", "blues", "bossa", "baroque")
std::string_view label(PracticeStyle style); // "Bossa Nova"

/// What a piece is to train.
enum class WaveFocus : u8 { BalancedFlow, SightReading, RhythmGroove, TransitionsAndChords, WeakSpotRepair };
JSON_ENUM(WaveFocus, "balanced_flow", "sight_reading", "rhythm_groove", "transitions_and_chords",
          "weak_spot_repair")

struct PieceRequest {
    InstrumentKind instrument{};
    GuitarTuning tuning{}; // of the piano, too
    SkillSet skills{};
    PieceDifficulty demand{}; // as the finished piece shall measure
    WaveFocus focus{};
    std::vector<u8> focus_pitches{};            // notes to work in
    std::vector<PracticeStyle> recent_styles{}; // oldest first; the newest are the least likely
    std::optional<PracticeStyle> style{};
    std::optional<u32> bars{};
    f64 tempo_step{}; // 0.12: twice on the way the tempo rises by 12 % of the first
    bool echo{};      // each bar is played to the learner, who plays it back
    u64 seed{};
    /// The same request gives the same piece for ever: duels, ghosts and weekly races compose theirs again.
    /// What the composer learns is for all others.
    bool frozen{};
};

struct ComposedPiece {
    SongScore score{};     // without a title
    BackingSpec backing{}; // what a band has to know
    PracticeStyle style{};
    Key key{};
    std::vector<u8> focus_hits{};    // the focus pitches that come at least twice
    std::vector<u64> fingerprints{}; // `motif_fingerprints` of the score
    u32 unshaped_chords{};           // of a guitar: no shape is known for them
    u32 candidate{};                 // its number among those that were tried
};
std::string key_label(Key key);                 // "Eb minor"
std::string style_in_key(const ComposedPiece&); // "Folk in C major"

/// The best of some candidates. `heard` are fingerprints of what the learner has played, oldest first: a
/// piece like one of these comes only when there is no other, and then the one heard longest ago.
ComposedPiece compose_piece(const PieceRequest& request, std::span<const u64> heard = {});
/// One of its candidates again, whatever has been heard since.
ComposedPiece compose_candidate(const PieceRequest& request, u32 candidate);

} // namespace zorv
