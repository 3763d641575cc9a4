#include "perform/score_performance.hpp"

#include "engine/count_in.hpp"
#include "engine/note_result.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <map>
#include <tuple>

namespace zorv {

namespace {

constexpr u8 players_gain = 100;
constexpr u8 others_gain = 87; // at the usual levels they sound as loud as their channels do by themselves

/// The voices that the score gives its channels on the way.
class Voices {
public:
    explicit Voices(const SongScore& score) {
        for (const ControlEvent& control : score.controls)
            if (const auto* change = std::get_if<ProgramChange>(&control)) changes_.push_back(*change);
        std::ranges::stable_sort(changes_, {}, &ProgramChange::time_ms);
    }
    /// Ask in the order of time.
    std::optional<u8> at(f64 time_ms, u8 channel) {
        for (; next_ < changes_.size() && changes_[next_].time_ms <= time_ms; ++next_)
            voices_[changes_[next_].channel] = changes_[next_].program;
        const auto voice = voices_.find(channel);
        return voice == voices_.end() ? std::nullopt : std::optional(voice->second);
    }

private:
    std::vector<ProgramChange> changes_;
    std::map<u8, u8> voices_;
    u64 next_{};
};

/// A track for each hand of the learner, and for each voice of each other part.
void add_notes(Performance& performance, const SongScore& score) {
    Voices voices(score);
    std::map<std::tuple<u64, std::optional<Hand>, u8, std::optional<u8>>, u16> tracks;
    for (const NoteEvent* note : notes_in_time(score)) {
        const TrackInfo part =
            note->track_idx < score.tracks.size() ? score.tracks[note->track_idx] : TrackInfo{};
        const bool players = is_to_play(score, *note, HandFilter::Both);
        const auto hand = players ? std::optional(hand_of(score, *note)) : std::nullopt;
        auto voice = players ? std::nullopt : voices.at(note->start_ms, note->channel);
        if (!voice && note->channel != percussion_channel) voice = part.program;
        const auto [track, is_new] =
            tracks.try_emplace(std::tuple(note->track_idx, hand, note->channel, voice),
                               static_cast<u16>(performance.tracks.size()));
        if (is_new)
            performance.tracks.push_back({players ? TrackRole::Player : TrackRole::Written, part.name,
                                          note->channel, voice, players ? players_gain : others_gain, 64,
                                          hand});
        performance.notes.push_back({track->second, note->start_ms,
                                     std::max(note->duration_ms, rules::shortest_note_ms), note->pitch_midi,
                                     std::max<u8>(note->velocity, 1), note->id});
    }
}

std::vector<Beat> beats(const SongScore& score) {
    std::vector<Beat> beats;
    if (score.measures.empty()) {
        const f64 beat_ms = count_in_beats(score, 0, 0).beat_ms;
        const f64 count = std::ceil(std::max(score.duration_ms, beat_ms) / beat_ms);
        for (u64 i = 0; i < static_cast<u64>(count); ++i) beats.push_back({i * beat_ms, i % 4 == 0});
    }
    for (const MeasureMarker& bar : score.measures) {
        if (bar.beats_ms.empty()) beats.push_back({bar.start_ms, true});
        for (const f64& at_ms : bar.beats_ms) beats.push_back({at_ms, &at_ms == &bar.beats_ms.front()});
    }
    if (const f64 upbeat = upbeat_beats(score); upbeat > 0) { // counted as the end of a bar
        const MeasureMarker& bar = score.measures.front();
        std::erase_if(beats, [&](const Beat& beat) { return beat.at_ms < score.measures[1].start_ms; });
        for (f64 left = std::floor(upbeat); left > 0; --left)
            beats.push_back({bar.start_ms + (1 - left / upbeat) * bar.duration_ms, false});
    }
    std::ranges::stable_sort(beats, {}, &Beat::at_ms);
    return beats;
}

CountIn count_in(const SongScore& score) {
    const CountInBeats beats = count_in_beats(score, 1, 0);
    CountIn count_in{
        .bars = 1, .duration_ms = beats.duration_ms(), .clicks = {}, .bar_ms = beats.per_bar * beats.beat_ms};
    for (u32 i = 0; i < beats.count; ++i)
        count_in.clicks.push_back({.at_ms = i * beats.beat_ms - count_in.duration_ms,
                                   .number = static_cast<u8>(i % beats.per_bar + 1)});
    return count_in;
}

} // namespace

void add_pedals(Performance& performance, const SongScore& score) {
    constexpr u8 pedal_controller = 64;
    std::bitset<256> used;
    for (const PerformanceTrack& track : performance.tracks) used.set(track.channel);
    for (const ControlEvent& control : score.controls)
        if (const auto* pedal = std::get_if<SustainPedal>(&control); pedal && used.test(pedal->channel))
            performance.controls.push_back({pedal->time_ms, pedal->channel, pedal_controller, pedal->value});
}

Performance perform_score(const SongScore& score) {
    Performance performance;
    performance.duration_ms = score.duration_ms;
    performance.count_in = count_in(score);
    performance.beats = beats(score);
    add_notes(performance, score);
    add_pedals(performance, score);
    std::ranges::stable_sort(performance.controls, {}, &PerformanceControl::at_ms);
    return performance;
}

} // namespace zorv
