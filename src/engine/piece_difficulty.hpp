#pragma once
// How hard a piece is to play, on the scale of the learners' ratings, and what it sounds like. Composed
// pieces are aimed with it, rivals are chosen by it, and a finished wave tells the learner's level through
// it. `SongScore::difficulty` is another measure: the one that shelves and match records show.

#include "core/score.hpp"

#include <span>

namespace zorv {

/// What the learner has to do in a piece. Refers to the score, which must outlive it.
struct PlayedPart {
    using Notes = std::vector<const NoteEvent*>;

    explicit PlayedPart(const SongScore& score);

    const SongScore& score;
    u32 bar_ticks = 1; // by the first time signature, as everything here
    Notes notes;       // by tick, then pitch
    /// The tune: in each bar that of the left hand where the other has nothing to say, else the other's;
    /// of notes struck together the highest.
    Notes lead;
};

/// Calls `use(std::span<const NoteEvent* const>)` for the notes struck together, in order.
void for_each_chord(std::span<const NoteEvent* const> notes, auto use) {
    for (std::size_t i = 0, end; i < notes.size(); i = end) {
        for (end = i + 1; end < notes.size() && notes[end]->start_tick == notes[i]->start_tick;) ++end;
        use(notes.subspan(i, end - i));
    }
}

/// Both from 800 to 2200.
struct PieceDifficulty {
    f64 pitch{}; // notes and technique
    f64 rhythm{};
};
PieceDifficulty piece_difficulty(const PlayedPart& part);
inline PieceDifficulty piece_difficulty(const SongScore& score) {
    return piece_difficulty(PlayedPart(score));
}

/// Hashes below 2^53 of the whole piece and of its first two bars; the key does not matter. Two pieces that
/// share one sound alike.
std::vector<u64> motif_fingerprints(const PlayedPart& part);
inline std::vector<u64> motif_fingerprints(const SongScore& score) {
    return motif_fingerprints(PlayedPart(score));
}

} // namespace zorv
