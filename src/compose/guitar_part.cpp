// A guitar sings, strums or picks. Every note has its string and fret from the start.

#include "compose/chord_shapes.hpp"
#include "compose/melody.hpp"
#include "compose/rhythm.hpp"

#include <algorithm>
#include <utility>

namespace zorv {

namespace {

using enum Skill;
using enum WaveFocus;

enum class Way : u8 { Melody, Strum, BoomChick, Pick, Riff, Samba, MelodyAndStrum };

u32 open_chords(SkillSet skills) {
    u32 count = 0;
    for (const Skill chord : {ChordEm, ChordD, ChordA, ChordE, ChordG, ChordAm, ChordC, ChordDm, ChordF})
        count += skills.has(chord);
    return count;
}

std::vector<Way> ways(const Sketch& sketch) {
    using enum Way;
    using List = std::vector<Way>;
    const u32 chords = open_chords(sketch.request.skills);
    const bool power =
        sketch.has(PowerChords) && sketch.metre == Metre{4, 4} && sketch.feel == Feel::Straight;
    const bool is_rock = sketch.style == PracticeStyle::Rock, is_bossa = sketch.style == PracticeStyle::Bossa;
    const bool is_gentle = sketch.style == PracticeStyle::Folk || sketch.style == PracticeStyle::Classical;
    const bool never_strums = !sketch.request.frozen && (sketch.style == PracticeStyle::Baroque ||
                                                         sketch.style == PracticeStyle::Classical);
    if (sketch.request.echo) return {Melody};
    switch (sketch.request.focus) {
    case RhythmGroove:
        if (power) return is_rock ? List{Riff} : List{Riff, Melody, Strum};
        return chords < 5 ? List{Melody} : List{Melody, Strum};
    case TransitionsAndChords:
        if (is_bossa) return {Samba};
        if (sketch.has(Arpeggio)) return {Strum, BoomChick, Pick};
        if (chords < 5) return {chords < 2 ? Melody : Strum};
        return {Strum, BoomChick};
    case BalancedFlow:
        // Chords alone are never this hard.
        if (!sketch.request.frozen && sketch.request.demand.pitch >= 1600)
            return {Melody, Melody, MelodyAndStrum};
        if (never_strums) return sketch.has(Arpeggio) ? List{Pick, Melody, Melody} : List{Melody};
        if (is_gentle && sketch.has(Arpeggio)) return {Pick, MelodyAndStrum, Melody};
        if (is_rock && power) return {Riff, MelodyAndStrum, Melody};
        if (is_bossa) return {Samba, MelodyAndStrum};
        if (chords < 2) return {Melody};
        // Full grips are never this easy.
        if (!sketch.request.frozen && sketch.request.demand.pitch < 1000)
            return {Melody, Melody, MelodyAndStrum};
        return {MelodyAndStrum, Melody};
    default: return {Melody};
    }
}

struct PlacedPitch {
    u8 pitch{};
    StringPosition place;
};
/// Every pitch once, ascending: the places under a hand that stays.
using NeckPool = std::vector<PlacedPitch>;

NeckPool neck_pool(const GuitarTuning& tuning, std::size_t strings, int low, int high, PitchClasses scale) {
    NeckPool pool;
    const std::size_t count = std::min(strings, tuning.open_midi.size());
    for (std::size_t string = 1; string <= count; ++string) {
        const int open = tuning.open_midi[tuning.open_midi.size() - string];
        for (int fret = low; fret <= high; ++fret) {
            const auto pitch = static_cast<u8>(open + fret);
            if (holds(scale, pitch) && std::ranges::find(pool, pitch, &PlacedPitch::pitch) == pool.end())
                pool.push_back({pitch, {static_cast<u8>(string), static_cast<u8>(fret)}});
        }
    }
    std::ranges::sort(pool, {}, &PlacedPitch::pitch);
    return pool;
}

/// Where the hand can stand for the notes to work in, and for the second half of the tune.
class HandPlaces {
public:
    HandPlaces(const Sketch& sketch, Dice& dice) : sketch_(sketch) {
        std::vector<int> frets = {0};
        if (sketch.has(Skill::Positions) && sketch.request.focus != RhythmGroove) {
            frets.insert(frets.end(), {2, 5, 7});
            if (sketch.has(HighNeck)) frets.insert(frets.end(), {9, 12});
        }
        if (!sketch.request.frozen) { // a hand further up for whom wants more
            const f64 wanted = std::clamp<f64>((sketch.aim.pitch - 1250) / 50, 0, frets.back());
            std::erase_if(frets, [&](int fret) { return std::abs(fret - wanted) > 5; });
        }
        std::size_t most = 0;
        for (const int fret : frets) most = std::max(most, reached(pool_at(fret)));
        std::erase_if(frets, [&](int fret) { return reached(pool_at(fret)) < most; });
        const int first = dice.pick(frets);
        std::erase_if(frets, [&](int fret) { return fret == first || std::abs(fret - first) > 5; });
        int second = first;
        const bool may_move = !frets.empty() && sketch.request.focus_pitches.empty();
        if (may_move && dice.word() >= 0x4ccccccccccccc00) second = dice.pick(frets);
        pools_ = {window(pool_at(first)), window(pool_at(second))};
    }

    const NeckPool& of(const PhrasePlan& phrase) const { return pools_[phrase.section != 0]; }

private:
    NeckPool pool_at(int fret) const {
        const bool low_strings = sketch_.has(LowStrings);
        const std::size_t strings = !low_strings ? 3 : sings_low() ? 255 : 4;
        const auto up_to = [&](int reach) {
            return neck_pool(sketch_.request.tuning, strings, fret, fret + reach, sketch_.tune_scale());
        };
        if (sketch_.request.frozen) return up_to(fret > 0 ? 4 : 3);
        // The easiest tunes leave out what lies far, where that leaves enough.
        if (fret == 0 && strings <= 4 && sketch_.aim.pitch < 1000)
            if (NeckPool easy = up_to(2); knows_its_mode(easy)) return easy;
        return up_to(fret > 0 || low_strings ? 4 : 3); // without the fourth fret there is no low F sharp
    }

    /// Whether one can hear from these notes that the key is major or minor.
    bool knows_its_mode(const NeckPool& pool) const {
        const auto home =
            std::ranges::find(pool, sketch_.tonic(), [](PlacedPitch p) { return p.pitch % 12; });
        const int third = home == pool.end() ? 0 : home->pitch + (sketch_.key.minor ? 3 : 4);
        return std::ranges::find(pool, third, &PlacedPitch::pitch) != pool.end();
    }

    /// Riffs growl on the two lowest strings; a tune would only mumble there.
    bool sings_low() const {
        const auto& [request, style] = std::tie(sketch_.request, sketch_.style);
        const auto& open = request.tuning.open_midi;
        return request.frozen || style == PracticeStyle::Rock || style == PracticeStyle::Blues ||
               std::ranges::any_of(request.focus_pitches, [&](u8 pitch) {
                   return open.size() >= 4 && pitch < open[open.size() - 4];
               });
    }

    std::size_t reached(const NeckPool& pool) const {
        const auto& wanted = sketch_.request.focus_pitches;
        return static_cast<std::size_t>(std::ranges::count_if(wanted, [&](u8 pitch) {
            return std::ranges::any_of(
                pool, [&](const PlacedPitch& p) { return p.pitch == pitch || p.pitch == pitch + 1; });
        }));
    }

    /// A few notes around the one that matters.
    NeckPool window(const NeckPool& pool) const {
        const bool is_groove = sketch_.request.focus == RhythmGroove;
        const std::size_t limit =
            is_groove ? 5
            : sketch_.request.frozen
                ? 11
                : static_cast<std::size_t>(std::clamp(7 + (sketch_.aim.pitch - 900) / 40, 7.0, 14.0));
        if (pool.size() <= limit) return pool;
        const std::size_t centre = centre_of(pool), half = is_groove ? 1 : limit / 2;
        std::size_t start = std::min(centre - std::min(centre, half), pool.size() - limit);
        std::size_t end = start + limit;
        if (const auto home = nearest_tonic(pool, centre); home && !sketch_.request.frozen) {
            start = std::min(start, *home);
            end = std::max(end, *home + 1);
        }
        return {pool.begin() + static_cast<std::ptrdiff_t>(start),
                pool.begin() + static_cast<std::ptrdiff_t>(end)};
    }

    std::size_t centre_of(const NeckPool& pool) const {
        const auto& wanted = sketch_.request.focus_pitches;
        if (!wanted.empty()) {
            const auto found = std::ranges::lower_bound(pool, wanted.front(), {}, &PlacedPitch::pitch);
            return std::min<std::size_t>(static_cast<std::size_t>(found - pool.begin()), pool.size() - 1);
        }
        const std::size_t middle = pool.size() * 3 / 5;
        return nearest_tonic(pool, middle).value_or(middle);
    }

    std::optional<std::size_t> nearest_tonic(const NeckPool& pool, std::size_t to) const {
        const auto distance = [&](std::size_t i) { return i < to ? to - i : i - to; };
        std::optional<std::size_t> best;
        for (std::size_t i = 0; i < pool.size(); ++i)
            if (pool[i].pitch % 12 == sketch_.tonic() && (!best || distance(i) < distance(*best))) best = i;
        return best;
    }

    const Sketch& sketch_;
    std::array<NeckPool, 2> pools_;
};

/// For a note that the tune took from beside its pool: the string on which the hand has the shortest way.
std::optional<StringPosition> place_beside(const NeckPool& pool, u8 pitch, const GuitarTuning& tuning) {
    int low = 255, high = 0;
    for (const PlacedPitch& known : pool)
        if (known.place.fret > 0) {
            low = std::min<int>(low, known.place.fret);
            high = std::max<int>(high, known.place.fret);
        }
    if (low > high) low = 0, high = pool.empty() ? 3 : 0;
    std::optional<StringPosition> best;
    int least = 255;
    for (std::size_t string = 1; string <= tuning.open_midi.size(); ++string) {
        const int fret = pitch - tuning.open_midi[tuning.open_midi.size() - string];
        if (fret < 0 || fret > 20) continue;
        const int way = fret == 0 ? 0 : std::max(low - fret, 0) + std::max(fret - high, 0);
        if (way >= least) continue;
        least = way;
        best = {static_cast<u8>(string), static_cast<u8>(fret)};
    }
    return best;
}

/// A third to a sixth below the tune's strong notes, under the same hand.
void add_double_stops(const Sketch& sketch, std::vector<PartNote>& notes) {
    const f64 share = std::clamp((sketch.aim.pitch - 1450) / 400, 0.0, 0.9);
    if (sketch.request.frozen || !sketch.has(Barre) || share == 0) return;
    const auto& open = sketch.request.tuning.open_midi;
    for (std::size_t i = 0, count = notes.size(); i < count; ++i) {
        PartNote below = notes[i];
        // The longer a note, the sooner it has company: by chance alone it would sound like a slip.
        if (!sketch.is_strong(below.start) || static_cast<f64>(below.duration) < 1200 * (1 - share)) continue;
        const auto [string, fret] = *below.place;
        const auto fits = [&](int pitch, std::size_t other) {
            const int place = pitch - open[open.size() - other];
            return place == 0 || (place > 0 && std::abs(place - fret) <= (fret == 0 ? 4 : 3));
        };
        const PitchClasses tones = sketch.chord_at(below.start).tones;
        if (!holds(tones, below.pitch)) continue; // it leans on the next one
        for (int pitch = notes[i].pitch - 3; pitch >= notes[i].pitch - 9; --pitch) {
            const std::size_t other = string + 1u;
            if (!holds(tones, pitch) || other > open.size() || !fits(pitch, other)) continue;
            below.pitch = static_cast<u8>(pitch);
            below.place = {static_cast<u8>(other), static_cast<u8>(pitch - open[open.size() - other])};
            below.velocity -= 8;
            notes.push_back(below);
            break;
        }
    }
}

/// Where tune and chords take turns, the chords answer from the third bar of a phrase on. The last time the
/// tune itself leads into the last chord.
bool is_answer(const Sketch& sketch, u64 bar) {
    const bool leads_home = !sketch.request.frozen && bar + 2 == sketch.bar_count();
    return bar % 4 >= 2 && !leads_home;
}

/// A tune that comes to rest before the chords answer.
Sketch with_room_for_answers(Sketch sketch) {
    for (std::size_t i = 0; i + 1 < sketch.phrases.size(); ++i) sketch.phrases[i].bars[1] = {BarPlan::Close};
    return sketch;
}

void add_melody(const Sketch& sketch, bool half_of_it, std::vector<PartNote>& notes, Dice& dice) {
    std::vector<NeckPool> pools;
    if (sketch.has(Fretted)) {
        const HandPlaces places(sketch, dice);
        for (const PhrasePlan& phrase : sketch.phrases) pools.push_back(places.of(phrase));
    } else {
        pools.assign(sketch.phrases.size(), neck_pool(sketch.request.tuning, 4, 0, 0, 0xFFF));
    }
    std::vector<PitchPool> pitches(pools.size());
    for (std::size_t i = 0; i < pools.size(); ++i)
        for (const PlacedPitch& known : pools[i]) pitches[i].push_back(known.pitch);

    for (const MelodyNote& note : compose_melody(sketch, pitches, dice)) {
        const u64 bar = note.start / sketch.bar();
        if (half_of_it && is_answer(sketch, bar)) continue;
        const NeckPool& pool = pools[bar / 4];
        const auto known = std::ranges::find(pool, note.pitch, &PlacedPitch::pitch);
        const auto place =
            known != pool.end() ? known->place : place_beside(pool, note.pitch, sketch.request.tuning);
        if (place)
            notes.push_back({note.start, note.duration, note.pitch, sketch.melody_velocity(note.start),
                             Hand::Right, place});
    }
    add_double_stops(sketch, notes);
}

/// Where the strokes of a bar begin.
using Strokes = std::vector<u16>;
using StrokeChoices = std::vector<Strokes>;

StrokeChoices strum_patterns(const Sketch& sketch) {
    const f64 level = sketch.aim.rhythm + (sketch.request.focus == RhythmGroove ? 60 : 0);
    const bool eighths = sketch.has(Eighths);
    const StrokeChoices beginner = {{0}, {0, 960}};
    if (sketch.metre.numerator == 3) {
        if (level < 1150) return beginner;
        if (eighths && level >= 1250) return {{0, 480, 960}, {0, 480, 720, 960}, {0, 480, 960, 1200}};
        return {{0, 480, 960}, {0, 960}};
    }
    if (sketch.metre.numerator == 6) return {{0, 720}, {0, 480, 720, 1200}, {0, 480, 720}};
    if (sketch.feel == Feel::Swing)
        return {{0, 480, 960, 1440}, {0, 480, 800, 960, 1440, 1760}, {0, 480, 960, 1280}};
    if (level < 1080) return beginner;
    if (!eighths || level < 1180) return {{0, 960}, {0, 480, 960, 1440}, {0, 960, 1440}};
    if (level < 1320 || !sketch.has(Syncopation))
        return {{0, 480, 960, 1200, 1440},
                {0, 480, 720, 960, 1440},
                {0, 480, 960, 1440, 1680},
                {0, 480, 720, 960, 1440, 1680}};
    if (level < 1560 || !sketch.has(Sixteenths))
        return {{0, 480, 720, 1200, 1440, 1680},
                {0, 720, 1200, 1440},
                {0, 240, 720, 960, 1440, 1680},
                {0, 720, 1440, 1680}};
    return {{0, 360, 480, 720, 1080, 1200, 1440, 1680},
            {0, 240, 360, 720, 960, 1320, 1440, 1680, 1800},
            {0, 480, 600, 840, 1080, 1440, 1560, 1680}};
}

/// 0: the bass string, 4: the other bass, 1 to 3: upper voices, 3 the highest.
using Picking = std::span<const u8>;
Picking pick_pattern(const Sketch& sketch, Dice& dice) {
    constexpr static u8 of_eight[4][8] = {{0, 3, 2, 1, 4, 3, 2, 3},
                                          {0, 3, 2, 3, 1, 3, 2, 3},
                                          {0, 1, 2, 3, 2, 1, 2, 3},
                                          {0, 2, 3, 1, 4, 2, 3, 1}};
    constexpr static u8 of_six[2][6] = {{0, 3, 2, 1, 2, 3}, {0, 1, 2, 3, 2, 1}};
    if (sketch.metre.numerator == 4) return of_eight[dice.below(4)];
    return of_six[dice.below(2)];
}

/// Chords, grip after grip, in one way for the whole piece; the contrast has another pattern.
class Accompaniment {
public:
    Accompaniment(const Sketch& sketch, Way way, Part& part, Dice& dice)
        : sketch_(sketch), way_(way), part_(part) {
        strums_.fill(dice.pick(strum_patterns(sketch)));
        picking_.fill(pick_pattern(sketch, dice));
        const RhythmMaker rhythms(sketch);
        riff_.fill(rhythms.whole_bar(dice));
        riff_end_ = rhythms.closing_bar(false, dice);
        if (sketch.request.frozen) return;
        strums_[1] = dice.pick(strum_patterns(sketch));
        picking_[1] = pick_pattern(sketch, dice);
        riff_[1] = rhythms.whole_bar(dice);
        for (auto& section : rises_)
            for (bool& rises : section) rises = dice.chance(0.5);
    }

    void play(const SketchChord& chord) {
        chord_ = &chord;
        bar_start_ = chord.start / sketch_.bar() * sketch_.bar();
        take_shape();
        if (shape_.empty()) return;
        if (sketch_.is_last_bar(chord.start)) return sound(shape_, chord.start, chord.duration, 84);
        // A root without its chord rings: struck like a chord it would hammer.
        if (shape_.size() == 1 && !sketch_.request.frozen) {
            for (u64 start = 0; start < chord.duration; start += 960)
                sound(shape_, chord.start + start, std::min<u64>(chord.duration - start, 960), 80);
            return;
        }
        switch (way_) {
        case Way::BoomChick: return boom_chick();
        case Way::Pick: return pick();
        case Way::Riff: return riff();
        case Way::Samba: return samba();
        case Way::MelodyAndStrum:
            if (sketch_.style == PracticeStyle::Bossa && !sketch_.request.frozen) return samba();
            [[fallthrough]];
        default: return strum();
        }
    }

private:
    using Grip = std::span<const StringPosition>;

    void take_shape() {
        const PieceRequest& request = sketch_.request;
        const auto power = [&] {
            return power_chord(chord_->root, sketch_.aim.pitch >= 1330, request.tuning);
        };
        shape_ = way_ == Way::Riff ? power() : chord_shape(*chord_, request.skills, request.tuning);
        const bool may_be_power = way_ == Way::Strum || way_ == Way::MelodyAndStrum;
        const bool has_fifth = holds(chord_->tones, chord_->root + 7); // a diminished chord has none
        if (shape_.empty() && may_be_power && has_fifth && sketch_.has(PowerChords)) shape_ = power();
        if (!shape_.empty()) return;
        ++part_.unshaped_chords;
        const auto& open = request.tuning.open_midi;
        for (std::size_t i = 0; i < open.size(); ++i) // its root alone, as low as it can be had
            if (const int fret = (chord_->root + 120 - open[i]) % 12; fret <= 3) {
                shape_ = {{static_cast<u8>(open.size() - i), static_cast<u8>(fret)}};
                return;
            }
    }

    std::size_t section() const { return sketch_.phrase_at(chord_->start).section != 0; }
    Grip top() const { return Grip(shape_).last(std::min<std::size_t>(shape_.size(), 3)); }
    Grip bass() const { return Grip(shape_).first(1); }
    Grip other_bass() const { return shape_.size() >= 5 ? Grip(shape_).subspan(1, 1) : bass(); }

    void sound(Grip grip, u64 start, u64 duration, u8 velocity) {
        const auto& open = sketch_.request.tuning.open_midi;
        for (const StringPosition place : grip)
            part_.notes.push_back({start, duration,
                                   static_cast<u8>(open[open.size() - place.string_num] + place.fret),
                                   velocity, Hand::Right, place});
    }

    void strum() {
        const bool ends_phrase = sketch_.metre == Metre{4, 4} && chord_->start / sketch_.bar() % 4 == 3;
        const Strokes strokes = ends_phrase ? Strokes{0, 960} : strums_[section()];
        for (std::size_t i = 0; i < strokes.size(); ++i) {
            const u64 start = bar_start_ + strokes[i];
            const u64 end = i + 1 < strokes.size() ? bar_start_ + strokes[i + 1] : bar_start_ + sketch_.bar();
            if (start < chord_->start || start >= chord_->end()) continue;
            const bool up = strokes[i] % 480 != 0;
            sound(up ? top() : Grip(shape_), start, std::min(end, chord_->end()) - start, up ? 70 : 80);
        }
    }

    void boom_chick() {
        for (u64 beat = 0; beat < chord_->duration / 480; ++beat) {
            const bool is_chord = sketch_.metre.numerator == 3 ? beat != 0 : beat % 2 == 1;
            sound(is_chord    ? top()
                  : beat == 2 ? other_bass()
                              : bass(),
                  chord_->start + 480 * beat, 480, is_chord ? 70 : 82);
        }
    }

    void pick() {
        const bool in_eighths =
            (sketch_.has(Eighths) && sketch_.aim.rhythm >= 1120) || sketch_.metre.numerator == 6;
        const u64 step = in_eighths ? 240 : 480;
        const int count = static_cast<int>(shape_.size());
        const Picking picking = picking_[section()];
        bool begins = true;
        for (u64 i = 0; i < chord_->duration / step; ++i) {
            const u8 voice = picking[((chord_->start - bar_start_) / step + i) % picking.size()];
            const int upper = std::clamp(voice + count - 4, std::min(1, count - 1), count - 1);
            const Grip string = voice == 0   ? bass()
                                : voice == 4 ? other_bass()
                                             : Grip(shape_).subspan(static_cast<std::size_t>(upper), 1);
            const bool sings = voice == 3 && count >= 4 && !sketch_.request.frozen;
            const u64 at = chord_->start + step * i;
            if (sings && (begins || 2 * step * i >= chord_->duration)) sing(std::exchange(begins, false));
            sound(sings ? Grip(&sung_, 1) : string, at, step, i == 0 ? 82 : sings ? 76 : 70);
        }
    }

    /// While the fingers go round, the highest string has a tune: first a note of the chord, then one beside
    /// it. In the same bar of each verse it goes the same way.
    void sing(bool begins) {
        const StringPosition own = shape_.back();
        const auto& open = sketch_.request.tuning.open_midi;
        const int string = open[open.size() - own.string_num];
        const int from = sung_.string_num == own.string_num ? string + sung_.fret : string + own.fret;
        const int wanted = from + (rises_[section()][chord_->start / sketch_.bar() % 4] ? 2 : -2);
        const PitchClasses altered = chord_->tones & ~sketch_.key_scale();
        int least = 100;
        if (begins || sung_.string_num != own.string_num) sung_ = own;
        for (u8 fret = 0; fret <= 12; ++fret) {
            const int pitch = string + fret;
            const bool is_home = holds(chord_->tones, pitch);
            const bool fits = is_home || (!begins && holds(sketch_.key_scale(), pitch) &&
                                          !holds(altered, pitch + 1) && !holds(altered, pitch + 11));
            if (!fits || !reaches(fret) || (!begins && (pitch == from || std::abs(pitch - from) > 2)))
                continue;
            if (const int off = std::abs(pitch - wanted); off < least) least = off, sung_.fret = fret;
        }
    }

    /// The hand keeps its grip and has a finger left for this fret.
    bool reaches(u8 fret) const {
        if (fret == 0) return std::ranges::count(shape_, 0, &StringPosition::fret) > 0;
        return std::ranges::all_of(Grip(shape_).first(shape_.size() - 1), [&](StringPosition place) {
            return place.fret == 0 || std::abs(place.fret - fret) <= 3;
        });
    }

    void riff() {
        const bool ends_phrase = chord_->start / sketch_.bar() % 4 == 3;
        for (const RhythmBeat& beat : ends_phrase ? riff_end_ : riff_[section()]) {
            const u64 start = bar_start_ + beat.start;
            if (beat.rest || start < chord_->start || start >= chord_->end()) continue;
            const bool is_push = beat.start % 480 != 0 && beat.duration < 480;
            const u8 velocity = beat.start == 0 ? 84 : sketch_.is_strong(start) ? 80 : 76;
            sound(is_push ? bass() : Grip(shape_), start, std::min(beat.duration, chord_->end() - start),
                  velocity);
        }
    }

    void samba() {
        const u64 start = chord_->start, span = chord_->duration;
        for (u64 beat = 0; beat < span / 480; beat += 2)
            sound(beat == 2 ? other_bass() : bass(), start + 480 * beat, 960, 78);
        if (top().front().string_num >= other_bass().front().string_num) return;
        constexpr std::pair<u64, u64> hits[2][4] = {{{480, 240}, {720, 720}, {1440, 240}, {1680, 240}},
                                                    {{240, 240}, {480, 720}, {1200, 240}, {1440, 480}}};
        const bool pushes =
            !sketch_.request.frozen && bar_start_ / sketch_.bar() % 2 == 1; // every second bar
        for (const auto& [at, length] : hits[pushes])
            if (at + length <= span) sound(top(), start + at, length, 66);
    }

    const Sketch& sketch_;
    Way way_;
    Part& part_;
    std::array<Strokes, 2> strums_; // for the verse and for the contrast
    std::array<Picking, 2> picking_;
    std::array<std::array<bool, 4>, 2> rises_{}; // the picked tune, bar by bar of a phrase
    StringPosition sung_;
    std::array<Rhythm, 2> riff_;
    Rhythm riff_end_;
    const SketchChord* chord_{};
    u64 bar_start_{};
    ChordShape shape_;
};

} // namespace

Part guitar_part(const Sketch& sketch, Dice& dice) {
    Part part;
    Dice form(sketch.form);
    const Way way = (sketch.request.frozen ? dice : form).pick(ways(sketch));
    const bool in_turns = way == Way::MelodyAndStrum;
    if (in_turns)
        add_melody(sketch.request.frozen ? sketch : with_room_for_answers(sketch), true, part.notes, dice);
    else if (way == Way::Melody)
        add_melody(sketch, false, part.notes, dice);
    if (way == Way::Melody) return part;
    Accompaniment accompaniment(sketch, way, part, dice);
    for (const SketchChord& chord : sketch.chords)
        if (!in_turns || is_answer(sketch, chord.start / sketch.bar())) accompaniment.play(chord);
    return part;
}

} // namespace zorv
