/*
 * Rates a piece twice, for pitch and for rhythm, and computes fingerprints by which its melody can
 * be recognised. PlayedPart comes first: it sorts the played notes, derives the bar length and
 * picks out the tune, and everything else reads from it. The pitch rating has one formula for the
 * piano and another for strings, while the rhythm rating is shared. Many of the loops rely on the
 * notes being sorted by tick, so that order must hold.
 */
#include "engine/piece_difficulty.hpp"

#include "base/random.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace zorv {

namespace {

using Notes = std::span<const NoteEvent* const>;

// Notes without a hand count as not left here, and so go along with the right hand wherever this
// is used.
bool is_left(const NoteEvent* note) { return note->hand == Hand::Left; }

TimeSigEvent first_metre(const SongScore& score) {
    const auto& metres = score.tempo_map.time_sigs;
    return metres.empty() ? TimeSigEvent{0, 4, 4} : metres.front();
}

int first_fifths(const SongScore& score) {
    const auto& keys = score.tempo_map.key_sigs;
    return keys.empty() ? 0 : std::abs(keys.front().fifths);
}

f64 share(std::size_t part, std::size_t whole) {
    // An empty whole gives 0 instead of a division by zero.
    return static_cast<f64>(part) / static_cast<f64>(std::max<std::size_t>(whole, 1));
}

std::size_t chord_count(Notes notes) {
    std::size_t count = 0;
    for_each_chord(notes, [&](Notes) { ++count; });
    return count;
}

/// The tune of one bar, appended.
void add_lead_of_bar(Notes bar, PlayedPart::Notes& lead) {
    std::size_t left = 0, others = 0;
    for_each_chord(bar, [&](Notes chord) {
        left += std::ranges::any_of(chord, is_left);
        others += !std::ranges::all_of(chord, is_left);
    });
    // The left hand leads a bar when nothing else sounds in it, or when the others strike just
    // once against at least two chords with the left. One long note above a moving bass therefore
    // leaves the tune to the bass.
    const bool left_leads = others == 0 || (others < 2 && left > 1);
    for_each_chord(bar, [&](Notes chord) {
        const NoteEvent* top = nullptr;
        // A chord without a note of the leading hand adds nothing to the tune.
        for (const NoteEvent* note : chord)
            if (is_left(note) == left_leads && (!top || note->pitch_midi > top->pitch_midi)) top = note;
        if (top) lead.push_back(top);
    });
}

/// Up to a third a semitone is worth 1, up to a fifth half as much; beyond it is a jump.
f64 leap_cost(const NoteEvent& from, const NoteEvent& to) {
    const f64 semitones = std::abs(from.pitch_midi - to.pitch_midi);
    // Three semitones cost 3, a fifth costs 4 + 1.5 = 5.5, and an octave 4 + 1.5 + 5 = 10.5.
    return std::min(semitones, 4.0) + 0.5 * std::max(std::min(semitones, 7.0) - 4, 0.0) +
           std::max(semitones - 7, 0.0);
}

f64 leap_sum(Notes line) {
    f64 sum = 0;
    // A change of hands is no leap, however far apart the two notes are.
    for (std::size_t i = 1; i < line.size(); ++i)
        if (line[i]->hand == line[i - 1]->hand) sum += leap_cost(*line[i - 1], *line[i]);
    return sum;
}

/// The wider range of the line's two hands.
f64 widest_range(Notes line) {
    int low[2] = {255, 255}, high[2] = {0, 0};
    for (const NoteEvent* note : line) {
        const int hand = is_left(note);
        low[hand] = std::min<int>(low[hand], note->pitch_midi);
        high[hand] = std::max<int>(high[hand], note->pitch_midi);
    }
    // A hand that has no notes gives 0 - 255, so the final 0 keeps an empty line from going
    // negative.
    return std::max({high[0] - low[0], high[1] - low[1], 0});
}

struct Pace {
    f64 seconds{};
    f64 rate{};          // onsets a second
    std::size_t burst{}; // most onsets within two seconds
};

Pace pace_of(const PlayedPart& part) {
    std::vector<f64> onsets;
    onsets.reserve(part.notes.size());
    // Notes less than 1 ms after the last onset kept belong to it, so a chord counts once.
    for (const NoteEvent* note : part.notes)
        if (onsets.empty() || note->start_ms - onsets.back() >= 1) onsets.push_back(note->start_ms);
    Pace pace{.seconds = std::max(part.score.duration_ms / 1000, 1.0)};
    pace.rate = static_cast<f64>(onsets.size()) / pace.seconds;
    // Both ends only move forward, which keeps this linear. With onsets every 500 ms from 0 on,
    // the window from 0 holds 0, 500, 1000 and 1500 but not 2000, so the burst is 4.
    for (std::size_t first = 0, end = 0; first < onsets.size(); ++first) {
        while (end < onsets.size() && onsets[end] < onsets[first] + 2000) ++end;
        pace.burst = std::max(pace.burst, end - first);
    }
    return pace;
}

/// Of the moments in which both hands matter, those where one moves while the other holds.
f64 interplay_share(const PlayedPart& part) {
    if (part.score.instrument != InstrumentKind::Piano) return 0;
    std::size_t together = 0, apart = 0;
    u64 held_until[2] = {}; // right, left
    for_each_chord(part.notes, [&](Notes chord) {
        bool strikes[2] = {};
        for (const NoteEvent* note : chord)
            if (note->hand != Hand::Unassigned) strikes[is_left(note)] = true;
        const u64 now = chord.front()->start_tick;
        if (strikes[0] && strikes[1])
            ++together;
        else if (strikes[0] || strikes[1])
            apart += held_until[strikes[0]] > now;
        // strikes[0] as an index picks the other hand: 1, the left, when the right strikes, and 0
        // when the left does. A hand that plays alone while the other is silent enters neither
        // count.
        for (const NoteEvent* note : chord)
            if (note->hand != Hand::Unassigned)
                held_until[is_left(note)] = std::max(held_until[is_left(note)], end_tick(*note));
    });
    return share(apart, together + apart);
}

f64 rhythm_rating(const PlayedPart& part, const Pace& pace) {
    const u8 unit = first_metre(part.score).denominator;
    // In a metre of eighths the beat is a dotted quarter: 720 ticks at 480 a quarter. In all
    // others it is a quarter.
    const u64 beat = part.score.ppqn + (unit == 8 ? part.score.ppqn / 2 : 0);
    std::size_t off_beat = 0;
    std::vector<u64> steps;
    for (std::size_t i = 0; i < part.lead.size(); ++i) {
        const NoteEvent& note = *part.lead[i];
        const u64 offset = note.start_tick % beat;
        // Counts notes that start off the beat and sound past the next one. With a beat of 480, a
        // start at 240 counts when it lasts 480 ticks, but not when it lasts 240 and ends right on
        // the beat.
        off_beat += offset != 0 && offset + note.duration_ticks > beat;
        if (i > 0) steps.push_back(note.start_tick - part.lead[i - 1]->start_tick);
    }
    // unique drops only equal neighbours, so the steps must be sorted first. Steps of 240, 480 and
    // 240 leave two kinds, and as the first is free they add 28.
    std::ranges::sort(steps);
    const auto kinds = std::ranges::unique(steps).begin() - steps.begin();
    return 690 + 130 * pace.rate + 27.5 * static_cast<f64>(pace.burst) +
           420 * share(off_beat, part.lead.size()) + 28 * static_cast<f64>(std::max<i64>(kinds - 1, 0)) +
           90 * interplay_share(part) + (unit == 8 ? 40 : 0);
}

/// How much the hands must do at the same time.
f64 independence(const PlayedPart& part, const Pace& pace) {
    std::size_t strokes[2] = {};
    u64 held_until[2] = {};
    bool overlap = false;
    for_each_chord(part.notes, [&](Notes chord) {
        bool strikes[2] = {};
        for (const NoteEvent* note : chord) {
            if (note->hand == Hand::Unassigned) continue;
            const int hand = is_left(note);
            strikes[hand] = true;
            // Notes struck in the same chord overlap too: the first hand's note is already entered
            // when the other hand's note is checked, provided it has a length.
            overlap = overlap || held_until[!hand] > note->start_tick;
            held_until[hand] = std::max(held_until[hand], end_tick(*note));
        }
        for (const int hand : {0, 1}) strokes[hand] += strikes[hand];
    });
    if (strokes[0] == 0 || strokes[1] == 0) return 0;
    // Hands that only take turns get a small fixed amount. Once they overlap, the hand with fewer
    // strokes sets the rate: one stroke a second gives 190 * 1.4 = 266, and from three a second it
    // stays at 456.
    if (!overlap) return 57;
    const f64 rate = static_cast<f64>(std::min(strokes[0], strokes[1])) / pace.seconds;
    return 190 * (0.9 + 0.5 * std::min(rate, 3.0));
}

struct HandTravel {
    int shifts{}, widest{};
};
/// A hand stays where it is while everything lies within a ninth.
void add_travel(const PlayedPart& part, Hand hand, HandTravel& travel) {
    int low = -1, high = -1;
    for_each_chord(part.notes, [&](Notes chord) {
        int bottom = 255, top = -1;
        for (const NoteEvent* note : chord)
            if (note->hand == hand) {
                bottom = std::min<int>(bottom, note->pitch_midi);
                top = std::max<int>(top, note->pitch_midi);
            }
        if (top < 0) return;
        const int span = top - bottom;
        travel.widest = std::max(travel.widest, span);
        const int wider_low = low < 0 ? bottom : std::min(low, bottom), wider_high = std::max(high, top);
        // The hand shifts when its range would exceed 8 semitones, or the chord's own span if that
        // is wider, so a wide chord alone is no shift. After 60 and 68, a 69 makes the range 9:
        // one shift, and the range starts again at 69.
        const bool shifts = wider_high - wider_low > std::max(8, span);
        travel.shifts += shifts;
        low = shifts ? bottom : wider_low;
        high = shifts ? top : wider_high;
    });
}

f64 piano_pitch_rating(const PlayedPart& part, const Pace& pace) {
    const std::size_t count = part.notes.size();
    // Bit n of the mask stands for the pitch n semitones above C; the five set bits are the black
    // keys. Pitch 61 leaves 1 and finds bit 1 set.
    const auto black = static_cast<std::size_t>(std::ranges::count_if(
        part.notes, [](const NoteEvent* note) { return 0b010101001010 >> note->pitch_midi % 12 & 1; }));
    const auto left = static_cast<std::size_t>(std::ranges::count_if(part.notes, is_left));
    // Both hands add to the same record: shifts are summed, while the widest span is that of
    // either hand.
    HandTravel travel;
    add_travel(part, Hand::Left, travel);
    add_travel(part, Hand::Right, travel);

    f64 rating = 730 + 8 * widest_range(part.lead);
    rating += 20 * leap_sum(part.lead) / static_cast<f64>(std::max<std::size_t>(part.lead.size(), 2));
    rating += independence(part, pace);
    // Measures thickness as notes per chord beyond the first, so a piece all in triads gains 200.
    rating += 100 * (share(count, chord_count(part.notes)) - 1);
    // The key signature counts only when black and white keys are mixed.
    if (black > 0 && black < count) rating += 32 * first_fifths(part.score);
    rating += 50 * pace.rate + 80 * share(black, count) + 30 * share(left, count);
    // Four shifts already give the full 70, and each semitone of span beyond 8 adds 10.
    rating += 70 * std::min(0.25 * travel.shifts, 1.0) + 10 * std::max(travel.widest - 8, 0);
    return rating;
}

/// The frets under a hand, by string number; -1 where it has not been.
using Shape = std::array<i16, 256>;

struct ChordWork {
    std::size_t changes{}, cost{}, chords{};
    std::vector<u64> strums; // their ticks
};

ChordWork chord_work(const PlayedPart& part) {
    ChordWork work;
    Shape held;
    held.fill(-1);
    std::vector<std::pair<u8, u8>> chord; // string, fret
    for_each_chord(part.notes, [&](Notes notes) {
        chord.clear();
        for (const NoteEvent* note : notes) {
            const u8 string = note->string_num.value_or(0), fret = note->fret.value_or(0);
            // Keeps one entry per string; if a string occurs twice in a chord, the later fret
            // replaces the earlier. The test for neighbouring strings below needs this.
            const auto same = std::ranges::find(chord, string, &std::pair<u8, u8>::first);
            if (same != chord.end())
                same->second = fret;
            else
                chord.emplace_back(string, fret);
        }
        // Open strings need no finger and are never new, nor is a fret where the string was last
        // held.
        const auto is_new = [&](const auto& place) {
            return place.second > 0 && held[place.first] != place.second;
        };
        work.changes += notes.size() > 1 && std::ranges::any_of(chord, is_new);
        const auto [low, high] = std::ranges::minmax(chord);
        // As the strings are distinct, a spread of size - 1 means no gap: 2, 3 and 4 give 4 - 2 =
        // 3 - 1. Such a chord is one strum and costs 1, while others cost one for each further
        // note, up to 3.
        if (chord.size() >= 3 && static_cast<std::size_t>(high.first - low.first) == chord.size() - 1) {
            work.strums.push_back(notes.front()->start_tick);
            ++work.cost;
        } else {
            work.cost += std::min<std::size_t>(notes.size() - 1, 3);
        }
        // Strings outside this chord keep their last fret, so returning to it later is no change.
        for (const auto& [string, fret] : chord) held[string] = fret;
        ++work.chords;
    });
    return work;
}

f64 string_pitch_rating(const PlayedPart& part, const Pace& pace) {
    std::size_t placed = 0, fretted = 0;
    int highest = 0;
    for (const NoteEvent* note : part.notes) {
        if (!note->fret) continue;
        ++placed;
        fretted += *note->fret > 0;
        highest = std::max<int>(highest, *note->fret);
    }
    const f64 fretted_share = share(fretted, placed);
    // Runs from 0.5 with open strings only to 1 once half of the notes are fretted; a quarter
    // gives 0.75.
    const f64 fret_factor = 0.5 + 0.5 * std::min(2 * fretted_share, 1.0);
    const ChordWork work = chord_work(part);
    PlayedPart::Notes line = part.lead;
    std::erase_if(line, [&](const NoteEvent* note) {
        // The search needs ascending ticks, which hold because strums are collected chord by chord
        // in time. Strummed chords leave the line so that their top notes do not count as leaps.
        return std::ranges::binary_search(work.strums, note->start_tick);
    });

    f64 rating = 760 + 150 * fretted_share + 22 * highest + 60 * pace.rate;
    rating += 6 * fret_factor * widest_range(line);
    rating +=
        14 * fret_factor * leap_sum(line) / static_cast<f64>(std::max<std::size_t>(part.lead.size(), 2));
    rating += 45 * share(work.cost, work.chords) + 200 * static_cast<f64>(work.changes) / pace.seconds;
    if (fretted > 0) rating += 14 * first_fifths(part.score);
    return rating;
}

/// Of the notes that start before `end`.
u64 fingerprint(const PlayedPart& part, u64 end) {
    u64 hash = fnv1a_start;
    for (const NoteEvent* note : part.notes) {
        // Stopping here is right only because the notes are sorted by start.
        if (note->start_tick >= end) break;
        // Pitches are taken relative to the first note, so a transposed piece keeps its
        // fingerprint. Start ticks are absolute, so a piece moved in time does not.
        const i64 above_first = note->pitch_midi - part.notes.front()->pitch_midi;
        const u64 facts[] = {note->start_tick, note->duration_ticks, static_cast<u64>(above_first)};
        char bytes[sizeof facts];
        std::memcpy(bytes, facts, sizeof facts); // little-endian, as everywhere we run
        hash = fnv1a({bytes, sizeof bytes}, hash);
    }
    // Leaves 53 bits, which a double can still hold exactly.
    return hash >> 11;
}

} // namespace

PlayedPart::PlayedPart(const SongScore& played) : score(played) {
    const TimeSigEvent metre = first_metre(score);
    // 3/4 and 6/8 both come to 1440 ticks at 480 a quarter. The result is at least 1 because it
    // divides below, and the first metre holds for the whole piece.
    bar_ticks = std::max(metre.numerator * score.ppqn * 4u / std::max<u32>(metre.denominator, 1), 1u);
    notes.reserve(score.notes.size());
    for (const NoteEvent& note : score.notes)
        if (is_played(note)) notes.push_back(&note);
    // Chords, bars, travel and fingerprints all read the notes in this order. The pointers lead
    // into the score's notes, so those must not move while the part is in use.
    std::ranges::stable_sort(notes, [](const NoteEvent* a, const NoteEvent* b) {
        return a->start_tick != b->start_tick ? a->start_tick < b->start_tick : a->pitch_midi < b->pitch_midi;
    });
    lead.reserve(notes.size());
    for (std::size_t i = 0, end; i < notes.size(); i = end) {
        const u64 bar = notes[i]->start_tick / bar_ticks;
        // end stops at the first note of another bar. Bars without notes never appear, so each
        // span passed on has at least one.
        for (end = i + 1; end < notes.size() && notes[end]->start_tick / bar_ticks == bar;) ++end;
        add_lead_of_bar(std::span(notes).subspan(i, end - i), lead);
    }
}

PieceDifficulty piece_difficulty(const PlayedPart& part) {
    // Later steps read the front note or divide by counts, so an empty part leaves early with the
    // lowest rating.
    if (part.notes.empty()) return {800, 800};
    const Pace pace = pace_of(part);
    const f64 pitch = part.score.instrument == InstrumentKind::Piano ? piano_pitch_rating(part, pace)
                                                                     : string_pitch_rating(part, pace);
    return {std::clamp(pitch, 800.0, 2200.0), std::clamp(rhythm_rating(part, pace), 800.0, 2200.0)};
}

std::vector<u64> motif_fingerprints(const PlayedPart& part) {
    if (part.notes.empty()) return {};
    // The largest possible end takes in the whole piece, whose print always comes first.
    std::vector<u64> prints{fingerprint(part, ~u64{0})};
    // A piece that begins with silence has no opening to recognise.
    if (part.notes.front()->start_tick >= 2 * u64{part.bar_ticks}) return prints;
    const u64 opening = fingerprint(part, 2 * u64{part.bar_ticks});
    // A piece that fits into two bars has the same print for both and is listed once.
    if (opening != prints.front()) prints.push_back(opening);
    return prints;
}

} // namespace zorv
