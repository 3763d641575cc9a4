#pragma once
// What score files don't say: which hand plays a note, and where it lies on the neck.

#include "core/score.hpp"

#include <algorithm>
#include <span>
#include <tuple>

namespace zorv {

/// Puts pointers to notes in order and visits what is struck together, each stroke from its lowest note up.
template <class Note, class Visit> void visit_strokes(std::vector<Note*>& notes, u16 ppqn, Visit visit) {
    std::ranges::stable_sort(notes, {},
                             [](const Note* note) { return std::tuple(note->start_tick, note->pitch_midi); });
    const u64 together = ppqn / 16;
    for (auto first = notes.begin(); first != notes.end();) {
        const auto last = std::find_if(first, notes.end(), [&](const Note* note) {
            return note->start_tick - (*first)->start_tick > together;
        });
        std::ranges::stable_sort(first, last, {}, &Note::pitch_midi);
        visit(std::span(first, last));
        first = last;
    }
}

inline constexpr u8 top_fret = 20;

/// Splits a piano score between the hands: first as the learner wishes, then from the music itself.
/// Recomputes the difficulty.
void apply_hand_config(SongScore& score, const HandAssignmentConfig& config);

/// Gives each note the learner plays a string and fret so that the hand moves little and stays low on the
/// neck. Positions that fit their pitch are kept. Call compute_score_difficulty afterwards.
void assign_string_frets(SongScore& score, const GuitarTuning& tuning);

} // namespace zorv
