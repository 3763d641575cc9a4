#include "core/upbeat.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

constexpr u64 fewest_bars = 8, most_bars = 128;
constexpr std::size_t fewest_notes = 16;

/// All that is struck at one time.
struct Onset {
    u64 tick{};
    f64 length{}, gap{}; // of the longest note, and to the next onset
    u8 low{}, high{};
};

/// What the weights below are for. They were fitted to some five hundred tunes whose bars are known; a share
/// or a sum is that of a bar.
struct Signs {
    f64 long_downbeats{};    // beats that the notes on first beats last
    f64 low_downbeats{};     // bars that begin with their lowest note
    f64 changes{};           // how much the harmony changes at the bar lines
    f64 all_long_notes{};    // the share of long notes that are on a first beat
    f64 longer_on_beats{};   // notes on other beats that are longer than those before them
    f64 off_beats{};         // beats that the notes between beats last
    f64 held_over_beats{};   // notes between beats that last into the next
    bool fifth_to_keynote{}; // the upbeat begins on the fifth, the bar with the keynote

    f64 sum() const {
        return 2.6 * long_downbeats + 2.25 * low_downbeats + 4.9 * changes + 1.75 * all_long_notes +
               1.35 * longer_on_beats - 1.75 * off_beats - 1.45 * held_over_beats + 2.25 * fifth_to_keynote;
    }
};

class UpbeatFinder {
public:
    UpbeatFinder(const SongScore& score, const TimeSigEvent& metre, u64 limit)
        : quarter_(score.ppqn), bar_(u64{4} * quarter_ * metre.numerator / metre.denominator),
          in_three_(metre.numerator % 3 == 0),
          beat_(metre.denominator == 8 && in_three_ ? quarter_ * 3 / 2
                                                    : u64{4} * quarter_ / metre.denominator) {
        limit = std::min(limit, most_bars * bar_);
        for (const NoteEvent& note : score.notes) {
            if (note.start_tick >= limit) break;
            if (onsets_.empty() || onsets_.back().tick != note.start_tick)
                onsets_.push_back({note.start_tick, 0, 0, 127, 0});
            Onset& onset = onsets_.back();
            onset.length = std::max(onset.length, static_cast<f64>(note.duration_ticks));
            onset.low = std::min(onset.low, note.pitch_midi);
            onset.high = std::max(onset.high, note.pitch_midi);
        }
        for (std::size_t i = 0; i < onsets_.size(); ++i)
            onsets_[i].gap = i + 1 < onsets_.size() ? static_cast<f64>(onsets_[i + 1].tick - onsets_[i].tick)
                                                    : onsets_[i].length;
        add_up_harmony(score);
    }

    u64 find() const {
        if (onsets_.size() < fewest_notes || onsets_.front().tick > quarter_ / 8 ||
            onsets_.back().tick < (fewest_bars - 1) * bar_)
            return 0;
        u64 best = 0;
        // So much has to speak for an upbeat, and more in bars so short that one sounds like another.
        f64 best_sum = signs_of(0).sum() + (bar_ < 2 * quarter_ ? 2.6 : 0.8);
        for (u64 upbeat = quarter_ / 2; upbeat < bar_; upbeat += quarter_ / 2) {
            const f64 unlikely =
                (2 * upbeat > bar_ ? 1.65 : 0) + (2 * upbeat == bar_ && !in_three_ ? 1.8 : 0);
            const f64 sum = signs_of(upbeat).sum() - unlikely;
            if (sum <= best_sum) continue;
            best = upbeat;
            best_sum = sum;
        }
        return best;
    }

private:
    using Harmony = std::array<f64, 12>;

    /// Up to the end of each sixteenth, so that any stretch can be told at once.
    void add_up_harmony(const SongScore& score) {
        if (onsets_.empty()) return;
        harmony_.resize((onsets_.back().tick + 2 * bar_) / cell() + 2);
        for (const NoteEvent& note : score.notes) {
            if (note.start_tick > onsets_.back().tick) break;
            const u64 end = std::min(end_tick(note), (harmony_.size() - 1) * cell());
            for (u64 at = note.start_tick; at < end;) {
                const u64 next = std::min(end, (at / cell() + 1) * cell());
                harmony_[at / cell() + 1][note.pitch_midi % 12] += static_cast<f64>(next - at);
                at = next;
            }
        }
        for (std::size_t i = 1; i < harmony_.size(); ++i)
            for (std::size_t tone = 0; tone < 12; ++tone) harmony_[i][tone] += harmony_[i - 1][tone];
    }

    u64 cell() const { return std::max<u64>(quarter_ / 4, 1); }

    /// From 0, the same tones before and after, to 1.
    f64 change_at(u64 tick) const {
        const u64 half = bar_ / 2, last = harmony_.size() - 1;
        const Harmony& from = harmony_[(tick > half ? tick - half : 0) / cell()];
        const Harmony& at = harmony_[std::min(tick / cell(), last)];
        const Harmony& until = harmony_[std::min((tick + half) / cell(), last)];
        f64 both = 0, before = 0, after = 0;
        for (std::size_t tone = 0; tone < 12; ++tone) {
            const f64 was = at[tone] - from[tone], is = until[tone] - at[tone];
            both += was * is;
            before += was * was;
            after += is * is;
        }
        return 1 - both / std::max(std::sqrt(before * after), 1.0);
    }

    Signs signs_of(u64 upbeat) const {
        Signs signs;
        const f64 beat = static_cast<f64>(beat_);
        const u64 near = quarter_ / 16;
        f64 bars = 0, long_notes = 0;
        for (u64 start = upbeat; start <= onsets_.back().tick; start += bar_) {
            ++bars;
            if (start > 0) signs.changes += change_at(start);
            const auto first =
                std::ranges::lower_bound(onsets_, start - std::min(start, near), {}, &Onset::tick);
            if (first == onsets_.end() || first->tick > start + near) continue;
            signs.long_downbeats += std::min(first->length / beat, 3.0);
            const auto next = std::ranges::lower_bound(onsets_, start + bar_, {}, &Onset::tick);
            signs.low_downbeats += std::all_of(first, next, [&](auto& o) { return o.low >= first->low; });
        }
        for (std::size_t i = 0; i < onsets_.size(); ++i) {
            const Onset& onset = onsets_[i];
            const u64 place = (onset.tick + bar_ - upbeat) % bar_, in_beat = place % beat_;
            const f64 sounds = std::min(onset.length, onset.gap);
            if (sounds >= 1.8 * beat) {
                ++long_notes;
                signs.all_long_notes += place == 0;
            }
            if (in_beat != 0) {
                signs.off_beats += std::min(onset.length / beat, 2.0);
                signs.held_over_beats += static_cast<f64>(in_beat) + sounds > beat + static_cast<f64>(near);
            } else if (place != 0 && i > 0) {
                const f64 longer = std::min(onset.gap, 2 * beat) - std::min(onsets_[i - 1].gap, 2 * beat);
                signs.longer_on_beats += std::max(longer / beat, 0.0);
            }
        }
        for (f64* share : {&signs.long_downbeats, &signs.low_downbeats, &signs.changes,
                           &signs.longer_on_beats, &signs.off_beats, &signs.held_over_beats})
            *share /= bars;
        signs.all_long_notes /= std::max(long_notes, 1.0);

        const auto first = std::ranges::lower_bound(onsets_, upbeat, {}, &Onset::tick);
        const int keynote = onsets_.back().high % 12;
        signs.fifth_to_keynote = upbeat > 0 && first != onsets_.end() && first->tick == upbeat &&
                                 first->high % 12 == keynote &&
                                 onsets_.front().high % 12 == (keynote + 7) % 12;
        return signs;
    }

    const u64 quarter_, bar_;
    const bool in_three_;
    const u64 beat_;
    std::vector<Onset> onsets_;
    std::vector<Harmony> harmony_;
};

} // namespace

u64 find_upbeat(const SongScore& score) {
    const auto& metres = score.tempo_map.time_sigs;
    // Whoever writes drums counts in whole bars.
    const bool has_drums = std::ranges::any_of(
        score.notes, [](const NoteEvent& note) { return note.channel == percussion_channel; });
    if (has_drums || metres.empty() || score.ppqn < 24) return 0;
    const u8 denominator = metres.front().denominator;
    if (denominator != 2 && denominator != 4 && denominator != 8) return 0;
    return UpbeatFinder(score, metres.front(), metres.size() > 1 ? metres[1].tick : ~u64{0}).find();
}

void set_upbeat(SongScore& score, u64 upbeat) {
    auto& metres = score.tempo_map.time_sigs;
    if (upbeat == 0 || metres.empty()) return;
    TimeSigEvent again = metres.front();
    again.tick = upbeat;
    metres.insert(metres.begin() + 1, again);
    u64 end = 0;
    for (const NoteEvent& note : score.notes) end = std::max(end, end_tick(note));
    score.measures = score.tempo_map.measures(end);
}

} // namespace zorv
