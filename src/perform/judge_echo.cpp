/*
 * Grades a played answer against the notes wanted of it. judge_echo gathers both into an Answer
 * and leaves early when no notes are wanted, since judge_chords divides by their number. Notes
 * that lie close together go to judge_chords, which counts the results each note already holds.
 * Others go to judge_melody, which compares the order of pitches and, in a timed answer, their
 * times too.
 */
#include "perform/judge_echo.hpp"

#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

constexpr f64 chord_ms = 30;     // answer notes closer than this are a chord
constexpr std::size_t spare = 2; // notes too many are forgiven, but no forearm

struct Answer {
    std::vector<const NoteResult*> notes;
    std::vector<Onset> played;
    f64 window_ms{};
    bool timed{};
    bool strings{};
};

EchoResult missed(MarkHint hint, f64 ratio = 0) { return {.hint = hint, .ratio = ratio}; }

EchoResult right(bool whole, f64 ratio) {
    if (whole) return {MarkState::Ok, {}, ratio, true, true};
    return {MarkState::Close, MarkHint::Slip, ratio, true, true};
}

// One close pair is enough to have the whole answer judged as chords. A single note has no pair
// and counts as melody.
bool is_chord(const std::vector<const NoteResult*>& notes) {
    return std::ranges::adjacent_find(notes, [](const NoteResult* one, const NoteResult* next) {
               return next->time_ms - one->time_ms < chord_ms;
           }) != notes.end();
}

/// For right notes at the wrong time. None when the notes were wrong.
std::optional<MarkHint> why_late(const Answer& answer) {
    std::size_t found = 0, late = 0;
    for (const NoteResult* note : answer.notes) {
        const auto match = std::ranges::find_if(answer.played, [&](const Onset& onset) {
            return onset.pitch == note->pitch && onset.time_ms > note->time_ms - rules::match_window_ms &&
                   onset.time_ms < note->time_ms + 2.5 * answer.window_ms;
        });
        if (match == answer.played.end()) continue;
        ++found;
        late += match->time_ms - note->time_ms > answer.window_ms;
    }
    // Of four notes three must be found: 12 is not below 12, but 8 is.
    if (4 * found < 3 * answer.notes.size()) return {};
    // With half of them late it counts as a late start: two of four gives 4 < 4, which is false.
    return 2 * late < found ? MarkHint::OffBeat : MarkHint::StartedLate;
}

EchoResult judge_chords(const Answer& answer) {
    const std::size_t count = answer.notes.size();
    const auto is_right = [&](const NoteResult* note) {
        return is_clean(*note) &&
               (!answer.timed || (note->offset_ms && std::abs(*note->offset_ms) <= answer.window_ms));
    };
    const std::size_t hits = std::ranges::count_if(answer.notes, is_right);
    const f64 ratio = static_cast<f64>(hits) / count;
    // This comes before the hits are weighed, or pressing a great many keys would pass. Strings
    // are exempt.
    if (!answer.strings && answer.played.size() > count + spare) return missed(MarkHint::WrongNote);
    if (4 * hits >= 3 * count) return right(hits == count, ratio);
    return missed((answer.timed ? why_late(answer) : std::nullopt).value_or(MarkHint::WrongNote), ratio);
}

/// How many notes were played in the right order, with others between them.
std::size_t common_notes(const Answer& answer, bool timed) {
    std::span wanted(answer.notes);
    std::span played(answer.played);
    const auto is_same = [&](const NoteResult* note, const Onset& onset) {
        return onset.pitch == note->pitch &&
               (!timed || std::abs(onset.time_ms - note->time_ms) <= answer.window_ms);
    };
    std::size_t common = 0; // most answers are right from the start
    // Pairing two equal fronts never lowers the count, so the table below is needed only from the
    // first difference on.
    for (; !wanted.empty() && !played.empty() && is_same(wanted.front(), played.front()); ++common) {
        wanted = wanted.subspan(1);
        played = played.subspan(1);
    }
    if (wanted.empty() || played.empty()) return common;
    // row[j] counts the pairs between the wanted notes so far and the first j played. For C E G
    // against C D G the loop above takes C, the table finds G, and the sum is 2.
    std::vector<std::size_t> row(played.size() + 1), above;
    for (const NoteResult* note : wanted) {
        above = row;
        for (std::size_t i = 0; i < played.size(); ++i)
            row[i + 1] = is_same(note, played[i]) ? above[i] + 1 : std::max(row[i], above[i + 1]);
    }
    return common + row.back();
}

/// Both have as many notes.
bool has_same_contour(const Answer& answer) {
    // Only up, level or down matters, not how far. A single note has no step, so its contour
    // agrees with any other.
    const auto step = [](int from, int to) { return (to > from) - (to < from); };
    for (std::size_t i = 1; i < answer.notes.size(); ++i)
        if (step(answer.notes[i - 1]->pitch, answer.notes[i]->pitch) !=
            step(answer.played[i - 1].pitch, answer.played[i].pitch))
            return false;
    return true;
}

EchoResult judge_melody(Answer answer) {
    const std::size_t count = answer.notes.size();
    if (answer.played.size() > count + spare) answer.played.resize(count + spare);
    const std::size_t played = answer.played.size(), most = std::max(count, played);
    if (played == 0) return missed(MarkHint::NothingPlayed);
    const std::size_t common = common_notes(answer, answer.timed);
    const f64 ratio = static_cast<f64>(common) / most;
    // One note left out or added is forgiven from four notes on: 5 wanted and 4 of them played in
    // order gives common 4, most 5. With equal numbers a miss is a wrong note, not a slip.
    const bool one_off = common + 1 == most && count > 3 && played != count;
    if (common == most || one_off) return right(common == most, ratio);

    // Counting again without times tells right notes at the wrong time from wrong notes.
    if (answer.timed && 4 * common_notes(answer, false) >= 3 * count) {
        const bool late = answer.played.front().time_ms > answer.notes.front()->time_ms + answer.window_ms;
        return missed(late ? MarkHint::StartedLate : MarkHint::OffBeat, ratio);
    }
    if (played == count && has_same_contour(answer))
        return {MarkState::Close, MarkHint::WrongNote, ratio, false, true};
    return missed(MarkHint::WrongShape, ratio);
}

} // namespace

EchoResult judge_echo(const ActivityPlan& plan, const Take& take, const Echo& echo) {
    // The window is converted by the take's tempo because it is compared with the times of the
    // notes. A take that waits is not judged on time.
    Answer answer{.notes = {},
                  .played = take.played_for(echo.answer),
                  .window_ms = take.tempo.in_score(plan.rules.window()),
                  .timed = plan.rules.timed && !take.waits,
                  .strings = take.strings};
    for (const NoteResult& note : take.notes_in(echo.answer))
        if (std::ranges::find(echo.answer_note_ids, note.note_id) != echo.answer_note_ids.end())
            answer.notes.push_back(&note);
    if (answer.notes.empty()) return missed(MarkHint::NothingPlayed);
    return is_chord(answer.notes) ? judge_chords(answer) : judge_melody(std::move(answer));
}

} // namespace zorv
