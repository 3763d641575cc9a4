/*
 * Turns the stretches of time that a session reports into sound events, appended to a list the
 * caller passes in. Each call of advance first ends what sounds if the cast or a setting has
 * changed, then follows the passages one by one, and last tends the pad that sounds while the
 * practice waits. Cursors into the notes, controls and beats move along with position_ms_. When
 * that is empty, the next passage that plays takes its place anew: it sets the cursors, sends
 * programs and volumes, and picks up long band notes. Stopping and silencing both empty it, so a
 * change takes hold by way of a fresh start.
 */
#include "perform/conductor.hpp"

#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <ranges>
#include <tuple>

namespace zorv {

namespace {

// Stands for the time of a used-up list, and for the end of a note with no end of its own. As a
// limit for end_notes it takes in every note but the pad's.
constexpr f64 never = std::numeric_limits<f64>::infinity();
constexpr f64 rounding_ms = rules::same_time_ms / 2;
constexpr f64 long_note_ms = 600, remains_ms = 100; // what is worth to be struck again in its middle
constexpr f64 patience_ms = 150;                    // of waiting, before notes are cut
// At these levels the factors in volume are exactly 1, so composed gains pass unchanged.
constexpr f64 usual_instrument_level = 100. / 127;  // levels at which tracks sound as composed
constexpr f64 usual_accompaniment_level = 0.78;
constexpr u8 volume_controller = 7, pan_controller = 10, pedal_controller = 64;

// Rests on the order of the enum: Drums and whatever is declared after it count as band.
bool is_band(TrackRole role) { return role >= TrackRole::Drums; }

u8 midi_value(f64 value) { return static_cast<u8>(std::clamp(std::round(value), 0.0, 127.0)); }

/// The first entry that is not before a time.
template <class T> u64 index_from(const std::vector<T>& entries, f64 time_ms, f64 T::*time) {
    // A binary search, so the entries must be sorted by that time. If none is left the result is
    // the size, which the callers take as used up.
    return std::ranges::lower_bound(entries, time_ms, {}, time) - entries.begin();
}

/// Keys that both hands strike at once: they are the learner's own. Sounded here too, they would fall silent
/// under their finger when the other hand's note ends.
std::vector<bool> find_shared_keys(const Performance& performance) {
    std::vector<bool> shared(performance.notes.size());
    const auto find = [&](auto&& indices) {
        // Keeps just the latest strike of each key and hand, so one walk can flag only the second
        // note of a pair.
        std::map<std::tuple<u8, u8, Hand>, f64> struck_ms; // by channel, pitch and hand, as last met
        for (const u64 i : indices) {
            const PerformanceNote& note = performance.notes[i];
            const PerformanceTrack& track = performance.tracks[note.track];
            if (track.role != TrackRole::Player || !track.hand) continue;
            // Stored under the note's own hand, so the search for the other hand below can't find
            // this very note.
            struck_ms[{track.channel, note.pitch, *track.hand}] = note.start_ms;
            const Hand other = *track.hand == Hand::Left ? Hand::Right : Hand::Left;
            const auto struck = struck_ms.find({track.channel, note.pitch, other});
            if (struck != struck_ms.end() &&
                std::abs(struck->second - note.start_ms) <= rules::chord_width_ms)
                shared[i] = true;
        }
    };
    // The walk forward flags the later note of a pair, the walk back the earlier one. With the
    // left hand at index 4 and the right at 5, the first flags 5 and the second 4.
    find(std::views::iota(u64{0}, u64{shared.size()}));
    find(std::views::iota(u64{0}, u64{shared.size()}) | std::views::reverse);
    return shared;
}

} // namespace

// Repeats the first composed bar and keeps the clicks of the rest. Take one bar of 2000 ms and a
// rest of 500, so 2500 in all: two bars last 4500. A click at -2500 then goes to -4500 and -2500,
// while one at -500 stays.
CountIn with_bars(const CountIn& count_in, u8 bars) {
    // Without a composed bar there is no pattern to repeat, so the result is empty, as it is for
    // zero bars.
    if (count_in.bars == 0 || bars == 0) return {};
    const f64 first_ms = -count_in.duration_ms, bar_ms = count_in.bar_ms, rest_ms = count_in.rest_ms();
    CountIn changed{bars, bars * bar_ms + rest_ms, {}, bar_ms};
    for (u8 bar = 0; bar < bars; ++bar)
        for (CountInClick click : count_in.clicks) {
            // Leaving at the first click of the second bar needs clicks in order of time. The
            // slack keeps out one that rounding has put a little early.
            if (click.at_ms >= first_ms + bar_ms - rules::jump_slack_ms) break;
            click.at_ms += bar * bar_ms + count_in.duration_ms - changed.duration_ms;
            changed.clicks.push_back(click);
        }
    // Times count back from the start of the piece at 0, so these need no shift.
    for (const CountInClick& click : count_in.clicks)
        if (click.at_ms >= -rest_ms - rules::jump_slack_ms) changed.clicks.push_back(click);
    return changed;
}

// The members are initialised in the order of their declaration: performance_ has to stay ahead of
// count_in_ and shared_keys_, which are made from it.
Conductor::Conductor(Performance performance, MixLevels levels)
    : performance_(std::move(performance)), count_in_(performance_.count_in),
      shared_keys_(find_shared_keys(performance_)), levels_(levels) {
    // Bounds how far back resume_long_notes has to look.
    for (const PerformanceNote& note : performance_.notes)
        longest_note_ms_ = std::max(longest_note_ms_, note.duration_ms);
}

void Conductor::advance(PracticeSession& session, f64 elapsed_ms, bool running, SessionEvents& due) {
    const SessionConfig& config = session.config();
    const Cast cast{config.mode, config.hand_filter, config.accompaniment_enabled, config.metronome_enabled};
    // The new cast is in force before the stop, and the stop empties the position, so the passages
    // below start afresh under the new rules.
    if (std::exchange(cast_, cast) != cast || std::exchange(is_stopping_, false)) stop(due);

    // Read after a possible stop, so that a restart counts as movement and not as waiting.
    const std::optional<f64> before_ms = position_ms_;
    session.take_passages(passages_);
    for (const Passage& passage : passages_) follow(passage, session, due);
    // Passages from before the pause are still followed above; what they started is cut off here,
    // once, as the pause begins.
    if (std::exchange(is_running_, running) && !running) silence(due);
    if (!running || session.finished()) return stop(due);
    if (!position_ms_ || !waits() || !cast_.accompaniment) return;

    // Grows only while the session waits and the position stands still. Any movement sets it back
    // to 0, which also brings the pad back to full volume.
    waited_ms_ = session.waiting() && position_ms_ == before_ms ? waited_ms_ + std::max(elapsed_ms, 0.0) : 0;
    if (performance_.wait.steps.empty()) return;
    // Notes with time left would hang on while the position stands still. The pad's own notes are
    // spared by end_notes.
    if (waited_ms_ > patience_ms && !config.free_pace) end_notes(never, due);
    // Before the origin of the session, the pad already holds the step that is in force there.
    hold_pad(std::max(*position_ms_, session.origin_ms()), waited_ms_, due);
}

void Conductor::follow(const Passage& passage, const PracticeSession& session, SessionEvents& due) {
    if (passage.kind == Passage::Jump) return silence(due);
    if (passage.kind == Passage::CountIn) return count_in(passage, session, due);
    const bool leaps = passage.kind == Passage::Leap;
    // A leap starts just short of its target, so that notes right at the landing are still struck.
    const f64 from_ms = leaps ? passage.to_ms - rules::same_time_ms : passage.from_ms;
    if (!position_ms_)
        take_place(from_ms, due);
    else if (leaps)
        skip_to(from_ms);
    // A leap with a known position has only moved the cursors: what sounds goes on until its end
    // time is reached here.
    play_until(passage.to_ms, due);
    position_ms_ = passage.to_ms;
}

/// Its length is the session's, whose tempo may be another where it starts. Only the beginning of the piece
/// has an upbeat to complete.
void Conductor::count_in(const Passage& passage, const PracticeSession& session, SessionEvents& due) {
    const CountIn& composed = performance_.count_in;
    const f64 later_ms = session.origin_ms() > 0 ? composed.rest_ms() : 0;
    // With a composed length of 2500, a rest of 500 and a start inside the piece, the whole bars
    // last 2000. If the session counts in for 4000 the stretch is 2, and a click at -2500 comes at
    // (-2500 + 500) * 2 = -4000. The lower bound of 1 prevents a division by zero.
    const f64 stretch = session.count_in_ms() / std::max(composed.duration_ms - later_ms, 1.0);
    // Done once for each count-in. The volume is sent because no place has been taken yet that
    // would have set up the channel.
    if (!std::exchange(is_counting_in_, true)) {
        next_click_ = 0;
        due.push_back({SessionEvent::Controller, percussion_channel, volume_controller, metronome_volume()});
    }
    // The cursor outlives the call. A click that isn't due yet stops the loop and is met again in
    // the next passage, while one that was played is behind the cursor, even if it lies within the
    // tolerance of both passages.
    for (; next_click_ < composed.clicks.size(); ++next_click_) {
        const CountInClick& click = composed.clicks[next_click_];
        const f64 click_ms = (click.at_ms + later_ms) * stretch;
        if (click_ms > passage.to_ms + rounding_ms) break;
        if (click_ms < passage.from_ms - rounding_ms) continue;
        // With a band the count-in is played on the percussion channel whether or not the
        // metronome is on. Without one it follows the metronome's switch.
        if (performance_.has_band()) {
            due.push_back({SessionEvent::NoteOn, percussion_channel, click.pitch, click.velocity});
            due.push_back({SessionEvent::NoteOff, percussion_channel, click.pitch});
        } else if (cast_.metronome) {
            due.push_back({SessionEvent::Click, click.number == 1});
        }
    }
}

void Conductor::take_place(f64 position_ms, SessionEvents& due) {
    // The smallest step past the position leaves out entries exactly there: they count as played.
    // This must come first, since the two calls at the end read the cursors.
    skip_to(std::nextafter(position_ms, never));
    // The same gain that set_up_channels gives the pad, so hold_pad sends a volume only once the
    // fade changes it.
    pad_gain_ = performance_.wait.gain;
    if (performance_.let_ring) move_pedal(player_channel, 127, due);
    set_up_channels(due);
    resume_long_notes(position_ms, due);
}

void Conductor::skip_to(f64 position_ms) {
    // Sends nothing and leaves sounding notes alone.
    next_note_ = index_from(performance_.notes, position_ms, &PerformanceNote::start_ms);
    next_control_ = index_from(performance_.controls, position_ms, &PerformanceControl::at_ms);
    next_beat_ = index_from(performance_.beats, position_ms, &Beat::at_ms);
}

void Conductor::set_up_channels(SessionEvents& due) {
    const auto set_up = [&](u8 channel, std::optional<u8> program, u8 pan, f64 gain) {
        if (program) due.push_back({SessionEvent::Program, channel, *program});
        // Remembered so that start sends a program only when a note needs another one.
        voices_[channel] = program;
        due.push_back({SessionEvent::Controller, channel, pan_controller, pan});
        due.push_back({SessionEvent::Controller, channel, volume_controller, volume(channel, gain)});
    };
    std::array<std::optional<u8>, 256> gains; // in force here
    // The last volume change before this place wins. With 90 at 0 ms and 60 at 4000, a start at
    // 5000 gets 60 and not the track's own gain.
    for (u64 i = 0; i < next_control_; ++i)
        if (const auto& [at_ms, channel, controller, value] = performance_.controls[i];
            controller == volume_controller)
            gains[channel] = value;
    const WaitPad& pad = performance_.wait;
    for (u8 channel = 0; channel < 16; ++channel) {
        // Where tracks share a channel the first one sets it up; the others change the program as
        // their notes start.
        const auto track = std::ranges::find(performance_.tracks, channel, &PerformanceTrack::channel);
        const bool is_used = track != performance_.tracks.end();
        // The pad may borrow a channel that a track uses, but takes it over only while the
        // practice waits for notes.
        if (is_pads(channel) && (!is_used || waits())) {
            set_up(channel, pad.program, 64, pad.gain);
        } else if (is_used) {
            set_up(channel, track->program, track->pan, gains[channel].value_or(track->gain));
        }
    }
}

/// A chord of the band that began before this place would be missed.
void Conductor::resume_long_notes(f64 from_ms, SessionEvents& due) {
    // A note that began earlier than this has ended by now, however long it was.
    const f64 earliest_ms = from_ms - longest_note_ms_;
    for (u64 i = index_from(performance_.notes, earliest_ms, &PerformanceNote::start_ms); i < next_note_;
         ++i) {
        const PerformanceNote& note = performance_.notes[i];
        const PerformanceTrack& track = performance_.tracks[note.track];
        // At 2000 a band note from 1000 to 3000 is struck again and keeps its end at 3000. At 2950
        // only 50 ms would remain, so it is left out.
        if (note.duration_ms >= long_note_ms && note.end_ms() - from_ms > remains_ms && is_band(track.role) &&
            is_heard(track, note.start_ms))
            start(note, due);
    }
}

/// At one instant ends come first, then controllers, then beats and new notes: a pedal that is changed there
/// clears the old harmony and holds the new one.
void Conductor::play_until(f64 end_ms, SessionEvents& due) {
    const auto& [notes, controls, beats] =
        std::tie(performance_.notes, performance_.controls, performance_.beats);
    // Merges three sorted lists, one entry a round. The order of the branches settles ties:
    // controls, then beats, then notes.
    while (true) {
        const f64 control_ms = next_control_ < controls.size() ? controls[next_control_].at_ms : never;
        const f64 beat_ms = next_beat_ < beats.size() ? beats[next_beat_].at_ms : never;
        const f64 note_ms = next_note_ < notes.size() ? notes[next_note_].start_ms : never;
        const f64 at_ms = std::min({control_ms, beat_ms, note_ms});
        // The second test ends the loop when all lists are used up, even if end_ms is infinite.
        if (at_ms > end_ms + rounding_ms || at_ms == never) break;
        // Ends come before the entry at this time, so a repeated key is released before it is
        // struck again.
        end_notes(at_ms, due);
        if (control_ms == at_ms) {
            turn(controls[next_control_++], due);
        } else if (beat_ms == at_ms) {
            const Beat& beat = beats[next_beat_++];
            if (cast_.metronome) due.push_back({SessionEvent::Click, beat.accent});
        } else {
            // Looked up before the cursor moves on. In DemoListen nobody else plays these keys, so
            // they sound.
            const bool is_learners = shared_keys_[next_note_] && cast_.mode != PracticeMode::DemoListen;
            const PerformanceNote& note = notes[next_note_++];
            // The cursor has passed the note even if it isn't heard, so it won't come late when
            // the cast changes.
            if (!is_learners && is_heard(performance_.tracks[note.track], at_ms)) start(note, due);
        }
    }
    // Catches the notes that end between the last entry and the end of the passage.
    end_notes(end_ms, due);
}

/// The learner's pedal is their own, unless they only listen.
void Conductor::turn(const PerformanceControl& control, SessionEvents& due) {
    const auto& [at_ms, channel, controller, value] = control;
    const bool listens = cast_.mode == PracticeMode::DemoListen;
    if (controller == pedal_controller) {
        // Otherwise the pedal moves just for channels without a Player track, and with the
        // accompaniment on.
        if (listens || (cast_.accompaniment && !is_players(channel))) move_pedal(channel, value, due);
    } else if (!waits()) {
        // Whatever isn't the pedal is sent as volume. While waiting, the channels keep the volume
        // they were set up with, apart from the pad's fade.
        due.push_back({SessionEvent::Controller, channel, volume_controller, volume(channel, value)});
    }
}

void Conductor::move_pedal(u8 channel, u8 value, SessionEvents& due) {
    due.push_back({SessionEvent::Controller, channel, pedal_controller, value});
    // Any value above 0 counts as down, so that stop knows which pedals to lift.
    pedals_.set(channel, value > 0);
}

/// While the practice waits, the chord of its step sounds on and fades slowly.
void Conductor::hold_pad(f64 position_ms, f64 waited_ms, SessionEvents& due) {
    const WaitPad& pad = performance_.wait;
    // With a hold of 1000, a fade of 4000 and 3000 waited, half has faded and a gain of 80 becomes
    // 40. A fade of 0 gives 0 here, so the pad stays at full gain.
    const f64 faded = std::clamp(waited_ms - pad.hold_ms, 0.0, pad.fade_ms) / std::max(pad.fade_ms, 1.0);
    const u8 gain = static_cast<u8>(std::max((1 - faded) * pad.gain, 0.0));
    if (gain != pad_gain_)
        due.push_back({SessionEvent::Controller, pad.channel, volume_controller, volume(pad.channel, gain)});
    pad_gain_ = gain;

    // Finds the first step after the position and goes back one. With steps at 0, 500 and 1000,
    // position 700 gives the second. Before the first step there is none, and the pad falls
    // silent.
    const auto next = std::ranges::upper_bound(pad.steps, position_ms + rounding_ms, {}, &WaitStep::start_ms);
    std::optional<u64> step;
    if (next != pad.steps.begin()) step = next - pad.steps.begin() - 1;
    // The chord of an unchanged step rings on and isn't struck again.
    if (step == pad_step_) return;
    end_pad(due);
    pad_step_ = step;
    if (!step) return;
    for (const u8 pitch : pad.steps[*step].pitches)
        start(pad.channel, pitch, pad.steps[*step].velocity, never, true, due);
}

bool Conductor::is_heard(const PerformanceTrack& track, f64 at_ms) const {
    const bool is_demo = cast_.mode == PracticeMode::DemoListen;
    switch (track.role) {
    case TrackRole::Player:
        if (is_demo) return true;
        // A Player track without a hand sounds only in DemoListen.
        if (!track.hand || !(performance_.has_band() || cast_.accompaniment)) return false;
        switch (*track.hand) {
        // A hand is played for the learner just when the filter leaves them the other one.
        case Hand::Left: return cast_.hands == HandFilter::RightOnly;
        case Hand::Right: return cast_.hands == HandFilter::LeftOnly;
        case Hand::Accompaniment: return true;
        default: return false;
        }
    case TrackRole::Call: return true;
    case TrackRole::Rival:
        // While waiting, a Rival is heard only within the call of an echo.
        return !waits() || std::ranges::any_of(performance_.echoes,
                                               [&](const Echo& echo) { return echo.call.contains(at_ms); });
    case TrackRole::Idea: return is_demo;
    case TrackRole::Written: return is_demo || cast_.accompaniment;
    default: return is_band_heard();
    }
}

bool Conductor::is_players(u8 channel) const {
    return std::ranges::any_of(performance_.tracks, [&](const PerformanceTrack& track) {
        return track.channel == channel && track.role == TrackRole::Player;
    });
}

bool Conductor::is_pads(u8 channel) const {
    return channel == performance_.wait.channel && !performance_.wait.steps.empty();
}

u8 Conductor::metronome_volume() const { return midi_value(std::clamp(levels_.metronome, 0.0, 1.0) * 127); }

bool Conductor::is_band_heard() const {
    // At level 0 the band's notes aren't started at all, and the percussion channel takes the
    // metronome's volume.
    return performance_.has_band() && !waits() && cast_.accompaniment && levels_.accompaniment > 0;
}

/// Without a band the drums' channel belongs to the metronome.
u8 Conductor::volume(u8 channel, f64 value) const {
    if (channel == percussion_channel && !is_band_heard()) return metronome_volume();
    // The instrument level scales the band as well. At 100/127 and an accompaniment level of 0.39,
    // a gain of 80 gives 40 on a band channel and stays 80 on the learner's.
    const f64 instrument = std::clamp(levels_.instrument, 0.0, 1.0) / usual_instrument_level;
    const f64 accompaniment = std::clamp(levels_.accompaniment, 0.0, 1.0) / usual_accompaniment_level;
    return midi_value(value * instrument * (is_players(channel) ? 1 : accompaniment));
}

void Conductor::start(const PerformanceNote& note, SessionEvents& due) {
    const auto& [role, label, channel, program, gain, pan, hand] = performance_.tracks[note.track];
    if (program && voices_[channel] != program) // parts may share a channel, and change their voice
        due.push_back({SessionEvent::Program, channel, *(voices_[channel] = program)});
    start(channel, note.pitch, note.velocity, note.end_ms(), false, due);
}

/// A key that several notes share goes up with the last of them.
void Conductor::start(u8 channel, u8 pitch, u8 velocity, f64 end_ms, bool is_pad, SessionEvents& due) {
    const auto same = std::ranges::find_if(
        sounding_, [&](const Sounding& note) { return note.channel == channel && note.pitch == pitch; });
    // The list holds at most one entry for a key. If it was held until 3000 and the new note ends
    // at 2000, it is released, struck again and held until 3000.
    if (same != sounding_.end()) {
        due.push_back({SessionEvent::NoteOff, channel, pitch});
        end_ms = std::max(end_ms, same->end_ms);
        sounding_.erase(same);
    }
    due.push_back({SessionEvent::NoteOn, channel, pitch, velocity});
    sounding_.push_back({end_ms, channel, pitch, is_pad});
}

void Conductor::end_notes(f64 until_ms, SessionEvents& due) {
    std::erase_if(sounding_, [&](const Sounding& note) {
        // Pad notes are ended by end_pad alone, or with everything else by silence.
        if (note.is_pad || note.end_ms > until_ms + rounding_ms) return false;
        due.push_back({SessionEvent::NoteOff, note.channel, note.pitch});
        return true;
    });
}

void Conductor::end_pad(SessionEvents& due) {
    std::erase_if(sounding_, [&](const Sounding& note) {
        if (note.is_pad) due.push_back({SessionEvent::NoteOff, note.channel, note.pitch});
        return note.is_pad;
    });
}

void Conductor::stop(SessionEvents& due) {
    // Releases just what was started here, one by one, unlike silence.
    end_notes(never, due);
    end_pad(due);
    // move_pedal clears the bit it lifts, so the loop ends after the last pedal that is down.
    for (u8 channel = 0; pedals_.any(); ++channel)
        if (pedals_.test(channel)) move_pedal(channel, 0, due);
    forget_place();
}

/// What the learner holds ends, too.
void Conductor::silence(SessionEvents& due) {
    due.push_back({SessionEvent::AllNotesOff});
    // Emptied without single releases, as the one event above stands for them all.
    sounding_.clear();
    pedals_.reset();
    forget_place();
}

void Conductor::forget_place() {
    position_ms_.reset();
    is_counting_in_ = false;
    // With no step remembered, hold_pad strikes its chord again after the next start.
    pad_step_.reset();
    waited_ms_ = 0;
}

void Conductor::set_levels(MixLevels levels) {
    levels_ = levels;
    // The next advance stops and takes its place anew, which sends the volumes for these levels.
    is_stopping_ = true;
}

void Conductor::set_program(u8 program) {
    for (PerformanceTrack& track : performance_.tracks)
        if (track.role == TrackRole::Player) track.program = std::min<u8>(program, 127);
    is_stopping_ = true;
}

void Conductor::set_count_in(u8 bars) {
    if (bars == performance_.count_in.bars) return;
    // Built from the composed count-in and not from the present one, so that bars can return after
    // a setting of 0.
    performance_.count_in = with_bars(count_in_, bars);
    // The next passage of a count-in begins again at the first click and skips those already past.
    is_counting_in_ = false;
}

void Conductor::close(SessionEvents& due) {
    stop(due);
    const auto set = [&](u8 channel, u8 controller, f64 value) {
        due.push_back({SessionEvent::Controller, channel, controller, midi_value(value)});
    };
    for (u8 channel = 0; channel < 16; ++channel) {
        const auto track = std::ranges::find(performance_.tracks, channel, &PerformanceTrack::channel);
        // Channels that neither a track nor the pad has used are left as they are.
        if (!is_pads(channel) && track == performance_.tracks.end()) continue;
        set(channel, pan_controller, 64);
        if (channel == percussion_channel)
            due.push_back({SessionEvent::Program, channel, 0}); // the usual kit
        // Plain levels without the usual-level scaling: an accompaniment of 0.78 gives 99.
        const f64 level = channel == percussion_channel ? levels_.metronome
                          : is_players(channel)         ? levels_.instrument
                                                        : levels_.accompaniment;
        set(channel, volume_controller, 127 * std::clamp(level, 0.0, 1.0));
    }
    due.push_back({SessionEvent::AllNotesOff});
}

} // namespace zorv
