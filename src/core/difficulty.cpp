/*
 * Rates how hard a set of notes is to play. The played notes are put in order of time and split
 * between the hands; rhythm, polyphony, ergonomics and hand independence are each scored from 0 to
 * 1, and their weighted sum with the note rate becomes a rating from 800 to 2200, a tier and a
 * label. The scoring functions rely on that order and on there being at least one note, both of
 * which score_difficulty_profile sees to before calling them.
 */
#include "core/difficulty.hpp"

#include "base/numbers.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace zorv {
namespace {

constexpr f64 together_ms = 25; // notes this close are struck as one

f64 unit(f64 value) { return std::clamp(value, 0.0, 1.0); }

struct Mean {
    f64 sum{}, count{};

    void add(f64 value) {
        sum += value;
        ++count;
    }
    // Zero when nothing was added, so a piece without jumps or chords scores 0 there instead of
    // dividing by zero.
    f64 value() const { return count > 0 ? sum / count : 0; }
};

using Notes = std::vector<const NoteEvent*>;

/// The starts of `notes`, which are in order of time, with those struck together taken as one.
std::vector<f64> onsets_of(const Notes& notes) {
    std::vector<f64> onsets;
    onsets.reserve(notes.size());
    // The distance is taken from the start of the group, not from the note before: starts at 0, 20
    // and 40 ms give the onsets 0 and 40.
    for (const NoteEvent* note : notes)
        if (onsets.empty() || note->start_ms - onsets.back() > together_ms) onsets.push_back(note->start_ms);
    return onsets;
}

f64 rhythm(const std::vector<f64>& onsets, f64 seconds) {
    const f64 density = 0.55 * std::min(static_cast<f64>(onsets.size()) / seconds / 10, 1.0);
    // A single onset has no interval to measure, so density alone counts.
    if (onsets.size() < 2) return unit(density);

    const auto each_interval = [&](auto visit) {
        for (std::size_t i = 1; i < onsets.size(); ++i) visit(std::max(onsets[i] - onsets[i - 1], 1.0));
    };
    Mean interval, square, fast;
    // The mean must be complete before the second pass can take deviations from it.
    each_interval([&](f64 ms) { interval.add(ms); });
    each_interval([&](f64 ms) {
        square.add((ms - interval.value()) * (ms - interval.value()));
        fast.add(ms < 250);
    });
    // Deviation relative to the mean, full at 0.8. Intervals of 200 and 600 ms have mean 400 and
    // deviation 200, so 0.5 / 0.8 * 0.25 gives about 0.16; one of the two is fast, which adds 0.1.
    const f64 unevenness = 0.25 * unit(std::sqrt(square.value()) / interval.value() / 0.8);
    return unit(density + unevenness + 0.2 * fast.sum / fast.count);
}

f64 polyphony(const Notes& notes, const std::vector<f64>& onsets) {
    // A note sounds at an unbroken run of onsets: mark where it starts and where it has ended.
    std::vector<i32> change(onsets.size() + 1);
    // Notes come in order of start, so first only ever moves forward and is kept from one note to
    // the next.
    for (auto first = onsets.begin(); const NoteEvent* note : notes) {
        const f64 start = note->start_ms, end = start + std::max(note->duration_ms, together_ms);
        while (first != onsets.end() && *first < start && start - *first > together_ms) ++first;
        // A note must outlast a later onset by more than 1 ms to count there, so one that ends
        // just as the next begins does not overlap it.
        const auto last = std::partition_point(first, onsets.end(), [&](f64 onset) {
            return onset <= start || onset - start <= together_ms || onset + 1 < end;
        });
        ++change[first - onsets.begin()];
        // A note that sounds to the end is closed in the extra slot behind the last onset. With
        // onsets 0, 500 and 1000, a note from 0 to 600 adds at slot 0 and subtracts at slot 2.
        --change[last - onsets.begin()];
    }
    i64 sounding = 0, most = 0;
    f64 sum = 0;
    for (std::size_t i = 0; i < onsets.size(); ++i) {
        sounding += change[i];
        most = std::max(most, sounding);
        sum += static_cast<f64>(sounding);
    }
    if (most < 2) return 0;
    const f64 average = sum / static_cast<f64>(onsets.size());
    // One chord of three notes has average and most 3: 0.65 * 2 / 4.5 + 0.35 * 2 / 6 is about
    // 0.41.
    return unit(0.65 * unit((average - 1) / 4.5) + 0.35 * unit(static_cast<f64>(most - 1) / 6));
}

bool is_black_key(const NoteEvent* note) {
    constexpr u16 black_keys = 1 << 1 | 1 << 3 | 1 << 6 | 1 << 8 | 1 << 10;
    // The remainder binds first, then the shift, then the mask: pitch 61 leaves 1, whose bit is
    // set; pitch 60 leaves 0, whose bit is not.
    return black_keys >> note->pitch_midi % 12 & 1;
}

f64 ergonomics(const std::array<Notes, 2>& hands, const Notes& notes) {
    Mean jump, span;
    for (const Notes& hand : hands) {
        // Starts afresh for each hand, so the distance between the hands is never taken for a
        // jump.
        std::optional<f64> previous;
        for (auto note = hand.begin(); note != hand.end();) {
            const f64 start = (*note)->start_ms;
            f64 sum = 0;
            u8 lowest = 255, highest = 0;
            const auto first = note;
            // The first note always passes this test, so each round moves on and the division
            // below has at least one note.
            for (; note != hand.end() && (*note)->start_ms - start <= together_ms; ++note) {
                const u8 pitch = (*note)->pitch_midi;
                sum += pitch;
                lowest = std::min(lowest, pitch);
                highest = std::max(highest, pitch);
            }
            const f64 centre = sum / static_cast<f64>(note - first);
            // Single notes are left out, as their span of 0 would pull down the mean of the
            // chords.
            if (note - first > 1) span.add(highest - lowest);
            if (previous) jump.add(std::abs(centre - *previous));
            previous = centre;
        }
    }
    const f64 black = static_cast<f64>(std::ranges::count_if(notes, is_black_key));
    return unit(0.5 * unit(jump.value() / 12) + 0.3 * unit(span.value() / 12) +
                0.2 * black / static_cast<f64>(notes.size()));
}

f64 hand_independence(const std::array<Notes, 2>& hands) {
    const auto left = onsets_of(hands[0]), right = onsets_of(hands[1]);
    if (left.empty() || right.empty()) return 0;
    f64 shared = 0;
    for (auto other = right.begin(); const f64 onset : left) {
        while (other != right.end() && *other < onset && onset - *other > together_ms) ++other;
        shared += other != right.end() && std::abs(*other - onset) <= together_ms;
    }
    const f64 l = static_cast<f64>(left.size()), r = static_cast<f64>(right.size());
    // The number of distinct onsets of both hands. Four in each hand, all shared, give 4 and an
    // independence of 0, for a score of 0.45; with none shared it is 8, and the score is 1.
    const f64 all = std::max(l + r - shared, 1.0);
    const f64 independence = std::min((all - shared) / all, 1.0);
    const f64 balance = std::min(l, r) / std::max(l, r);
    return unit(0.45 * std::sqrt(balance) + 0.55 * independence * std::pow(balance, 0.25));
}

void set_rating(DifficultyProfile& profile, f64 rating_mu) {
    static constexpr std::array labels{
        "Beginner I",        "Beginner II",    "Early Intermediate", "Intermediate I", "Intermediate II",
        "Late Intermediate", "Early Advanced", "Advanced I",         "Advanced II",    "Virtuoso"};
    profile.rating_mu = rating_mu;
    // Tiers are 140 points wide from 940 up: a rating of 1200 passes 940 and 1080 but not 1220, so
    // it is tier 3. The last begins at 2060.
    std::size_t tier = 0;
    while (tier + 1 < labels.size() && rating_mu >= 940.0 + 140.0 * static_cast<f64>(tier)) ++tier;
    profile.tier = static_cast<u8>(tier + 1);
    profile.label = labels[tier];
}

} // namespace

DifficultyProfile score_difficulty_profile(std::span<const NoteEvent> all_notes, f64 duration_ms) {
    Notes notes;
    notes.reserve(all_notes.size());
    for (const NoteEvent& note : all_notes)
        if (is_played(note)) notes.push_back(&note);
    // Written as a negation so that a duration that is not a number also ends here, with an empty
    // profile.
    if (notes.empty() || !(duration_ms > 0)) return {};

    const auto is_earlier = [](const NoteEvent* a, const NoteEvent* b) {
        if (a->start_ms != b->start_ms) return total_less(a->start_ms, b->start_ms);
        return a->pitch_midi < b->pitch_midi;
    };
    // Sorted before the split, so each hand's list is in order as well.
    if (!std::ranges::is_sorted(notes, is_earlier)) std::ranges::sort(notes, is_earlier);
    std::array<Notes, 2> hands; // left, right
    for (Notes& hand : hands) hand.reserve(notes.size());
    f64 last_end = 0;
    for (const NoteEvent* note : notes) {
        const bool right =
            note->hand == Hand::Right || (note->hand == Hand::Unassigned && note->pitch_midi >= 60);
        // The flag serves as index: 0 is left, 1 is right. Notes without a hand are divided at
        // pitch 60, which goes to the right.
        hands[right].push_back(note);
        last_end = std::max(last_end, note->start_ms + std::max(note->duration_ms, 1.0));
    }
    // Notes that run longer than the stated duration stretch it, and half a second is the least,
    // so a single note of 100 ms counts as 2 per second, not 10.
    const f64 span = std::max(duration_ms, last_end - notes.front()->start_ms);
    const f64 seconds = std::max(span, 500.0) / 1000;
    const auto onsets = onsets_of(notes);

    DifficultyProfile profile;
    // Counts each note of a chord, while rhythm counts the chord as one onset.
    profile.notes_per_second = static_cast<f64>(notes.size()) / seconds;
    profile.sub_scores = {.rhythm = rhythm(onsets, seconds),
                          .polyphony = polyphony(notes, onsets),
                          .ergonomics = ergonomics(hands, notes),
                          .hand_independence = hand_independence(hands)};
    const auto& parts = profile.sub_scores;
    // The weights add up to 1, which keeps the rating between 800 and 2200.
    set_rating(profile, 800 + 1400 * unit(0.25 * parts.rhythm + 0.25 * parts.polyphony +
                                          0.2 * parts.ergonomics + 0.2 * parts.hand_independence +
                                          0.1 * std::min(profile.notes_per_second / 16, 1.0)));
    return profile;
}

void compute_score_difficulty(SongScore& score) {
    score.difficulty = score_difficulty_profile(score.notes, score.duration_ms);
}

} // namespace zorv
