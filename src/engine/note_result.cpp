/*
 * Decides which notes of a score the learner plays, puts them in order and groups them into steps.
 * notes_to_play walks the sorted notes, asks is_to_play about each one, and that in turn relies on
 * hand_of. Grading by offset stands apart from this and needs no score.
 */
#include "engine/note_result.hpp"

#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace zorv {

namespace {

constexpr u8 middle_c = 60;

} // namespace

NoteGrade grade_of(f64 offset_ms) {
    const f64 distance = std::abs(offset_ms);
    if (distance <= rules::perfect_ms) return NoteGrade::Perfect;
    if (distance <= rules::good_ms) return NoteGrade::Good;
    // An offset that is not finite fails both comparisons above and counts as late, even minus
    // infinity.
    return std::isfinite(offset_ms) && offset_ms < 0 ? NoteGrade::Early : NoteGrade::Late;
}

Hand hand_of(const SongScore& score, const NoteEvent& note) {
    Hand hand = note.hand;
    // A track index out of range is skipped, which leaves the choice to the pitch.
    if (hand == Hand::Unassigned && note.track_idx < score.tracks.size())
        hand = score.tracks[note.track_idx].default_hand;
    if (hand != Hand::Unassigned) return hand;
    return note.pitch_midi >= middle_c ? Hand::Right : Hand::Left;
}

bool is_to_play(const SongScore& score, const NoteEvent& note, HandFilter hands) {
    if (!is_played(note)) return false;
    if (note.track_idx < score.tracks.size() && score.tracks[note.track_idx].is_percussion) return false;
    const Hand hand = hand_of(score, note);
    if (hand == Hand::Accompaniment) return false;
    return hands == HandFilter::Both || hand == (hands == HandFilter::RightOnly ? Hand::Right : Hand::Left);
}

std::vector<const NoteEvent*> notes_in_time(const SongScore& score) {
    std::vector<const NoteEvent*> notes;
    notes.reserve(score.notes.size());
    for (const NoteEvent& note : score.notes) notes.push_back(&note);
    std::ranges::sort(notes, {}, [](const NoteEvent* note) {
        // The address comes last, so even notes with equal time, pitch and id have one definite
        // order. The pointers lead into score.notes and hold only while that vector is unchanged.
        return std::tuple(note->start_ms, note->pitch_midi, note->id, note);
    });
    return notes;
}

std::vector<NoteResult> notes_to_play(const SongScore& score, HandFilter hands) {
    std::vector<NoteResult> results;
    f64 step_ms = 0;
    for (const NoteEvent* note : notes_in_time(score)) {
        if (!is_to_play(score, *note, hands)) continue;
        u32 step = results.empty() ? 0 : results.back().step;
        // The width is measured from the first note of the step, not from the previous note, so a
        // run of close notes cannot stretch one step on and on. Steps count from 1.
        if (results.empty() || note->start_ms > step_ms + rules::chord_width_ms) {
            step_ms = note->start_ms;
            ++step;
        }
        NoteResult& result = results.emplace_back();
        result.step = step;
        result.time_ms = note->start_ms;
        result.duration_ms = note->duration_ms;
        result.note_id = note->id;
        result.pitch = note->pitch_midi;
        result.velocity = note->velocity;
    }
    return results;
}

} // namespace zorv
