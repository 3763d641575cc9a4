#include "core/upbeat.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zorv {

namespace {

constexpr u64 fewest_bars = 8, most_bars = 128;
constexpr std::size_t fewest_notes = 16;

u64 bar_ticks(const SongScore& score, const TimeSigEvent& metre) {
    return u64{4} * score.ppqn * metre.numerator / std::max<u8>(metre.denominator, 1);
}

/// All that is struck at one time.
struct Onset {
    u64 tick{};
    f64 length{}, gap{}; // of the longest note, and to the next onset
    u8 low{}, high{};
};

/// What tells a bar line, as a share of the bars. The weights were fitted to some nine hundred tunes whose
/// bars are known: with and without their left hand, their chords and their upbeat.
struct Signs {
    f64 changes{};           // how much the harmony changes at the bar lines
    f64 harmony{};           // how well each half of a bar fits a triad
    f64 peaks{};             // first beats that are higher than their neighbours
    f64 low_downbeats{};     // bars that begin with their lowest note
    f64 long_notes{};        // of the long notes, those on a first beat
    f64 off_beats{};         // beats that the notes between beats last
    bool fifth_to_keynote{}; // the upbeat begins on the fifth, the bar with the keynote

    f64 sum() const {
        return 8.9 * changes + 5.9 * harmony + 4.4 * peaks + 2.2 * low_downbeats + 1.2 * long_notes -
               2 * off_beats + 2.6 * fifth_to_keynote;
    }
};

class UpbeatFinder {
public:
    UpbeatFinder(const SongScore& score, const TimeSigEvent& metre, u64 limit)
        : quarter_(score.ppqn), bar_(bar_ticks(score, metre)), in_four_(metre.numerator == 4),
          beat_(metre.denominator == 8 && metre.numerator % 3 == 0 ? quarter_ * 3 / 2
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
        // A wrong upbeat is worse than none: so much has to speak for one, and more in a short piece.
        const f64 bars = static_cast<f64>(onsets_.back().tick / bar_ + 1);
        f64 best_sum = signs_of(0).sum() + 1.35 + 5.8 / std::sqrt(bars);
        for (u64 upbeat = quarter_ / 2; upbeat < bar_; upbeat += quarter_ / 2) {
            const f64 unlikely = (2 * upbeat > bar_ ? 1.7 : 0) + (2 * upbeat == bar_ && in_four_ ? 2 : 0);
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

    /// What sounds there, by pitch class.
    Harmony between(u64 from, u64 until) const {
        const auto up_to = [&](u64 tick) { return harmony_[std::min(tick / cell(), harmony_.size() - 1)]; };
        Harmony heard = up_to(until), before = up_to(from);
        for (std::size_t tone = 0; tone < 12; ++tone) heard[tone] -= before[tone];
        return heard;
    }

    /// From 0, the same tones before and after, to 1.
    f64 change_at(u64 tick) const {
        const u64 half = bar_ / 2;
        const Harmony was = between(tick - std::min(tick, half), tick), is = between(tick, tick + half);
        f64 both = 0, before = 0, after = 0;
        for (std::size_t tone = 0; tone < 12; ++tone) {
            both += was[tone] * is[tone];
            before += was[tone] * was[tone];
            after += is[tone] * is[tone];
        }
        return 1 - both / std::max(std::sqrt(before * after), 1.0);
    }

    /// The share of what sounds there that is in the best triad.
    f64 fit_of_triad(u64 from, u64 until) const {
        const Harmony heard = between(from, until);
        const f64 total = std::accumulate(heard.begin(), heard.end(), 0.0);
        f64 best = 0;
        for (std::size_t root = 0; root < 12; ++root)
            best = std::max(best, heard[root] + heard[(root + 7) % 12] +
                                      std::max(heard[(root + 3) % 12], heard[(root + 4) % 12]));
        return total > 0 ? best / total : 1;
    }

    Signs signs_of(u64 upbeat) const {
        Signs signs;
        const f64 beat = static_cast<f64>(beat_);
        const u64 near = quarter_ / 16;
        f64 bars = 0, long_notes = 0;
        for (u64 start = upbeat; start <= onsets_.back().tick; start += bar_) {
            ++bars;
            if (start > 0) signs.changes += change_at(start);
            const u64 middle = start + bar_ / 2;
            signs.harmony += (fit_of_triad(start, middle) + fit_of_triad(middle, start + bar_)) / 2;
            const auto first =
                std::ranges::lower_bound(onsets_, start - std::min(start, near), {}, &Onset::tick);
            if (first == onsets_.end() || first->tick > start + near) continue;
            const auto next = std::ranges::lower_bound(onsets_, start + bar_ - near, {}, &Onset::tick);
            signs.low_downbeats += std::all_of(first, next, [&](auto& o) { return o.low >= first->low; });
            signs.peaks += first != onsets_.begin() && first->high > first[-1].high &&
                           (first + 1 == onsets_.end() || first->high >= first[1].high);
        }
        for (const Onset& onset : onsets_) {
            const u64 place = (onset.tick + bar_ - upbeat) % bar_;
            if (std::min(onset.length, onset.gap) >= 1.8 * beat) {
                ++long_notes;
                signs.long_notes += place == 0;
            }
            if (place % beat_ != 0) signs.off_beats += std::min(onset.length / beat, 2.0);
        }
        for (f64* share :
             {&signs.changes, &signs.harmony, &signs.peaks, &signs.low_downbeats, &signs.off_beats})
            *share /= bars;
        signs.long_notes /= std::max(long_notes, 1.0);

        const auto first = std::ranges::lower_bound(onsets_, upbeat, {}, &Onset::tick);
        const int keynote = onsets_.back().high % 12;
        signs.fifth_to_keynote = upbeat > 0 && first != onsets_.end() && first->tick == upbeat &&
                                 first->high % 12 == keynote &&
                                 onsets_.front().high % 12 == (keynote + 7) % 12;
        return signs;
    }

    const u64 quarter_, bar_;
    const bool in_four_;
    const u64 beat_;
    std::vector<Onset> onsets_;
    std::vector<Harmony> harmony_;
};

/// Some programs write the upbeat as a bar in a metre of its own.
u64 written_upbeat(const SongScore& score) {
    const auto& metres = score.tempo_map.time_sigs;
    if (metres.size() < 2) return 0;
    const u64 first = bar_ticks(score, metres[0]), usual = bar_ticks(score, metres[1]);
    const bool stays = metres.size() == 2 || metres[2].tick >= metres[1].tick + 2 * usual;
    return metres[1].tick == first && first < usual && stays ? first : 0;
}

} // namespace

u64 find_upbeat(const SongScore& score) {
    if (const u64 upbeat = written_upbeat(score)) return upbeat;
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
    if (metres.size() == 1 || metres[1].tick != upbeat) metres.insert(metres.begin() + 1, metres.front());
    metres[1].tick = upbeat;
    metres[0].numerator = metres[1].numerator;
    metres[0].denominator = metres[1].denominator;
    u64 end = 0;
    for (const NoteEvent& note : score.notes) end = std::max(end, end_tick(note));
    score.measures = score.tempo_map.measures(end);
}

} // namespace zorv
