// Which note of the score a played one belongs to, and how well it was timed.

#include "engine/session.hpp"

#include "base/numbers.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

WallMs believed(f64 latency_ms) {
    return {clamp_finite(latency_ms, -rules::latency_limit_ms, rules::latency_limit_ms, 0.0)};
}

} // namespace

void PracticeSession::expect_latency(f64 latency_ms) {
    latency_ = std::max(believed(latency_ms), WallMs{});
    constexpr f64 spare_ms = 10;
    if (!notes_.empty()) // the last one must still be playable, and heard
        extend_duration(notes_.back().time_ms + rules::match_window_ms +
                        Tempo{rules::fastest}.in_score(latency_) + spare_ms);
}

void PracticeSession::handle_input(const PlayedInputEvent& event, f64 latency_ms) {
    input_log_.push_back(event);
    if (config_.mode == PracticeMode::DemoListen) return;
    move_pedal(event.sustain_down);
    const u8 pitch = event.pitch_midi;
    if (!event.is_note_on || event.velocity == 0) return release_key(pitch);
    held_keys_.set(pitch);
    Press press{playhead_ms_, elapsed_, believed(latency_ms), pitch, event.velocity};
    if (config_.mode == PracticeMode::WaitForNotes) return play_for_step(press);
    press.time_ms -= tempo().in_score(press.latency);
    play_in_time(press);
}

void PracticeSession::take_graded(std::vector<GradedEvent>& graded) {
    graded.clear();
    graded.swap(graded_log_);
}

void PracticeSession::play_in_time(const Press& press) {
    const u8 pitch = press.pitch;
    if (const NoteResult* found = pending_near(pitch, press.time_ms)) {
        // Hands and voices may share a key. One press plays it for all of them.
        const u32 step = found->step;
        for (u64 i = found - notes_.data(), end = notes_end(); i < end && notes_[i].step == step; ++i)
            if (notes_[i].pitch == pitch && notes_[i].grade == NoteGrade::Pending)
                hit(notes_[i], press.time_ms - notes_[i].time_ms, press, press.time_ms);
        remember_attempt(Pitches().set(pitch));
    } else if (!keep_for_next_round(press, rules::match_window_ms)) {
        count_wrong(pitch, press.time_ms);
    }
}

void PracticeSession::play_for_step(const Press& press) {
    auto step = step_from(next_pending_);
    if (step && is_awaited(press.pitch, reach_ms(*step))) {
        if (leniency_.strummed) // what counts is the last stroke
            std::erase_if(presses_, [&](const Press& earlier) { return earlier.pitch == press.pitch; });
        presses_.push_back(press);
        // A step struck whole counts at once, and so does the next one if the other hand was ahead.
        while (step && step->time_ms <= reach_ms(*step) && resolve(*step)) step = step_from(next_pending_);
        return;
    }
    if ((!step && begin_next_round(press)) || keep_for_next_round(press, config_.wait_leeway_ms) ||
        !count_wrong(press.pitch, playhead_ms_))
        return;
    if (step && step->time_ms - playhead_ms_ <= config_.wait_leeway_ms)
        for (u64 i = step->first; i < step->end; ++i)
            if (notes_[i].grade == NoteGrade::Pending) ++notes_[i].wrong_attempts;
}

/// Up to which time notes may be struck now. To keys the next step is there as soon as the one before it is
/// done. A string that rings on would be taken for it.
f64 PracticeSession::reach_ms(const Step& step) const {
    const f64 from_ms = !leniency_.strummed && may_leap_to(step.time_ms) ? step.time_ms : playhead_ms_;
    return from_ms + (is_strum(step) ? std::max(config_.wait_leeway_ms, leniency_.strum_early_ms)
                                     : config_.wait_leeway_ms);
}

/// A player who keeps time strikes the first notes of a loop now and then just before it wraps.
bool PracticeSession::keep_for_next_round(Press press, f64 window_ms) {
    if (!config_.loop_range_ms) return false;
    const auto [start_ms, end_ms] = *config_.loop_range_ms;
    press.time_ms -= end_ms - start_ms;
    for (u64 i = index_at(start_ms - rules::jump_slack_ms), end = notes_end();
         i < end && notes_[i].time_ms <= press.time_ms + window_ms; ++i) {
        if (notes_[i].pitch != press.pitch) continue;
        next_round_[press.pitch] = press;
        return true;
    }
    return false;
}

/// Who has played a loop to its end may begin it again before the clock is there.
bool PracticeSession::begin_next_round(const Press& press) {
    const LoopRange& loop = config_.loop_range_ms;
    if (!loop || !may_leap_to(loop->second) || (leniency_.strummed && !config_.free_pace)) return false;
    const u64 first = index_at(loop->first - rules::jump_slack_ms);
    for (u64 i = first, end = notes_end(); i < end && notes_[i].step == notes_[first].step; ++i) {
        if (notes_[i].pitch != press.pitch) continue;
        next_round_[press.pitch] = press;
        next_round_[press.pitch].time_ms -= loop->second - loop->first;
        playhead_ms_ = loop->second;
        return true;
    }
    return false;
}

void PracticeSession::begin_round(const std::map<u8, Press>& early) {
    for (const auto& [pitch, press] : early)
        config_.mode == PracticeMode::Continuous ? play_in_time(press) : play_for_step(press);
    for (const auto& [pitch, press] : early)
        if (!held_keys_.test(pitch)) release_key(pitch);
}

void PracticeSession::hit(NoteResult& note, f64 offset_ms, const Press& press, f64 heard_ms) {
    set_grade(note, grade_of(offset_ms));
    best_combo_ = std::max(best_combo_, ++combo_);
    note.offset_ms = offset_ms;
    note.played_at_ms = press.time_ms;
    note.hit_velocity = press.velocity;
    note.combo_at_hit = combo_;
    note.key_released = !held_keys_.test(note.pitch);
    if (note.key_released)
        note.released_at_ms = press.time_ms + rules::short_press_ms;
    else
        ringing_.push_back(&note - notes_.data());
    graded_log_.push_back({offset_ms, heard_ms, note.pitch, note.grade});
    skip_graded();
}

/// Grades the whole step once all its pitches have been played; until then nothing. The keys of a chord are
/// held together, by the fingers or the pedal. Who rolls it may have left the first when the last comes.
bool PracticeSession::resolve(const Step& step) {
    std::erase_if(presses_, [&](const Press& press) { return !press.is_sounding && !is_recent(press); });
    const auto press_of = [&](u8 pitch) { return std::ranges::find(presses_, pitch, &Press::pitch); };
    for (u64 i = step.first; i < step.end; ++i)
        if (notes_[i].grade == NoteGrade::Pending && press_of(notes_[i].pitch) == presses_.end())
            return false;

    // The clock has waited for many a late finger. Who is early takes it along.
    const f64 leap_ms = may_leap_to(step.time_ms) ? std::max(step.time_ms - playhead_ms_, 0.0) : 0;
    for (u64 i = step.first; i < step.end; ++i) {
        NoteResult& note = notes_[i];
        if (note.grade != NoteGrade::Pending) continue;
        Press press = *press_of(note.pitch);
        const f64 offset_ms = config_.free_pace ? 0
                              : waiting_        ? std::max(waited_ - press.latency, WallMs{}).ms
                                                : press.time_ms - note.time_ms;
        press.time_ms += leap_ms;
        hit(note, offset_ms, press, playhead_ms_);
    }
    playhead_ms_ += leap_ms;
    waiting_ = false;
    waited_ = {};
    for (const u8 pitch : list(step.pitches)) presses_.erase(press_of(pitch));
    // The other hand may be ahead. What it struck longer ago was a mistake that nobody called wrong.
    std::erase_if(presses_, [&](const Press& press) { return !is_recent(press); });
    for (Press& press : presses_) press.time_ms += leap_ms;
    attempt_at_.reset();
    remember_attempt(step.pitches);
    return true;
}

bool PracticeSession::is_recent(const Press& press) const {
    return elapsed_ - press.at <= leniency_.chord_spread;
}

/// The first pending note that is close enough, even when a later one is closer: who plays steadily early or
/// late strikes fast repeated notes in their order. If none is that close, the nearest.
const NoteResult* PracticeSession::pending_near(u8 pitch, f64 time_ms) const {
    const auto distance_ms = [&](const NoteResult& note) { return std::abs(note.time_ms - time_ms); };
    const NoteResult* nearest = nullptr;
    for (u64 i = next_pending_, end = notes_end();
         i < end && notes_[i].time_ms <= time_ms + rules::match_window_ms; ++i) {
        const NoteResult& note = notes_[i];
        if (note.grade != NoteGrade::Pending || note.pitch != pitch ||
            distance_ms(note) > rules::match_window_ms)
            continue;
        if (distance_ms(note) <= rules::good_ms) return &note;
        if (!nearest || distance_ms(note) < distance_ms(*nearest)) nearest = &note;
    }
    return nearest;
}

bool PracticeSession::is_awaited(u8 pitch, f64 until_ms) const {
    for (u64 i = next_pending_, end = notes_end(); i < end && notes_[i].time_ms <= until_ms; ++i)
        if (notes_[i].grade == NoteGrade::Pending && notes_[i].pitch == pitch) return true;
    return false;
}

/// False when there is a reason to forgive the note.
bool PracticeSession::count_wrong(u8 pitch, f64 time_ms) {
    const bool waits = config_.mode == PracticeMode::WaitForNotes;
    if (time_ms < origin_ms_ - (waits ? config_.wait_leeway_ms : rules::match_window_ms))
        return false; // fingers look for their keys during the count-in
    // The last notes of a loop may be struck late, or heard late, when it has wrapped.
    const auto ends_last_round = [&](const std::pair<f64, f64>& loop) {
        if (playhead_ms_ < loop.first) return false;
        const f64 unwrapped_ms = time_ms + loop.second - loop.first;
        const auto last = notes_.begin() + index_at(unwrapped_ms - rules::match_window_ms);
        return std::any_of(last, std::max(last, notes_.begin() + notes_end()),
                           [&](const NoteResult& note) { return note.pitch == pitch; });
    };
    const auto is_near = [&](const FreeRegion& region, f64 at_ms) {
        return at_ms >= region.start_ms - rules::free_margin_ms &&
               at_ms <= region.end_ms + rules::free_margin_ms;
    };
    const auto allows = [&](const FreeRegion& region) {
        if (is_near(region, time_ms)) return true;
        if (!config_.loop_range_ms) return false;
        const auto [start_ms, end_ms] = *config_.loop_range_ms; // whose ends meet
        const FreeRegion looped{std::max(region.start_ms, start_ms), std::min(region.end_ms, end_ms)};
        return looped.start_ms < looped.end_ms && (is_near(looped, time_ms - (end_ms - start_ms)) ||
                                                   is_near(looped, time_ms + (end_ms - start_ms)));
    };
    if (std::ranges::any_of(free_regions_, allows) || rings_along(pitch)) return false;
    if (config_.loop_range_ms && ends_last_round(*config_.loop_range_ms)) return false;
    const auto chord = step_to_strike(leniency_.extra_before_ms, leniency_.extra_after_ms);
    if (chord && is_strum(*chord)) return false;
    ++wrong_notes_;
    combo_ = 0;
    graded_log_.push_back({0, time_ms, pitch, NoteGrade::Missed});
    return true;
}

void PracticeSession::release_key(u8 pitch) {
    held_keys_.reset(pitch);
    for (const u64 i : ringing_)
        if (notes_[i].pitch == pitch) notes_[i].key_released = true;
    if (!sustain_down_) end_sounds();
}

void PracticeSession::move_pedal(bool down) {
    const bool lifted = sustain_down_ && !down;
    sustain_down_ = down;
    if (lifted) end_sounds();
}

/// Of all keys that are up.
void PracticeSession::end_sounds() {
    for (Press& press : presses_) press.is_sounding &= held_keys_.test(press.pitch);
    end_ringing(true);
}

void PracticeSession::forget_playing() {
    held_keys_.reset();
    sustain_down_ = false;
    attempt_.reset();
    attempt_at_.reset();
    struck_at_.clear();
}

void PracticeSession::forget_input(f64 from_ms) {
    std::erase_if(input_log_, [&](const PlayedInputEvent& event) { return event.timestamp_ms >= from_ms; });
}

/// A string that sounds along with what was just struck: one too many in a strum, or one struck again.
bool PracticeSession::rings_along(u8 pitch) const {
    if (!attempt_at_ || elapsed_ - *attempt_at_ > leniency_.repeat) return false;
    const auto struck = struck_at_.find(pitch);
    return attempt_.count() > 1 ||
           (struck != struck_at_.end() && elapsed_ - struck->second <= leniency_.repeat_memory);
}

void PracticeSession::remember_attempt(const Pitches& pitches) {
    if (!leniency_.strummed) return;
    const bool same_strum = attempt_at_ && elapsed_ - *attempt_at_ <= leniency_.strum;
    attempt_ = same_strum ? attempt_ | pitches : pitches;
    attempt_at_ = elapsed_;
    for (const u8 pitch : list(pitches)) struck_at_[pitch] = elapsed_;
}

std::optional<PracticeSession::Step> PracticeSession::step_to_strike(f64 before_ms, f64 after_ms) const {
    if (!leniency_.strummed || finished_ || config_.mode == PracticeMode::DemoListen) return {};
    u64 first = next_pending_;
    if (config_.mode == PracticeMode::Continuous)
        while (first < notes_.size() && notes_[first].time_ms + after_ms < playhead_ms_) ++first;
    auto step = step_from(first);
    if (step && !waiting_ && step->time_ms - before_ms > playhead_ms_) return {};
    return step;
}

std::vector<ChordTarget> PracticeSession::upcoming_steps(f64 lookahead_ms) const {
    std::vector<ChordTarget> targets;
    // A strum is known after its last string.
    auto step = step_to_strike(lookahead_ms, leniency_.missed_after(tempo()) + tempo().in_score(latency_));
    const u64 most = config_.mode == PracticeMode::Continuous ? 3 : 1;
    while (step && targets.size() < most &&
           (targets.empty() || step->time_ms <= playhead_ms_ + lookahead_ms)) {
        const auto scratch = std::ranges::lower_bound(scratches_ms_, step->time_ms - rules::jump_slack_ms);
        const bool scratched =
            scratch != scratches_ms_.end() && *scratch <= step->time_ms + rules::jump_slack_ms;
        targets.push_back({step->time_ms, list(step->pitches), step->first, scratched});
        step = step_from(step->end);
    }
    return targets;
}

} // namespace zorv
