#include "compose/melody.hpp"

#include "compose/tune.hpp"

#include <algorithm>
#include <cmath>
#include <set>

namespace zorv {

namespace {

using enum WaveFocus;

/// Works the notes that the learner keeps missing into the tune, where they do not hurt.
class FocusPlacement {
public:
    FocusPlacement(const Sketch& sketch, std::span<const PitchPool> pools, std::vector<MelodyNote>& notes)
        : sketch_(sketch), pools_(pools), notes_(notes) {}

    void run() {
        const auto& wanted = sketch_.request.focus_pitches;
        if (wanted.empty() || notes_.size() <= 2) return;
        const f64 share = sketch_.request.focus == WeakSpotRepair ? 0.34 : 0.16;
        const f64 each = static_cast<f64>(notes_.size()) * share / static_cast<f64>(wanted.size());
        quota_ = std::max<i64>(2, static_cast<i64>(std::ceil(each)));
        // In a long tune a share of all notes would soon be heard as a hiccup.
        if (!sketch_.request.frozen && sketch_.request.focus != WeakSpotRepair)
            quota_ = std::min<i64>(quota_, 6);
        for (const u8 pitch : wanted) place(pitch);
    }

private:
    struct Spot {
        int cost{};
        std::size_t note{};
        std::optional<u8> next{}; // the next note has to make way for it
    };

    const PitchPool& pool_of(const MelodyNote& note) const {
        return pools_[std::min<std::size_t>(note.start / sketch_.bar() / 4, pools_.size() - 1)];
    }
    bool is_chord_tone(u8 pitch, const MelodyNote& note) const {
        return holds(sketch_.chord_at(note.start).tones, pitch);
    }

    bool is_altered(int pitch, const MelodyNote& note) const {
        return holds(sketch_.chord_at(note.start).tones & ~sketch_.key_scale(), pitch);
    }

    std::optional<Spot> spot_at(std::size_t i, u8 pitch) const {
        const MelodyNote &note = notes_[i], &next = notes_[i + 1];
        const PitchPool& pool = pool_of(note);
        const int from = std::abs(pitch - notes_[i - 1].pitch), to = std::abs(pitch - next.pitch);
        const PieceRequest& request = sketch_.request;
        const bool by_step =
            !request.frozen && request.instrument == InstrumentKind::Piano && !sketch_.has(Skill::Skips);
        const int far = by_step ? 2 : request.frozen || request.focus == WeakSpotRepair ? 7 : 5;
        if (note.fixed || sketch_.wants(note.pitch) || pitch + 5 < pool.front() || pitch > pool.back() + 5 ||
            from == 0 || from > far || to > (by_step ? 2 : 7))
            return {};
        const bool sticks_out = !request.frozen && request.focus != WeakSpotRepair && from + to > 7;
        if (is_chord_tone(pitch, note))
            return to == 0 || sticks_out ? std::nullopt : std::optional(Spot{from + to, i});
        // What is foreign to the chord goes on by a step, and a blues has no use for other notes than its
        // own.
        if (!request.frozen &&
            (to > 2 || is_altered(pitch + 1, note) || sketch_.style == PracticeStyle::Blues))
            return {};
        if (std::ranges::binary_search(pool, pitch))
            return note.strong || to == 0 ? std::nullopt : std::optional(Spot{from + to, i});
        if (note.strong) return {};
        // A raised note against the plain one in the chord only sounds wrong, and so does the reverse.
        if (!sketch_.request.frozen &&
            (is_chord_tone(pitch - 1, note) || is_chord_tone(pitch - 1, next) || is_altered(pitch + 1, note)))
            return {};
        if (to == 1) return Spot{from, i}; // a foreign note that resolves at once
        if (next.fixed || sketch_.wants(next.pitch)) return {};
        for (const int step : {1, -1}) {
            const auto neighbour = static_cast<u8>(pitch + step);
            if (std::ranges::binary_search(pool, neighbour) &&
                (!next.strong || is_chord_tone(neighbour, next)))
                return Spot{from + to, i, neighbour};
        }
        return {};
    }

    bool settle(const Spot& spot, u8 pitch, bool is_at_home) {
        MelodyNote &note = notes_[spot.note], &next = notes_[spot.note + 1];
        if (note.fixed || sketch_.wants(note.pitch) || notes_[spot.note - 1].pitch == pitch ||
            next.pitch == pitch)
            return false;
        if (spot.next && next.fixed) return false;
        if (!is_at_home && !spot.next && std::abs(next.pitch - pitch) > 2 && !is_chord_tone(pitch, note))
            return false;
        if (spot.next) next.pitch = *spot.next;
        note.pitch = pitch;
        note.fixed = true;
        if (!is_at_home) next.fixed = true;
        return true;
    }

    void place(u8 pitch) {
        std::vector<Spot> spots;
        for (std::size_t i = 1; i + 1 < notes_.size(); ++i)
            if (const auto spot = spot_at(i, pitch)) spots.push_back(*spot);
        std::ranges::stable_sort(spots, {}, &Spot::cost);
        const bool is_at_home = std::ranges::any_of(
            pools_, [&](const PitchPool& pool) { return std::ranges::binary_search(pool, pitch); });
        i64 count = std::ranges::count(notes_, pitch, &MelodyNote::pitch);
        std::set<u64> bars; // at first one in each bar
        for (const bool first_round : {true, false})
            for (const Spot& spot : spots) {
                if (count >= quota_) return;
                if (first_round && !bars.insert(notes_[spot.note].start / sketch_.bar()).second) continue;
                count += settle(spot, pitch, is_at_home);
            }
    }

    const Sketch& sketch_;
    std::span<const PitchPool> pools_;
    std::vector<MelodyNote>& notes_;
    i64 quota_{};
};

void add_blue_notes(const Sketch& sketch, std::vector<MelodyNote>& notes, Dice& dice) {
    if (sketch.style != PracticeStyle::Blues) return;
    if (!sketch.request.frozen && !sketch.has(Skill::BluesScale)) return;
    for (std::size_t i = 1; i + 1 < notes.size(); ++i) {
        if (notes[i].strong || notes[i].fixed || !dice.chance(0.4)) continue;
        for (const int step : {1, -1}) {
            const int pitch = notes[i + 1].pitch + step;
            if (pitch % 12 != (sketch.tonic() + 6) % 12) continue;
            if (!sketch.request.frozen && notes[i - 1].pitch == pitch) break; // it only passes by
            if (std::abs(pitch - notes[i - 1].pitch) <= 5) notes[i].pitch = static_cast<u8>(pitch);
            break;
        }
    }
}

} // namespace

PitchPool pitches_within(int low, int high, PitchClasses classes) {
    PitchPool pool;
    for (int pitch = low; pitch <= high; ++pitch)
        if (holds(classes, pitch)) pool.push_back(static_cast<u8>(pitch));
    return pool;
}

std::vector<MelodyNote> compose_melody(const Sketch& sketch, std::span<const PitchPool> pools, Dice& dice) {
    const auto compose = sketch.request.frozen ? compose_frozen_tune : compose_tune;
    std::vector<MelodyNote> notes = compose(sketch, pools, dice);
    FocusPlacement(sketch, pools, notes).run();
    add_blue_notes(sketch, notes, dice);
    return notes;
}

} // namespace zorv
