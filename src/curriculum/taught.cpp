/*
 * Checks that a lesson or song asks the learner only for skills that the course has taught by
 * then, and that a lesson shows the skills it teaches. The lesson is walked item by item, each
 * item is wrapped with its surroundings in a Moment, and every row of the instrument's table tests
 * that moment. The counts per row are then compared with the place of the teaching lesson, which
 * skills.cpp supplies. Faults are gathered rather than stopping at the first one. Lists of new and
 * reviewed skills are checked for course lessons only, not for songs with a level.
 */
#include "curriculum/taught.hpp"

#include "base/enum_table.hpp"
#include "base/text.hpp"
#include "curriculum/skills.hpp"

#include <algorithm>

namespace zorv {

namespace {

/// A place in a course: everything taught up to it may be asked for.
struct CoursePlace {
    // The order of the fields matters: the comparison goes by unit first and by lesson only within
    // the same unit.
    u32 unit{}, lesson{};
    auto operator<=>(const CoursePlace&) const = default;
};
// Stands in for a lesson number and is meant to be above all real ones, so that a place with it
// takes in its unit to the end.
constexpr u32 whole_unit = 99;

// Takes the digits after the last u and the last l, up to the next underscore. The last one counts
// because the name before may hold the same letter: guitar_u2_l1 gives unit 2, lesson 1. A number
// that cannot be read becomes 0, which puts the place before the whole course.
CoursePlace place_of(std::string_view lesson_id) {
    const auto number_after = [&](char letter) {
        const std::string_view digits = lesson_id.substr(lesson_id.rfind(letter) + 1);
        return read_number<u32>(digits.substr(0, digits.find('_'))).value_or(0);
    };
    return {number_after('u'), number_after('l')};
}

/// One token that the learner plays, and what surrounds it.
struct Moment {
    // These references point into the lesson being walked, so a moment must not be kept longer
    // than the lesson.
    const LessonSrc& lesson;
    const Section& section;
    Metre metre;
    const Item& item;
    u64 start{};              // ticks from the start of the bar
    bool other_hand_sounds{}; // at any time while it lasts
    bool mixes_keys{};        // the lesson has black and white ones

    bool is_note() const { return item.kind == Item::Notes; }
    // Grace notes are left out of all tests of length, so an ornament does not count as an eighth
    // or a sixteenth.
    bool lasts(u64 ticks) const { return is_note() && !item.grace && item.duration == ticks; }
    bool is_shorter_than(u64 ticks) const { return is_note() && !item.grace && item.duration < ticks; }
    // The limit is the length of a triplet eighth, which itself stays out: a sixteenth is a
    // quarter of a beat and below a third, a triplet eighth is exactly a third.
    bool is_sixteenth() const { return is_shorter_than(ticks_per_quarter / 3); }
    // In 6/8 the same length is simply one beat, so only metres counted in quarters qualify.
    bool is_dotted_quarter() const { return metre.denominator == 4 && lasts(ticks_per_quarter * 3 / 2); }
    /// While the other hand plays, a rest only says whose turn it is.
    bool is_lone_rest() const {
        // A rest that fills the whole bar does not count either.
        return item.kind == Item::Rest && item.duration < bar_ticks(metre) && !other_hand_sounds;
    }
    // Looks at the whole section, so once it has any pedal, each item in it counts as asking for
    // the pedal.
    bool has_pedal() const { return std::ranges::any_of(section.pedal, std::identity{}); }
    bool has_mark(std::string_view mark) const {
        return std::ranges::find(item.marks, mark) != item.marks.end();
    }
    /// Swing moves what stands between the beats, and nothing else.
    bool is_swung() const { return lesson.swing != 0.5F && is_shorter_than(ticks_per_quarter); }
    // The key must match as well: MIDI pitch 66 has 66 % 12 = 6 and is the F sharp of G major, but
    // in a lesson in D it does not count here.
    bool plays(int pitch_class, Key key) const {
        return lesson.key == key && std::ranges::any_of(item.pitches, [&](const Pitch& pitch) {
                   return pitch.midi % 12 == pitch_class;
               });
    }
    /// From between two beats over the bar line.
    bool is_pushed() const {
        // In 4/4 an eighth that starts 3.5 quarters into the bar and is tied on qualifies, as 3.5
        // + 0.5 reaches the bar line exactly.
        return item.tie && start % beat_ticks(metre) > 0 && start + item.duration == bar_ticks(metre);
    }
    /// From between two beats over the second. What is tied on inside the bar only rings.
    bool is_syncopated() const {
        // A quarter that starts half a beat late reaches 0.5 + 1 = 1.5 beats and so sounds over
        // the next beat. An eighth from the same spot ends on the beat and does not count, unless
        // it is pushed over the bar line.
        const u64 beat = beat_ticks(metre), offset = start % beat;
        return metre.denominator == 4 && is_note() &&
               ((offset > 0 && offset + item.duration > beat) || is_pushed());
    }
    bool is_chord(std::string_view name) const {
        // Two notes are too few to tell one chord from another.
        if (item.pitches.size() < 3) return false;
        // The names come from the tables in this file and must be ones that parse_chord knows, as
        // its result is used unchecked.
        const ChordSymbol chord = *parse_chord(name);
        u16 heard = 0;
        for (const Pitch& pitch : item.pitches)
            heard |= static_cast<u16>(1 << (pitch.midi + 24 - lesson.capo - chord.root_pc) % 12);
        // Pitches are reduced to steps above the root, so octaves and doubled notes do not matter,
        // but a missing or an extra tone does. The capo is taken off first, which names the shape
        // that the hand grips: D with the capo at 2 is still D. The 24 is two octaves, leaves the
        // remainder as it is and keeps it from going negative. The D chord 50, 57, 62, 66 with
        // root 2 gives steps 0, 7, 0 and 4, a major triad.
        return heard == chord_tone_set(chord.quality);
    }
};

/// A skill that notes can show; `skills.cpp` knows in which lesson it is taught.
struct Taught {
    // The skill is the key for looking up the teaching lesson, the name is what a fault message
    // shows. Rows are counted one by one, so the lesson that teaches a skill with two rows, such
    // as drone, has to show it in both ways.
    std::string_view skill, name;
    bool (*is_asked_by)(const Moment&);
};

using M = const Moment&;
// clang-format off
constexpr Taught piano[] = {
    {"staccato",  "a staccato dot",         [](M m) { return m.has_mark("staccato"); }},
    {"rests",     "a rest",                 [](M m) { return m.is_lone_rest(); }},
    {"whole",     "a whole note",           [](M m) { return m.lasts(ticks_per_whole); }},
    {"three4",    "3/4",                    [](M m) { return m.metre == Metre{3, 4}; }},
    {"ties",      "a tie",                  [](M m) { return m.item.tie; }},
    {"eighth",    "an eighth",              [](M m) { return m.is_shorter_than(ticks_per_quarter); }},
    {"pickup",    "a pickup",               [](M m) { return m.lesson.pickup > 0; }},
    {"drone",     "both hands at once",     [](M m) { return m.is_note() && m.other_hand_sounds; }},
    {"drone",     "two keys in one hand",   [](M m) { return m.item.pitches.size() > 1; }},
    {"acc",       "black and white keys",   [](M m) { return m.is_note() && m.mixes_keys; }},
    {"dotq",      "a dotted quarter",       [](M m) { return m.is_dotted_quarter(); }},
    {"pedal",     "the pedal",              [](M m) { return m.has_pedal(); }},
    {"keyG",      "F sharp in G",           [](M m) { return m.plays(6, Key{1, false}); }},
    {"sync",      "a syncopation",          [](M m) { return m.is_syncopated(); }},
    {"keyF",      "B flat in F",            [](M m) { return m.plays(10, Key{-1, false}); }},
    {"six8",      "6/8",                    [](M m) { return m.metre == Metre{6, 8}; }},
    {"siciliano", "a sixteenth in 6/8",     [](M m) { return m.is_sixteenth() && m.metre.denominator == 8; }},
    {"hairpin",   "a hairpin",              [](M m) { return m.item.kind == Item::Hairpin; }},
    {"swing",     "swing",                  [](M m) { return m.is_swung(); }},
    {"triplet",   "a triplet",              [](M m) { return m.lasts(ticks_per_quarter / 3); }},
    {"sixteen",   "a sixteenth",            [](M m) { return m.is_sixteenth() && m.metre.denominator == 4; }},
};
// D minor and the small F are taught string by string, which a tune on the same notes would be, too.
constexpr Taught guitar[] = {
    {"eighth",    "an eighth",              [](M m) { return m.is_shorter_than(ticks_per_quarter); }},
    {"strumd",    "a chord",                [](M m) { return m.item.pitches.size() > 1; }},
    {"d",         "D",                      [](M m) { return m.is_chord("D"); }},
    {"a",         "A",                      [](M m) { return m.is_chord("A"); }},
    {"strumdu",   "an up stroke",           [](M m) { return m.item.strum == design::StrumDirection::Up; }},
    {"e",         "E",                      [](M m) { return m.is_chord("E"); }},
    {"g",         "G",                      [](M m) { return m.is_chord("G"); }},
    {"am",        "A minor",                [](M m) { return m.is_chord("Am"); }},
    {"c",         "C",                      [](M m) { return m.is_chord("C"); }},
    {"strumsync", "a syncopation",          [](M m) { return m.is_syncopated(); }},
    {"three4",    "3/4",                    [](M m) { return m.metre == Metre{3, 4}; }},
    {"pm",        "a muted note",           [](M m) { return m.has_mark("pm"); }},
    {"swing",     "swing",                  [](M m) { return m.is_swung(); }},
    {"bend",      "a bend",                 [](M m) { return m.has_mark("bu1") || m.has_mark("bu2"); }},
    {"vib",       "vibrato",                [](M m) { return m.has_mark("vib"); }},
    {"hop",       "a hammer-on or pull-off", [](M m) { return m.has_mark("ho") || m.has_mark("po"); }},
    {"slide",     "a slide",                [](M m) { return m.has_mark("sl"); }},
    {"six8",      "6/8",                    [](M m) { return m.metre == Metre{6, 8}; }},
    {"capo",      "a capo",                 [](M m) { return m.lesson.capo > 0; }},
    {"sixteen",   "a sixteenth",            [](M m) { return m.is_sixteenth(); }},
    {"scratch",   "a scratch",              [](M m) { return m.has_mark("x"); }},
    {"harm",      "a harmonic",             [](M m) { return m.has_mark("harm"); }},
};
// In the fret row the test for a note must come first, because the first pitch is read right after
// it. Skill names differ between instruments: swing is looked up as shuffle here, and 3/4 as
// waltz.
constexpr Taught bass[] = {
    {"stop",      "a silence to keep",      [](M m) { return m.item.kind == Item::Stop; }},
    {"fret",      "a fretted note",         [](M m) { return m.is_note() && m.item.pitches[0].fret != 0; }},
    {"eighth",    "an eighth",              [](M m) { return m.is_shorter_than(ticks_per_quarter); }},
    {"andbeat",   "a dotted quarter",       [](M m) { return m.is_dotted_quarter(); }},
    {"waltz",     "3/4",                    [](M m) { return m.metre == Metre{3, 4}; }},
    {"push",      "a note pushed over the bar line", [](M m) { return m.is_pushed(); }},
    {"shuffle",   "swing",                  [](M m) { return m.is_swung(); }},
};

/// The course unit whose skills a song of level 1 to 5 may ask for.
constexpr EnumTable<InstrumentKind, std::array<u32, 5>> song_units{{
    {3, 6, 12, 18, 24},
    {1, 5,  9, 13, 18},
    {1, 3,  6, 10, 14},
}};
// clang-format on

std::span<const Taught> taught_in(InstrumentKind instrument) {
    switch (instrument) {
    case InstrumentKind::Guitar: return guitar;
    case InstrumentKind::Bass: return bass;
    default: return piano;
    }
}

// Bit n of the mask, counted from the right, stands for pitch class n, with C as 0. Bits 1, 3, 6,
// 8 and 10 are set: 61 % 12 = 1 is black, 60 % 12 = 0 is white.
bool is_black(u8 pitch) { return 0b010101001010 >> pitch % 12 & 1; }

// Items follow each other without gaps, so adding up their durations gives each one's start. A
// note that ends just where the span begins, or begins where it ends, does not overlap it.
bool sounds_during(const Bar& bar, u64 start, u64 end) {
    for (u64 tick = 0; const Item& item : bar.items) {
        const u64 from = tick;
        tick += item.duration;
        if (item.kind == Item::Notes && from < end && start < tick) return true;
    }
    return false;
}

// In an echo section the learner plays back what the call or the rival plays, so those voices
// count as well.
bool is_asked_for(const Section& section, std::string_view voice) {
    return is_player_voice(voice) || (section.echo && (voice == "call" || voice == "rival"));
}

/// Calls `visit(moment, line, place)` for everything that the learner plays, or answers.
template <class Visit> void each_moment(const LessonSrc& lesson, Visit visit) {
    // Two passes are needed: whether the lesson mixes black and white keys is known only after all
    // its bars have been seen, yet the very first moment must already carry the answer.
    bool has_black = false, has_white = false;
    const auto each_bar = [&](auto&& see) {
        for (const auto& set : lesson.sets)
            for (const Section& section : set)
                for (const auto& [name, bars] : section.voices)
                    if (is_asked_for(section, name))
                        for (std::size_t i = 0; i < bars.size(); ++i) see(section, name, i, bars[i]);
    };
    each_bar([&](const Section&, std::string_view, std::size_t, const Bar& bar) {
        for (const Item& item : bar.items)
            for (const Pitch& pitch : item.pitches) (is_black(pitch.midi) ? has_black : has_white) = true;
    });
    each_bar([&](const Section& section, std::string_view name, std::size_t i, const Bar& bar) {
        const std::string where = fmt::format("section [{}] {} bar {}", section.name, name, i + 1);
        // Voices that start with rh are held against lh, and all others against rh. Where the
        // section has no such voice, the other hand counts as silent. Where it has one, both must
        // have the same number of bars, as they share the bar index below.
        const auto other = section.voices.find(name.starts_with("rh") ? "lh" : "rh");
        for (u64 tick = 0; const Item& item : bar.items) {
            const u64 end = tick + item.duration;
            const bool both = other != section.voices.end() && sounds_during(other->second[i], tick, end);
            visit(Moment{lesson, section, section.metre.value_or(lesson.metre), item, tick, both,
                         has_black && has_white},
                  bar.line, where);
            tick = end;
        }
    });
}

/// Up to where a piece may ask for this skill.
CoursePlace reach_of(const UnitSrc& unit, const LessonSrc& lesson, const Taught& taught) {
    // A lesson without a level reaches just as far as its own place. A song has no place in the
    // course, so its level picks a unit from the table, and all of that unit is allowed: level 2
    // in a row 3, 6, 12, 18, 24 reaches unit 6, lesson 99. The level must be 1 to 5 to stay inside
    // the row.
    const auto level = read_number<std::size_t>(lesson.field("level"));
    if (!level) return place_of(lesson.id);
    CoursePlace place{song_units[unit.instrument][*level - 1], whole_unit};
    // Many tunes that everybody knows have a single dotted quarter: the ear plays it before the eye reads it.
    if (taught.skill == "dotq" && *level == 2) ++place.unit;
    return place;
}

} // namespace

std::vector<ContentFault> check_taught(const UnitSrc& unit, const LessonSrc& lesson) {
    const std::span<const Taught> rows = taught_in(unit.instrument);
    struct Asked {
        std::size_t line{}, times{};
        std::string where;
    };
    std::vector<Asked> asked(rows.size());
    // The first hit stores line and place and sets the count to 1; later hits only raise the
    // count. A message thus points to the first spot and tells how often the skill is asked for.
    each_moment(lesson, [&](const Moment& moment, std::size_t line, const std::string& where) {
        for (std::size_t i = 0; i < rows.size(); ++i)
            if (rows[i].is_asked_by(moment) && asked[i].times++ == 0) asked[i] = {line, 1, where};
    });

    std::vector<ContentFault> faults;
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const std::string_view teacher = lesson_that_teaches(unit.instrument, rows[i].skill);
        // Strictly less, so a lesson may ask for what it teaches itself. A lesson at unit 2,
        // lesson 1 that needs a skill from unit 4, lesson 1 is at fault. A skill without a teacher
        // has place 0, 0 and is never reported here.
        if (asked[i].times > 0 && reach_of(unit, lesson, rows[i]) < place_of(teacher))
            faults.push_back({asked[i].line, fmt::format("{}: {} comes only in {} ({} times)", asked[i].where,
                                                         rows[i].name, teacher, asked[i].times)});
        // The converse: the teaching lesson must ask for the skill at least once, in a voice that
        // the learner plays or answers.
        if (asked[i].times == 0 && lesson.id == teacher)
            faults.push_back(
                {lesson.line,
                 fmt::format(
                     "teaches {} and never asks for it: src/curriculum/skills.cpp says which lesson does",
                     rows[i].name)});
    }
    if (lesson.fields.contains("level")) return faults;
    // Skills that no table row can detect are checked here too, as this goes by the names that the
    // lesson lists and not by its notes.
    for (const std::string& skill : lesson.skills_new) {
        const std::string_view teacher = lesson_that_teaches(unit.instrument, skill);
        if (teacher.empty())
            faults.push_back({lesson.line, fmt::format("'new {}': no such skill, src/curriculum/skills.cpp "
                                                       "has a row for each and its lesson",
                                                       skill)});
        else if (teacher != lesson.id)
            faults.push_back({lesson.line, fmt::format("'new {}': {} teaches it", skill, teacher)});
    }
    for (const std::string& skill : lesson.skills_review) {
        const std::string_view teacher = lesson_that_teaches(unit.instrument, skill);
        // The empty case is tested first, since its place of 0, 0 would otherwise pass as early.
        // Equal places are refused as well: a lesson cannot review what is new in it.
        if (teacher.empty() || place_of(teacher) >= place_of(lesson.id))
            faults.push_back({lesson.line, fmt::format("reviews {}, which {}", skill,
                                                       teacher.empty() ? "no lesson of this course teaches"
                                                                       : "comes later")});
    }
    return faults;
}

} // namespace zorv
