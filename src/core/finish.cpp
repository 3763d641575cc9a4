/*
 * Completes a score from its notes, controls and tempo map. An imported score first gets a proper
 * map from its raw changes and has its length checked; then it goes the common way. There the
 * order counts: clock times come from the map, the end from the ticks, bars and duration from that
 * end, and the difficulty last, from finished notes and duration.
 */
#include "core/finish.hpp"

#include "base/text.hpp"
#include "core/difficulty.hpp"

#include <algorithm>
#include <tuple>

namespace zorv {

void number_and_time(SongScore& score) {
    const TempoMap& map = score.tempo_map;
    const auto place = [](const NoteEvent& note) {
        return std::tuple(note.start_tick, note.track_idx, note.pitch_midi);
    };
    // Notes with equal places keep the order they came in, so numbering a finished score again
    // gives the same ids.
    if (!std::ranges::is_sorted(score.notes, {}, place)) std::ranges::stable_sort(score.notes, {}, place);
    for (u32 id = 0; NoteEvent & note : score.notes) {
        note.id = id++;
        note.start_ms = map.tick_to_ms(note.start_tick);
        // Taken between two clock times, so a tempo change within the note counts.
        note.duration_ms = std::max(map.tick_to_ms(end_tick(note)) - note.start_ms, 0.0);
    }
    std::ranges::stable_sort(score.controls, {}, &ControlEvent::tick);
    for (ControlEvent& control : score.controls) control.set_time_ms(map.tick_to_ms(control.tick()));
}

u64 score_end(const SongScore& score, ScoreEnd rule) {
    u64 end = 0;
    for (const NoteEvent& note : score.notes) end = std::max(end, end_tick(note));
    if (rule == ScoreEnd::LastNoteOrControl)
        for (const ControlEvent& control : score.controls) end = std::max(end, control.tick());
    return end;
}

void finish_score(SongScore& score, ScoreEnd rule) {
    number_and_time(score);
    const u64 end = score_end(score, rule);
    score.measures = score.tempo_map.measures(end);
    score.duration_ms = score.tempo_map.tick_to_ms(end);
    compute_score_difficulty(score);
}

bool finish_imported_score(SongScore& score, std::string_view fallback_title, ScoreEnd end) {
    TempoMap& raw = score.tempo_map;
    score.tempo_map =
        make_tempo_map(score.ppqn, std::move(raw.tempos), std::move(raw.time_sigs), std::move(raw.key_sigs));
    // Must come before finish_score, which asks the map for the bars up to this end.
    if (!has_sane_length(score.tempo_map, score_end(score, end))) return false;
    if (score.title.empty()) score.title = trim(fallback_title);
    if (score.title.empty()) score.title = "Untitled";
    if (score.tuning.open_midi.empty()) score.tuning = default_tuning(score.instrument);
    finish_score(score, end);
    return true;
}

} // namespace zorv
