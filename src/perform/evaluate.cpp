/*
 * Judges a take from a plan and a practice session, either while it runs or once it is final. The
 * constructor judges the echoes; run() then fills one ActivityStatus in a fixed order. The turns
 * come first, since answers() reads them, then the deciding parts, since the first part gives the
 * overall percentage, and then the further parts and the rival's points. The parts share one idea
 * of progress: what is good is set against what could have been good by now. A final take has
 * everything due and leaves out the cue, the section and the hidden notes.
 */
#include "perform/evaluate.hpp"

#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

constexpr u8 stops_needed_pct = 75;
constexpr f64 cue_ms = 5000, handover_ms = 60;

// Rounds to one decimal: 2 of 3 gives 66.7. With nothing to count yet it gives 0, so there is no
// division by zero.
f64 percent(f64 ok, f64 of) { return of > 0 ? std::round(1000 * ok / of) / 10 : 0; }

// Holds references to the plan and the session, so both have to outlive it. It serves one run(),
// which moves the status out.
class Evaluation {
public:
    Evaluation(const ActivityPlan& plan, const PracticeSession& session, bool final)
        : plan_(plan), rules_(plan.rules), session_(session), take_(session, plan.start_ms(), final),
          is_demo_(session.config().mode == PracticeMode::DemoListen) {
        // One result for each echo, in the plan's order. turns() and is_over() pair the two lists
        // by index.
        for (const Echo& echo : plan.echoes) echoes_.push_back(judge_echo(plan, take_, echo));
    }

    ActivityStatus run() {
        status_.turns = turns();
        add_deciding_parts();
        add_further_parts();
        if (plan_.rival) compare_with_rival();
        // With a rival the percentage is a tenth of the player's points, so 845 points show as
        // 84.5. This has to follow compare_with_rival(), which sets those points.
        status_.pct = plan_.rival             ? status_.player_points->total / 10.0
                      : status_.parts.empty() ? 0
                                              : status_.parts.front().pct;
        status_.phase = phase();
        status_.counts = counts();
        if (take_.final) return std::move(status_);
        status_.hidden_note_ids = hidden_notes();
        status_.cue = cue();
        const auto section =
            std::ranges::find_if(plan_.sections, [this](const auto& section) { return is_now(section); });
        if (section != plan_.sections.end()) status_.section = section - plan_.sections.begin();
        return std::move(status_);
    }

private:
    std::vector<Mark> turns() const {
        std::vector<Mark> marks;
        // A judgement shows only once its window has ended or the take is final. Until then the
        // mark is Now or Ahead and the hint is dropped, so an unfinished answer is not called
        // missed.
        const auto add = [&](f64 start_ms, f64 end_ms, MarkState state, std::optional<MarkHint> hint) {
            if (take_.final || take_.now_ms >= end_ms)
                marks.push_back({start_ms, end_ms, state, hint});
            else
                marks.push_back(
                    {start_ms, end_ms, take_.now_ms >= start_ms ? MarkState::Now : MarkState::Ahead, {}});
        };
        // Echoes go in before the free windows. answers() skips as many marks as there are echoes,
        // so this order has to stay.
        for (std::size_t i = 0; i < echoes_.size(); ++i)
            add(plan_.echoes[i].answer.start_ms, plan_.echoes[i].answer.end_ms, echoes_[i].state,
                echoes_[i].hint);
        for (const FreeWindow& window : plan_.free) {
            const auto hint = judge_free_window(plan_, take_, window);
            // No hint means that nothing was wrong with the window.
            add(window.start_ms, window.end_ms, hint ? MarkState::Missed : MarkState::Ok, hint);
        }
        return marks;
    }

    // The part added first is the one that run() takes the percentage from, and the one that the
    // grade may check against a count in the goal. A part added without a target is shown but
    // cannot fail the take.
    void add_deciding_parts() {
        const u8 target = rules_.target_pct;
        switch (rules_.metric) {
        case SuccessMetric::Notes:
            if (rules_.activity != Activity::Echo) return add(notes(), target);
            add(echo_notes(), target);
            return add(echo_shape());
        case SuccessMetric::Pulse: add(pulse(), target); return add(notes());
        case SuccessMetric::Hold: add(held(), target); return add(notes(), target);
        case SuccessMetric::Silence: add(stops(), target); return add(notes());
        case SuccessMetric::Contour: add(echo_shape(), target); return add(echo_notes());
        case SuccessMetric::Answers: return add(answers(), target);
        // No needs here: with a rival the points decide, and add() would drop a need anyway.
        case SuccessMetric::BeatRival: add(pulse()); return add(notes());
        }
    }

    // Adds what the metric did not already cover, so no part shows twice. Stops need their own 75
    // percent, whatever the target is, and are left out when the take waits for the player. The
    // handover also has to reach the target; pulse_alone() and answers() only inform.
    void add_further_parts() {
        const SuccessMetric metric = rules_.metric;
        if (!plan_.stops.empty() && metric != SuccessMetric::Silence && !take_.waits)
            add(stops(), stops_needed_pct);
        if (metric == SuccessMetric::Pulse && !plan_.drop_outs.empty())
            add(pulse_alone());
        else if (metric == SuccessMetric::Notes && plan_.stops.empty() && !take_.waits)
            if (const auto part = handover()) add(*part, rules_.target_pct);
        if (metric != SuccessMetric::Answers && !plan_.free.empty()) add(answers());
    }

    void add(PartProgress part, std::optional<u8> need_pct = {}) {
        // Against a rival no part can fail the take by itself.
        part.need_pct = plan_.rival ? std::nullopt : need_pct;
        status_.parts.push_back(part);
    }

    /// Counts what is good and what could have been by now.
    template <class Items, class IsOk, class IsDue>
    PartProgress count(PartKind kind, const Items& items, IsOk is_ok, IsDue is_due) const {
        PartProgress part;
        part.kind = kind;
        part.of = std::size(items);
        for (const auto& item : items) {
            const bool ok = is_ok(item);
            part.ok += ok;
            // An item that is already good is due at once, even ahead of its time, so ok never
            // exceeds due. With 10 notes, 4 good and 1 missed, due is 5 and the percentage 80, not
            // 40.
            part.due += take_.final || ok || is_due(item);
        }
        part.pct = percent(part.ok, part.due);
        return part;
    }

    auto is_late() const {
        return [this](const NoteResult& note) { return take_.is_past(note.time_ms); };
    }
    // Asks only for the timing, not for the grade. A note without an offset is not on time, and
    // the window reaches equally far to both sides.
    auto is_on_time() const {
        return [this](const NoteResult& note) {
            return note.offset_ms && std::abs(*note.offset_ms) <= window_ms_;
        };
    }
    // The end is excluded, so of two spans that touch only the later one is running at their
    // border.
    bool is_now(const auto& span) const {
        return take_.now_ms >= span.start_ms && take_.now_ms < span.end_ms;
    }

    PartProgress notes() const {
        PartProgress part = count(PartKind::Notes, take_.notes, is_clean, is_late());
        // Each wrong note weighs as half a missed one: 8 good of 10 due with 4 wrong notes is 8 /
        // 12, or 66.7. Only the percentage changes, not the counts. A take that waits is not
        // charged for them.
        part.pct = percent(part.ok, part.due + (take_.waits ? 0 : 0.5 * take_.wrong_notes));
        return part;
    }

    PartProgress pulse() const {
        PartProgress part = count(PartKind::Pulse, take_.notes, is_on_time(), is_late());
        // Unlike in notes(), wrong notes weigh here even if the take waits.
        part.pct = percent(part.ok, part.due + 0.5 * take_.wrong_notes);
        return part;
    }

    /// Without the band.
    PartProgress pulse_alone() const {
        // The notes of all the drop-outs in one list, so that they give one percentage. Wrong
        // notes are not charged here.
        std::vector<NoteResult> alone;
        for (const Span& drop_out : plan_.drop_outs) {
            const auto notes = take_.notes_in(drop_out);
            alone.insert(alone.end(), notes.begin(), notes.end());
        }
        return count(PartKind::PulseAlone, alone, is_on_time(), is_late());
    }

    PartProgress held() const {
        std::vector<NoteResult> long_notes;
        // Long means one and a half beats or more: from 750 ms if a beat lasts 500. A piece
        // without such notes is judged by all of its notes instead, see below.
        for (const NoteResult& note : take_.notes)
            if (note.duration_ms >= 1.5 * plan_.beat_ms) long_notes.push_back(note);
        // Four fifths of the written length is enough: 800 ms for a note of 1000. A key that is
        // still down counts up to now, so a note can turn good before it is released.
        const auto is_held = [&](const NoteResult& note) {
            return is_hit(note.grade) && note.played_at_ms &&
                   note.released_at_ms.value_or(take_.now_ms) - *note.played_at_ms >= 0.8 * note.duration_ms;
        };
        // Only after the note's end and the match window is a note that was not held counted
        // against the player.
        const auto is_over = [&](const NoteResult& note) {
            return take_.now_ms >= note.time_ms + note.duration_ms + rules::match_window_ms;
        };
        return count(PartKind::Held,
                     long_notes.empty() ? take_.notes : std::span<const NoteResult>(long_notes), is_held,
                     is_over);
    }

    PartProgress stops() const {
        return count(
            PartKind::Stops, plan_.stops,
            [&](const Span& stop) { return stop_kept(take_, stop, rules_.window()); },
            [&](const Span& stop) { return take_.now_ms >= stop.end_ms; });
    }

    PartProgress answers() const {
        // Takes only the free windows' marks, which lie behind those of the echoes. A mark is Ok
        // only after its window has ended, so nothing counts early.
        const std::span<const Mark> marks = std::span(status_.turns).subspan(plan_.echoes.size());
        return count(
            PartKind::Answers, marks, [](const Mark& mark) { return mark.state == MarkState::Ok; },
            [&](const Mark& mark) { return take_.now_ms >= mark.end_ms; });
    }

    PartProgress echo_shape() const { return echo_part(PartKind::EchoShape, &EchoResult::shape_ok); }

    // The counts tell how many echoes were right as a whole, but the percentage gives credit for
    // partly right ones: two finished echoes with ratios 1 and 0.5 make 75.
    PartProgress echo_notes() const {
        PartProgress part = echo_part(PartKind::EchoNotes, &EchoResult::notes_ok);
        f64 ratios = 0;
        // The same condition as for due in count(), so that the sum and its divisor cover the same
        // echoes. The cap keeps one echo from making up for another.
        for (const EchoResult& echo : echoes_)
            if (take_.final || echo.notes_ok || is_over(echo)) ratios += std::min(echo.ratio, 1.0);
        part.pct = percent(ratios, part.due);
        return part;
    }

    // The member pointer picks which of an echo's two verdicts counts; when an echo is due is the
    // same for both.
    PartProgress echo_part(PartKind kind, bool EchoResult::*ok) const {
        return count(
            kind, echoes_, [&](const EchoResult& echo) { return echo.*ok; },
            [&](const EchoResult& echo) { return is_over(echo); });
    }
    bool is_over(const EchoResult& echo) const {
        // Finds the index from the address, so the echo has to be an element of echoes_ itself. A
        // copy would give a meaningless index.
        return take_.now_ms >= plan_.echoes[&echo - echoes_.data()].answer.end_ms;
    }

    /// Where one hand takes over from the other without a gap. None when that never happens.
    std::optional<PartProgress> handover() const {
        const auto& score_notes = session_.score()->notes;
        const auto hand = [&](const NoteResult& note) {
            // A note id beyond the score has no hand, rather than reading past the end.
            return note.note_id < score_notes.size() ? score_notes[note.note_id].hand : Hand::Unassigned;
        };
        std::optional<PartProgress> part;
        for (std::size_t i = 1; i < take_.notes.size(); ++i) {
            const NoteResult &from = take_.notes[i - 1], &to = take_.notes[i];
            // Needs two notes in a row with different hands, the second starting later and within
            // 60 ms of the first one's written end. If the first ends at 480, a start at 500 is a
            // handover and one at 560 is not.
            if (hand(from) == hand(to) || from.time_ms >= to.time_ms ||
                std::abs(from.time_ms + from.duration_ms - to.time_ms) >= handover_ms)
                continue;
            // Made as soon as the score has a handover, even one still ahead, so the part is there
            // from the start with 0 of 0. Unlike in count(), its total grows only as handovers are
            // reached.
            if (!part) part.emplace().kind = PartKind::Handover;
            const bool played = is_clean(from) && is_clean(to), past = take_.is_past(to.time_ms);
            if (!played && !past) continue;
            // Negative if the notes overlap, which always passes as smooth. A missing time counts
            // as no gap.
            const f64 gap_ms =
                from.released_at_ms && to.played_at_ms ? *to.played_at_ms - *from.released_at_ms : 0;
            // The longer the first note, the longer the gap may be: 60 ms plus the timing window
            // after a note of 500 ms.
            const bool smooth = played && gap_ms <= 0.12 * from.duration_ms + window_ms_;
            ++part->of;
            part->ok += smooth;
            part->due += smooth || past;
            part->pct = percent(part->ok, part->due);
        }
        return part;
    }

    void compare_with_rival() {
        // The tally has no end, so notes after the last section count too. Its wrong notes are
        // replaced by the count of the whole take.
        Banked tally = tally_window(plan_, take_, {plan_.start_ms(), std::numeric_limits<f64>::infinity()});
        tally.wrong = static_cast<u32>(take_.wrong_notes);
        // Kept before the banked points join the tally, because the player's share further down
        // adds the banked notes itself.
        const u32 notes = tally.notes;
        const Banked banked = plan_.checkpoint ? plan_.checkpoint->banked : Banked{};
        tally += banked;
        status_.player_points = concert_points(tally);

        // He shows his points as the piece goes on, never ahead of the player.
        const auto has_come = [&](const PlannedRival::Note& note) {
            return take_.final || note.time_ms <= take_.now_ms;
        };
        f64 come = 0, all = 0;
        bool weighted = false;
        // If no note of the rival has a quality above 0, they all weigh the same; otherwise the
        // share would have nothing to divide by.
        for (const PlannedRival::Note& note : plan_.rival->notes) weighted |= note.quality > 0;
        for (const PlannedRival::Note& note : plan_.rival->notes) {
            const f64 weight = weighted ? note.quality : 1;
            all += weight;
            come += has_come(note) ? weight : 0;
        }
        const f64 past = std::ranges::count_if(take_.notes, is_late());
        // How far the player has come, counting the notes from before the checkpoint as done. With
        // 20 notes banked and 10 of 30 past, that is 30 / 50.
        const f64 players = tally.notes > 0 ? (past + banked.notes) / (notes + banked.notes) : 1;
        // The smaller share holds: if the rival's notes have come to 0.6 and the player's to 0.5,
        // the rival shows half of his final points.
        const f64 share = std::min(all > 0 ? come / all : 1, players);
        MatchPoints rival;
        rival.timing = static_cast<u32>(std::round(plan_.rival->points.timing * share));
        rival.flow = static_cast<u32>(std::round(plan_.rival->points.flow * share));
        // Summed after rounding, so that the total agrees with the two numbers it is made of.
        rival.total = rival.timing + rival.flow;
        status_.rival_points = rival;
        status_.sections = section_marks();
    }

    std::vector<SectionMark> section_marks() const {
        std::vector<SectionMark> marks;
        // Marks from before the checkpoint are taken over as they are, and the loop goes on behind
        // them. They therefore have to belong to the first sections of the plan, without gaps.
        if (plan_.checkpoint) marks = plan_.checkpoint->marks;
        // The rival's full points, not his share so far. As a floating number it can go below zero
        // when 100 is taken off, where an unsigned one would wrap.
        const f64 pass_mark = plan_.rival->points.total;
        for (std::size_t i = marks.size(); i < plan_.sections.size(); ++i) {
            const PerformanceSection& section = plan_.sections[i];
            const bool over = take_.final || take_.now_ms >= section.end_ms;
            SectionMark& mark = marks.emplace_back();
            if (!over) {
                mark.state = take_.now_ms >= section.start_ms ? MarkState::Now : MarkState::Ahead;
            } else if (section.part == design::ConcertPart::Bramble) {
                mark.state = MarkState::Ok;
            } else {
                const u32 points =
                    concert_points(tally_window(plan_, take_, {section.start_ms, section.end_ms})).total;
                mark.points = points;
                // Against a rival with 720 points, 720 or more is Ok, 620 to 719 is Close and less
                // is Missed. failed_section() in the grading starts from these marks.
                mark.state = points >= pass_mark         ? MarkState::Ok
                             : points >= pass_mark - 100 ? MarkState::Close
                                                         : MarkState::Missed;
            }
        }
        return marks;
    }

    // The first match wins, so the order settles what shows when spans overlap: an answer goes
    // before a call, and both go before a drop-out.
    ActivityPhase phase() const {
        if (take_.final) return ActivityPhase::Done;
        // A start before zero still counts in until zero.
        if (take_.now_ms < std::max(plan_.start_ms(), 0.0)) return ActivityPhase::CountIn;
        if (session_.config().free_pace) return ActivityPhase::Explore;
        // The last argument tells where the span lies: the item itself, or one member of an echo.
        const auto any = [&](const auto& spans, auto span) {
            return std::ranges::any_of(
                spans, [this](const auto& each) { return is_now(each); }, span);
        };
        if (any(plan_.free, std::identity())) return ActivityPhase::Free;
        if (any(plan_.echoes, &Echo::answer)) return ActivityPhase::Answer;
        if (any(plan_.echoes, &Echo::call)) return ActivityPhase::Listen;
        return any(plan_.drop_outs, std::identity()) ? ActivityPhase::Alone : ActivityPhase::Play;
    }

    // Whether the result may count at all. A demo never does, a take that waits does not if timing
    // is part of the goal, and a match needs both hands.
    bool counts() const {
        const SuccessMetric metric = rules_.metric;
        const bool timing_counts = rules_.timed || metric == SuccessMetric::Pulse ||
                                   metric == SuccessMetric::Silence || metric == SuccessMetric::BeatRival;
        const bool both_hands = session_.config().hand_filter == HandFilter::Both;
        return !is_demo_ && !(timing_counts && take_.waits) && (!plan_.rival || both_hands);
    }

    /// An answer by ear is not to be read.
    std::vector<u32> hidden_notes() const {
        std::vector<u32> ids;
        for (const Echo& echo : plan_.echoes)
            if (!is_demo_ && take_.now_ms < echo.answer.end_ms)
                ids.insert(ids.end(), echo.answer_note_ids.begin(), echo.answer_note_ids.end());
        return ids;
    }

    std::optional<std::string> cue() const {
        // Finds the last cue that has begun, so the cues have to be sorted by time. One at 10000
        // ms shows until just before 15000, or until the next one takes its place.
        const auto next = std::ranges::upper_bound(plan_.cues, take_.now_ms, {}, &PerformanceCue::at_ms);
        if (next == plan_.cues.begin() || take_.now_ms >= std::prev(next)->at_ms + cue_ms) return {};
        return std::prev(next)->text;
    }

    const ActivityPlan& plan_;
    const ActivityRules& rules_;
    const PracticeSession& session_;
    const Take take_;
    // Computed from take_ and rules_, so it has to be declared after both: members are initialised
    // in the order of their declaration.
    const f64 window_ms_ = take_.tempo.in_score(rules_.window());
    const bool is_demo_;
    std::vector<EchoResult> echoes_;
    ActivityStatus status_;
};

} // namespace

// Everything is judged anew on each call and nothing is carried over from the last.
ActivityStatus evaluate_activity(const ActivityPlan& plan, const PracticeSession& session, bool final) {
    return Evaluation(plan, session, final).run();
}

} // namespace zorv
