/*
 * Makes a bass part out of a finished song. bass_part takes the song's first variant, swaps a band
 * style without drums for one that has them, and lets a BassLine go through the bars: each bar
 * gets a figure, each chord within it a slot, and each slot its notes. The Neck turns pitch
 * classes into keys and remembers where the hand is, so slots have to be written in order. arrange
 * then puts these notes in front of the song's other tracks, and bass_part rewrites the entry to
 * match.
 */
#include "curriculum/bass_parts.hpp"

#include "core/difficulty.hpp"
#include "core/finish.hpp"
#include "curriculum/notation.hpp"

#include <algorithm>

namespace zorv {

namespace {

// clang-format off
/// One player's whole music already, or a tune that is there with a band too.
constexpr std::string_view without_part[] = {
    "s8_g_lagrima", "s8_g_bourree", "s8_g_brenloc_7", "s8_p_fur_elise", "s8_p_alla_turca", "s8_g_greensleeves", "s8_p_ode",
};

/// A bass player needs a drummer: the nearest style that has one.
constexpr std::pair<std::string_view, std::string_view> with_drums[] = {
    {"lamplight", "nightwood"},     {"river", "waltzbrush"},  {"musicbox", "framedrum"}, {"continuo", "waltzbrush"},
    {"hymnband", "gospel"},         {"harmonicapair", "waltzbrush"}, {"candle", "folkpop"}, {"celloline", "slowsoul"},
    {"quartet", "quartetpop"},      {"mountain", "villain"},  {"brasschoir", "brassmarch"}, {"celticset", "pipesanddrums"},
};

// The order counts: figure_cues is indexed by it, and fill() compares with `<= Fifths`.
enum Figure { Long, Halves, Fifths, Pulse, Groove, Octaves, Walk, Bossa };

constexpr std::string_view figure_cues[] = {
    "Long notes. Let each one fill its space.",
    "Twice as often. Same calm hand.",
    "Root, then fifth. Lean from one to the other.",
    "Steady steps with the drums.",
    "Short groove. Leave the hole open.",
    "Low, then high. Same letter, two sizes.",
    "Walk. Every bar leads to the next one.",
    "Long, short-long. Lie back.",
};

// Indexes the keys that fill() works out, which stand in this order.
enum Degree { Root, Third, Fifth, Octave };

/// Places and lengths in half beats.
struct Pluck { u8 at, length; Degree degree; };
struct Pattern { Figure figure; u8 beats; std::vector<Pluck> plucks; };
// `beats` is the length of a chord within its bar, not the metre. What is missing here, such as
// Pulse or a Bossa in three, fill() plays beat by beat. The Groove in four leaves half beats 4 and
// 5 empty, and fill() marks that hole as a rest, so the two have to change together.
const Pattern patterns[] = {
    {Halves,  4, {{0, 4, Root}, {4, 4, Root}}},
    {Halves,  3, {{0, 4, Root}, {4, 2, Root}}},
    {Fifths,  4, {{0, 4, Root}, {4, 4, Fifth}}},
    {Fifths,  3, {{0, 4, Root}, {4, 2, Fifth}}},
    {Groove,  4, {{0, 3, Root}, {3, 1, Root}, {6, 2, Fifth}}},
    {Octaves, 4, {{0, 2, Root}, {2, 1, Octave}, {3, 1, Root}, {4, 2, Root}, {6, 2, Octave}}},
    {Bossa,   4, {{0, 3, Root}, {3, 1, Fifth}, {4, 3, Fifth}, {7, 1, Root}}},
    {Walk,    4, {{0, 2, Root}, {2, 2, Third}, {4, 2, Fifth}, {6, 2, Third}}},
    {Walk,    3, {{0, 2, Root}, {2, 2, Third}, {4, 2, Fifth}}},
    {Groove,  3, {{0, 2, Root}, {2, 2, Third}, {4, 2, Fifth}}},
    {Octaves, 3, {{0, 2, Root}, {2, 2, Third}, {4, 2, Fifth}}},
};

struct Advice { std::string_view title, blurb, tip; };
// One entry for each level from 1 to 4; a lower level reads the first, a higher one the last.
constexpr Advice advice_by_level[] = {
    {"Fill the whole space",
     "The band plays the song. You hold up the floor with long, deep notes.",
     "Pluck once, then do nothing, with confidence. Each note keeps sounding until the next one is due."},
    {"Know your two notes",
     "The band plays the song. You step from root to fifth below it.",
     "Find the chord's root first. The fifth is one string thinner and two frets up, or the same fret on the thicker string."},
    {"The rest is written",
     "The band plays the song. You give it a groove with holes in the right places.",
     "Touch the string to end a note. The drums answer in the hole."},
    {"Think one chord ahead",
     "The band plays the song. You walk it from chord to chord.",
     "The last note of a bar belongs to the next chord. Look for it while you play the bar."},
};
// clang-format on

const Advice& advice(u8 level) { return advice_by_level[std::clamp<int>(level, 1, 4) - 1]; }

// The first test that fits decides. Swing is asked for only after level 2 is dealt with, so it
// changes nothing for beginners; at level 3 it turns Groove into Fifths and, in the chorus,
// Octaves into Walk.
Figure choose_figure(u8 level, std::string_view style, bool chorus, bool swing) {
    if (level >= 4 && (style.starts_with("bossa") || style == "habanera")) return Bossa;
    if (level < 2) return chorus ? Halves : Long;
    if (level == 2) return chorus ? Pulse : Fifths;
    if (swing) return chorus ? Walk : Fifths;
    if (level == 3) return chorus ? Octaves : Groove;
    return chorus ? Walk : Octaves;
}

// Each name returned here must be one that tone_program knows, because bass_part uses its answer
// unchecked.
std::string_view tone_for(std::string_view genre) {
    if (genre == "Rock & Modern") return "pick";
    if (genre == "Jazz & Bossa" || genre == "Blues & Ragtime" || genre == "Classical") return "upright";
    return genre == "Cinematic & Modern" ? "fretless" : "finger";
}

// In standard tuning 28 is the open E string and 50 the seventh fret of the G string, the farthest
// that the highest levels reach.
constexpr int lowest_key = 28, highest_key = 50;

/// Chooses places on the neck. The hand stays near the nut at low levels.
class Neck {
public:
    explicit Neck(u8 level) : top_(level < 3 ? 3 : level == 3 ? 5 : 7) {}

    std::optional<StringPosition> place(int key) const {
        // Nothing if the key is out of reach at this level. The searches below use that as their
        // test, and arrange() then leaves string and fret empty.
        return lowest_position(default_tuning(InstrumentKind::Bass), static_cast<u8>(key), top_);
    }

    /// The root of the next chord. From here on it is where the hand is.
    int move_to(int pitch_class) { return last_ = near(pitch_class); }

    /// The nearest key of this pitch class, low rather than high.
    int near(int pitch_class) const {
        constexpr int home = 33;
        int best = 0, least = std::numeric_limits<int>::max();
        for (int key = lowest_key; key <= highest_key; ++key) {
            // The way from the last root counts double, the way from home once. From 36, pitch
            // class 6 lies six keys off at both 30 and 42; 30 costs 12 + 3 = 15 and 42 costs 12 +
            // 9 = 21, so 30 wins. On a tie the lower key stays, as it was met first.
            const int cost = 2 * std::abs(key - last_) + std::abs(key - home);
            if (key % 12 != pitch_class % 12 || !place(key) || cost >= least) continue;
            best = key;
            least = cost;
        }
        // No key of this class may be in reach: in standard tuning with three frets, pitch class 1
        // has only 37 and 49, both too high up their strings. It then gets its lowest key from 28
        // up, here 28 + 9 = 37.
        return best != 0 ? best : lowest_key + (pitch_class + 8) % 12;
    }

    /// The next key of this pitch class above `from`, or below it where the neck ends.
    int above(int from, int pitch_class) const {
        // Goes up by 1 to 12 keys and never by 0, so the root's own class gives the octave. From
        // 33, class 4 is (4 + 11 - 9) % 12 + 1 = 7 keys up, at 40.
        const int up = from + (pitch_class % 12 + 11 - from % 12) % 12 + 1;
        // An octave out of reach comes back down to `from` itself, so the root is played again.
        return place(up) ? up : up >= lowest_key + 12 ? up - 12 : from;
    }

    /// One step beside the next root, in the octave where it will be played, from the side the line is on.
    int approach(int from, int next) const {
        // near() still starts from the present root, as move_to() will for the next slot, so both
        // find the same key. This holds only while approach() leaves last_ alone.
        const int target = near(next);
        const int side = from > target ? 1 : -1;
        // A line that already stands beside the target takes the other side rather than repeat its
        // note: from 37 towards 38, the answer is 39.
        for (const int key : {target + side, target - side})
            if (key != from && place(key)) return key;
        return from;
    }

private:
    u8 top_;
    int last_ = 33;
};

struct BassNote {
    u64 tick{}, duration{};
    int key{};
};

/// One chord within one bar.
struct Slot {
    u64 tick{}, length{};
    // Pitch classes, counted up from the chord's root and so possibly above 11; Neck reduces them.
    // `root` is the bass that sounds, which under a slash chord is not the chord's root.
    int root{}, third{}, fifth{};
    std::optional<int> next; // the root of the chord that follows at once
};

// Call write() once, then read the public members. The score and the plan are held by reference
// and have to outlive the line; both need content, a measure in the one and a chord in the other.
class BassLine {
public:
    BassLine(const SongScore& score, const BackingSpec& plan, u8 level)
        : neck(level), score_(score), plan_(plan), level_(level) {}

    void write() {
        for (std::size_t i = 0; i < score_.measures.size(); ++i) write_bar(i);
        hold_the_end();
    }

    Neck neck;
    std::vector<BassNote> notes;
    std::vector<design::Stop> rests;
    std::vector<design::Cue> cues;

private:
    u64 bar_length(const MeasureMarker& bar) const {
        // Multiplies before it divides, to lose nothing: 6/8 at 480 ticks is 480 * 4 * 6 / 8 =
        // 1440.
        return score_.ppqn * 4U * bar.numerator / bar.denominator;
    }

    void write_bar(std::size_t index) {
        const MeasureMarker& bar = score_.measures[index];
        const u64 start = bar.start_tick, end = start + bar_length(bar);
        const auto section = std::ranges::find_if(
            plan_.sections, [&](const PlanSection& s) { return s.start_bar <= index && index < s.end_bar; });
        const bool in_section = section != plan_.sections.end();

        const bool swing = plan_.swing_ratio > 0.55F;
        const bool chorus = in_section && section->kind == PlanSectionKind::B;
        const std::size_t left = score_.measures.size() - index;
        // The last bar is held, and so is the one before it if no new chord comes after its start.
        const bool ends = left == 1 || (left == 2 && start >= plan_.chords.back().tick);
        const Figure figure = ends ? Long : choose_figure(level_, plan_.style_id, chorus, swing);
        // A cue appears only where a section starts and only if its words differ from the last
        // one, so two sections with the same figure share it.
        if (in_section && section->start_bar == index &&
            (cues.empty() || cues.back().text != figure_cues[figure]))
            cues.push_back({static_cast<u32>(index), std::string(figure_cues[figure]), {}});

        // 6/8 is felt in two.
        const bool compound = bar.denominator == 8 && bar.numerator % 3 == 0;
        // At 480 ticks a beat in 6/8 is 240 * 3 = 720, which makes two beats to the bar.
        const u64 beat = score_.ppqn * 4U / bar.denominator * (compound ? 3 : 1);
        // Each slot ends at the next chord or the bar line, both later than `tick`, so the loop
        // always moves on.
        for (u64 tick = start; tick < end;) {
            const Slot slot = slot_at(tick, end);
            fill(slot, figure, beat);
            tick += slot.length;
        }
    }

    Slot slot_at(u64 tick, u64 bar_end) const {
        // Needs chords sorted by tick. The one before the first later chord is sounding; ahead of
        // the first chord, that one is used already.
        const auto after = std::ranges::upper_bound(plan_.chords, tick, {}, &PlanChord::tick);
        const PlanChord& now = after == plan_.chords.begin() ? *after : *(after - 1);
        const u64 end = after == plan_.chords.end() ? bar_end : std::min(after->tick, bar_end);
        const bool diminished =
            now.quality == PlanQuality::Diminished || now.quality == PlanQuality::HalfDiminished7;
        const bool minor =
            diminished || now.quality == PlanQuality::Minor || now.quality == PlanQuality::Minor7;

        // For C over G the root is 7 and the third 4, still counted from C; the fifth of 7 is then
        // replaced by 0, the C.
        Slot slot{tick,
                  end - tick,
                  now.sounding_bass(),
                  now.root_pc + (minor ? 3 : 4),
                  now.root_pc + (diminished ? 6 : 7),
                  {}};
        // Below a slash chord the bass alternates with the chord's root.
        if (now.sounding_bass() != now.root_pc) slot.fifth = now.root_pc;
        // Stays empty when the same chord goes on over the bar line, so that no note leads away
        // from it.
        if (after != plan_.chords.end() && after->tick == end) slot.next = after->sounding_bass();
        return slot;
    }

    void fill(const Slot& slot, Figure figure, u64 beat) {
        // Moves the hand first, because the other keys and the approach to the next chord are
        // measured from here.
        const int root = neck.move_to(slot.root);
        const int keys[] = {root, neck.above(root, slot.third), neck.above(root, slot.fifth),
                            neck.above(root, slot.root)};
        const u64 beats = slot.length / beat;
        // One held note where a figure has no room: a single beat, or a length that is not whole
        // beats, such as 1200 ticks at 480 a beat. At level 1 two beats are held as well, so a 6/8
        // bar is one note even in the chorus.
        if (beats <= 1 || slot.length % beat != 0 || figure == Long ||
            (level_ < 2 && beats == 2 && figure <= Fifths)) {
            notes.push_back({slot.tick, slot.length, root});
            return;
        }
        const auto pattern = std::ranges::find_if(
            patterns, [&](const Pattern& p) { return p.figure == figure && p.beats == beats; });
        if (pattern != std::end(patterns)) {
            // Half beats become ticks, multiplied before halved: place 3 at 480 a beat is 3 * 480
            // / 2 = 720.
            for (const auto& [at, length, degree] : pattern->plucks)
                notes.push_back({slot.tick + at * beat / 2, length * beat / 2, keys[degree]});
            if (figure == Groove && beats == 4) rests.push_back({slot.tick + 2 * beat, beat});
        } else {
            // Pulse repeats the root. Any other figure without a pattern for this length
            // alternates root and fifth, so five beats start and end on the root.
            for (u64 i = 0; i < beats; ++i)
                notes.push_back(
                    {slot.tick + i * beat, beat, keys[figure == Pulse || i % 2 == 0 ? Root : Fifth]});
        }
        // The last note gives up its own key to lead into the next chord, but keeps its place and
        // length. Fifths and Bossa never do this, nor does a slot of fewer than three beats.
        const bool leads =
            figure == Walk || (level_ >= 3 && (figure == Pulse || figure == Groove || figure == Octaves));
        if (leads && beats >= 3 && slot.next) notes.back().key = neck.approach(notes.back().key, *slot.next);
    }

    void hold_the_end() {
        const MeasureMarker& last = score_.measures.back();
        const u64 tail = last.start_tick;
        // The last bar may hold several chords and so several notes. They all make way for one
        // note on the bass of the plan's last chord.
        std::erase_if(notes, [&](const BassNote& note) { return note.tick >= tail; });
        std::erase_if(rests, [&](const design::Stop& rest) { return rest.tick >= tail; });
        notes.push_back({tail, bar_length(last), neck.near(plan_.chords.back().sounding_bass())});
    }

    const SongScore& score_;
    const BackingSpec& plan_;
    u8 level_;
};

/// The song with the bass in front. The piano's left hand goes, because the bass plays there now.
SongScore arrange(const SongScore& song, const BassLine& line, u8 program) {
    constexpr u8 player_channel = 0, lead_channel = 2;
    // The copy keeps the measures and the tempo map; tracks, controls and notes are built anew
    // below.
    SongScore score = song;
    score.instrument = InstrumentKind::Bass;
    score.tuning = default_tuning(InstrumentKind::Bass);
    score.tracks = {{0, std::string(label(InstrumentKind::Bass)), player_channel, program, false,
                     Hand::Unassigned, line.notes.size()}};
    score.controls = {ProgramChange{0, 0, player_channel, program}};
    score.notes.clear();
    for (const auto& [tick, duration, key] : line.notes) {
        NoteEvent& note = score.notes.emplace_back();
        note.pitch_midi = static_cast<u8>(key);
        note.start_tick = tick;
        note.duration_ticks = duration;
        note.velocity = 88;
        if (const auto place = line.neck.place(key)) {
            note.string_num = place->string_num;
            note.fret = place->fret;
            // Up to fret 4 each finger has its own fret. Beyond it the hand moves up by three, so
            // frets 5, 6 and 7 take fingers 2, 3 and 4. An open string needs none.
            if (place->fret > 0) note.finger = place->fret <= 4 ? place->fret : place->fret - 3;
        }
    }

    for (const TrackInfo& old : song.tracks) {
        if (old.default_hand == Hand::Left) continue;
        // Whatever was the player's and is not the left hand becomes the lead, and all lead tracks
        // share one channel, clear of the bass on 0.
        const bool lead = old.default_hand != Hand::Accompaniment && !old.is_percussion;
        TrackInfo& track = score.tracks.emplace_back(old);
        // Tracks are numbered afresh, since the bass takes index 0 and left hands are gone; the
        // copied notes have to follow.
        track.index = score.tracks.size() - 1;
        track.default_hand = Hand::Accompaniment;
        if (lead) {
            track.channel = lead_channel;
            track.name = label(song.instrument);
        }
        for (const NoteEvent& old_note : song.notes) {
            if (old_note.track_idx != old.index) continue;
            // The band plays this note now, so the fingering and the place on the old instrument
            // are dropped.
            NoteEvent& note = score.notes.emplace_back(old_note);
            note.track_idx = track.index;
            note.channel = track.channel;
            note.hand = Hand::Accompaniment;
            note.finger = note.string_num = note.fret = std::nullopt;
        }
        // Controls belong to a channel and not to a track, so they are found by the old channel
        // and moved to the new one.
        for (const ControlEvent& old_control : song.controls)
            if (old_control.channel() == old.channel) {
                ControlEvent& control = score.controls.emplace_back(old_control);
                std::visit([&](auto& event) { event.channel = track.channel; }, control);
            }
    }
    number_and_time(score);
    // The last note is held to the end of its bar, often longer than the song's own.
    score.duration_ms = score.tempo_map.tick_to_ms(score_end(score, ScoreEnd::LastNote));
    // Without this the part would keep the song's own difficulty, which came along with the copy;
    // bass_part reads it for the entry.
    compute_score_difficulty(score);
    return score;
}

std::string bass_id(std::string_view song_id) {
    // "s8_g_lagrima" becomes "s8_b_lagrima"; an id without either prefix is kept whole behind the
    // new one.
    for (const std::string_view prefix : {"s8_g_", "s8_p_"})
        while (song_id.starts_with(prefix)) song_id.remove_prefix(prefix.size());
    return fmt::format("s8_b_{}", song_id);
}

} // namespace

std::span<const std::pair<std::string_view, std::string_view>> bands_with_drums() { return with_drums; }

std::optional<Song> bass_part(const Song& song) {
    const SongEntry& old = song.entry;
    const bool excluded = std::ranges::find(without_part, old.base.id) != std::end(without_part);
    if (excluded || old.version_of || old.design.variants.empty()) return {};
    // BassLine reads the last measure and the last chord without asking whether there is one.
    if (song.score.measures.empty() || old.design.variants.front().backing.chords.empty()) return {};

    SongEntry entry = old;
    // Taken out of the copy, so the song itself keeps its variant. `plan` refers into `set`, and
    // the line refers to `plan`.
    design::Variant set = std::move(entry.design.variants.front());
    BackingSpec& plan = set.backing;
    const auto drums =
        std::ranges::find(with_drums, plan.style_id, &std::pair<std::string_view, std::string_view>::first);
    // Has to come before the line is written, because the style helps to choose the figures.
    if (drums != std::end(with_drums)) plan.style_id = drums->second;
    plan.drop_outs.clear();
    plan.density = std::max<u8>(plan.density, 2);
    for (PlanSection& section : plan.sections) section.density = std::max<u8>(section.density, 2);

    const u8 level = std::min<u8>(entry.level, 5);
    BassLine line(song.score, plan, level);
    line.write();
    const std::string_view tone = tone_for(entry.base.genre);
    const u8 program = *tone_program(tone);
    Song part{{}, arrange(song.score, line, program)};

    // Only now may the line be emptied, as arrange() needed it whole. The other lists came with
    // the song, not with this line, and are cleared.
    set.cues = std::move(line.cues);
    set.stops = std::move(line.rests);
    set.echoes.clear();
    set.free_regions.clear();
    set.strums.clear();
    set.marks.clear();

    entry.base.instrument = InstrumentKind::Bass;
    // Known only after arrange() has rated the finished score.
    entry.base.difficulty_tier = part.score.difficulty.tier;
    entry.base.difficulty_mu = part.score.difficulty.rating_mu;
    entry.base.tags.push_back("bass part");
    entry.replaces.clear();
    entry.blurb = advice(level).blurb;
    entry.tip_title = advice(level).title;
    entry.tip_body = advice(level).tip;

    LessonDesign& design = entry.design;
    design.tone = tone;
    design.tone_program = program;
    design.arrangement = "The band plays the whole song. The bass changes its figure with each section and "
                         "holds the last note.";
    design.success = {SuccessMetric::Notes, 80, {}, "80% of the notes."};
    design.story.clear();
    design.pickup_beats = design.capo = 0;
    // What is left here is the emptied first variant and any others of the song; only the bass set
    // remains.
    design.variants.clear();
    design.variants.push_back(std::move(set));
    set_song_id(bass_id(old.base.id), entry);
    part.entry = std::move(entry);
    return part;
}

std::vector<Song> with_bass_parts(std::vector<Song> songs) {
    // Counted beforehand, because the loop adds to the same list and would otherwise go on to the
    // new parts. They follow the songs, in the songs' order.
    const std::size_t count = songs.size();
    for (std::size_t i = 0; i < count; ++i)
        if (auto part = bass_part(songs[i])) songs.push_back(std::move(*part));
    return songs;
}

} // namespace zorv
