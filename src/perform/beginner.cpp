#include "perform/beginner.hpp"

#include "engine/session_rules.hpp"
#include "engine/simulated_player.hpp"
#include "perform/grade.hpp"
#include "perform/judge_free.hpp"

#include <algorithm>
#include <map>
#include <random>

namespace zorv {

namespace {

struct Habits {
    f64 late_ms{}, spread_ms{};
    f64 beside_ms{}; // each note, to one side or the other
    f64 wrong_share{};
    u32 plays_one_of = 1;
};
Habits habits_of(Learner learner) {
    switch (learner) {
    case Learner::Beginner: return {.late_ms = 15, .spread_ms = 70, .wrong_share = 0.06};
    case Learner::Scattered: return {.beside_ms = 150};
    case Learner::Sparse: return {.plays_one_of = 2};
    default: return {};
    }
}
bool can_read(Learner learner) { return learner != Learner::Silent && learner != Learner::Random; }

constexpr f64 thinking_ms = 350;
constexpr f64 held_share = 0.88;   // of a note's length
constexpr f64 step_ms = 10;        // while somebody is waited for
constexpr f64 patience_ms = 3.6e6; // an hour of trying
constexpr f64 random_key_ms = 230;
constexpr f64 just_after_ms = 0.001; // however times are rounded

class Player {
public:
    Player(const ActivityPlan& plan, std::shared_ptr<const SongScore> score, const SessionConfig& config,
           Learner learner, u64 seed)
        : plan_(plan), session_(std::move(score), config), learner_(learner), habits_(habits_of(learner)),
          random_(seed), waits_(session_.config().mode == PracticeMode::WaitForNotes) {
        prepare(session_, plan);
    }

    std::optional<TakeGrade> play() {
        if (can_read(learner_)) plan_touches();
        for (f64 tried_ms = 0; !session_.finished(); tried_ms += step_ms) {
            if (tried_ms > patience_ms) return {};
            if (learner_ == Learner::Random && touches_.empty()) hit_any_key();
            if (learner_ == Learner::Silent && session_.waiting()) return {};
            if (can_read(learner_) && session_.waiting()) play_awaited_keys();
            const f64 next_ms = touches_.empty() ? session_.duration_ms() + 1000 : touches_.begin()->first;
            const f64 until_ms = std::max(next_ms - session_.playhead_ms(), 0.0) + just_after_ms;
            wait(waits_ ? std::min(until_ms, step_ms) : until_ms);
            while (!touches_.empty() && touches_.begin()->first <= session_.playhead_ms()) {
                const Touch touch = touches_.extract(touches_.begin()).mapped();
                touch.down ? press(touch.key, touch.length_ms) : release(touch.key);
            }
        }
        return grade_take(plan_, session_);
    }

private:
    struct Touch {
        u8 key{};
        bool down{};
        f64 length_ms{};
    };

    f64 off_beat() {
        if (habits_.beside_ms > 0) return any(2) == 0 ? habits_.beside_ms : -habits_.beside_ms;
        if (habits_.spread_ms == 0) return 0;
        return std::normal_distribution<f64>(habits_.late_ms, habits_.spread_ms)(random_);
    }
    static Touch wrong(u8 key) { return {static_cast<u8>(key + 1), true, rules::short_press_ms}; }
    bool slips() { return std::bernoulli_distribution(habits_.wrong_share)(random_); }
    u64 any(u64 count) { return std::uniform_int_distribution<u64>(0, count - 1)(random_); }

    void plan_touches() {
        if (!waits_) {
            const std::vector<Strike> keys = strikes(session_.note_results());
            f64 off_ms = 0;
            u32 steps = 0;
            for (std::size_t i = 0; i < keys.size(); ++i) {
                const f64 length_ms = held_share * keys[i].duration_ms;
                const bool is_next = i == 0 || keys[i].step != keys[i - 1].step;
                steps += is_next;
                if (steps % habits_.plays_one_of != 0) continue;
                if (is_next) {
                    off_ms = off_beat();
                    if (slips()) touches_.emplace(keys[i].time_ms + off_ms, wrong(keys[i].pitch));
                }
                touches_.emplace(keys[i].time_ms + off_ms, Touch{keys[i].pitch, true, length_ms});
            }
        }
        for (const FreeWindow& window : plan_.free) improvise(window);
    }

    /// A note on each beat, but for a breath before the last one; the end as it is asked for.
    void improvise(const FreeWindow& window) {
        std::vector<u8> keys;
        for (u8 key = 55; key < 67; ++key)
            if (window.allowed_pcs.empty() ||
                std::ranges::find(window.allowed_pcs, key % 12) != window.allowed_pcs.end())
                keys.push_back(key);
        std::ranges::shuffle(keys, random_);
        const std::vector<u8> endings = ending_notes(window.goal);
        const u64 beats =
            std::max<u64>(static_cast<u64>((window.end_ms - window.start_ms) / plan_.beat_ms + 0.5), 1);
        for (u64 beat = 0; beat < beats; ++beat) {
            if (beats > 3 && beat + 2 == beats) continue;
            u8 key = keys[beat % keys.size()];
            if (beat + 1 == beats && !endings.empty()) key = 60 + endings.front();
            touches_.emplace(window.start_ms + beat * plan_.beat_ms + off_beat(),
                             Touch{key, true, 0.8 * plan_.beat_ms});
        }
    }

    void play_awaited_keys() {
        wait(thinking_ms);
        const auto awaited = session_.status().waiting_pitches;
        if (slips() && !awaited.empty()) press(awaited.front() + 1, rules::short_press_ms);
        for (const u8 key : awaited) press(key, held_share * length_of(key));
    }

    f64 length_of(u8 key) const {
        for (const NoteResult& note : session_.note_results())
            if (note.grade == NoteGrade::Pending && note.pitch == key) return note.duration_ms;
        return 0;
    }

    void hit_any_key() {
        touches_.emplace(session_.playhead_ms() + random_key_ms,
                         Touch{static_cast<u8>(40 + any(45)), true, 0.8 * random_key_ms});
    }

    void wait(f64 ms) { session_.advance(session_.tempo().on_wall(ms).ms); }

    void press(u8 key, f64 length_ms) {
        if (const auto held = std::ranges::find_if(
                touches_, [&](const auto& touch) { return !touch.second.down && touch.second.key == key; });
            held != touches_.end()) {
            touches_.erase(held);
            release(key);
        }
        touch(key, 80);
        touches_.emplace(session_.playhead_ms() + length_ms, Touch{key, false, 0});
    }
    void release(u8 key) { touch(key, 0); }

    void touch(u8 key, u8 velocity) {
        session_.handle_input({.timestamp_ms = std::max(session_.playhead_ms(), 0.0),
                               .pitch_midi = key,
                               .velocity = velocity,
                               .is_note_on = velocity > 0});
    }

    const ActivityPlan& plan_;
    PracticeSession session_;
    const Learner learner_;
    const Habits habits_;
    std::mt19937_64 random_;
    const bool waits_;
    std::multimap<f64, Touch> touches_; // by score time
};

} // namespace

std::optional<TakeGrade> play_take(const ActivityPlan& plan, std::shared_ptr<const SongScore> score,
                                   const SessionConfig& config, Learner learner, u64 seed) {
    return Player(plan, std::move(score), config, learner, seed).play();
}

} // namespace zorv
