/*
 * Turns a score into lists of notes, controls and clicks ordered by time, and hands out the events
 * that fall due as the playhead moves. The constructor builds the lists, and a cursor into each
 * marks what comes next. `play` asks `next_due_ms` for the nearest instant and lets `sound` emit
 * it, over and over, while `leap` calls `sound` once for the whole stretch. `jump` sets the
 * cursors anew, except that of the count-in. `set_count_in` moves the position but not those
 * cursors, so it has to follow a `jump` to the same start.
 */
#include "engine/playback.hpp"

#include "engine/note_result.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <limits>
#include <map>
#include <ranges>

namespace zorv {

namespace {

constexpr f64 shortest_note_ms = 20;
constexpr u8 sustain_controller = 64;
constexpr f64 from_the_start = -std::numeric_limits<f64>::infinity();

f64 quarter_ms(const SongScore& score, f64 at_ms) {
    // The floor of 20 bpm keeps a quarter at 3000 ms or less and the division away from zero.
    return 60'000 / std::max(score.tempo_map.bpm_at_ms(at_ms), 20.0);
}

/// How many beats a first bar has that is shorter than its metre says; 0 when it is a whole one.
f64 upbeat_beats(const SongScore& score) {
    if (score.measures.size() < 2) return 0;
    const MeasureMarker& bar = score.measures.front();
    const f64 whole_note = 4.0 * std::max<u32>(score.ppqn, 1);
    // Counted in the metre's own beats: with 480 ticks to the quarter, a first bar of 480 ticks in
    // 3/4 gives 480 * 4 / 1920 = 1, which is less than 3 and so an upbeat.
    const f64 beats = (score.measures[1].start_tick - bar.start_tick) * bar.denominator / whole_note;
    return beats < bar.numerator ? beats : 0;
}

/// The first entry that is not before a time.
template <class T> u64 index_from(const std::vector<T>& entries, f64 time_ms, f64 T::*time) {
    return std::ranges::lower_bound(entries, time_ms, {}, time) - entries.begin();
}

bool is_audible(bool players, const SessionConfig& config) {
    // A demo sounds both parts, whatever the accompaniment setting says; in the other modes the
    // player's part stays silent.
    return config.mode == PracticeMode::DemoListen || (config.accompaniment_enabled && !players);
}

} // namespace

Playback::Playback(const SongScore& score, HandFilter hands) : beats_(beats(score)) {
    std::bitset<256> played_channels;
    notes_.reserve(score.notes.size());
    for (const NoteEvent* note : notes_in_time(score)) {
        const bool players = is_to_play(score, *note, hands);
        if (players) played_channels.set(note->channel);
        // `sound` drops a note that is over by the time it is reached, so one without length would
        // not be heard at all.
        const f64 end_ms = note->start_ms + std::max(note->duration_ms, shortest_note_ms);
        end_ms_ = std::max(end_ms_, end_ms);
        // MIDI reads a note-on of velocity 0 as a note-off, hence at least 1.
        notes_.push_back(
            {note->start_ms,
             end_ms,
             {SessionEvent::NoteOn, note->channel, note->pitch_midi, std::max<u8>(note->velocity, 1)},
             players});
    }

    leave_shared_keys();

    for (const TrackInfo& track : score.tracks)
        if (!track.is_percussion && track.channel != percussion_channel)
            programs_.push_back(
                {from_the_start, {SessionEvent::Program, track.channel, track.program}, false});
    for (const ControlEvent& control : score.controls) {
        if (const auto* pedal = std::get_if<SustainPedal>(&control))
            controls_.push_back({pedal->time_ms,
                                 {SessionEvent::Controller, pedal->channel, sustain_controller, pedal->value},
                                 played_channels.test(pedal->channel)});
        else if (const auto* change = std::get_if<ProgramChange>(&control))
            controls_.push_back(
                {change->time_ms, {SessionEvent::Program, change->channel, change->program}, false});
    }
    // `play` and `jump` need the controls in order of time; the stable sort keeps the score's
    // order among those of one instant. The copy comes after it, so that `programs_`, which begins
    // with the tracks' entries at minus infinity, is in order too.
    std::ranges::stable_sort(controls_, {}, &Control::time_ms);
    std::ranges::copy_if(controls_, std::back_inserter(programs_),
                         [](const Control& control) { return control.event.kind == SessionEvent::Program; });
}

/// A key that both hands strike at once is the player's own. Sounded by the system too, it would fall silent
/// under the player's finger when the other hand's note ends.
void Playback::leave_shared_keys() {
    std::vector<Note*> shared;
    const auto find = [&](auto&& notes) {
        // One time for each key is enough, because the walk goes by time and the last strike met
        // is the nearest on that side. With the player at 1000 and 1500 and the system at 1495,
        // the forward pass compares 495 ms, the backward pass 5 ms.
        std::map<std::pair<u8, u8>, f64> struck_ms; // by the player, as last met
        for (Note& note : notes) {
            const std::pair key(note.on.channel, note.on.data1);
            if (note.players)
                struck_ms[key] = note.start_ms;
            else if (const auto struck = struck_ms.find(key);
                     struck != struck_ms.end() &&
                     std::abs(struck->second - note.start_ms) <= rules::chord_width_ms)
                shared.push_back(&note);
        }
    };
    find(notes_);
    find(notes_ | std::views::reverse);
    // Marked only after both passes: a note marked earlier would count as the player's own strike
    // in the second pass and draw in further notes.
    for (Note* note : shared) note->players = true;
}

std::vector<Playback::Click> Playback::beats(const SongScore& score) {
    std::vector<Click> clicks;
    if (score.measures.empty()) {
        const f64 beat_ms = quarter_ms(score, 0);
        // Rounded up, so the clicks cover the end: 3200 ms at 120 bpm is 6.4 beats and gets 7
        // clicks. An empty score still gets one.
        const f64 count = std::ceil(std::max(score.duration_ms, beat_ms) / beat_ms);
        for (u64 i = 0; i < static_cast<u64>(count); ++i) clicks.push_back({i * beat_ms, i % 4 == 0});
    }
    for (const MeasureMarker& bar : score.measures) {
        if (bar.beats_ms.empty()) clicks.push_back({bar.start_ms, true});
        // The accent is found by comparing addresses, so `beat` must stay a reference; a copy
        // would match no element.
        for (const f64& beat : bar.beats_ms) clicks.push_back({beat, &beat == &bar.beats_ms.front()});
    }
    if (const f64 upbeat = upbeat_beats(score); upbeat > 0) { // counted as the end of a bar
        const MeasureMarker& bar = score.measures.front();
        std::erase_if(clicks, [&](const Click& click) { return click.time_ms < score.measures[1].start_ms; });
        // Beats are laid back from the end of the short bar, none accented. An upbeat of 2 beats
        // clicks at 0 and 1/2 of the bar, one of 1.5 beats at 1/3, and one of less than a beat not
        // at all.
        for (f64 left = std::floor(upbeat); left > 0; --left)
            clicks.push_back({bar.start_ms + (1 - left / upbeat) * bar.duration_ms, false});
    }
    std::ranges::stable_sort(clicks, {}, &Click::time_ms);
    return clicks;
}

void Playback::set_count_in(const SongScore& score, u8 bars, f64 start_ms) {
    f64 beat_ms = quarter_ms(score, start_ms);
    u32 beats = 4;
    const auto take_metre = [&](const auto& metre) {
        beats = std::max<u32>(metre.numerator, 1);
        // From quarters to the metre's beats: 6/8 counts six, each half a quarter long.
        beat_ms *= 4.0 / std::max<u32>(metre.denominator, 1);
    };
    if (!score.measures.empty())
        take_metre(score.measures.front());
    else if (!score.tempo_map.time_sigs.empty())
        take_metre(score.tempo_map.time_sigs.front());

    f64 count = bars * beats;
    // In 3/4 with an upbeat of one beat, one bar of count-in becomes 3 + 2 = 5 clicks, accented on
    // the first and fourth, and the upbeat falls on the missing third beat.
    if (const f64 upbeat = upbeat_beats(score); upbeat > 0 && bars > 0 && start_ms <= 0)
        count += beats - upbeat; // which completes the last bar
    count_in_ms_ = count * beat_ms;
    count_in_clicks_.clear();
    for (u32 i = 0; i < count; ++i)
        count_in_clicks_.push_back({start_ms - count_in_ms_ + i * beat_ms, i % beats == 0});
    next_count_in_click_ = 0;
    position_ms_ = start_ms - count_in_ms_;
}

void Playback::play(f64 to_ms, const SessionConfig& config, SessionEvents& due) {
    // Each call to `sound` must use up whatever was due at `at_ms`, or this loop would not end.
    // That is why cursors also move past what is not audible.
    for (f64 at_ms = next_due_ms(); at_ms <= to_ms; at_ms = next_due_ms()) sound(at_ms, config, due);
    position_ms_ = std::max(position_ms_, to_ms);
}

void Playback::leap(f64 to_ms, const SessionConfig& config, SessionEvents& due) {
    if (to_ms <= position_ms_) return;
    // A single instant at the far end: a note from 0 to 1000 met by a leap to 600 starts at 600
    // and still ends at 1000, one that ended at 500 is dropped, and audible controls passed on the
    // way are all sent in order.
    sound(to_ms, config, due);
    position_ms_ = to_ms;
}

f64 Playback::next_due_ms() const {
    // Infinity means that nothing is left, which stops `play` for any finite time.
    f64 next_ms = std::numeric_limits<f64>::infinity();
    const auto consider = [&](const auto& entries, u64 next, auto time) {
        if (next < entries.size()) next_ms = std::min(next_ms, entries[next].*time);
    };
    consider(notes_, next_note_, &Note::start_ms);
    consider(controls_, next_control_, &Control::time_ms);
    consider(beats_, next_beat_, &Click::time_ms);
    consider(count_in_clicks_, next_count_in_click_, &Click::time_ms);
    // Held notes are kept in order of their start, not their end, so all are looked at.
    for (const Sounding& note : sounding_) next_ms = std::min(next_ms, note.end_ms);
    return next_ms;
}

/// One instant. Ends come first and new notes last, so that a pedal changed there clears the old harmony and
/// holds the new one.
void Playback::sound(f64 at_ms, const SessionConfig& config, SessionEvents& due) {
    end_notes(at_ms, due);
    for (; next_control_ < controls_.size() && controls_[next_control_].time_ms <= at_ms; ++next_control_)
        if (is_audible(controls_[next_control_].players, config))
            due.push_back(controls_[next_control_].event);
    click(count_in_clicks_, next_count_in_click_, at_ms, config.metronome_enabled, due);
    click(beats_, next_beat_, at_ms, config.metronome_enabled, due);
    for (; next_note_ < notes_.size() && notes_[next_note_].start_ms <= at_ms; ++next_note_) {
        const Note& note = notes_[next_note_];
        if (!is_audible(note.players, config) || note.end_ms <= at_ms) continue;
        due.push_back(note.on);
        // The end is noted here, and `end_notes` asks no settings, so a note that has begun is
        // released even if the accompaniment is switched off meanwhile.
        sounding_.push_back({note.end_ms, {SessionEvent::NoteOff, note.on.channel, note.on.data1}});
    }
}

/// A key that several notes share goes up with the last of them.
void Playback::end_notes(f64 at_ms, SessionEvents& due) {
    // The tolerance lets a note that ends a hair after the next strike of its key go first.
    // Otherwise the new note would already hold the key and the release between the two would be
    // lost.
    const auto has_ended = [&](const Sounding& note) { return note.end_ms <= at_ms + rules::same_time_ms; };
    const auto is_needed = [&](const SessionEvent& off) {
        return std::ranges::any_of(sounding_,
                                   [&](const Sounding& note) { return note.off == off && !has_ended(note); });
    };
    for (const Sounding& note : sounding_)
        if (has_ended(note) && !is_needed(note.off)) due.push_back(note.off);
    // Erased after the loop, since `is_needed` searches the same list.
    std::erase_if(sounding_, has_ended);
}

void Playback::click(const std::vector<Click>& clicks, u64& next, f64 at_ms, bool audible,
                     SessionEvents& due) {
    // The cursor moves on with the metronome off too, so switching it on brings no old clicks; the
    // time check drops those that a leap has passed.
    for (; next < clicks.size() && clicks[next].time_ms <= at_ms; ++next)
        if (audible && clicks[next].time_ms >= at_ms - rules::same_time_ms)
            due.push_back({SessionEvent::Click, clicks[next].accent});
}

void Playback::jump(f64 to_ms) {
    sounding_.clear();
    position_ms_ = to_ms;
    // Starting slightly early keeps an entry whose time was rounded to just before the target.
    const f64 from_ms = to_ms - rules::same_time_ms;
    next_note_ = index_from(notes_, from_ms, &Note::start_ms);
    next_control_ = index_from(controls_, from_ms, &Control::time_ms);
    next_beat_ = index_from(beats_, from_ms, &Click::time_ms);
}

void Playback::restate_programs(f64 at_ms, const SessionConfig& config, SessionEvents& due) const {
    // The last change up to `at_ms` wins: with a track on program 0 and an audible change to 40 at
    // 5000, a restart at 3000 states 0 and one at 6000 states 40. A channel left empty gets no
    // event.
    std::array<std::optional<u8>, 16> programs;
    for (const Control& program : programs_) {
        if (program.time_ms > at_ms) break;
        if (program.event.channel >= programs.size()) continue;
        if (program.time_ms == from_the_start || is_audible(program.players, config))
            programs[program.event.channel] = program.event.data1;
    }
    for (u8 channel = 0; channel < programs.size(); ++channel)
        if (programs[channel]) due.push_back({SessionEvent::Program, channel, *programs[channel]});
}

} // namespace zorv
