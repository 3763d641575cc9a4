/*
 * Turns a request and a seed into a draft, and a draft into a finished piece. draft_piece fills a
 * Sketch step by step, each step reading what earlier ones left there; then the instrument's part
 * is written and becomes a timed score. change_tempo alters the speed of a draft and times its
 * notes anew. finish_piece takes the draft over and adds tracks, measures, difficulty and the
 * band's backing. The same dice go from step to step, so another order of calls would give another
 * piece for the same seed.
 */
#include "compose/draft.hpp"

#include "base/enum_table.hpp"
#include "base/numbers.hpp"
#include "compose/band_choice.hpp"
#include "compose/band_tune.hpp"
#include "compose/harmony.hpp"
#include "compose/phrases.hpp"
#include "core/difficulty.hpp"
#include "core/finish.hpp"
#include "curriculum/track_roles.hpp"
#include "engine/fingering.hpp"
#include "engine/piece_difficulty.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

struct TempoRange {
    f64 slow, fast;
};
constexpr EnumTable<PracticeStyle, TempoRange> tempo_ranges{
    {{68, 120}, {66, 126}, {80, 152}, {70, 118}, {84, 142}, {70, 124}, {92, 146}, {68, 112}}};

/// Until there are sixteenths, bass lines have such long notes that there is time for them at a brisk pace.
bool has_time(const PieceRequest& request, PieceDifficulty aim) {
    return request.instrument == InstrumentKind::Bass && !request.frozen && aim.rhythm < 1500;
}

/// For other beginners the beat never runs away; the first bass lines would fall asleep if it were slow.
f64 within_limits(f64 bpm, const PieceRequest& request, PieceDifficulty aim) {
    const bool has_time_for_it = has_time(request, aim);
    // Each of these lies above the lower limit of 64 or 72, as std::clamp requires. Below a rhythm
    // of 1000 only a bass with time may go beyond 74.
    const f64 fastest = aim.rhythm >= 1000 ? 160 : has_time_for_it ? 120 : 74;
    return std::round(std::clamp(bpm, has_time_for_it ? 72.0 : 64.0, fastest));
}

f64 choose_tempo(const PieceRequest& request, const Setting& setting, PieceDifficulty aim, Dice& dice) {
    constexpr EnumTable<WaveFocus, f64> by_focus{{1, 0.92, 1.04, 0.94, 0.9}};
    // A bass that swings would sooner run than stumble in triplets.
    const bool runs =
        request.instrument == InstrumentKind::Bass && !request.frozen && setting.feel == Feel::Swing;
    const auto [slow, fast] = runs ? TempoRange{70, 180} : tempo_ranges[setting.style];
    // Where the last tries came out too easy, the next one is faster, too.
    const f64 hurry = request.frozen ? 0 : std::clamp((aim.rhythm - request.demand.rhythm) / 700, 0.0, 0.5);
    // 0 is the slow end, 1 the fast one. A rhythm of 1400 without hurry gives 0.5, which is 94
    // between 68 and 120; above 1 the tempo runs past the fast end.
    const f64 t = std::clamp((aim.rhythm - 900) / 1000 + hurry, 0.0, request.frozen ? 1 : 1.5);
    const bool brisk = has_time(request, aim);
    // Below 1000 the dice can only speed a brisk line up, never slow it down.
    const f64 least = request.frozen ? 0.96 : brisk && aim.rhythm < 1000 ? 1 : 0.84;
    f64 bpm =
        (slow + t * (fast - slow)) * by_focus[request.focus] * dice.real_closed(least, brisk ? 1.3 : 1.05);
    // within_limits still has the last word: a beginner's piece raised to 78 here ends at 74.
    if (setting.feel == Feel::Compound) bpm = std::clamp(bpm, 78.0, request.frozen ? 124.0 : 160.0);
    return within_limits(bpm, request, aim);
}

std::size_t phrase_count(const PieceRequest& request, const Setting& setting) {
    // Phrases have four bars, and what is left over is dropped: 10 bars give two phrases. The
    // limits keep the count between one and eight.
    if (request.bars) return std::clamp(*request.bars, 4U, 32U) / 4;
    const f64 demand = (request.demand.rhythm + request.demand.pitch) / 2;
    if (setting.style == PracticeStyle::Blues) return 3;
    if (setting.style == PracticeStyle::Waltz && demand >= 1060 && demand < 1380) return 3;
    return demand < 1380 ? 2 : demand < 1680 ? 3 : 4;
}

/// Two calls in every phrase; the bars after them are for the answers.
void plan_calls(std::vector<PhrasePlan>& phrases) {
    // Replaces the bars that plan_phrases chose. let_answer later drops what is written for the
    // second and fourth bar of each phrase and repeats the first and third there.
    for (std::size_t i = 0; i < phrases.size(); ++i) {
        const BarPlan call{BarPlan::Idea, static_cast<u8>(2 * i % 12)};
        const BarPlan close{i + 1 == phrases.size() ? BarPlan::Final : BarPlan::Close};
        phrases[i].bars = {call, call, close, close};
    }
}

std::vector<PlanTempo> tempo_steps(f64 bpm, const Sketch& sketch) {
    const f64 step = sketch.request.tempo_step;
    // Up to three steps, each starting on a bar line. At 80 with a step of 0.1, twelve bars get
    // 80, 88 and 96 from bars 0, 4 and 8.
    const std::size_t count = step > 0 ? std::min<std::size_t>(sketch.phrases.size(), 3) : 1;
    std::vector<PlanTempo> steps;
    for (std::size_t i = 0; i < count; ++i)
        steps.push_back({i * (sketch.bar_count() / count) * sketch.bar(),
                         std::round(bpm * (1 + step * static_cast<f64>(i)))});
    return steps;
}

TempoMap tempo_map_of(const Sketch& sketch) {
    std::vector<TempoEvent> tempos;
    for (const auto& [tick, bpm] : sketch.tempo) tempos.push_back({tick, round_to<u32>(60'000'000 / bpm)});
    return make_tempo_map(ticks_per_quarter, std::move(tempos),
                          {{0, sketch.metre.numerator, sketch.metre.denominator}},
                          {{0, sketch.key.fifths, sketch.key.minor}});
}

void set_times(const Sketch& sketch, SongScore& score) {
    // The map has to be there before the notes are timed. The floor of 40 ms touches only
    // `duration_ms`, not the ticks, and the score lasts to the end of the sketch even if its last
    // note stops earlier.
    score.tempo_map = tempo_map_of(sketch);
    number_and_time(score);
    for (NoteEvent& note : score.notes) note.duration_ms = std::max(note.duration_ms, 40.0);
    score.duration_ms = score.tempo_map.tick_to_ms(sketch.end());
}

// events_of puts notes on this channel and tracks_of declares its track, so both have to use the
// same number.
constexpr u8 tune_channel = 3;

std::vector<NoteEvent> events_of(std::vector<PartNote> notes) {
    // What comes first has a key to itself: the tune before its accompaniment.
    const auto key = [](const PartNote& note) { return std::pair(note.start, note.pitch); };
    // Stable, so that of two notes with equal start and pitch the one the part gave first stays
    // first and survives.
    std::ranges::stable_sort(notes, {}, key);
    // Notes with a place are kept, as two strings can sound the same pitch.
    const auto doubled = [&](const PartNote& a, const PartNote& b) { return !a.place && key(a) == key(b); };
    notes.erase(std::unique(notes.begin(), notes.end(), doubled), notes.end());
    std::vector<NoteEvent> events;
    events.reserve(notes.size());
    for (const PartNote& note : notes) {
        NoteEvent& event = events.emplace_back();
        event.pitch_midi = note.pitch;
        event.start_tick = note.start;
        event.duration_ticks = std::max<u64>(note.duration, 1);
        event.velocity = note.velocity;
        // 0 for the right hand, otherwise 1: the left hand on a piano, the accompaniment on guitar
        // and bass. tracks_of has to add its tracks in this order.
        event.track_idx = note.hand != Hand::Right;
        event.hand = note.hand;
        if (note.hand == Hand::Accompaniment) event.channel = tune_channel;
        if (!note.place) continue;
        event.string_num = note.place->string_num;
        event.fret = note.place->fret;
    }
    return events;
}

// The call comes after the player's own tracks, of which a piano has two.
u64 call_track(InstrumentKind instrument) { return instrument == InstrumentKind::Piano ? 2 : 1; }

/// Every other bar is played to the learner and comes again as theirs.
void let_answer(const Sketch& sketch, std::vector<NoteEvent>& notes) {
    std::vector<NoteEvent> echoed;
    for (const NoteEvent& note : notes) {
        if (note.start_tick / sketch.bar() % 2 == 1) continue;
        // The call is completed before the answer is added, since a growing vector may move its
        // elements and leave this reference dangling.
        NoteEvent& call = echoed.emplace_back(note);
        call.hand = Hand::Accompaniment;
        call.track_idx = call_track(sketch.request.instrument);
        call.channel = 1;
        call.string_num = call.fret = {};
        echoed.emplace_back(note).start_tick += sketch.bar();
    }
    notes = std::move(echoed);
}

std::vector<TrackInfo> tracks_of(const Sketch& sketch, std::span<const NoteEvent> notes) {
    std::vector<TrackInfo> tracks;
    const auto add = [&](std::string name, u8 channel, u8 program, Hand hand) {
        // Read before the track is added, so the first one gets 0.
        tracks.push_back({.index = tracks.size(),
                          .name = std::move(name),
                          .channel = channel,
                          .program = program,
                          .default_hand = hand,
                          .note_count = static_cast<u64>(std::ranges::count(notes, hand, &NoteEvent::hand))});
    };
    switch (sketch.request.instrument) {
    case InstrumentKind::Piano:
        add("Piano Right Hand", 0, 0, Hand::Right);
        add("Piano Left Hand", 0, 0, Hand::Left);
        break;
    case InstrumentKind::Guitar: add("Acoustic Guitar", 0, 24, Hand::Right); break;
    case InstrumentKind::Bass: add("Bass Guitar", 0, 33, Hand::Right); break;
    }
    if (sketch.request.echo)
        add("Bramble's Call", 1, tracks.front().program, Hand::Accompaniment);
    else if (std::ranges::any_of(notes,
                                 [](const NoteEvent& note) { return note.hand == Hand::Accompaniment; }))
        add(std::string(tune_track), tune_channel, band_tune_voice(sketch), Hand::Accompaniment);
    return tracks;
}

/// Where the band leaves a bass player alone: now and then it joins late, or breaks off before the tune comes
/// back, if there is somebody to carry on.
std::vector<DropOut> silences(const Draft& draft) {
    const Sketch& sketch = draft.sketch;
    const PieceRequest& request = sketch.request;
    const bool may_be_silent = request.instrument == InstrumentKind::Bass && !request.frozen && !request.echo;
    if (!may_be_silent || sketch.phrases.size() < 2) return {};
    const f64 joins_late = sketch.has(Skill::Eighths) ? 0.1 : 0; // a newcomer leans on the drums
    constexpr f64 breaks_off = 0.3;
    // Dice of its own, so that the other choices stay as they are. With eighths known, a roll
    // below 0.1 silences bars 0 and 1, and one up to 0.4 may silence bar 3; without them only the
    // break is possible, up to 0.3.
    const f64 way = Dice(~draft.seed).unit();
    if (way < joins_late) return {{0, 2}};
    constexpr u32 last_of_phrase = 3, enough = 3;
    const auto notes = std::ranges::count_if(draft.score.notes, [&](const NoteEvent& note) {
        return is_played(note) && note.start_tick / sketch.bar() == last_of_phrase;
    });
    if (way > joins_late + breaks_off || notes < enough) return {};
    return {{last_of_phrase, last_of_phrase + 1}};
}

BackingSpec backing_of(const Draft& draft) {
    const Sketch& sketch = draft.sketch;
    BackingSpec backing;
    backing.ppqn = ticks_per_quarter;
    backing.numerator = sketch.metre.numerator;
    backing.denominator = sketch.metre.denominator;
    backing.tempo = sketch.tempo;
    backing.swing_ratio = sketch.feel == Feel::Swing ? 2.0f / 3 : 0.5f;
    backing.style_id = draft.band_style;
    backing.density = draft.band_density;
    backing.seed = draft.seed >> 11;
    for (const SketchChord& chord : sketch.chords) {
        ChordSymbol symbol;
        symbol.quality = chord.quality;
        backing.chords.push_back(
            {chord.start,
             chord.root,
             symbol.family(),
             {},
             fmt::format("{}{}", pitch_name(chord.root, sketch.key), chord_suffix(chord.quality))});
    }
    u32 bar = 0;
    const auto add_section = [&](PlanSectionKind kind, u32 end) {
        backing.sections.push_back({kind, bar, end, {}, 0}); // as dense as the whole
        bar = end;
    };
    // The last bar is kept for the ending: eight bars become 0 to 4, 4 to 7 and 7 to 8, where each
    // end is the start of the next.
    const u32 last = static_cast<u32>(sketch.bar_count()) - 1;
    for (const PhrasePlan& phrase : sketch.phrases)
        add_section(phrase.section == 0 ? PlanSectionKind::A : PlanSectionKind::B, std::min(bar + 4, last));
    add_section(PlanSectionKind::Ending, last + 1);
    backing.drop_outs = silences(draft);
    return backing;
}

std::vector<u8> focus_hits(const PieceRequest& request, std::span<const NoteEvent> notes) {
    std::vector<u8> hits;
    // One note is not enough to count as a hit. Notes of every hand are counted, the
    // accompaniment's too.
    for (const u8 pitch : request.focus_pitches)
        if (std::ranges::count(notes, pitch, &NoteEvent::pitch_midi) >= 2) hits.push_back(pitch);
    return hits;
}

} // namespace

Draft draft_piece(const PieceRequest& request, const Setting& setting, PieceDifficulty aim, u64 seed) {
    using Write = Part (*)(const Sketch&, Dice&);
    constexpr EnumTable<InstrumentKind, Write> instruments{{piano_part, guitar_part, bass_part}};
    Dice dice(seed);
    const f64 bpm = choose_tempo(request, setting, aim, dice);
    Sketch sketch{.request = request,
                  .aim = aim,
                  .style = setting.style,
                  .metre = setting.metre,
                  .feel = setting.feel,
                  .form = setting.form};
    sketch.phrases = plan_phrases(phrase_count(request, setting), setting.style, request, dice);
    if (request.echo) plan_calls(sketch.phrases);
    // Where keys are few, the easiest of them would win nearly always, if all candidates had their own.
    Dice of_request(~request.seed);
    // With first_notes the key draws on the request's seed alone, so candidates for one request
    // share it, and `dice` is left untouched.
    sketch.key = choose_key(request, setting.style, first_notes(request) ? of_request : dice);
    sketch.chords = choose_chords(sketch, dice);
    sketch.tempo = tempo_steps(bpm, sketch);
    Part part = instruments[request.instrument](sketch, dice);

    SongScore score;
    score.instrument = request.instrument;
    score.ppqn = ticks_per_quarter;
    score.notes = events_of(std::move(part.notes));
    // Before set_times, so that the answers are timed, too.
    if (request.echo) let_answer(sketch, score.notes);
    set_times(sketch, score);
    // Reads the sketch, which is moved away in the next step.
    const BandChoice band = choose_band(sketch, dice);
    return {std::move(sketch),
            std::move(score),
            part.unshaped_chords,
            part.has_chords,
            band.style_id,
            band.density,
            seed};
}

void change_tempo(Draft& draft, f64 factor) {
    // Each tempo is limited by itself, so steps near a limit can become level. The rounded result
    // is the base for the next change.
    for (PlanTempo& tempo : draft.sketch.tempo)
        tempo.bpm = within_limits(tempo.bpm * factor, draft.sketch.request, draft.sketch.aim);
    set_times(draft.sketch, draft.score);
}

ComposedPiece finish_piece(Draft draft) {
    const Sketch& sketch = draft.sketch;
    SongScore& score = draft.score;
    score.composer = "Quillomere Composer";
    score.tuning = sketch.request.tuning;
    score.tracks = tracks_of(sketch, score.notes);
    score.measures = score.tempo_map.measures(sketch.end());
    compute_score_difficulty(score);
    if (score.instrument == InstrumentKind::Piano) assign_piano_fingers(score.notes);
    // Both this and backing_of, by way of silences, read the notes, so they have to run before the
    // score is moved out.
    auto hits = focus_hits(sketch.request, score.notes);
    BackingSpec backing = backing_of(draft);
    return {.score = std::move(score),
            .backing = std::move(backing),
            .style = sketch.style,
            .key = sketch.key,
            .focus_hits = std::move(hits),
            .unshaped_chords = draft.unshaped_chords};
}

} // namespace zorv
