#include "compose/judge.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

using Notes = std::span<const NoteEvent* const>;

f64 share(std::size_t part, std::size_t whole) {
    return whole == 0 ? 1 : static_cast<f64>(part) / static_cast<f64>(whole);
}

void check_strings(const PlayedPart& part, PieceVerdict& verdict) {
    int last_low = 0; // of the last grip that had frets; 0 before the first
    f64 last_ms = 0;
    for_each_chord(part.notes, [&](Notes chord) {
        u64 strings = 0;
        int low = 255, high = 0;
        for (const NoteEvent* note : chord) {
            if (!note->string_num || !note->fret) {
                ++verdict.string_faults;
                continue;
            }
            const u64 string = u64{1} << *note->string_num % 64;
            verdict.string_faults += (strings & string) != 0;
            strings |= string;
            if (*note->fret == 0) continue;
            low = std::min<int>(low, *note->fret);
            high = std::max<int>(high, *note->fret);
        }
        if (high == 0) return;
        const f64 now = chord.front()->start_ms;
        verdict.stretch_faults += high - low >= 5;
        verdict.jump_faults += last_low > 0 && std::abs(low - last_low) > 4 + (now - last_ms) / 80;
        last_low = low;
        last_ms = now;
    });
}

void check_hand(const PlayedPart& part, Hand hand, PieceVerdict& verdict) {
    std::vector<const NoteEvent*> sounding;
    std::vector<u8> last, struck;
    f64 last_ms = 0;
    for_each_chord(part.notes, [&](Notes chord) {
        const u64 now = chord.front()->start_tick;
        struck.clear();
        for (const NoteEvent* note : chord)
            if (note->hand == hand) struck.push_back(note->pitch_midi), sounding.push_back(note);
        if (struck.empty()) return;
        std::erase_if(sounding, [&](const NoteEvent* note) { return end_tick(*note) <= now; });
        const auto [low, high] = std::ranges::minmax(sounding, {}, &NoteEvent::pitch_midi);
        verdict.stretch_faults += high->pitch_midi - low->pitch_midi >= 15 || sounding.size() >= 6;

        const f64 now_ms = chord.front()->start_ms;
        int way = 255;
        for (const u8 from : last)
            for (const u8 to : struck) way = std::min(way, std::abs(from - to));
        verdict.jump_faults += !last.empty() && way > 7 + (now_ms - last_ms) / 40;
        std::swap(last, struck);
        last_ms = now_ms;
    });
}

/// One key cannot be held by two hands.
void check_shared_keys(const PlayedPart& part, PieceVerdict& verdict) {
    std::array<std::array<u64, 2>, 128> held{}; // until when, by key and hand
    for (const NoteEvent* note : part.notes) {
        auto& key = held[note->pitch_midi & 127];
        const bool left = note->hand == Hand::Left;
        verdict.stretch_faults += key[!left] > note->start_tick;
        key[left] = std::max(key[left], end_tick(*note));
    }
}

struct BarLine {
    std::span<const NoteEvent* const> notes;
    u64 start{};

    u64 offset(std::size_t i) const { return notes[i]->start_tick - start; }
    int step(std::size_t i) const { return notes[i + 1]->pitch_midi - notes[i]->pitch_midi; }
};

std::vector<BarLine> bars_of(const PlayedPart& part) {
    std::vector<BarLine> bars;
    const std::span lead(part.lead);
    for (std::size_t i = 0, end; i < lead.size(); i = end) {
        const u64 bar = lead[i]->start_tick / part.bar_ticks;
        for (end = i + 1; end < lead.size() && lead[end]->start_tick / part.bar_ticks == bar;) ++end;
        bars.push_back({lead.subspan(i, end - i), bar * part.bar_ticks});
    }
    return bars;
}

/// Half for the rhythm, half for the line, which may also be upside down.
bool is_like(const BarLine& a, const BarLine& b) {
    if (a.notes.size() < 2 || b.notes.size() < 2) return false;
    std::size_t common = 0;
    for (std::size_t i = 0, j = 0; i < a.notes.size() && j < b.notes.size();) {
        const u64 x = a.offset(i), y = b.offset(j);
        common += x == y;
        i += x <= y;
        j += y <= x;
    }
    const std::size_t steps = std::min(a.notes.size(), b.notes.size()) - 1;
    std::size_t same = 0, mirrored = 0;
    for (std::size_t i = 0; i < steps; ++i) {
        same += std::abs(a.step(i) - b.step(i)) < 2;
        mirrored += std::abs(a.step(i) + b.step(i)) < 2;
    }
    return 0.5 * share(common, a.notes.size() + b.notes.size() - common) +
               0.5 * share(std::max(same, mirrored), std::max(a.notes.size(), b.notes.size()) - 1) >=
           0.75;
}

bool is_return(const BarLine& first, const BarLine& later) {
    if (first.notes.size() != later.notes.size()) return false;
    const auto sign = [](int step) { return (step > 0) - (step < 0); };
    for (std::size_t i = 0; i < first.notes.size(); ++i)
        if (first.offset(i) != later.offset(i) ||
            (i + 1 < first.notes.size() && sign(first.step(i)) != sign(later.step(i))))
            return false;
    return true;
}

f64 cadence_share(const PlayedPart& part, std::size_t phrases) {
    const u64 length = 4 * u64{part.bar_ticks};
    std::size_t cadences = 0;
    for (std::size_t i = 0, end; i < part.lead.size(); i = end) {
        const u64 phrase = part.lead[i]->start_tick / length;
        u64 sum = 0;
        for (end = i; end < part.lead.size() && part.lead[end]->start_tick / length == phrase; ++end)
            sum += part.lead[end]->duration_ticks;
        const NoteEvent& last = *part.lead[end - 1];
        const u64 held = std::max(last.duration_ticks, (phrase + 1) * length - last.start_tick);
        cadences +=
            phrase<phrases&& static_cast<f64>(held)> 1.3 * static_cast<f64>(sum) / static_cast<f64>(end - i);
    }
    return share(cadences, phrases);
}

bool ends_at_home(const PlayedPart& part, const Sketch& sketch) {
    const u64 last = part.notes.back()->start_tick;
    const auto first = std::ranges::find(part.notes, last, &NoteEvent::start_tick);
    const int tonic = sketch.tonic();
    const u64 left = sketch.end() - std::min(last, sketch.end());
    const u64 enough = sketch.metre.denominator == 8 ? sketch.bar() / 2 : std::min<u64>(sketch.bar(), 960);
    return ((*first)->pitch_midi % 12 == tonic || part.notes.back()->pitch_midi % 12 == tonic) &&
           left >= enough;
}

std::size_t untaught_skips(const PlayedPart& part, const Sketch& sketch) {
    if (sketch.request.instrument != InstrumentKind::Piano || sketch.has(Skill::Skips)) return 0;
    const int step = sketch.has(Skill::WhiteKeys) ? 2 : 3; // from one black key to the next
    const auto skips = [&](const NoteEvent* from, const NoteEvent* to) {
        return &sketch.phrase_at(from->start_tick) == &sketch.phrase_at(to->start_tick) &&
               std::abs(to->pitch_midi - from->pitch_midi) > step;
    };
    std::size_t count = 0;
    for (std::size_t i = 1; i < part.lead.size(); ++i) count += skips(part.lead[i - 1], part.lead[i]);
    return count;
}

void judge_tune(const PlayedPart& part, const Sketch& sketch, PieceVerdict& verdict) {
    const auto& lead = part.lead;
    std::size_t strong = 0, at_home = 0, repeat = 0;
    int low = 255, high = 0;
    for (std::size_t i = 0; i < lead.size(); ++i) {
        const NoteEvent& note = *lead[i];
        if (sketch.is_strong(note.start_tick)) {
            ++strong;
            at_home += holds(sketch.chord_at(note.start_tick).tones, note.pitch_midi);
        }
        low = std::min<int>(low, note.pitch_midi);
        high = std::max<int>(high, note.pitch_midi);
        repeat = i > 0 && lead[i - 1]->pitch_midi == note.pitch_midi ? repeat + 1 : 1;
        verdict.longest_repeat = std::max(verdict.longest_repeat, repeat);
        if (i < 2) continue;
        const int leap = lead[i - 1]->pitch_midi - lead[i - 2]->pitch_midi;
        const int after = note.pitch_midi - lead[i - 1]->pitch_midi;
        verdict.unrecovered_leaps += (leap >= 7 && after >= 3) || (leap <= -7 && after <= -3);
    }
    verdict.chord_tone_share = share(at_home, strong);
    verdict.lead_range = high - low;

    verdict.untaught_skips = untaught_skips(part, sketch);

    const auto bars = bars_of(part);
    std::size_t echoes = 0;
    for (std::size_t i = 1; i < bars.size(); ++i)
        echoes += std::any_of(bars.begin(), bars.begin() + static_cast<std::ptrdiff_t>(i),
                              [&](const BarLine& earlier) { return is_like(earlier, bars[i]); });
    verdict.echo_share = share(echoes, bars.size() - 1);
    verdict.opening_returns = bars.front().start == 0 && std::ranges::any_of(bars, [&](const BarLine& bar) {
                                  return bar.start >= 4 * u64{part.bar_ticks} && is_return(bars.front(), bar);
                              });
    verdict.cadence_share = cadence_share(part, sketch.phrases.size());
    verdict.tonic_ending = ends_at_home(part, sketch);
}

} // namespace

PieceVerdict judge_piece(const PlayedPart& part, const Sketch& sketch) {
    PieceVerdict verdict;
    if (sketch.request.instrument == InstrumentKind::Piano) {
        check_hand(part, Hand::Left, verdict);
        check_hand(part, Hand::Right, verdict);
        check_shared_keys(part, verdict);
    } else {
        check_strings(part, verdict);
    }
    if (!part.lead.empty()) judge_tune(part, sketch, verdict);
    if (sketch.request.instrument == InstrumentKind::Bass) { // roots again and again are its trade
        verdict.unrecovered_leaps = 0;
        verdict.longest_repeat = std::min<std::size_t>(verdict.longest_repeat, 4);
        verdict.lead_range = std::max(verdict.lead_range, 5);
    }
    return verdict;
}

} // namespace zorv
