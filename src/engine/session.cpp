#include "engine/session.hpp"

#include "base/numbers.hpp"
#include "engine/count_in.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

namespace zorv {

namespace {

constexpr f64 forever = std::numeric_limits<f64>::infinity();

} // namespace

PracticeSession::PracticeSession(std::shared_ptr<const SongScore> score, SessionConfig config)
    : score_(std::move(score)), config_(normalised(config)), leniency_(leniency(score_->instrument)),
      notes_(notes_to_play(*score_, config_.hand_filter)) {
    grades_[NoteGrade::Pending] = notes_.size();
    duration_ms_ = std::max(score_->duration_ms, 1.0);
    for (const NoteEvent& note : score_->notes)
        extend_duration(note.start_ms + std::max(note.duration_ms, rules::shortest_note_ms));
    expect_latency(0);
    restart();
    passages_.clear(); // nothing has sounded yet
}

PracticeSession::PracticeSession(SongScore score, SessionConfig config)
    : PracticeSession(std::make_shared<const SongScore>(std::move(score)), std::move(config)) {}

void PracticeSession::advance(f64 elapsed_ms) {
    if (!(elapsed_ms > 0) || !std::isfinite(elapsed_ms) || finished_) return;
    elapsed_ += {elapsed_ms};
    f64 budget_ms = tempo().in_score({elapsed_ms});
    for (int pass = 0; pass < rules::most_passes; ++pass) {
        if (!settle(budget_ms) || budget_ms <= rules::least_step_ms) return;
        budget_ms -= run(budget_ms);
    }
}

/// Decides what is due where the clock stands now. False when it may not run on.
bool PracticeSession::settle(f64 budget_ms) {
    if (counting_in()) return true;
    const LoopRange& loop = config_.loop_range_ms;
    if (loop && playhead_ms_ >= loop->second - rules::same_time_ms) wrap_loop();
    if (const auto step = awaited_step()) {
        if (playhead_ms_ < step->time_ms - rules::same_time_ms || resolve(*step)) return true;
        waiting_ = true;
        waited_ += tempo().on_wall(budget_ms);
        accompany(music_ms_ + budget_ms);
        return false;
    }
    if (loop || playhead_ms_ < duration_ms_ - rules::same_time_ms) return true;
    finish();
    return false;
}

/// Lets the clock run until the time is used up or something has to be decided. Returns the time used.
f64 PracticeSession::run(f64 budget_ms) {
    // The player may have been faster. Who keeps time takes along what lies between.
    if (playhead_ms_ > music_ms_ + (config_.free_pace ? rules::jump_slack_ms : config_.wait_leeway_ms)) {
        pass(Passage::Leap, music_ms_, playhead_ms_);
        music_ms_ = playhead_ms_;
    }
    const auto step = awaited_step();
    const LoopRange& loop = config_.loop_range_ms;
    const bool counts_in = counting_in();
    const f64 halt_ms = counts_in ? origin_ms_ : step ? step->time_ms : loop ? loop->second : duration_ms_;
    if (step && config_.free_pace && may_leap_to(halt_ms)) {
        playhead_ms_ = halt_ms; // nobody waits for the beat here
        return 0;
    }
    const f64 from_ms = playhead_ms_;
    playhead_ms_ = std::min(from_ms + budget_ms, halt_ms);
    if (counts_in)
        pass(Passage::CountIn, from_ms - origin_ms_, playhead_ms_ - origin_ms_);
    else
        accompany(playhead_ms_);
    if (config_.mode == PracticeMode::Continuous)
        miss_until(playhead_ms_ - leniency_.missed_after(tempo()) - tempo().in_score(latency_));
    return playhead_ms_ - from_ms;
}

/// The count-in takes its time, and so do free bars and what leads up to them.
bool PracticeSession::may_leap_to(f64 time_ms) const {
    return !counting_in() && std::ranges::none_of(free_regions_, [&](const FreeRegion& region) {
        return region.end_ms > playhead_ms_ + rules::same_time_ms && region.start_ms < time_ms;
    });
}

void PracticeSession::pass(Passage::Kind kind, f64 from_ms, f64 to_ms) {
    const bool goes_on = !passages_.empty() && passages_.back().kind == kind &&
                         passages_.back().to_ms == from_ms &&
                         (kind == Passage::Music || kind == Passage::CountIn);
    if (goes_on)
        passages_.back().to_ms = to_ms;
    else
        passages_.push_back({kind, from_ms, to_ms});
}

/// The accompaniment follows the clock in time. At a free pace it is behind a clock that leapt, and what
/// belongs to a step sounds only when that step is struck.
void PracticeSession::accompany(f64 to_ms) {
    to_ms = std::min(to_ms, playhead_ms_);
    if (const LoopRange& loop = config_.loop_range_ms; loop && music_ms_ < loop->second)
        to_ms = std::min(to_ms, loop->second - rules::same_time_ms); // what begins there is not heard
    if (const auto step = config_.free_pace ? awaited_step() : std::nullopt)
        to_ms = std::min(to_ms, step->time_ms - rules::same_time_ms);
    to_ms = std::max(to_ms, music_ms_);
    pass(Passage::Music, std::exchange(music_ms_, to_ms), to_ms);
}

/// Nobody will play the pending notes before this time any more.
void PracticeSession::miss_until(f64 time_ms) {
    for (; next_pending_ < notes_.size() && notes_[next_pending_].time_ms < time_ms; ++next_pending_) {
        NoteResult& note = notes_[next_pending_];
        if (note.grade != NoteGrade::Pending) continue;
        set_grade(note, NoteGrade::Missed);
        combo_ = 0;
        if (!finished_)
            graded_log_.push_back({playhead_ms_ - note.time_ms, playhead_ms_, note.pitch, NoteGrade::Missed});
    }
    skip_graded();
}

void PracticeSession::take_passages(Passages& passages) {
    passages.clear();
    passages.swap(passages_);
}

void PracticeSession::finish() {
    finished_ = true;
    waiting_ = false;
    if (config_.mode == PracticeMode::Continuous) miss_until(forever);
}

void PracticeSession::restart() {
    const LoopRange& loop = config_.loop_range_ms;
    const f64 start_ms = loop ? loop->first : start_position_ms_;
    forget_grades(-forever, forever);
    jump(start_ms);
    if (!loop)
        for (u64 i = 0; i < next_pending_; ++i) set_grade(notes_[i], NoteGrade::Missed);
    count_in_ms_ = count_in_beats(*score_, config_.count_in_bars, start_ms).duration_ms();
    playhead_ms_ = start_ms - count_in_ms_;
    elapsed_ = {};
    finished_ = false;
    forget_playing();
    input_log_.clear();
    graded_log_.clear();
    wrong_notes_ = combo_ = best_combo_ = 0;
}

void PracticeSession::restart(const SessionConfig& config) {
    *this = PracticeSession(score_, config);
    pass(Passage::Jump, origin_ms_, origin_ms_);
}

void PracticeSession::seek(f64 to_ms) {
    to_ms = clamp_finite(to_ms, 0.0, duration_ms_, 0.0);
    forget_grades(to_ms - rules::jump_slack_ms, forever);
    jump(to_ms);
    forget_input(to_ms);
    forget_playing();
    finished_ = false;
    combo_ = 0;
}

void PracticeSession::wrap_loop() {
    const auto [start_ms, end_ms] = *config_.loop_range_ms;
    forget_grades(start_ms - rules::jump_slack_ms, end_ms);
    const std::map<u8, Press> early = std::move(next_round_);
    jump(start_ms);
    forget_input(start_ms);
    begin_round(early);
}

/// The clock goes on from another place. Notes skipped so are out of the game until the player goes back.
void PracticeSession::jump(f64 to_ms) {
    end_ringing(false);
    pass(Passage::Jump, playhead_ms_, to_ms);
    playhead_ms_ = origin_ms_ = to_ms;
    music_ms_ = to_ms - rules::same_time_ms; // what begins there has yet to sound
    next_pending_ = index_at(to_ms - rules::jump_slack_ms);
    skip_graded();
    waiting_ = false;
    waited_ = {};
    presses_.clear();
    next_round_.clear();
}

u64 PracticeSession::index_at(f64 time_ms) const {
    return std::ranges::lower_bound(notes_, time_ms, {}, &NoteResult::time_ms) - notes_.begin();
}

u64 PracticeSession::notes_end() const {
    const LoopRange& loop = config_.loop_range_ms;
    return loop ? index_at(loop->second - rules::same_time_ms) : notes_.size();
}

void PracticeSession::skip_graded() {
    while (next_pending_ < notes_.size() && notes_[next_pending_].grade != NoteGrade::Pending)
        ++next_pending_;
}

void PracticeSession::set_grade(NoteResult& note, NoteGrade grade) {
    --grades_[note.grade];
    ++grades_[grade];
    note.grade = grade;
}

void PracticeSession::forget_grades(f64 from_ms, f64 to_ms) {
    const u64 first = index_at(from_ms);
    for (u64 i = first; i < notes_.size() && notes_[i].time_ms < to_ms; ++i) {
        NoteResult& note = notes_[i];
        set_grade(note, NoteGrade::Pending);
        note.offset_ms = note.played_at_ms = note.released_at_ms = {};
        note.wrong_attempts = note.combo_at_hit = 0;
        note.hit_velocity = 0;
        note.key_released = false;
    }
    std::erase_if(ringing_, [&](u64 i) { return notes_[i].grade == NoteGrade::Pending; });
    next_pending_ = std::min(next_pending_, first);
    skip_graded();
}

/// The first pending note from here on and those to be played together with it.
std::optional<PracticeSession::Step> PracticeSession::step_from(u64 index) const {
    const u64 end = notes_end();
    while (index < end && notes_[index].grade != NoteGrade::Pending) ++index;
    if (index >= end) return {};
    Step step{.first = index, .end = index, .time_ms = notes_[index].time_ms};
    for (; step.end < end && notes_[step.end].step == notes_[index].step; ++step.end)
        if (notes_[step.end].grade == NoteGrade::Pending) step.pitches.set(notes_[step.end].pitch);
    return step;
}

std::optional<PracticeSession::Step> PracticeSession::awaited_step() const {
    if (config_.mode != PracticeMode::WaitForNotes || counting_in()) return {};
    return step_from(next_pending_);
}

std::vector<u8> PracticeSession::list(const Pitches& pitches) {
    std::vector<u8> listed;
    for (u64 pitch = 0; pitch < pitches.size(); ++pitch)
        if (pitches.test(pitch)) listed.push_back(static_cast<u8>(pitch));
    return listed;
}

/// Ends the sound of what was hit: of released keys, or of everything.
void PracticeSession::end_ringing(bool released_only) {
    std::erase_if(ringing_, [&](u64 i) {
        if (released_only && !notes_[i].key_released) return false;
        notes_[i].released_at_ms = std::max(playhead_ms_, 0.0);
        return true;
    });
}

bool PracticeSession::counting_in() const { return playhead_ms_ < origin_ms_ - rules::same_time_ms; }

void PracticeSession::set_tempo_factor(f64 factor) {
    config_.tempo_factor = clamp_finite(factor, rules::slowest, rules::fastest, config_.tempo_factor);
}

void PracticeSession::set_loop(LoopRange loop) {
    // What lies behind the loop may have been played before there was one. The player comes to it again now.
    if (const LoopRange& old = config_.loop_range_ms; old && playhead_ms_ < old->second)
        forget_grades(old->second, forever);
    config_.loop_range_ms = valid_loop(loop);
}

void PracticeSession::set_start_position(f64 start_ms) {
    start_position_ms_ = clamp_finite(start_ms, 0.0, duration_ms_, 0.0);
    restart();
}

void PracticeSession::set_free_regions(std::vector<FreeRegion> regions) {
    free_regions_ = std::move(regions);
    for (const FreeRegion& region : free_regions_) extend_duration(region.end_ms);
}

void PracticeSession::set_scratches(std::vector<f64> times_ms) {
    scratches_ms_ = std::move(times_ms);
    std::ranges::sort(scratches_ms_);
}

bool PracticeSession::is_free() const {
    return std::ranges::any_of(free_regions_, [&](const FreeRegion& region) {
        return playhead_ms_ >= region.start_ms - rules::free_margin_ms &&
               playhead_ms_ <= region.end_ms + rules::free_margin_ms;
    });
}

void PracticeSession::extend_duration(f64 duration_ms) {
    if (std::isfinite(duration_ms)) duration_ms_ = std::max(duration_ms_, duration_ms);
}

SessionStatus PracticeSession::status() const {
    const auto count = [&](NoteGrade grade) { return grades_[grade]; };
    SessionStatus status;
    if (const auto step = step_from(next_pending_); step && waiting_)
        for (u64 i = step->first; i < step->end; ++i)
            if (notes_[i].grade == NoteGrade::Pending &&
                std::ranges::count(status.waiting_pitches, notes_[i].pitch) == 0)
                status.waiting_pitches.push_back(notes_[i].pitch);
    f64 earned = 0;
    for (const NoteGrade grade : {NoteGrade::Perfect, NoteGrade::Good, NoteGrade::Early, NoteGrade::Late}) {
        status.hits += count(grade);
        earned += accuracy_weight(grade) * count(grade);
    }
    status.missed = count(NoteGrade::Missed);
    const f64 judged = status.hits + status.missed + 0.5 * wrong_notes_;
    status.accuracy_pct = judged == 0 ? 100 : std::min(earned / std::max(judged, 1.0) * 100, 100.0);
    return status;
}

std::vector<JudgedNote> PracticeSession::judged_notes() const {
    return judge(notes_, {.leniency = leniency_,
                          .waits = config_.mode == PracticeMode::WaitForNotes,
                          .free_pace = config_.free_pace});
}

LiveScore PracticeSession::live_score() const { return zorv::live_score(judged_notes(), playhead_ms_); }

ScoreTimeline PracticeSession::score_timeline() const {
    return zorv::score_timeline(judged_notes(), duration_ms_);
}

SessionSummary PracticeSession::summary() const {
    return summarise(notes_, score_->measures,
                     {.mode = config_.mode,
                      .tempo_factor = config_.tempo_factor,
                      .pass_threshold_pct = config_.pass_threshold_pct,
                      .wrong_notes = wrong_notes_,
                      .max_combo = best_combo_,
                      .current_combo = combo_,
                      .now_ms = playhead_ms_});
}

DuelMeasures PracticeSession::duel_measures() const {
    return zorv::duel_measures(summary(), notes_, score_->measures);
}

} // namespace zorv
