#pragma once
// One note that the learner has to play, and how it went. Summary, points, duels and the learner's model are
// all computed from a list of these.

#include "base/enum_table.hpp"
#include "core/score.hpp"
#include "engine/session_config.hpp"

namespace zorv {

enum class NoteGrade : u8 { Pending, Perfect, Good, Early, Late, Missed };
JSON_ENUM(NoteGrade, "pending", "perfect", "good", "early", "late", "missed")

struct NoteResult {
    std::optional<f64> offset_ms{};      // played minus written time
    std::optional<f64> played_at_ms{};   // times are score time
    std::optional<f64> released_at_ms{}; // when the sound ended: key up and pedal up
    f64 time_ms{};
    f64 duration_ms{};
    u32 note_id{};        // NoteEvent::id
    u32 step{};           // notes of the same step are to be struck together
    u32 wrong_attempts{}; // wrong notes played while this one was waited for
    u32 combo_at_hit{};
    NoteGrade grade = NoteGrade::Pending;
    u8 pitch{};
    u8 velocity{};     // written
    u8 hit_velocity{}; // played
    bool key_released{};
};

constexpr bool is_hit(NoteGrade grade) { return grade != NoteGrade::Pending && grade != NoteGrade::Missed; }

/// What a note of this grade adds to the accuracy, from 0 to 1.
constexpr f64 accuracy_weight(NoteGrade grade) {
    constexpr EnumTable<NoteGrade, f64> weights{{0, 1.0, 0.9, 0.75, 0.75, 0}};
    return weights[grade];
}

NoteGrade grade_of(f64 offset_ms);

/// The hand that a note is for: of its own, of its track, or by its height.
Hand hand_of(const SongScore& score, const NoteEvent& note);

/// Whether the learner plays this note with these hands. The only place that decides it: everything that
/// names or counts a session's notes relies on the same answer.
bool is_to_play(const SongScore& score, const NoteEvent& note, HandFilter hands);

/// All notes by time, then pitch: the order in which a session goes through them.
std::vector<const NoteEvent*> notes_in_time(const SongScore& score);

/// The notes that the learner plays, in that order, not yet graded.
std::vector<NoteResult> notes_to_play(const SongScore& score, HandFilter hands);

} // namespace zorv
