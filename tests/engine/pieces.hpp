#pragma once
// Small scores for the tests of the engine.

#include "core/score.hpp"
#include "printed.hpp"

#include <algorithm>
#include <random>

namespace zorv::test {

struct Note {
    f64 time_ms{};
    int pitch{};
    f64 duration_ms = 200;
    Hand hand = Hand::Right;
    u8 channel = 0;
};

/// At 120 beats a minute in 4/4: a tick is a millisecond, a bar 2,000.
inline SongScore piece(std::vector<Note> notes, InstrumentKind instrument = InstrumentKind::Piano) {
    SongScore score;
    score.instrument = instrument;
    score.ppqn = 500;
    score.tempo_map = make_tempo_map(500, {}, {}, {});
    score.tracks.push_back({.index = 0, .name = "Tune", .note_count = notes.size()});
    std::ranges::stable_sort(notes, {}, &Note::time_ms);
    for (const Note& note : notes) {
        NoteEvent& event = score.notes.emplace_back();
        event.id = static_cast<u32>(score.notes.size() - 1);
        event.pitch_midi = static_cast<u8>(note.pitch);
        event.start_tick = static_cast<u64>(note.time_ms);
        event.duration_ticks = static_cast<u64>(note.duration_ms);
        event.start_ms = note.time_ms;
        event.duration_ms = note.duration_ms;
        event.velocity = 80;
        event.channel = note.channel;
        event.hand = note.hand;
        score.duration_ms = std::max(score.duration_ms, note.time_ms + note.duration_ms);
    }
    score.measures = score.tempo_map.measures(static_cast<u64>(score.duration_ms));
    return score;
}

/// Two hands, chords, held and short notes; on guitar and bass one part. Some accompaniment.
inline SongScore random_piece(u64 seed, u64 onsets = 60) {
    std::mt19937_64 random(seed);
    const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    const auto instrument = static_cast<InstrumentKind>(pick(0, 2));
    const f64 beat_ms = pick(300, 900);
    std::vector<Note> notes;
    f64 time_ms = pick(0, 1) * beat_ms;
    for (u64 i = 0; i < onsets; ++i) {
        const f64 length_ms = beat_ms * pick(1, 4) / 2;
        const Hand hand = instrument != InstrumentKind::Piano ? Hand::Unassigned
                          : pick(0, 2)                        ? Hand::Right
                                                              : Hand::Left;
        const int lowest = hand == Hand::Left ? 40 : 62;
        const int size = instrument == InstrumentKind::Bass ? 1 : std::max(pick(-3, 4), 1);
        for (int n = 0; n < size; ++n)
            notes.push_back({time_ms, lowest + 4 * n + pick(0, 3), length_ms, hand});
        notes.push_back({time_ms, pick(36, 80), beat_ms * pick(1, 8) / 2, Hand::Accompaniment, 2});
        time_ms += length_ms;
    }
    return piece(std::move(notes), instrument);
}

} // namespace zorv::test
