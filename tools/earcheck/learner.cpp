/*
 * Lets a simulated learner play a piece on a simulated instrument and reports how the session
 * graded it. Grips are planned by score time; when the lesson's playhead comes near, they turn
 * into moves by wall time. In each hop the moves shape the sound, the analyser and matcher listen
 * to it, and what they hear goes to the session as key presses. That closes the circle, because
 * the session's playhead decides when the next grip is due. An activity's free windows and stops
 * must be planned before the playing starts.
 */
#include "learner.hpp"

#include "base/random.hpp"
#include "core/note_names.hpp"
#include "curriculum/lesson_rules.hpp"
#include "guitar/analyser.hpp"
#include "guitar/matcher.hpp"
#include "hand.hpp"
#include "perform/compose_backing.hpp"
#include "perform/grade.hpp"
#include "perform/judge_free.hpp"

#include <cmath>
#include <fmt/format.h>
#include <functional>
#include <map>
#include <numbers>
#include <random>
#include <utility>

namespace zorv::earcheck {

namespace {

constexpr f64 lookahead_ms = 170, latency_ms = 100; // as in the program
constexpr f64 ahead_ms = 40;                        // the hands move before the string sounds
// A step that still waits is tried again about a second after the last stroke. No take runs beyond
// 25 minutes, even if the lesson never ends.
constexpr f64 again_ms = 1000, longest_ms = 1.5e6;
constexpr f64 lost_share = 0.05; // of the steps that wait
constexpr f64 ever = std::numeric_limits<f64>::infinity();

// Good for one take: the queues are used up while playing, and the result is moved out at the end.
class Take {
public:
    // The session always gets the written score, while the hands follow the played one if there is
    // one; that is how mistakes come in. The random numbers hang on the learner's seed and the
    // piece's id, so the same pair plays the same again.
    Take(const Piece& piece, const SessionConfig& config, const Learner& learner,
         std::unique_ptr<Instrument> instrument)
        : piece_(piece), learner_(learner), session_(piece.score, config), instrument_(std::move(instrument)),
          random_(mix64(learner.seed) ^ fnv1a(piece.id)),
          waits_(session_.config().mode == PracticeMode::WaitForNotes),
          grips_(grips_of(piece.played ? *piece.played : *piece.score,
                          piece.design && piece.set < piece.design->variants.size()
                              ? &piece.design->variants[piece.set]
                              : nullptr)) {
        matcher_.set_instrument(piece.score->instrument, piece.score->tuning);
    }

    // Only adds to the plan, so it has to come before play. A lesson that waits for notes gets no
    // planned stops.
    void follow(const ActivityPlan& plan) {
        prepare(session_, plan);
        for (const FreeWindow& window : plan.free) improvise(window, plan.beat_ms);
        if (waits_) return;
        // The absolute value makes the hand stop on time or late, but never cut off the notes
        // before the stop.
        for (const Span& stop : plan.stops)
            schedule(stop.start_ms, std::abs(beside_beat()), [this](f64 at_ms) {
                for (std::size_t string = 0; string < strings(); ++string) stop_at(at_ms, string);
            });
    }

    Played play(const std::optional<ActivityPlan>& plan) {
        session_.expect_latency(latency_ms);
        // In a lesson that waits, one step in twenty comes 300 to 900 ms late, as if the learner
        // were lost; the others stray as usual.
        for (const Grip& grip : grips_)
            schedule(grip.time_ms,
                     waits_ && between(0, 1) < lost_share ? between(300, 900) : beside_beat(grip.room_ms),
                     [&](f64 at_ms) { keep_time(at_ms, grip); });
        // Starts with all steps counted as met at once. One is taken off when a step needs its
        // first new try.
        if (waits_ && !session_.note_results().empty())
            played_.steps = played_.at_once = session_.note_results().back().step;
        while (!session_.finished() && now_ms_ < longest_ms) {
            while (!planned_.empty() && planned_.begin()->first <= session_.playhead_ms() + ahead_ms) {
                const auto next = planned_.extract(planned_.begin());
                // Turns score time into wall time by adding what is left until the note. With the
                // playhead at 960, a grip at 1000 and the wall clock at 3000, the hands aim at
                // 3040. What is overdue starts now.
                next.mapped()(now_ms_ + std::max(next.key() - session_.playhead_ms(), 0.0));
            }
            if (session_.waiting()) answer();
            // Playhead and wall clock both get one hop per round, here and in listen. The playhead
            // may stand still while the lesson waits; the wall clock goes on.
            session_.advance(hop_ms);
            listen();
        }
        return sum_up(plan);
    }

private:
    f64 between(f64 low, f64 high) { return std::uniform_real_distribution(low, high)(random_); }
    /// Quick notes stay in order: their player strays less, and strums faster.
    f64 beside_beat(f64 room_ms = ever) {
        // The stray is at most 2.5 times the smaller measure. With 100 ms of room that is 25 ms,
        // so two neighbours that stray towards each other still keep their order.
        return std::clamp(std::normal_distribution<f64>()(random_), -2.5, 2.5) *
               std::min(learner_.beside_beat_ms, 0.1 * room_ms);
    }
    /// What comes late is late by the clock on the wall: the lesson's may wait for it.
    void schedule(f64 time_ms, f64 beside_ms, std::function<void(f64)> action) {
        // An early stroke moves its place in the plan, a late one adds to the wall time. At 1000
        // ms, -15 is planned at 985 with nothing added, and +15 is planned at 1000 and sounds 15
        // ms later.
        planned_.emplace(
            time_ms + std::min(beside_ms, 0.0),
            [beside_ms, action = std::move(action)](f64 at_ms) { action(at_ms + std::max(beside_ms, 0.0)); });
    }
    std::size_t strings() const { return piece_.score->tuning.open_midi.size(); }
    void fault(std::string_view what, u8 pitch, f64 at_ms) {
        played_.faults.push_back(fmt::format("{} {} at {:.0f}", what, midi_note_name(pitch), at_ms));
    }

    /// Also where the lesson's clock waits or leaps, the next stroke comes no sooner than it is written.
    void keep_time(f64 at_ms, const Grip& grip) {
        // If grips are written 500 ms apart and the last was struck at 2000, the next comes at
        // 2500 or later, even when the playhead has leapt.
        if (waits_ && last_) at_ms = std::max(at_ms, last_at_ms_ + grip.time_ms - last_->time_ms);
        last_ = &grip;
        last_at_ms_ = at_ms;
        strike(at_ms, grip, false);
    }

    void strike(f64 at_ms, const Grip& grip, bool again) {
        std::vector<Stroke> strokes = grip.strokes;
        if (learner_.strums_up) std::ranges::reverse(strokes);
        const f64 wished_ms = grip.is_slow    ? between(35, 50)
                              : grip.is_strum ? between(learner_.strum_from_ms, learner_.strum_to_ms)
                                              : between(0, 6);
        // A strum must be over before the next grip: with 300 ms of room, six strings are at most
        // 20 ms apart. Infinite room sets no limit.
        const f64 apart_ms = std::min(wished_ms, 0.4 * grip.room_ms / static_cast<f64>(strokes.size()));
        const f64 force = between(0.6, 1);
        if (grip.is_strum) damp_between(strokes, at_ms);
        for (const Stroke& stroke : strokes) {
            const std::size_t string = stroke.string;
            // A slur needs a string that still sounds. On a silent one, or when the grip is tried
            // again, it becomes a pluck.
            const bool slurs = stroke.touch == Touch::slur && !again && sounds_[string];
            const Touch touch = stroke.touch == Touch::slur && !slurs ? Touch::pluck : stroke.touch;
            if (!slurs) // the pick rests on the string before it lets go
                moves_.emplace(at_ms - (grip.is_strum ? between(1, 4) : between(4, 20)),
                               [this, string] { instrument_->damp(string); });
            // The strokes are a local copy, so the move takes its own by value; it runs long after
            // this call has returned.
            moves_.emplace(at_ms, [this, string, touch, stroke, force] {
                instrument_->strike(string, stroke.pitch, touch, force);
                sounds_[string] = true;
            });
            // Numbers the strokes of each string. The release below acts only if its number is
            // still the latest, so the end of an old note cannot stop a newer one on the same
            // string.
            const u64 number = ++strokes_[string];
            // A string that rings on gets no release. Others are held for 60 ms at least, however
            // short the note is.
            if (std::isfinite(stroke.held_ms))
                moves_.emplace(at_ms + std::max(stroke.held_ms + between(-20, 20), 60.0),
                               [this, string, number] {
                                   if (strokes_[string] == number) damp(string);
                               });
            at_ms += apart_ms;
        }
    }
    /// A pick crosses the strings that a chord leaves out, and the hand that grips it keeps them silent.
    void damp_between(const std::vector<Stroke>& strokes, f64 at_ms) {
        const auto [first, last] = std::ranges::minmax(strokes, {}, &Stroke::string);
        // Only strings between the outermost two are stopped: a grip on 1, 3 and 4 silences 2 and
        // leaves 0 and 5 as they are.
        for (std::size_t string = first.string; string < last.string; ++string)
            if (!std::ranges::count(strokes, string, &Stroke::string)) stop_at(at_ms, string);
    }
    void damp(std::size_t string) {
        instrument_->damp(string);
        sounds_[string] = false;
    }
    void stop_at(f64 at_ms, std::size_t string) {
        moves_.emplace(at_ms, [this, string] { damp(string); });
    }

    /// A note on each beat, but for a breath before the last one; the end as it is asked for.
    void improvise(const FreeWindow& window, f64 beat_ms) {
        // Starts well above the lowest string, higher on six strings than on four: open strings at
        // 40 and 28 would give 57 and 33.
        const u8 lowest = piece_.score->tuning.open_midi.front() + (strings() == 6 ? 17 : 5);
        std::vector<u8> keys;
        // Fourteen semitones are more than an octave, so each pitch class that is allowed turns up
        // at least once.
        for (u8 key = lowest; key < lowest + 14; ++key)
            if (window.allowed_pcs.empty() || std::ranges::count(window.allowed_pcs, key % 12))
                keys.push_back(key);
        // Going through a shuffled list, a key returns only after all the others have had their
        // turn.
        std::ranges::shuffle(keys, random_);
        const auto endings = ending_notes(window.goal);
        const auto beats = std::max<u64>(std::lround((window.end_ms - window.start_ms) / beat_ms), 1);
        for (u64 beat = 0; beat < beats; ++beat) {
            // Of four beats the third stays empty. Windows of three beats or fewer have no breath.
            if (beats > 3 && beat + 2 == beats) continue;
            u8 key = keys[beat % keys.size()];
            if (beat + 1 == beats && !endings.empty())
                key = *std::ranges::find(keys, endings.front(), [](u8 k) { return k % 12; });
            const auto place = lowest_position(piece_.score->tuning, key);
            const Stroke stroke{strings() - place->string_num, key, Touch::pluck, 0.85 * beat_ms};
            schedule(window.start_ms + static_cast<f64>(beat) * beat_ms, beside_beat(),
                     [this, stroke](f64 at_ms) {
                         strike(at_ms, {0, {stroke}, false, false}, true);
                     });
        }
    }

    /// The lesson still waits for what was struck: the same again, until it goes on.
    void answer() {
        const auto& notes = session_.note_results();
        // The first note without a grade tells which step holds up the lesson.
        const auto first = std::ranges::find(notes, NoteGrade::Pending, &NoteResult::grade);
        if (first == notes.end()) return;
        // True once for each new step: the count of tries starts again, and the stroke already
        // under way gets about a second to be heard.
        if (std::exchange(awaited_, first->step) != first->step) {
            tries_ = 1;
            next_try_ms_ = last_at_ms_ + again_ms * between(0.9, 1.2);
        }
        if (now_ms_ < next_try_ms_) return;
        last_at_ms_ = now_ms_ + ahead_ms;
        next_try_ms_ = last_at_ms_ + again_ms * between(0.9, 1.2);
        played_.at_once -= tries_ == 1;
        // With a patience of 3 the grip is repeated twice, and the third time the learner gives
        // up. The awaited pitches are then pressed directly, past the ears, so that the lesson can
        // go on and later steps are still tested.
        if (tries_++ == learner_.patience) {
            ++played_.stuck;
            fault("stuck", first->pitch, first->time_ms);
            for (const u8 pitch : session_.status().waiting_pitches) press(pitch, 80, 0);
            return;
        }
        ++played_.again;
        fault("again", first->pitch, first->time_ms);
        // Chosen by time and not by pitch, so a learner with a mistaken score repeats the mistake.
        const auto grip = std::ranges::min_element(
            grips_, {}, [&](const Grip& g) { return std::abs(g.time_ms - first->time_ms); });
        strike(last_at_ms_, *grip, true);
    }

    void listen() {
        std::array<f32, string_hop> samples{};
        // The hop is cut into blocks of 32 samples, and moves that are due go before each block,
        // so a stroke is less than a block late. The hop's length must be a multiple of 32, or the
        // last block would run over its end.
        for (std::size_t at = 0; at < samples.size();) {
            while (!moves_.empty() &&
                   moves_.begin()->first <= now_ms_ + 1000 * static_cast<f64>(at) / string_rate)
                moves_.extract(moves_.begin()).mapped()();
            const std::size_t end = at + 32;
            instrument_->sound(std::span(samples).subspan(at, end - at));
            at = end;
        }
        for (f32& sample : samples) {
            // The phase lives on between hops, so the hum has no jumps. To its 50 Hz come a weaker
            // third harmonic and a little noise, which give the ears something to cope with in
            // silence too.
            hum_ += 2 * std::numbers::pi * 50 / string_rate;
            sample +=
                static_cast<f32>(4e-4 * std::sin(hum_) + 2e-4 * std::sin(3 * hum_) + between(-3e-4, 3e-4));
        }
        now_ms_ += hop_ms;

        // A finished session is asked for no steps.
        const auto targets =
            session_.finished() ? std::vector<ChordTarget>{} : session_.upcoming_steps(lookahead_ms);
        const GuitarDetection& now = analyser_.analyse(samples);
        for (const MatcherEvent& event : matcher_.evaluate(now, targets)) {
            using Kind = MatcherEvent::Kind;
            if (event.kind == Kind::muted || event.kind == Kind::buzz) continue;
            // An onset is recognised only after it has sounded, so its age goes along and the
            // session can judge the time of the stroke instead of that of the discovery.
            const f64 ago_ms = now.time_ms - event.onset_ms;
            // Keys from the last event are let go before new ones are pressed. The exchange
            // empties the list, so none is released twice.
            for (const u8 pitch : std::exchange(held_, {})) press(pitch, 0, ago_ms);
            // A release has done its work by now. A sound while nothing is asked for is dropped,
            // except in a free part, where all that is played counts.
            if (event.kind == Kind::release || (targets.empty() && !session_.is_free())) continue;
            held_ = event.notes;
            // The count is compared over the whole chord, so several wrong notes in it give one
            // line, named after its first note.
            const u64 wrong = session_.wrong_notes();
            for (const u8 pitch : held_) press(pitch, 80, ago_ms);
            if (session_.wrong_notes() > wrong) fault("wrong", held_[0], session_.playhead_ms() - ago_ms);
        }
    }

    void press(u8 pitch, u8 velocity, f64 ago_ms) {
        if (session_.finished()) return;
        // Dated back by the age of the sound, but not before the start. A velocity of 0 means that
        // the key is let go.
        session_.handle_input({.timestamp_ms = std::max(session_.playhead_ms() - ago_ms, 0.0),
                               .pitch_midi = pitch,
                               .velocity = velocity,
                               .is_note_on = velocity > 0},
                              ago_ms);
    }

    Played sum_up(const std::optional<ActivityPlan>& plan) {
        for (const NoteResult& note : session_.note_results()) {
            ++played_.notes;
            played_.hits += is_hit(note.grade);
            if (!is_hit(note.grade)) fault("missed", note.pitch, note.time_ms);
        }
        played_.wrong = session_.wrong_notes();
        // With a plan the activity's own rules decide whether the take passes; without one the
        // session's summary does.
        if (plan) {
            const TakeGrade grade = grade_take(*plan, session_);
            played_.passed = grade.passed;
            played_.counts = grade.state.counts;
            for (const PartProgress& part : grade.state.parts)
                played_.parts += fmt::format(" {} {}/{}", json::name(part.kind), part.ok, part.of);
        } else {
            const SessionSummary summary = session_.summary();
            played_.passed = summary.passed;
            played_.parts = fmt::format(" {:.0f} of {:.0f} %", summary.accuracy_pct, piece_.pass_pct);
        }
        return std::move(played_);
    }

    // Only referred to, and the grips were made with pointers into nothing but themselves, so the
    // piece alone must outlive the take. The learner is copied.
    const Piece& piece_;
    const Learner learner_;
    PracticeSession session_;
    const std::unique_ptr<Instrument> instrument_;
    std::mt19937_64 random_;
    // Read from the session, so it has to be declared after it: members are set up in the order of
    // their declaration.
    const bool waits_;
    const std::vector<Grip> grips_;
    GuitarDsp analyser_;
    StringMatcher matcher_;
    std::vector<u8> held_;

    f64 now_ms_ = 0, hum_ = 0;
    // Several actions may share a time, and a multimap keeps those in the order in which they were
    // added.
    std::multimap<f64, std::function<void(f64)>> planned_; // by score time
    std::multimap<f64, std::function<void()>> moves_;      // by time since the start
    // By string from the lowest, as far as six; a bass leaves the upper places unused.
    std::array<bool, 6> sounds_{};
    std::array<u64, 6> strokes_{};

    const Grip* last_ = nullptr; // that was struck in time, and when the last stroke was
    f64 last_at_ms_ = 0;
    std::optional<u32> awaited_; // the step
    int tries_ = 0;
    f64 next_try_ms_ = 0;
    Played played_;
};

} // namespace

std::optional<Played> play(const Piece& piece, PracticeMode mode, const Learner& learner) {
    SessionConfig config{.mode = mode, .pass_threshold_pct = piece.pass_pct};
    // The rules of a lesson may choose another mode than the caller asked for. Such a piece is
    // then skipped with an empty result and not played in the wrong mode.
    if (piece.has_rules) config = first_config(*piece.design, config);
    if (config.mode != mode) return {};
    auto instrument = make_instrument(learner.instrument, piece.score->instrument, learner.seed);
    if (!instrument) return {};
    Take take(piece, config, learner, std::move(instrument));
    std::optional<ActivityPlan> plan;
    if (piece.has_rules) {
        const auto performance = compose_backing(
            {.score = *piece.score, .source = DesignedSet{*piece.design, piece.id, piece.set}});
        if (!performance) return {};
        plan = plan_activity(*piece.design, *piece.score, *performance, 0);
        // Puts free parts and stops into the plan before play adds the grips. The plan is handed
        // to play as well, where the grading needs it.
        take.follow(*plan);
    }
    return take.play(plan);
}

} // namespace zorv::earcheck
