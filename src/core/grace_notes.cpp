#include "core/grace_notes.hpp"

#include "base/numbers.hpp"

#include <algorithm>

namespace zorv {
namespace {

constexpr f64 shortest_ms = 40; // what is much closer counts as one chord

using Onset = std::pair<u64, u64>; // track and tick

std::vector<Onset> onsets_of_other_notes(const SongScore& score) {
    std::vector<Onset> onsets;
    for (const NoteEvent& note : score.notes)
        if (note.duration_ticks > 0) onsets.emplace_back(note.track_idx, note.start_tick);
    std::ranges::sort(onsets);
    return onsets;
}

} // namespace

void GraceNotes::add(const NoteEvent& note, std::size_t place, std::string_view voice, bool joins) {
    auto& turns = turns_[{note.track_idx, voice, note.start_tick}];
    if (turns.empty() || !joins) turns.emplace_back();
    turns.back().push_back(place);
}

void GraceNotes::put_before_beats(SongScore& score) const {
    if (turns_.empty()) return;
    const TempoMap map = make_tempo_map(score.ppqn, score.tempo_map.tempos, {}, {});
    const auto onsets = onsets_of_other_notes(score);
    for (const auto& [beat, turns] : turns_) {
        // An eighth of a quarter note each, or less if the note before would be reached.
        const auto next = std::ranges::lower_bound(onsets, Onset(beat.track, beat.tick));
        const bool has_note_before = next != onsets.begin() && next[-1].first == beat.track;
        const u64 room = beat.tick - (has_note_before ? next[-1].second : 0);
        const f64 ticks_per_ms = map.bpm_at_tick(beat.tick) / 60'000 * score.ppqn;
        const u64 length = std::max(std::min<u64>(score.ppqn / 8, room / (turns.size() + 1)),
                                    saturate<u64>(std::ceil(shortest_ms * ticks_per_ms)));

        u64 turns_left = turns.size();
        for (const Turn& turn : turns) {
            const u64 start = beat.tick - std::min(multiply_saturating(length, turns_left--), beat.tick);
            for (const std::size_t place : turn) {
                NoteEvent& note = score.notes[place];
                // One that is tied to its main note lasts as long as that.
                const u64 end =
                    note.duration_ticks > 0 ? end_tick(note) : std::min(start + length, beat.tick);
                note.start_tick = start;
                note.duration_ticks = end - start;
            }
        }
    }
}

} // namespace zorv
