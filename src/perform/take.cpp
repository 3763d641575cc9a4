/*
 * Turns a practice session into one timeline that can be searched by time, and judges notes, stops
 * and silences on it. The constructor rebuilds how long each key sounded from the input log, sorts
 * the result by start, and only then derives the onsets and the merged sounds, since the searches
 * below are binary and rely on that order. Stops and silences are read from the merged sounds,
 * notes from the session's own results. A concert window is tallied first, and the tally is then
 * turned into points.
 */
#include "perform/take.hpp"

#include "engine/session_rules.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace zorv {

namespace {

constexpr f64 never = std::numeric_limits<f64>::infinity();
constexpr WallMs late{150}; // at the most, does a string tell which note it was

/// A key sounds until it is up, and the pedal too.
std::vector<HeldKey> held_keys(const std::vector<PlayedInputEvent>& log) {
    // Marks a pitch that has no sounding entry, so that ending it again changes nothing.
    constexpr u64 none = std::numeric_limits<u64>::max();
    enum class By : u8 { Finger, Pedal };
    struct Open {
        u64 index = none;
        By by{};
    };
    std::vector<HeldKey> held;
    std::array<Open, 256> open;
    const auto end = [&](Open& key, f64 time_ms) {
        if (key.index != none) held[key.index].end_ms = time_ms;
        key.index = none;
    };
    bool pedal_was_down = false;
    for (const PlayedInputEvent& event : log) {
        // Pedal state comes with each event, so its release shows only as a change from the event
        // before. It ends the keys that the pedal alone still held; keys under a finger sound on.
        // A key struck at 100 ms and let go at 300 ms with the pedal down, which rises at 900 ms,
        // sounds from 100 to 900.
        if (std::exchange(pedal_was_down, event.sustain_down) && !event.sustain_down)
            for (Open& key : open)
                if (key.by == By::Pedal) end(key, event.timestamp_ms);
        Open& key = open[event.pitch_midi];
        if (event.is_note_on && event.velocity > 0) {
            // Striking a key that still sounds ends the earlier sound here, so a pitch has at most
            // one open entry.
            end(key, event.timestamp_ms);
            key = {held.size(), By::Finger};
            held.push_back({event.timestamp_ms, never, event.pitch_midi});
        } else if (event.sustain_down) {
            key.by = By::Pedal;
        } else {
            end(key, event.timestamp_ms);
        }
    }
    return held;
}

template <class T, class Time> void sort_by(std::vector<T>& entries, Time time) {
    if (!std::ranges::is_sorted(entries, {}, time)) std::ranges::stable_sort(entries, {}, time);
}

// Needs the keys sorted by start. Sounds that touch are joined too: 0 to 100 and 100 to 200 become
// 0 to 200. What remains is disjoint, so the ends ascend as well, which first_sound needs for its
// search.
std::vector<Span> without_overlaps(const std::vector<HeldKey>& held) {
    std::vector<Span> sounding;
    for (const HeldKey& key : held)
        if (sounding.empty() || key.start_ms > sounding.back().end_ms)
            sounding.push_back({key.start_ms, key.end_ms});
        else
            sounding.back().end_ms = std::max(sounding.back().end_ms, key.end_ms);
    return sounding;
}

/// The first sound that has not ended by then.
std::vector<Span>::const_iterator first_sound(const Take& take, f64 after_ms) {
    return std::ranges::upper_bound(take.sounding, after_ms, {}, &Span::end_ms);
}

} // namespace

// The notes are a view into the session's results and not a copy, so they must not be used once
// those results change or are gone. The input log is taken whole, whatever from_ms is.
Take::Take(const PracticeSession& session, f64 from_ms, bool final)
    : held(held_keys(session.input_log())), now_ms(session.playhead_ms()), tempo(session.tempo()),
      wrong_notes(session.wrong_notes()), final(final),
      waits(session.config().mode == PracticeMode::WaitForNotes),
      strings(session.score()->instrument != InstrumentKind::Piano) {
    const auto& all = session.note_results();
    notes = {std::ranges::lower_bound(all, from_ms - 1, {}, &NoteResult::time_ms), all.end()};
    sort_by(held, &HeldKey::start_ms);
    sounding = without_overlaps(held);
    for (const HeldKey& key : held) onsets.push_back({key.start_ms, key.pitch});
}

std::span<const NoteResult> Take::notes_in(Span span) const {
    // Both ends are moved 1 ms earlier, so a note that rounding put just before a bar line falls
    // into the bar it opens. A span from 1000 to 2000 takes notes from 999 up to, but not
    // including, 1999, and adjoining spans share none.
    const auto first = std::ranges::lower_bound(notes, span.start_ms - 1, {}, &NoteResult::time_ms);
    const auto last = std::ranges::lower_bound(notes, span.end_ms - 1, {}, &NoteResult::time_ms);
    // A span that ends before it starts gives an empty result instead of a reversed range.
    return {first, std::max(first, last)};
}

std::vector<Onset> Take::played_for(Span span) const {
    const f64 near_ms = waits ? rules::latency_limit_ms : rules::match_window_ms + 1;
    const f64 same_ms = waits ? rules::latency_limit_ms : 1; // who is waited for is graded when heard
    // An onset belongs elsewhere when a note of the same pitch, written outside the span, was
    // graded as played at about that moment.
    const auto belongs_elsewhere = [&](const Onset& onset) {
        return std::ranges::any_of(
            notes_in({onset.time_ms - near_ms, onset.time_ms + near_ms + 1}), [&](const NoteResult& note) {
                return note.pitch == onset.pitch && note.played_at_ms &&
                       (note.time_ms < span.start_ms - 1 || note.time_ms >= span.end_ms - 1) &&
                       std::abs(*note.played_at_ms - onset.time_ms) < same_ms;
            });
    };
    // Further inside than near_ms, the notes around an onset lie within the span themselves, so
    // the search can be skipped.
    const auto is_near_edge = [&](const Onset& onset) {
        return onset.time_ms < span.start_ms + near_ms || onset.time_ms > span.end_ms - near_ms;
    };
    std::vector<Onset> played;
    for (auto onset =
             std::ranges::lower_bound(onsets, span.start_ms - rules::free_margin_ms, {}, &Onset::time_ms);
         onset != onsets.end() && onset->time_ms < span.end_ms; ++onset)
        if (!is_near_edge(*onset) || !belongs_elsewhere(*onset)) played.push_back(*onset);
    return played;
}

bool Take::is_past(f64 time_ms) const {
    return final || now_ms >= time_ms + rules::match_window_ms + tempo.in_score(late);
}

bool overlap(const Span& one, const Span& other) {
    return one.start_ms < other.end_ms && one.end_ms > other.start_ms;
}

bool is_clean(const NoteResult& note) { return is_hit(note.grade) && note.wrong_attempts == 0; }

f64 timing_quality(const NoteResult& note, const Take& take, WallMs window) {
    if (!note.offset_ms) return 0;
    // Falls in a straight line from 1 on the beat to 0 at the edge of the window: with a window of
    // 100 ms in score time, an offset of 25 either way gives 0.75.
    return std::clamp(1 - std::abs(*note.offset_ms) / take.tempo.in_score(window), 0.0, 1.0);
}

Span quiet_part(const Span& stop, f64 window_ms) {
    // In a short stop the old note gets half of it at the most: of a stop from 1000 to 1200 with a
    // window of 150, the quiet part starts at 1100. The end is kept at least 1 ms after the start.
    const f64 start_ms = stop.start_ms + std::min(window_ms, (stop.end_ms - stop.start_ms) / 2);
    return {start_ms, std::max(stop.end_ms - rules::match_window_ms, start_ms + 1)};
}

bool stop_kept(const Take& take, const Span& stop, WallMs window) {
    const auto next = std::ranges::lower_bound(take.notes, stop.start_ms - 1, {}, &NoteResult::time_ms);
    // The note before must be among the judged ones; a stop with none before it is not kept.
    if (next == take.notes.begin() || !is_hit(std::prev(next)->grade)) return false;
    // While the stop still runs it counts as not kept, because a sound may yet come.
    if (!take.final && take.now_ms < stop.end_ms - rules::match_window_ms) return false;
    const Span quiet = quiet_part(stop, take.tempo.in_score(window));
    // One sound is enough to look at: if the first one to end after the quiet part begins does not
    // reach into it, later ones start later still.
    const auto sound = first_sound(take, quiet.start_ms);
    return sound == take.sounding.end() || !overlap(*sound, quiet);
}

f64 longest_silence(const Take& take, Span span) {
    f64 longest_ms = 0, silent_from_ms = span.start_ms;
    for (auto sound = first_sound(take, span.start_ms);
         sound != take.sounding.end() && sound->start_ms < span.end_ms; ++sound) {
        // A sound already under way when the span begins gives a negative gap, which the maximum
        // drops.
        longest_ms = std::max(longest_ms, sound->start_ms - silent_from_ms);
        silent_from_ms = sound->end_ms;
    }
    return std::max(longest_ms, span.end_ms - silent_from_ms);
}

Banked tally_window(const ActivityPlan& plan, const Take& take, Span window) {
    Banked tally;
    for (const NoteResult& note : take.notes_in(window)) {
        ++tally.notes;
        tally.wrong += note.wrong_attempts;
        tally.quality += timing_quality(note, take, plan.rules.window());
    }
    for (const Span& stop : plan.stops) {
        // The same 1 ms shift as in notes_in, so a stop on the border of two windows is counted
        // once.
        if (stop.start_ms < window.start_ms - 1 || stop.start_ms >= window.end_ms - 1) continue;
        ++tally.stops;
        tally.clean += stop_kept(take, stop, plan.rules.window());
    }
    return tally;
}

MatchPoints concert_points(const Banked& tally) {
    // A wrong note weighs as half a note more to divide by: 10 notes with a quality of 9 in sum
    // and 4 wrong ones give 9 / 12 = 0.75. With stops that is 375 points, and 3 of 4 stops kept
    // add 375 more. Without stops, timing alone can bring 1000. The lower bound of 1 avoids
    // dividing by zero in an empty window.
    const f64 quality = std::clamp(tally.quality / std::max(tally.notes + 0.5 * tally.wrong, 1.0), 0.0, 1.0);
    MatchPoints points;
    points.timing = static_cast<u32>(std::round(quality * (tally.stops > 0 ? 500 : 1000)));
    if (tally.stops > 0) points.flow = static_cast<u32>(std::round(500.0 * tally.clean / tally.stops));
    points.total = points.timing + points.flow;
    return points;
}

} // namespace zorv
