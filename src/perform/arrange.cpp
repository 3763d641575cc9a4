/*
 * Works out from a score what a band should play along with it. arrange_piece fills one
 * BackingSpec step by step, and the order matters: metres are settled first because the bars are
 * laid from them, and sections, chord slots and harmony build on the bars. How well the harmony
 * fits then decides between a full style and a mere pulse, and the density follows from the style.
 * The functions before it each answer one question about the score, the piece or the mood.
 */
#include "perform/arrange.hpp"

#include "band/catalogue.hpp"
#include "band/plan.hpp"
#include "base/enum_table.hpp"
#include "perform/bars.hpp"
#include "perform/harmony.hpp"
#include "perform/planned_score.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

// Bounds the loop in lay_bars, however late the last note ends.
constexpr std::size_t most_bars = 4000;
constexpr u64 full_chord = 3;                            // keys
constexpr f64 least_covered = 0.62, most_clashing = 0.2; // else only a pulse goes with it
constexpr u32 usual_unit = 9;                            // of a piece that belongs to no course
constexpr std::string_view sevenths_belong_to[] = {"ragtime", "blues", "bossa", "jazz", "funk"};

/// Metres that the band does not know are felt as 4/4.
PlanMetre known(const TimeSigEvent& metre) {
    // 7/8 is kept, while 33/4 or 5/3 becomes 4/4. The tick stays in both cases, so the change
    // still happens where the score has it. A numerator of zero must not get through, as it would
    // make a bar without length.
    const u8 d = metre.denominator;
    const bool is_known =
        metre.numerator > 0 && metre.numerator <= 32 && (d == 2 || d == 4 || d == 8 || d == 16);
    return is_known ? PlanMetre{metre.tick, metre.numerator, d} : PlanMetre{metre.tick, 4, 4};
}

/// A first measure shorter than its metre.
u64 upbeat_of(const SongScore& score) {
    // The length of the first measure shows only from the start of a second one.
    if (score.measures.size() < 2) return 0;
    const MeasureMarker& first = score.measures[0];
    const u64 length = score.measures[1].start_tick - first.start_tick;
    // Compares the length with 4 * ppqn * numerator / denominator, multiplied out to stay in whole
    // numbers. At 480 ticks a quarter in 4/4, a first measure of 480 ticks gives 1920 < 7680 and
    // is an upbeat. The result is the tick where the first full bar starts, or 0 without an
    // upbeat.
    return length * first.denominator < u64{4} * score.ppqn * first.numerator ? score.measures[1].start_tick
                                                                              : 0;
}

/// Starts of the bars, and where the last one ends.
std::vector<u64> lay_bars(const BackingSpec& backing, const SongScore& score, u64 upbeat) {
    u64 end = 0;
    for (const NoteEvent& note : score.notes) end = std::max(end, end_tick(note));
    std::vector<u64> bars{upbeat};
    // Runs at least once, so even an empty score has one bar and the list at least two entries,
    // which chord_slots relies on. A note that rings past the bar line by no more than a
    // thirty-second, 60 ticks at 480 a quarter, gets no further bar.
    do bars.push_back(bar_end(backing, bars.back()));
    while (bars.back() + score.ppqn / 8 < end && bars.size() <= most_bars);
    return bars;
}

/// From the key below which a tenth of the top notes lie.
band::KeyRange tune_range(const SongScore& score) {
    std::vector<std::pair<u64, u8>> notes;
    for (const NoteEvent& note : score.notes) notes.emplace_back(note.start_tick, note.pitch_midi);
    std::ranges::sort(notes, std::greater()); // by time, the highest first
    std::vector<u8> tops;
    // The first note of each tick is its highest, thanks to the sort, and the others at that tick
    // are skipped.
    for (std::size_t i = 0; i < notes.size(); ++i)
        if (i == 0 || notes[i].first != notes[i - 1].first) tops.push_back(notes[i].second);
    std::ranges::sort(tops);
    // Leaves out the lowest tenth, so that a few low notes standing alone do not pull the range
    // down: of 30 top notes, the one at index 3 sets the limit. Without notes the range shrinks to
    // the single key 127.
    return {tops.empty() ? u8{127} : std::min<u8>(tops[tops.size() / 10], 127), 127};
}

MetreClass class_of(const PlanMetre& metre) {
    // 6/8, 9/8 and 12/8 are compound. 3/8 falls short of six eighths and counts as a waltz, and
    // 6/4 is common because its denominator is not 8.
    if (metre.denominator == 8 && metre.numerator >= 6 && metre.numerator % 3 == 0)
        return MetreClass::Compound;
    return metre.numerator == 3 ? MetreClass::Waltz : MetreClass::Common;
}

/// That of most bars.
MetreClass metre_class(const BackingSpec& backing, const std::vector<u64>& bars) {
    EnumTable<MetreClass, u64> counts;
    // The last entry is only the end of the last bar, so it is not counted. On a tie the class
    // that comes first in the table wins.
    for (std::size_t i = 0; i + 1 < bars.size(); ++i) ++counts[class_of(metre_at(backing, bars[i]))];
    return static_cast<MetreClass>(std::ranges::max_element(counts) - counts.begin());
}

/// When full chords are struck, in order.
std::vector<u64> chord_strokes(const SongScore& score) {
    std::vector<u64> strokes;
    // Goes from one group of notes with the same start to the next. This needs the notes sorted by
    // start, and so the strokes come out in order, as the binary searches in chord_slots require.
    for (auto note = score.notes.begin(); note != score.notes.end();) {
        const auto next = std::find_if(note, score.notes.end(), [&](const NoteEvent& later) {
            return later.start_tick != note->start_tick;
        });
        if (static_cast<u64>(next - note) >= full_chord) strokes.push_back(note->start_tick);
        note = next;
    }
    return strokes;
}

/// Whether chords are what the piece is about, though single notes stand between them.
bool has_strokes(std::span<const u64> strokes, const std::vector<u64>& bars) {
    // Two strokes a bar on average: 16 bars, which have 17 entries, need 32.
    return strokes.size() >= 2 * (bars.size() - 1);
}

/// Full chords may change with every beat; between single notes, where another is struck than the bar's
/// first. A tune alone has room for two in a bar of four or of six eighths, and for one more on the beat
/// before its last note and where that comes home.
std::vector<ChordSlot> chord_slots(const BackingSpec& backing, const std::vector<u64>& bars, f64 keys_at_once,
                                   std::span<const u64> strokes, u64 last_note) {
    const bool is_full = keys_at_once >= full_chord, has_chords = is_full || has_strokes(strokes, bars);
    std::vector<ChordSlot> slots;
    for (std::size_t i = 0; i + 1 < bars.size(); ++i) {
        const auto [tick, numerator, denominator] = metre_at(backing, bars[i]);
        const bool has_halves = (numerator == 4 && denominator == 4) || (numerator == 6 && denominator == 8);
        // The middle of the bar: at 480 ticks a quarter, 960 in 4/4 and 720 in 6/8.
        const u64 half = u64{2} * backing.ppqn * numerator / denominator;
        // In the last case the beat must carry a stroke itself, and an earlier one must lie in the
        // same bar. With a bar from 1920 and strokes at 2400 and 3360, only 3360 may change the
        // chord. The binary search comes first, so that the lower bound is sure to point at a
        // stroke.
        const auto may_change = [&](u64 start) {
            return is_full || (has_halves && start == bars[i] + half) ||
                   (has_chords && std::ranges::binary_search(strokes, start) &&
                    *std::ranges::lower_bound(strokes, bars[i]) < start);
        };
        // The start of a bar gets a slot in any case and is the only kind marked as such. Other
        // beats must lie before the next bar and be allowed to change.
        for (const band::PlanBeat& beat : band::beats_of_bar(backing.ppqn, {{}, 0, numerator, denominator}))
            if (const u64 start = bars[i] + beat.tick;
                beat.tick == 0 || (start < bars[i + 1] && may_change(start)))
                slots.push_back({start, beat.tick == 0});
    }
    // The extra slots for the ending below are only for a tune without chords.
    if (has_chords) return slots;
    const PlanMetre metre = metre_at(backing, last_note);
    const u64 beat = beat_ticks(metre, backing.ppqn), last_bar = bars[bars.size() - 2];
    // The ending gets its own slots only if the last note starts in the last bar and on a beat.
    if (last_note < last_bar || (last_note - last_bar) % beat != 0) return slots;
    // In 4/4 at 480 ticks a quarter, a last note at 1920 also asks for a slot at 1440, even though
    // that is in the bar before. With eighths as the denominator only the last note itself is
    // asked for. The inner minimum keeps the unsigned subtraction from going below zero.
    const u64 before = metre.denominator == 8 ? last_note : last_note - std::min(last_note, beat);
    for (const u64 tick : {before, last_note}) {
        const auto next = std::ranges::lower_bound(slots, tick, {}, &ChordSlot::start);
        // Skips a tick that has a slot already or that lies before the first one. Inserting at the
        // lower bound keeps the slots in order, and the position is searched anew each time
        // because an insert makes the old iterator invalid.
        if (next == slots.end() || (next != slots.begin() && next->start != tick))
            slots.insert(next, {tick, false});
    }
    return slots;
}

std::vector<PlanSection> lay_sections(u32 bars) {
    const u32 length = bars < 16 ? 4 : 8;
    std::vector<PlanSection> sections;
    for (u32 start = 0; start < bars;) {
        // A rest of less than one and a half lengths joins the last section instead of leaving a
        // stub. 19 bars become 8 and 11, while 20 become 8, 8 and 4.
        const u32 end = bars - start < length + length / 2 ? bars : start + length;
        PlanSection& section = sections.emplace_back();
        section.kind = sections.size() % 2 == 1 ? PlanSectionKind::A : PlanSectionKind::B;
        section.start_bar = start;
        // Also moves the loop on to the next section.
        section.end_bar = start = end;
    }
    return sections;
}

/// Whether the off-beat eighths fall on the last third of their beat.
bool is_swung(const SongScore& score, u64 upbeat) {
    u64 first_third = 0, half = 0, last_third = 0;
    for (const NoteEvent& note : score.notes) {
        // The place within a beat from 0 to 1, with beats counted from the end of the upbeat. With
        // 480 ticks a quarter and an upbeat of 240, a note at 720 is on the beat. Adding a whole
        // quarter first keeps the unsigned difference from going below zero.
        const f64 place =
            (note.start_tick + score.ppqn - upbeat % score.ppqn) % score.ppqn / static_cast<f64>(score.ppqn);
        const auto is_near = [&](f64 where) { return std::abs(place - where) < 0.035; };
        first_third += is_near(1 / 3.);
        half += is_near(0.5);
        last_third += is_near(2 / 3.);
    }
    // Last thirds must be more than twice as many as straight halves, and outnumber the first
    // thirds, since running triplets fill both thirds alike. 20 last thirds against 6 halves and
    // no first thirds are swung; with 20 first thirds they are not. Without any off-beats the
    // answer is no.
    return last_third > 2 * half && first_third < last_third;
}

bool has_tag(const Piece& piece, std::string_view tag) {
    return std::ranges::find(piece.tags, tag) != piece.tags.end();
}

const Mood& mood_of_band(const Moods& moods, const Piece& piece, InstrumentKind instrument) {
    const ChallengeFormat format = piece.format;
    // These formats are decided before the piece's own mood is looked at, for a bass, too.
    if (format == ChallengeFormat::TheoryInteractive || format == ChallengeFormat::FlashcardBlitz ||
        format == ChallengeFormat::EarTraining)
        return moods["quiet"];
    const Mood& mood = mood_for(moods, piece);
    const bool is_groove = format == ChallengeFormat::RhythmGroove || has_tag(piece, "rhythm_groove");
    // Only the mood named "first" gives way to the groove. A piece with a mood of its own keeps
    // it.
    if (is_groove && mood.name == "first") return moods["groove"];
    // A calm mood makes arrange_piece leave out the drums, which a bass needs, so a bass does not
    // take one from here.
    return instrument == InstrumentKind::Bass && mood.calm ? moods["any"] : mood;
}

std::string_view pulse_style(const Mood& mood, MetreClass metre, u32 unit) {
    // What is left when no harmony goes along. Calm moods, waltzes and the units before the fourth
    // get the barest pulse.
    if (mood.calm || metre == MetreClass::Waltz || unit < 4) return "bare";
    return metre == MetreClass::Compound ? "framedrum" : "drumsonly";
}

/// Neighbouring lessons get different bands. A bass needs a drummer.
std::string_view pick_style(const Mood& mood, MetreClass metre, InstrumentKind instrument, u64 number) {
    const auto& styles = mood.styles[metre];
    // Tries each style once, from a place that depends on the lesson's number. With five styles,
    // lessons 5, 6 and 7 start at 0, 3 and 2; the seventh part shifts the pattern after every
    // seven lessons. For a bass, styles that are unknown or have no drum groove are passed over.
    // If nothing fits or the list is empty, the fixed style below is used.
    for (u64 i = 0; i < styles.size(); ++i) {
        const std::string_view id = styles[(3 * number + number / 7 + i) % styles.size()];
        const band::Style* style = band::find_style(id);
        if (instrument != InstrumentKind::Bass || (style && band::has_drum_groove(*style))) return id;
    }
    return "poppad";
}

u8 density_for(const Piece& piece, u32 unit, std::string_view style_id) {
    // The two bare pulses have nothing to thicken, whatever the unit.
    if (style_id == "bare" || style_id == "click") return 0;
    const bool is_concert = piece.format == ChallengeFormat::BossConcert;
    // Up to unit 6 the level is 2, or 3 for a concert from unit 4 on. Later a concert has 5 and
    // other pieces 3, or 4 from unit 13.
    const u8 level = unit < 7 ? (is_concert && unit >= 4 ? 3 : 2) : is_concert ? 5 : unit < 13 ? 3 : 4;
    const band::Style* style = band::find_style(style_id);
    // The style's own density is the ceiling: a concert in unit 8 with a style of density 4 gets
    // 4, not 5. A style that is not found allows 2.
    return std::min<u8>(level, style ? style->density : 2);
}

} // namespace

ArrangedPiece arrange_piece(const Moods& moods, const Piece& piece, const SongScore& score, bool plain) {
    const u64 number = piece_number(piece);
    // A piece without a unit counts as unit 9, so it is no beginner's piece and gets the middle
    // level of density.
    const u32 unit = unit_number(piece).value_or(usual_unit);
    ArrangedPiece arranged;
    arranged.upbeat = upbeat_of(score);
    arranged.beginner = unit < 4 || piece.format == ChallengeFormat::MemoryFade;
    const f64 keys = keys_at_once(score, std::vector<bool>(score.notes.size(), true));
    // With fewer than two keys at once there is no accompaniment to tell the tune from, so its
    // range stays as it was.
    if (keys >= 2) arranged.tune = tune_range(score);

    BackingSpec& backing = arranged.backing;
    backing.ppqn = score.ppqn;
    backing.seed = number + 1;
    for (const TimeSigEvent& metre : score.tempo_map.time_sigs) {
        // Of all metres up to the end of the upbeat only the last one holds. With an upbeat of
        // 480, 1/4 at 0 and 4/4 at 480 leave just the 4/4.
        if (metre.tick <= arranged.upbeat) backing.metres.clear();
        // Of two metres at the same tick the later entry replaces the earlier.
        if (!backing.metres.empty() && backing.metres.back().tick >= metre.tick) backing.metres.pop_back();
        backing.metres.push_back(known(metre));
    }
    if (backing.metres.empty()) backing.metres.push_back({0, 4, 4});
    // The first metre starts where the first full bar does. This has to be settled before
    // lay_bars, which begins there, too.
    backing.metres.front().tick = arranged.upbeat;
    backing.numerator = backing.metres.front().numerator;
    backing.denominator = backing.metres.front().denominator;

    const std::vector<u64> bars = lay_bars(backing, score, arranged.upbeat);
    // Metres after the last bar would apply to nothing. The first one always stays, since it
    // starts with the first bar.
    std::erase_if(backing.metres, [&](const PlanMetre& metre) { return metre.tick >= bars.back(); });
    backing.sections = lay_sections(static_cast<u32>(bars.size() - 1));
    // From microseconds a quarter to beats a minute: 500,000 gives 120. The lower limit of 1
    // avoids a division by zero.
    for (const TempoEvent& tempo : score.tempo_map.tempos)
        if (tempo.tick < bars.back())
            backing.tempo.push_back({tempo.tick, 60e6 / std::max<u32>(tempo.us_per_quarter, 1)});
    // The list has to start at tick 0. Until the first tempo event 120 holds, the default in MIDI
    // files.
    if (backing.tempo.empty() || backing.tempo.front().tick != 0)
        backing.tempo.insert(backing.tempo.begin(), {0, 120});

    const MetreClass metre = metre_class(backing, bars);
    const Mood& mood = mood_of_band(moods, piece, score.instrument);
    const bool has_sevenths =
        std::ranges::find(sevenths_belong_to, mood.name) != std::end(sevenths_belong_to);
    // A seventh may come long after its chord.
    const std::vector<u64> strokes = has_sevenths ? std::vector<u64>() : chord_strokes(score);
    // In moods with sevenths the strokes are left empty, so there only the number of keys held at
    // once can decide. With chords, a change within the bar costs less: 0.3 instead of 0.75.
    const bool has_chords = keys >= full_chord || has_strokes(strokes, bars);
    Harmony harmony =
        find_harmony(score, {.slots = chord_slots(backing, bars, keys, strokes, last_onset(score)),
                             .end = bars.back(),
                             .cost_within_bar = has_chords ? 0.3 : 0.75,
                             .sevenths = has_sevenths,
                             .blues = mood.name == "blues"});
    harmony.chords.front().tick = 0; // for the upbeat, too
    backing.chords = std::move(harmony.chords);
    arranged.key = harmony.key;
    // Where the off-beat eighth falls within its beat: at two thirds when swung, in the middle
    // when straight. Compound metres already divide the beat in three and are never swung.
    backing.swing_ratio = metre != MetreClass::Compound && is_swung(score, arranged.upbeat) ? 2 / 3.f : 0.5f;

    // The caller can ask for a mere pulse, and a poor harmony forces one: covering 0.6 of the
    // notes is too little, and a clash of 0.25 is too much even when 0.7 is covered.
    plain |= harmony.covered < least_covered || harmony.clashing > most_clashing;
    const bool is_ear_training = piece.format == ChallengeFormat::EarTraining;
    // Ear training comes first and gets its click even if the harmony is poor. The density below
    // is looked up by this style, so the style must be set before.
    backing.style_id = is_ear_training ? "click"
                       : plain         ? pulse_style(mood, metre, unit)
                                       : pick_style(mood, metre, score.instrument, number);
    backing.density = density_for(piece, unit, backing.style_id);
    // Ear training is asked before calm, so that a calm mood cannot cut its parts. Calm comes
    // before plain, so a calm pulse goes without drums.
    arranged.parts = is_ear_training ? band::BandParts::Full
                     : mood.calm     ? band::BandParts::NoDrums
                     : plain         ? band::BandParts::DrumsAndBass
                                     : band::BandParts::Full;
    return arranged;
}

} // namespace zorv
