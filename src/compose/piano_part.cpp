// Two hands: one has the tune, the other what it can do by now.

#include "compose/left_hand.hpp"
#include "compose/melody.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

using enum Skill;
using enum WaveFocus;

// Focus pitches from 57 up widen the right hand's pool and those below it the left hand's. The
// count of low focus pitches in tune_hands uses the same split, so the three have to move
// together.
constexpr u8 middle = 57; // the hands share the keyboard here

// The range starts from the tonic, or from fixed notes for beginners, and is then stretched
// towards the focus pitches. The order matters: the cap at 84 comes before the stretch, so a focus
// pitch of 86 can still get past it.
PitchPool right_hand_pool(const Sketch& sketch) {
    const f64 demand = sketch.aim.pitch;
    int base = 57, below = 0, above = 7;
    if (!sketch.request.frozen) {
        // The wider, the harder: five notes for the first tunes, two octaves and more in the end.
        const bool moves = sketch.has(CScale);
        base = moves ? 60 : 57;
        // The cast cuts fractions off before clamping. At an aim of 1400 the tune may go 3 below
        // the tonic and, as 7 + 400 / 60 is 13.67, 13 above it.
        below = moves ? std::clamp(static_cast<int>((demand - 1100) / 100), 0, 5) : 0;
        // Beside a left hand that grows busier, the tune keeps room to breathe.
        const int least = sketch.request.demand.pitch >= 1160 ? 8 : 4;
        above = moves ? std::clamp(static_cast<int>(7 + (demand - 1000) / 60), least, 19) : 7;
    } else if (sketch.request.focus != RhythmGroove && sketch.has(CScale)) {
        base = 60;
        below = demand < 1250 ? 1 : demand < 1550 ? 3 : 5;
        above = demand < 1250 ? 12 : demand < 1550 ? 14 : 19;
    }
    // The first pitch at or above base that has the tonic's pitch class. With base 57, which is 9
    // modulo 12, and tonic 0 this gives 57 + 3 = 60. The added 12 keeps the left side of the
    // modulo from going negative.
    const int anchor = base + (sketch.tonic() + 12 - base % 12) % 12;
    int low = anchor - below, high = anchor + above;
    if (first_notes(sketch.request)) low = 60, high = sketch.has(WhiteKeys) ? 67 : 70; // wherever home is
    if (!sketch.request.frozen) high = std::min(high, 84); // nobody likes to count ledger lines
    for (const u8 pitch : sketch.request.focus_pitches) {
        if (pitch < middle) continue;
        // Only a focus pitch less than 8 semitones outside the range pulls the edge out, so that
        // one distant note does not open a wide gap. The edge moves as the loop goes, so the order
        // counts: from a low of 71, pitches 65 and then 59 both get in, but 59 first is skipped as
        // 12 away.
        if (pitch < low && low - pitch < 8) low = pitch;
        if (pitch > high && pitch - high < 8) high = pitch;
    }
    return pitches_within(low, high, sketch.tune_scale());
}

// 41 is 5 modulo 12, so adding (tonic + 7) % 12 always lands on the tonic, somewhere from 41 to
// 52: tonic 0 gives 48, tonic 4 gives 52.
PitchPool left_hand_pool(const Sketch& sketch) {
    int low = 41 + (sketch.tonic() + 7) % 12, high = low + (sketch.has(CScale) ? 12 : 7);
    if (first_notes(sketch.request)) low = 48, high = sketch.has(WhiteKeys) ? 55 : 58;
    for (const u8 pitch : sketch.request.focus_pitches) {
        if (pitch >= middle) continue;
        low = std::min<int>(low, pitch);
        // Focus pitches stretch this range at any distance, but the bottom stops at 36.
        if (low < 37) low = 36;
        high = std::max<int>(high, pitch);
    }
    return pitches_within(low, std::min(high, 59), sketch.tune_scale());
}

/// For each phrase whether the left hand has the tune.
std::vector<bool> tune_hands(const Sketch& sketch, Dice& dice) {
    std::vector<bool> left(sketch.phrases.size());
    const auto take_turns = [&](f64 chance) {
        const bool first = dice.chance(chance);
        // One draw settles all phrases: if it succeeds, the left hand has phrases 0, 2, 4,
        // otherwise 1, 3, 5. A piece of one phrase therefore stays in the right hand when the draw
        // fails.
        for (std::size_t i = 0; i < left.size(); ++i) left[i] = first != (i % 2 == 1);
    };
    const auto& focus = sketch.request.focus_pitches;
    const auto low = std::ranges::count_if(focus, [](u8 pitch) { return pitch < middle; });
    if (!sketch.has(LeftHand) || sketch.request.echo) return left;
    if (!sketch.has(HandsTogether))
        take_turns(0.3);
    else if (!sketch.request.frozen && sketch.request.focus != WeakSpotRepair) {
        // The left hand meets its weak notes in the chords, too.
        // Turns are also what lies between a tune for one hand and two hands at once.
        const f64 demand = sketch.request.demand.pitch;
        const bool in_between = demand > 930 && demand < 1040;
        // Two draws: first whether the hands alternate at all, then who begins. At a demand of
        // 1000 the left hand opens in 0.65 * 0.3, about one piece in five.
        if (dice.chance(in_between ? 0.65 : low > 0 ? 0.4 : 0.2)) take_turns(0.3);
    } else if (low > 0 && low == std::ssize(focus))
        left.assign(left.size(), true);
    else if (low > 0 || (sketch.request.focus == BalancedFlow && dice.chance(0.2)))
        take_turns(0.5);
    return left;
}

/// Chord tones under the strong notes of the right hand's tune.
struct Thickness {
    // For a frozen request these are the odds for each note. Otherwise it sets the shortest note
    // that gets company: 0.2 asks for 1200 * 0.8 = 960 ticks, and 1 lets every length through that
    // passes the floor of 240.
    f64 chance{};
    // How many chord tones to add at most, and how many semitones below the tune to look for them.
    // Zero tones means no thickening.
    int tones{}, reach{};
};
Thickness thickness_of(const Sketch& sketch) {
    const f64 demand = sketch.aim.pitch;
    if (!sketch.has(Triads) || sketch.request.echo) return {};
    if (sketch.request.focus == TransitionsAndChords) return {1, demand >= 1180 ? 2 : 1, 9};
    if (sketch.request.focus == RhythmGroove || demand < 1420) return {};
    return {std::clamp((demand - 1380) / 600, 0.1, 0.7), 1, 8};
}

void thicken(const Sketch& sketch, const std::vector<bool>& left, std::span<const MelodyNote> tune,
             std::vector<PartNote>& notes, Dice& dice) {
    const Thickness thickness = thickness_of(sketch);
    if (thickness.tones == 0) return;
    for (const MelodyNote& note : tune) {
        // A phrase is four bars, so start / bar / 4 is its index: with bars of 1920 ticks a note
        // at 9600 is in bar 5 and phrase 1.
        if (left[note.start / sketch.bar() / 4] || !note.strong || note.duration < 240) continue;
        // The longer a note, the sooner it has company: by chance alone it would sound like a slip.
        if (sketch.request.frozen ? !dice.chance(thickness.chance)
                                  : static_cast<f64>(note.duration) < 1200 * (1 - thickness.chance))
            continue;
        const SketchChord& chord = sketch.chord_at(note.start);
        if (!sketch.request.frozen && !holds(chord.tones, note.pitch)) continue; // it leans on the next one
        const bool opens_bar = note.start % sketch.bar() == 0;
        const auto velocity = static_cast<u8>((opens_bar ? 76 : 72) + sketch.phrase_swell(note.start));
        int missing = thickness.tones;
        // The search starts a minor third down, so no second rubs against the tune, and stops at
        // 55 to stay out of the bass. Under a 67 in C major, two tones within a reach of 9 are 64
        // and 60. If the chord has too few there, fewer are added.
        for (int pitch = note.pitch - 3; missing > 0 && pitch >= std::max(note.pitch - thickness.reach, 55);
             --pitch)
            if (holds(chord.tones, pitch)) {
                notes.push_back({note.start, note.duration, static_cast<u8>(pitch), velocity});
                --missing;
            }
    }
}

// A texture listed twice takes two of the places to pick from, so repeats in these lists are
// weights.
std::vector<Texture> textures_of_style(const Sketch& sketch) {
    using enum Texture;
    const PieceRequest& request = sketch.request;
    const bool careful = request.focus == SightReading || request.focus == WeakSpotRepair;
    // The easier of the two aims decides: pitch 1200 with rhythm 1000 gives 1060, and 940 for a
    // careful focus.
    const f64 level = std::min(sketch.aim.pitch, sketch.aim.rhythm + 60) - (careful ? 120 : 0);
    const bool triads = sketch.has(Triads),
               alberti = sketch.has(Alberti) && sketch.has(Eighths) && level >= 1130;
    using List = std::vector<Texture>;

    const List simple = level >= 1040 ? List{RootAndFifth, OpenFifth, HeldRoot} : List{HeldRoot};
    const List chords = triads && level >= 1090 ? List{Block, BrokenQuarters, RootAndFifth} : simple;
    const List moving = {Block, BrokenQuarters, AlbertiBass};
    const List pulse = alberti ? moving : level >= 1090 ? List{Block, BrokenQuarters, RootAndFifth} : simple;
    const List before_triads = alberti ? moving : simple;

    // Metre goes before style: three in a bar never reaches the switch, and six does only without
    // triads.
    if (sketch.metre.numerator == 3)
        return triads && level >= 1120 ? List{OomPah, BrokenQuarters} : List{HeldRoot, OpenFifth};
    if (sketch.metre.numerator == 6 && triads) return {BrokenEighths};
    List list;
    switch (sketch.style) {
    case PracticeStyle::Classical:
        list = alberti ? List{AlbertiBass, AlbertiBass, Block, BrokenQuarters} : chords;
        break;
    case PracticeStyle::Pop:
    case PracticeStyle::Rock:
        list = !triads ? before_triads : level >= 1180 ? List{BoomChick, Block, BrokenQuarters} : pulse;
        break;
    case PracticeStyle::Blues:
        return !triads ? before_triads : level >= 1400 ? List{Shuffle, Walking} : pulse;
    case PracticeStyle::Bossa: return !triads ? before_triads : List{Dotted};
    case PracticeStyle::Baroque:
        if (sketch.has(TwoVoices)) return {ScaleWalk};
        return alberti ? moving : chords;
    default: list = alberti ? moving : chords;
    }
    // Styles that return from within the switch get none of these extras.
    if (level >= 1540 && sketch.metre.numerator == 4) {
        // Both enums have a Stride, and the using enum in this function makes the bare name the
        // texture.
        if (sketch.has(Skill::Stride)) list.push_back(Texture::Stride);
        if (sketch.has(LeftOctaves)) list.insert(list.end(), {RollingTenths, RollingTenths});
    }
    return list;
}

/// Between a tune alone and two busy hands lie 300 points: a calm left hand fills them.
std::vector<Texture> textures(const Sketch& sketch) {
    using enum Texture;
    // Only where the tune cannot make up for it, the hand grows calmer still.
    const f64 demand = std::min(sketch.request.demand.pitch, sketch.aim.pitch + 170);
    const auto of_style = [&] {
        auto list = textures_of_style(sketch);
        // Even eighths would trip over swung ones.
        if (!sketch.request.frozen && sketch.feel == Feel::Swing) std::erase(list, AlbertiBass);
        if (!sketch.request.frozen) std::ranges::replace(list, OomPah, Waltz);
        return list;
    };
    // Below 1450 the choice grows in bands, from held roots alone to a mix that takes in the
    // style's own textures from 1300 on. A request of 1250 with an aim of 900 counts as 1070 and
    // gets held roots only.
    if (sketch.request.frozen || demand >= 1450) return of_style();
    const bool in_three = sketch.metre.numerator == 3, in_six = sketch.metre.numerator == 6;
    const Texture step = in_three ? RootAndFifths : in_six ? RockingFifth : RootAndFifth;
    if (demand < 1120) return {HeldRoot};
    if (demand < 1190) return {HeldRoot, OpenFifth, step};
    std::vector<Texture> list = {OpenFifth, step, step};
    if (sketch.has(Triads) && !in_six)
        list.push_back(in_three                               ? Waltz
                       : sketch.style == PracticeStyle::Bossa ? Dotted
                       : sketch.style == PracticeStyle::Blues ? Boogie
                                                              : BrokenQuarters);
    if (demand >= 1300) std::ranges::copy(of_style(), std::back_inserter(list));
    return list;
}

/// What the right hand does with a chord while the left has the tune.
enum class Beside : u8 {
    Held,
    Late,    // held, but the first beat is the tune's
    OffBeats // struck between the beats that the tune leans on
};

void play_above(const Sketch& sketch, const SketchChord& chord, Beside way, std::size_t tones,
                std::vector<PartNote>& notes) {
    PitchPool pitches = pitches_within(60, 69, chord.tones);
    // Keeps the lowest tones. Without the min, a short pool would be filled up with zeros and
    // struck as pitch 0.
    pitches.resize(std::min(pitches.size(), tones));
    const auto strike = [&](u64 at, u64 duration) {
        for (const u8 pitch : pitches) notes.push_back({chord.start + at, duration, pitch, 64});
    };
    if (way == Beside::Held) return strike(0, chord.duration);
    // A chord of 480 ticks or less falls through to the loop, which begins a beat in and finds no
    // room to strike.
    if (way == Beside::Late && chord.duration > 480) return strike(480, chord.duration - 480);
    const u64 beat = sketch.metre.denominator == 8 ? 720 : 480;
    // Over 1920 ticks in four this strikes at 480 and 1440, over 1440 in three at 480 and 960.
    for (u64 at = beat; at < chord.duration; at += sketch.metre.numerator == 3 ? beat : 2 * beat)
        strike(at, beat);
}

/// Below the right hand, for as long as the chord lasts.
void play_below(std::vector<Stroke> strokes, const SketchChord& chord, bool is_frozen,
                std::vector<PartNote>& notes) {
    // The ceiling becomes the lowest right-hand note that sounds at any time during the chord, not
    // just at its start.
    int ceiling = 72, low = 127, high = 0;
    for (const PartNote& note : notes)
        if (note.hand == Hand::Right && note.start < chord.end() && note.start + note.duration > chord.start)
            ceiling = std::min<int>(ceiling, note.pitch);
    for (const Stroke& stroke : strokes) {
        low = std::min<int>(low, stroke.pitches.front());
        high = std::max<int>(high, stroke.pitches.back());
    }
    // All strokes move down together, so the figure keeps its shape: 48 to 64 under a ceiling of
    // 62 becomes 36 to 52. From a low under 43 it would sink too deep, so there the notes at or
    // above the ceiling are dropped instead.
    const int shift = high >= ceiling && low >= 43 ? 12 : 0;
    // Far down a third only growls.
    const auto growls = [&](int pitch, int lowest) {
        // Drops what lies one to four semitones above the stroke's lowest note once that sounds
        // below 46. With 48 shifted to 36, the 52 goes and the 55 stays.
        return !is_frozen && lowest - shift < 46 && pitch != lowest && pitch - lowest < 5;
    };
    for (const Stroke& stroke : strokes)
        for (const u8 pitch : stroke.pitches)
            if (pitch - shift < ceiling && !growls(pitch, stroke.pitches.front()))
                notes.push_back({chord.start + stroke.start, stroke.duration, static_cast<u8>(pitch - shift),
                                 static_cast<u8>(stroke.start == 0 ? 70 : 62), Hand::Left});
}

/// The tune's note that begins here.
std::optional<u8> sung_at(u64 tick, std::span<const PartNote> notes) {
    // Stays empty when no right-hand note starts exactly at this tick, even if one is still
    // sounding.
    std::optional<u8> highest;
    for (const PartNote& note : notes)
        if (note.start == tick && note.hand == Hand::Right)
            highest = std::max(highest.value_or(0), note.pitch);
    return highest;
}

void add_accompaniment(const Sketch& sketch, const std::vector<bool>& left, std::vector<PartNote>& notes,
                       Dice& dice) {
    const f64 demand = sketch.aim.pitch, wanted = sketch.request.demand.pitch;
    if (!sketch.has(HandsTogether)) return;
    // Unfrozen odds follow the request, not the aim, which compose_piece shifts from one candidate
    // to the next: a request of 1060 gives 0.5.
    const f64 chance = sketch.request.frozen ? std::clamp((demand - 1000) / 300, 0.25, 1.0)
                                             : std::clamp((wanted - 1000) / 120, 0.1, 1.0);
    if (demand < 1300 && !dice.chance(chance)) return;
    auto list = textures(sketch);
    const Texture verse = dice.pick(list);
    // With the verse's texture gone, the contrast has to differ. A list of one kind is left alone,
    // since erasing would leave nothing to pick.
    if (!sketch.request.frozen && std::ranges::any_of(list, [&](Texture other) { return other != verse; }))
        std::erase(list, verse);
    const Texture contrast = dice.pick(list);

    const bool stays = !sketch.request.frozen && wanted < 1450;
    const BassRange range = stays ? around_tonic(sketch.tonic()) : BassRange{};
    // In eighth-note metres swaying starts at 1450, where Late has already given way to OffBeats,
    // so Late is only used over quarter beats.
    const bool sways = !sketch.request.frozen && wanted >= (sketch.metre.denominator == 4 ? 1350 : 1450) &&
                       sketch.style != PracticeStyle::Classical && sketch.style != PracticeStyle::Baroque;
    Voicing voicing;
    for (std::size_t i = 0; i < sketch.chords.size(); ++i) {
        const SketchChord& chord = sketch.chords[i];
        const SketchChord& next = sketch.chords[std::min(i + 1, sketch.chords.size() - 1)];
        const bool is_end = !sketch.request.frozen && i + 1 == sketch.chords.size(); // stands on its root
        // Voiced even when the left hand has the tune and the result goes unused, so that the next
        // chord can still connect to this one. The first chord has no predecessor and gets a null
        // pointer.
        voicing = voice_chord(chord, sketch.has(Sevenths) && demand >= 1500 && !is_end,
                              sketch.has(Inversions) && i > 0 && !is_end ? &voicing : nullptr,
                              sketch.request.frozen ? std::nullopt : sung_at(chord.start, notes));
        if (left[chord.start / sketch.bar() / 4]) {
            const Beside way = !sways || i + 1 == sketch.chords.size() ? Beside::Held
                               : wanted < 1450                         ? Beside::Late
                                                                       : Beside::OffBeats;
            play_above(sketch, chord, way, sketch.request.frozen || wanted >= 1300 ? 2 : 1, notes);
            continue;
        }
        // An answer repeats the bar before it, so there the end begins a bar earlier.
        const bool last = sketch.is_last_bar(chord.start + (sketch.request.echo ? sketch.bar() : 0));
        Texture texture = last ? (sketch.has(Triads) ? Texture::Block : Texture::HeldRoot)
                          : sketch.phrase_at(chord.start).section == 0 ? verse
                                                                       : contrast;
        const bool is_calm = texture == Texture::HeldRoot || texture == Texture::OpenFifth;
        // A calm hand makes a line of its roots: it moves where the tune holds still.
        const auto sings_on = [&](const PartNote& note) {
            // True for a note that starts within the last 480 ticks of the chord. If there is
            // none, the roots lead on, as they do in every second bar anyway.
            return note.start + 480 >= chord.end() && note.start < chord.end();
        };
        if (!sketch.request.frozen && !last && is_calm && wanted >= 1150 &&
            (chord.start / sketch.bar() % 2 == 1 || std::ranges::none_of(notes, sings_on)))
            texture = Texture::LeadingOn;
        auto strokes = accompany(texture, chord, next, voicing, sketch.key_scale(), range);
        // The end is one stroke held for the whole chord, whatever the texture made of it.
        if (last) {
            strokes.resize(1);
            strokes.front().duration = chord.duration;
        }
        play_below(std::move(strokes), chord, sketch.request.frozen, notes);
    }
}

} // namespace

Part piano_part(const Sketch& sketch, Dice& dice) {
    // A generator of its own keeps the draws for hands and textures apart from those for the
    // notes. compose_piece changes the setting's form only after every six candidates.
    Dice own_form(sketch.form);
    // A frozen request takes every draw from one generator, in the order hands, tune, thickening,
    // accompaniment. One draw more, fewer or elsewhere changes all that follow, and with them the
    // pieces of stored seeds.
    Dice& form = sketch.request.frozen ? dice : own_form;
    const std::vector<bool> left = tune_hands(sketch, form);
    const PitchPool right_pool = right_hand_pool(sketch), left_pool = left_hand_pool(sketch);
    std::vector<PitchPool> pools;
    // One pool for each phrase, in phrase order, as compose_melody expects.
    for (const bool is_left : left) pools.push_back(is_left ? left_pool : right_pool);
    const auto tune = compose_melody(sketch, pools, dice);

    Part part;
    for (const MelodyNote& note : tune)
        part.notes.push_back({note.start, note.duration, note.pitch, sketch.melody_velocity(note.start),
                              left[note.start / sketch.bar() / 4] ? Hand::Left : Hand::Right});
    thicken(sketch, left, tune, part.notes, dice);
    // Has to come after the tune is in the part: the accompaniment reads those notes for its
    // ceiling, its voicings and the places where the tune holds still.
    add_accompaniment(sketch, left, part.notes, form);
    return part;
}

} // namespace zorv
