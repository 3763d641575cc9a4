#include "compose/learner.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

struct Played {
    f64 time_ms{};
    u8 pitch{};
    bool used{};
};

Played* nearest_unused(std::vector<Played>& played, u8 pitch, f64 time_ms, f64 window_ms) {
    Played* best = nullptr;
    for (Played& note : played) {
        const f64 distance = std::abs(note.time_ms - time_ms);
        if (note.used || note.pitch != pitch || distance > window_ms) continue;
        if (!best || distance < std::abs(best->time_ms - time_ms)) best = &note;
    }
    return best;
}

constexpr f64 nearby_ms = 450;

template <class T> void keep_last(std::vector<T>& list, std::size_t count) {
    if (list.size() > count) list.erase(list.begin(), list.end() - static_cast<std::ptrdiff_t>(count));
}

constexpr f64 scale = 150; // of difficulty: how much harder a piece is for which the odds fall to a third
f64 odds(f64 share) { return scale * std::log(share / (1 - share)); }

/// A piece is as hard as a learner is good when they get this much of its notes, and of the credit for their
/// timing. That would be no pleasure: in a good wave 85 % succeed, which takes more of each, for keys too
/// many cost some. Who hits a note at all has most of its credit.
struct Side {
    f64 at_own_level, in_good_wave;
    f64 ease() const { return odds(in_good_wave) - odds(at_own_level); }
};
constexpr Side right_notes{0.85, 0.93}, good_timing{0.94, 0.95};
constexpr f64 good_wave = 0.85;

f64 expected_share(const Side& side, f64 above_piece) {
    return 1 / (1 + std::exp(-(above_piece + odds(side.at_own_level)) / scale));
}

/// The better known a learner is, the less one wave can change.
void learn(f64& offset, u32& evidence, f64 above_piece, const Side& side, f64 accuracy, f64 weight) {
    const f64 expected = expected_share(side, above_piece + offset);
    const f64 pace = std::max(420 / (1 + 0.12 * evidence), 170.0);
    const f64 step = std::clamp(pace * weight * (accuracy / 100 - expected), -110.0, 110.0);
    offset = std::clamp(offset + step, -350.0, 450.0);
    ++evidence;
}

} // namespace

WaveEvidence evidence_of(const PracticeSession& session) {
    std::vector<Played> played;
    for (const PlayedInputEvent& event : session.input_log())
        if (event.is_note_on && event.velocity > 0) played.push_back({event.timestamp_ms, event.pitch_midi});
    const auto& targets = session.note_results();
    for (const NoteResult& target : targets)
        if (is_hit(target.grade))
            if (Played* note = nearest_unused(played, target.pitch, target.time_ms, INFINITY))
                note->used = true;

    WaveEvidence evidence;
    std::size_t credited = 0;
    f64 credit = 0;
    for (const NoteResult& target : targets) {
        Played* late =
            is_hit(target.grade) ? nullptr : nearest_unused(played, target.pitch, target.time_ms, nearby_ms);
        if (late) late->used = true;
        const bool is_credited = is_hit(target.grade) || late;
        credited += is_credited;
        credit += late ? 0.3 : accuracy_weight(target.grade);
        auto tally = std::ranges::find(evidence.tallies, target.pitch, &WaveEvidence::Tally::pitch);
        if (tally == evidence.tallies.end()) tally = evidence.tallies.insert(tally, {target.pitch});
        ++tally->notes;
        tally->misses += !is_credited;
    }

    const auto is_extra = [&](const Played& note) {
        return !note.used && std::ranges::none_of(targets, [&](const NoteResult& target) {
            return target.pitch == note.pitch && std::abs(target.time_ms - note.time_ms) <= nearby_ms;
        });
    };
    const auto extra = static_cast<f64>(std::ranges::count_if(played, is_extra));
    const auto count = static_cast<f64>(std::max<std::size_t>(targets.size(), 1));
    evidence.pitch_accuracy =
        std::clamp((static_cast<f64>(credited) - 0.25 * extra) * 100 / count, 0.0, 100.0);
    if (credited > 0 && session.config().mode != PracticeMode::WaitForNotes)
        evidence.rhythm_accuracy = credit * 100 / static_cast<f64>(credited);
    evidence.overall_accuracy = session.summary().accuracy_pct;
    return evidence;
}

WaveEvidence evidence_of(f64 accuracy_pct) {
    const auto share = [&](const Side& side) {
        return 100 * std::pow(accuracy_pct / 100, std::log(side.in_good_wave) / std::log(good_wave));
    };
    return {share(right_notes), share(good_timing), accuracy_pct};
}

PieceDifficulty LearnerState::at_ease(f64 rating) const {
    return {rating + pitch_offset - right_notes.ease(), rating + rhythm_offset - good_timing.ease()};
}

f64 LearnerState::expected_accuracy(f64 rating, PieceDifficulty difficulty) const {
    const f64 notes = expected_share(right_notes, rating + pitch_offset - difficulty.pitch);
    const f64 timing = expected_share(good_timing, rating + rhythm_offset - difficulty.rhythm);
    return 100 * good_wave * notes / right_notes.in_good_wave * timing / good_timing.in_good_wave;
}

void LearnerState::record(f64 rating, PieceDifficulty difficulty, const WaveEvidence& evidence) {
    const auto& rhythm = evidence.rhythm_accuracy;
    const f64 overall = evidence.overall_accuracy;
    learn(pitch_offset, pitch_evidence, rating - difficulty.pitch, right_notes, evidence.pitch_accuracy,
          rhythm ? 1 : 0.5);
    if (rhythm) learn(rhythm_offset, rhythm_evidence, rating - difficulty.rhythm, good_timing, *rhythm, 1);
    recent.push_back(rhythm ? overall : std::max((evidence.pitch_accuracy + overall) / 2, overall));
    keep_last(recent, 8);

    for (WeakPitch& weak : weak_pitches) weak.weight *= 0.9;
    for (const auto& [pitch, notes, misses] : evidence.tallies) {
        const f64 share = static_cast<f64>(misses) / notes;
        const auto known = std::ranges::find(weak_pitches, pitch, &WeakPitch::midi);
        if (known != weak_pitches.end())
            known->weight = (share + known->weight) / 2;
        else if (misses > 1 && share >= 0.3)
            weak_pitches.push_back({pitch, share});
    }
    std::erase_if(weak_pitches, [](const WeakPitch& weak) { return weak.weight < 0.15; });
    std::ranges::sort(weak_pitches, [](const WeakPitch& a, const WeakPitch& b) {
        return a.weight != b.weight ? a.weight > b.weight : a.midi < b.midi;
    });
    if (weak_pitches.size() > 8) weak_pitches.resize(8);
}

void LearnerState::remember(std::span<const u64> heard, PracticeStyle style, bool was_stretch) {
    fingerprints.insert(fingerprints.end(), heard.begin(), heard.end());
    keep_last(fingerprints, 400);
    styles.push_back(style);
    keep_last(styles, 6);
    last_was_stretch = was_stretch;
}

} // namespace zorv
