#include "curriculum/score_builder.hpp"

#include "base/numbers.hpp"
#include "core/finish.hpp"

#include <algorithm>
#include <stdexcept>

namespace zorv {

namespace {

constexpr u64 beat = ticks_per_quarter, eighth = beat / 2, triplet = beat / 3;

enum Drum : u8 { kick = 36, snare = 38, hat = 42, ride = 51, block = 76 };

u32 us_per_quarter(f64 bpm) { return round_to<u32>(60'000'000 / bpm); }

template <class Event> void put_at(std::vector<Event>& events, Event event) {
    std::erase_if(events, [&](const Event& other) { return other.tick == event.tick; });
    events.push_back(event);
}

u8 open_string(const GuitarTuning& tuning, u8 string) {
    const auto open = open_midi_for_string(tuning, string);
    if (!open) throw std::logic_error("valid guitar string 1..=6"); // only built-in music comes here
    return *open;
}

} // namespace

/// One stroke of a drum pattern.
struct ScoreBuilder::Hit {
    u64 tick;
    u8 drum;
    int softer; // than the pattern's velocity
    u64 length = eighth;
};

ScoreBuilder::ScoreBuilder(std::string title, std::string composer, InstrumentKind instrument, f64 bpm,
                           Metre metre, Key key) {
    score.title = std::move(title);
    score.composer = std::move(composer);
    score.instrument = instrument;
    score.ppqn = ticks_per_quarter;
    score.tuning = default_tuning(InstrumentKind::Guitar);
    set_tempo(0, std::max(bpm, 20.0));
    set_metre(0, {std::max<u8>(metre.numerator, 1), std::max<u8>(metre.denominator, 1)});
    set_key(0, key);
}

void ScoreBuilder::set_tempo(u64 tick, f64 bpm) {
    put_at(score.tempo_map.tempos, {tick, us_per_quarter(bpm), 0});
}

void ScoreBuilder::set_metre(u64 tick, Metre metre) {
    put_at(score.tempo_map.time_sigs, {tick, metre.numerator, metre.denominator});
}

void ScoreBuilder::set_key(u64 tick, Key key) {
    put_at(score.tempo_map.key_sigs, {tick, key.fifths, key.minor});
}

u64 ScoreBuilder::add_track(std::string name, u8 channel, u8 program, Hand hand) {
    const u64 index = score.tracks.size();
    score.tracks.push_back({index, std::move(name), channel, program, false, hand, 0});
    if (program != 0) score.controls.push_back(ProgramChange{0, 0, channel, program});
    return index;
}

u64 ScoreBuilder::add_drum_track(std::string name) {
    const u64 track = add_track(std::move(name), percussion_channel, 0, Hand::Accompaniment);
    score.tracks.back().is_percussion = true;
    return track;
}

NoteEvent& ScoreBuilder::add_note(u64 track, u8 key, u64 start, u64 duration, int velocity, Hand hand) {
    TrackInfo& info = score.tracks.at(track);
    ++info.note_count;
    NoteEvent& note = score.notes.emplace_back();
    note.pitch_midi = key;
    note.start_tick = start;
    note.duration_ticks = duration;
    note.velocity = static_cast<u8>(std::clamp(velocity, 1, 127));
    note.channel = info.channel;
    note.track_idx = track;
    note.hand = hand;
    return note;
}

void ScoreBuilder::add_pedal(u64 tick, u64 length, u8 channel) {
    constexpr u64 lift = 30;
    score.controls.push_back(SustainPedal{tick, 0, channel, 127, true});
    score.controls.push_back(SustainPedal{tick + std::max(length, lift) - lift, 0, channel, 0, false});
}

u64 ScoreBuilder::add_piano_steps(u64 track, Hand hand, u64 start, const std::vector<Step>& steps,
                                  int velocity, std::optional<std::string> dynamic) {
    for (const auto& [notes, duration] : steps) {
        for (const auto& [key, finger] : notes) {
            NoteEvent& note = add_note(track, key, start, duration, velocity, hand);
            note.finger = finger;
            note.dynamic_marking = std::exchange(dynamic, {});
        }
        dynamic.reset();
        start += duration;
    }
    return start;
}

u64 ScoreBuilder::add_guitar_steps(u64 track, Hand hand, u64 start, const std::vector<Step>& steps,
                                   int velocity, std::optional<std::string> dynamic) {
    for (const auto& [notes, duration] : steps) {
        for (const auto& [string, fret] : notes) {
            const u8 key = open_string(score.tuning, string) + fret;
            NoteEvent& note = add_note(track, key, start, duration, velocity, hand);
            note.string_num = string;
            note.fret = fret;
            note.dynamic_marking = std::exchange(dynamic, {});
        }
        dynamic.reset();
        start += duration;
    }
    return start;
}

u64 ScoreBuilder::add_chords(u64 track, u64 start, const std::vector<TimedChord>& chords, int velocity) {
    for (const auto& [keys, duration] : chords) {
        for (const u8 key : keys) add_note(track, key, start, duration, velocity, Hand::Accompaniment);
        start += duration;
    }
    return start;
}

void ScoreBuilder::add_hits(u64 track, u64 bar_start, int velocity, std::span<const Hit> hits) {
    for (const Hit& hit : hits)
        add_note(track, hit.drum, bar_start + hit.tick, hit.length, velocity - hit.softer,
                 Hand::Accompaniment);
}

void ScoreBuilder::add_simple_beat(u64 track, u64 bars, u64 beats_per_bar, int velocity) {
    std::vector<Hit> bar;
    for (u64 n = 0; n < beats_per_bar; ++n) {
        if (n == 0) bar.push_back({0, kick, 0});
        if (n == 2 && beats_per_bar == 4) bar.push_back({2 * beat, snare, 6});
        bar.push_back({n * beat, hat, 14});
    }
    for (u64 i = 0; i < bars; ++i) add_hits(track, i * beats_per_bar * beat, velocity, bar);
}

void ScoreBuilder::add_eighth_groove(u64 track, u64 bars, int velocity) {
    static constexpr Hit three[] = {{0, block, 10}, {3 * eighth, block, 10}, {6 * eighth, block, 10}};
    static constexpr Hit two[] = {{2 * eighth, block, 10}, {4 * eighth, block, 10}};
    for (u64 i = 0; i < bars; ++i) {
        const u64 start = i * 4 * beat;
        add_hits(track, start, velocity, i % 2 == 0 ? std::span<const Hit>(three) : two);
        for (u64 n = 0; n < 8; ++n) add_hits(track, start, velocity, {{Hit{n * eighth, hat, 18}}});
        for (const u64 n : {0, 3, 4, 7}) add_hits(track, start, velocity, {{Hit{n * eighth, kick, 4}}});
    }
}

void ScoreBuilder::add_ride_pattern(u64 track, u64 bars, int velocity) {
    static constexpr Hit bar[] = {
        {0, ride, 8, 2 * triplet},
        {0, kick, 12},
        {beat, ride, 8, 2 * triplet},
        {beat + 2 * triplet, ride, 18, triplet},
        {beat, hat, 10},
        {2 * beat, ride, 8, 2 * triplet},
        {3 * beat, ride, 8, 2 * triplet},
        {3 * beat + 2 * triplet, ride, 18, triplet},
        {3 * beat, hat, 10},
    };
    for (u64 i = 0; i < bars; ++i) add_hits(track, i * 4 * beat, velocity, bar);
}

void ScoreBuilder::add_kick_hat_pattern(u64 track, u64 bars, int velocity) {
    static constexpr Hit bar[] = {
        {0, kick, 0},           {0, hat, 10},          {eighth, hat, 20},     {2 * eighth, hat, 20},
        {3 * eighth, snare, 6}, {3 * eighth, hat, 10}, {4 * eighth, hat, 20}, {5 * eighth, hat, 20},
    };
    for (u64 i = 0; i < bars; ++i) add_hits(track, i * 6 * eighth, velocity, bar);
}

SongScore ScoreBuilder::build() && {
    TempoMap& map = score.tempo_map;
    map = make_tempo_map(ticks_per_quarter, std::move(map.tempos), std::move(map.time_sigs),
                         std::move(map.key_sigs));
    finish_score(score);
    return std::move(score);
}

} // namespace zorv
