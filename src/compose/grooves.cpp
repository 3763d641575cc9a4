/*
 * Turns a written stock of one-bar bass patterns into timed notes and draws from it bars that suit
 * one learner. The tables are read into books once. The GrooveBook constructor takes one book by
 * feel, metre, skills and style, drops the rhythms the learner does not know, replaces untaught
 * notes and gives each groove three weights, which stay fixed from then on. A draw scales one of
 * these weights by how the groove shares the bar with the tune. A constant extra weight stands for
 * improvising, which borrows the notes of a book groove and takes their timing from RhythmMaker.
 */
#include "compose/grooves.hpp"

#include "compose/rhythm.hpp"

#include <algorithm>
#include <bit>
#include <cmath>

namespace zorv {

namespace {

using enum Skill;

// A sign for each eighth, or for each sixteenth where there are twice as many: a note, "-" goes on, "." is
// silent.
constexpr std::string_view folk[] = {
    "R-------",         "R-----R-",         "R-----5-",         "R---R-..",         "R---5-..",
    "R-R-R-..",         "R-5-R-..",         "R-R-5-..",         "R-..R-..",         "R-..5-..",
    "R-..R-R-",         "R-..R-5-",         "R---R---",         "R---5---",         "R---R-R-",
    "R---R-5-",         "R---5-R-",         "R-R-R---",         "R-R-5---",         "R-5-R---",
    "R-R-R-R-",         "R-R-R-5-",         "R-5-R-5-",         "R-R-5-5-",         "R-5-5-R-",
    "R---5-a-",         "R-R-5-a-",         "R-5-3-a-",         "R-3-5-3-",         "R-3-5-a-",
    "R-RRR---",         "R---RRR-",         "R-R-RRR-",         "R-RRR-R-",         "R-RRR-RR",
    "R-R-5-35",         "R-RR5-5-",         "R-5-R-5a",         "R-RR5-55",         "R-355-3-",
    "R-355-3a",         "RR5-RR5-",         "R-RR5-5a",         "R35-R35-",         "RR55RR5a",
    "R-R35-53",         "R-355-5a",         "RRR-555a",         "RR33555a",         "R35853-a",
    "R-358-5a",         "RRRR555a",         "R3R5R3Ra",         "R355R35a",         "R353R35a",
    "R35835Ra",         "R535R53a",         "R5R5353a",         "R--R5--5R--R5-3-", "R-RR5-55R-RR5-3a",
    "R--R5---R--R3-5-", "R---5-55R---5-3-", "R-RR5-5-3-R-5-a-", "R-355-3-R-355-a-", "R-5-8-5-",
    "R-R-5-8-",         "R-RR5-R-",         "R-5-RR5-",         "R---..R-",         "R---..5-",
    "R-----..",         "R-R-..R-",         "R-R-..5-",         "R-RRR-5-R-3-5-a-", "R--R5-3-R--R5-3a",
    "R-5-R-RR5-3-R-a-", "R-RR3-5-R-RR5-a-", "R-R5R-35R-R5R-3a", "RR-5R-35RR-5R-5a", "R-55R-33R-55-35a",
    "R-RRR-a-",         "RRR-R-a-",         "R---RRa-",         "R-..R-a-",
};
// Six signs fill 1440 ticks, so each is an eighth of 240 and the two beats begin at the first and
// fourth signs. is_known passes all of these unchecked, so a line added here reaches every learner
// with a compound feel.
constexpr std::string_view jigs[] = {
    "R--R--", "R--5--", "R--R-R", "R--5-R", "R-RR--", "R-R5--", "R--5-a",
    "R-R5-5", "R-5R-5", "R-R5-a", "R-35-a", "R-35-3", "RR55-a", "R-55Ra",
    "RRR555", "R3535a", "R35853", "R3585a", "RR5RR5", "R35R3a", "R55R5a",
};
// Six signs are eighths and twelve are sixteenths, both over 1440 ticks. No book in quarters
// stands in for this one, so lines such as "R---R-" have to stay: without them a learner who lacks
// Eighths would be left with no groove at all.
constexpr std::string_view waltzes[] = {
    "R---..",       "R-..R-",       "R-..5-",       "R-R-..",       "R-5-..",       "R-----",
    "R---R-",       "R---5-",       "R-R---",       "R-5---",       "R-R-R-",       "R-5-5-",
    "R-R-5-",       "R---a-",       "R-3-5-",       "R-5-a-",       "R-5-8-",       "R-3-a-",
    "R-RRR-",       "RRR-R-",       "R-R-RR",       "R-RR5-",       "R-355-",       "R-5-5a",
    "R-5-35",       "RR5-5-",       "R-3535",       "R35-5a",       "R3553-",       "RRR55a",
    "RR3355",       "R35535",       "R3585a",       "R535Ra",       "R3R5R3",       "R35853",
    "R3583a",       "R5855a",       "R--R5-5-3-5-", "R---5-53R-5-", "R-RR5-3-5-8-", "R--R3-5-8-5-",
    "R-3-5--53-5a", "R---3-5-8-53", "R-R-5-53R-a-", "R-8-5-",       "RR5-8-",       "R-5-RR",
    "RR5-R-",       "R--R3-5-8-5a", "R-3-5-8-5-3a", "R-5-8-5R3-a-",
};
// Only a learner with Eighths gets this far. The lines of sixteen signs move in steps of 120 ticks
// and are dropped later by is_known if Sixteenths is missing.
constexpr std::string_view pop[] = {
    "R---R---",         "R-R-R---",         "R---R-R-",         "R-R-R-R-",         "R---R-RR",
    "R---RRR-",         "R-RRR---",         "RRR-R---",         "R-R-RRR-",         "R-RRR-R-",
    "R-RRR-RR",         "RRR-R-R-",         "R-R-RR..",         "R-RRR...",         "R---RR5-",
    "R--RR---",         "R--RR-R-",         "R--RR-5-",         "R--RR--a",         "R--RR-RR",
    "R--RR-Ra",         "R-.RR-.R",         "R--R5-8-",         "R--R8-5-",         "R--R--R-",
    "R--R--5-",         "R--R--Ra",         "RRRRR-R-",         "RRR-RRRR",         "R-RRRRRR",
    "R.RRR.8a",         "R.R8R.R8",         "R8R8R8Ra",         "R-RR8-5a",         "R--RRR5a",
    "RRRR555a",         "R-RR-R8a",         "RR.RR.85",         "R8.8R85a",         "R-8R-85a",
    "R35-R35a",         "RR-RR-8a",         "RRR5RR8a",         "RRR8RR5a",         "R8.RR85a",
    "RR8RR853",         "R--R--R-R-R-5-a-", "R-RR--8-R--R5-a-", "R--RR-8-..R-5-8a", "R-.RR.8.R.RR5.8a",
    "RR.RR-8R.R8-5-Ra", "RRR-R-8R5-3R5-a-", "R-RR-R5a",         "RR-RR-R-",         "R-8R-R5a",
    "R-RR-85a",         "RR-R-R8a",         "R-5R-R5a",         "RR-8R-5a",         "R-RR-R-a",
    "R-RR-RR-",         "R--R--R-5--5R-a-", "R-.R..R-8-.RR-5-", "R---..RR8-R-5-a-", "R--R8-..R--R5-6-",
    "R-8-..R-R-8-5-6-", "R-8-R-8-R-8-5-8a", "R--RR--8R--R5-3-", "RR.RR.8.RR.R5.6.", "R-R.8-RR.R8.5-a-",
    "R..RR..5R..R6-5-", "R---R-5-",         "R-R-R-5-",         "R-R-8-R-",         "R-RR8-R-",
    "R-R-RR5-",         "RR8-RR5-",         "R-8-R-5-",         "R-RR5-R-",         "R8R-R8R-",
    "R-R-5-8-",         "RR5-8-5-",         "R-..RR8-",         "R-RR8-5-",         "R--R5-8-6-5-3-a-",
    "R---R-3-5-6-8-a-", "R-RR3-5-8-5-3-a-", "R-..RR..R-3-5-6a", "R--RR-..8-6-5-3a", "R-R-R-a-",
    "R-RRR-a-",         "RRR-R-a-",         "R---RRa-",         "R-RRR-5-",         "R-5-RR5-",
};
// Unbroken runs such as "RRRRRRRR" keep their full weight while the style is Rock; in other styles
// the constructor cuts them to a fifth.
constexpr std::string_view rock[] = {
    "R---R---",         "R-R-R---",         "R---R-R-",         "R-R-R-R-",         "R-R-RRR-",
    "R-R-R-RR",         "R-RRR-R-",         "RRRRR---",         "R-RRR-RR",         "RRR-RRR-",
    "RRR-R-R-",         "R-R-RR..",         "RRRRRRR-",         "RRRRRRRR",         "R--RR-R-",
    "R--RR-RR",         "R--R--R-",         "R--R--RR",         "R-RR-RRa",         "R.RR.RR-",
    "RRRRRR5a",         "RRRRRR35",         "RRRR335a",         "RRR-RR5a",         "RR-RR-5a",
    "RR8RR85a",         "R.R8R.Ra",         "R8RR8R5a",         "RRR3RR5a",         "RRRR8R5a",
    "RR33555a",         "RRR5RR8a",         "R85R85Ra",         "R-RRR-RRR-RRR-5a", "R--RR-R-R-RR8-5-",
    "RRR-RRR-RRR-5-8a", "R-RR.R8-R-RR5R8a", "RRRRRRRR8R5RRR5a", "R-RR-R-R",         "RR-RR-RR",
    "RR-R-RRa",         "R-RR-R5a",         "RR-RR-R-",         "R-RR-RR-",         "R-R-R-RRR-R-5-8-",
    "R--R--R-R--R8-5-", "R-RRR-R-R-RR5-7-", "RR.R..R-RR.R5-7-", "R---R-RR..R-8-7-", "R-R---RR-R-R5-a-",
    "R--R-R-R8--R5-a-", "R-8-R-RR5-7-8-R-", "R--RR--RR--R5-7-", "R.RR..R.R.RR3-5-", "R-RRR-RR5-558-5-",
    "R-R-R-8-",         "RRR-8-R-",         "R-RR8-5-",         "R-R-R-5-",         "RR8-RR8-",
    "R-RRR-5-",         "RRRRR-8-",         "R-..RR5-",         "RRR-RR5-",         "R-RR8-7-5-7-8-a-",
    "R--R8---7-5-R-a-", "R-RRR-..8-7-5-3a", "RRR-8-7-RRR-5-a-", "R-R-R-RR3-3R5-5a", "R-R-R-a-",
    "R-RRR-a-",         "RRRRR-a-",         "R-..R-a-",         "RRR-R-5-",         "R-R-5-a-",
};
// In "R--5R---" the fifth falls at tick 720 with nothing struck at 480, so even this plain line
// asks for DottedQuarters or Syncopation.
constexpr std::string_view bossas[] = {
    "R---5---",         "R---5-5-",         "R--5R---",         "R--55---",         "R--5R--5",
    "R--55--5",         "R--55--R",         "R--5R--a",         "R--5R-5-",         "R--5R-5a",
    "R--58--5",         "R--5R-8a",         "R-R5R-5a",         "R3-55-8a",         "R-35.58a",
    "R5-8R5-a",         "R-5R5-8a",         "R-58R-5a",         "R3-5R3-5",         "R-535-5a",
    "R5-5R5-a",         "R--R5-8-R--R5--a", "R-5R--8-5-3R--5a", "R-3-5-R8..8-5-5a", "R--R5--R8--R5--a",
    "R--55--5R--55--a", "R--R5-8-..R-5-a-", "R--5---58--5--a-", "R--3--5-8--5--a-", "R--R5--8--5-3-a-",
    "R-3-5--8--6-5-a-", "R--5R-5-8-5-3-a-", "R-5-..8-..5-3-a-", "R--R5-8-6-5-..a-", "R--R5-R8-53R5--a",
    "R-5R-.8R5-3R-5-a", "R-R5--8-5R3-5-8a", "R--55-R8--85-3-a",
};
/// Swung, and in quarters where the bass walks.
constexpr std::string_view blues[] = {
    "R---R---", "R---5---", "R-R-R-R-", "R-R-5-5-", "R-5-R-5-", "R-3-5-3-", "R-3-5-6-",
    "R-3-5-a-", "R-8-7-5-", "R-5-6-5-", "R-8-5-a-", "R-RR5-5-", "R-3-5-6a", "R-RR5-55",
    "R-355-6-", "R-3R5-6a", "R-R3R5-a", "RR3-55a-", "RR5566-5", "RR335566", "RR55665a",
    "RR33556a", "RR8877a-", "RR8R5R6a", "R3R5R6Ra", "RR8R7R5a", "RR5R6R5a", "R335566a",
};

/// In quarters and longer notes, whatever the style: the rest is up to the band.
constexpr std::string_view first_steps[] = {
    "R-------", "R---R---", "R---5---", "R---5-..", "R-----R-", "R-----5-", "R-----a-",
    "R---..R-", "R---..a-", "R-R-----", "R-5-----", "R-R---..", "R-R-....", "R-R-R---",
    "R-R-R-..", "R-R-5-..", "R-5-R---", "R---R-a-", "R---5-R-", "R-..R-5-", "R-..R-a-",
    "R-R-..a-", "R-5-..R-", "R-R-R-R-", "R-R-5-a-", "R-5-R-5-", "R-5-R-a-",
};

// Holds the tables to what the code below relies on. The leading 'R' gives read_groove a note to
// lengthen at the first "-" and gives improvise a note at tick 0 to fall back on. A "-" after a
// "." is refused because it would stretch the earlier note across the silence.
constexpr bool are_bars(std::span<const std::string_view> grooves, std::size_t eighths) {
    return std::ranges::all_of(grooves, [&](std::string_view text) {
        return text.starts_with('R') && text.find_first_not_of("R35678a-.") == text.npos &&
               text.find(".-") == text.npos && (text.size() == eighths || text.size() == 2 * eighths);
    });
}
// A bad line stops the build here, so read_groove does no checking of its own. 'o' is not allowed
// in the tables: it arises only in known_role.
static_assert(are_bars(folk, 8) && are_bars(pop, 8) && are_bars(rock, 8) && are_bars(bossas, 8) &&
              are_bars(blues, 8) && are_bars(first_steps, 8) && are_bars(waltzes, 6) && are_bars(jigs, 6));

// The flags say which skills the rhythm asks for, and are_known by is_known without another look
// at the notes. They count in beats of 480 ticks, so for jigs, whose beats last 720, is_known
// ignores them.
struct KnownGroove {
    Groove notes;
    bool between_beats{}, leaves_beats{}, pushes{}, in_sixteenths{};
    bool runs{}; // without a rest or a longer note
};
using Book = std::vector<KnownGroove>;

// Expects a line that are_bars accepts. The number of signs sets the grid: 8 signs in 1920 ticks
// give steps of 240, 16 give 120.
KnownGroove read_groove(std::string_view text, u64 bar, bool swings) {
    const u64 step = bar / text.size();
    // Swing delays each odd eighth by 80 ticks, from 240 to 320, which splits a beat of 480 into
    // 320 and 160. The end of the bar has an even index, so it never shifts.
    const auto tick = [&](std::size_t i) { return i * step + (swings && i % 2 == 1 ? 80 : 0); };
    KnownGroove groove;
    groove.in_sixteenths = step < 240;
    groove.runs = text.find_first_of("-.") == text.npos;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '.') continue;
        // The length is measured anew from the start of the note, not added up, so swung steps of
        // unequal length come out right.
        if (text[i] == '-')
            groove.notes.back().duration = tick(i + 1) - groove.notes.back().start;
        else
            groove.notes.push_back({tick(i), tick(i + 1) - tick(i), text[i]});
    }
    // Takes "R--R5-8-" as an example: the second root starts at 720, 240 after the beat at 480,
    // and the note before it started at 0, so the groove leaves a beat. It ends at 960, just on
    // the next beat, so it does not push. In "R--R--R-" the same root lasts until 1440 and does
    // push.
    u64 last = 0;
    for (const GrooveNote& note : groove.notes) {
        const u64 offset = note.start % 480;
        groove.between_beats |= offset != 0;
        // Looks for an offbeat note whose own beat was not struck: the note before it began
        // earlier than that beat.
        groove.leaves_beats |= offset != 0 && last < note.start - offset;
        groove.pushes |= offset != 0 && offset + note.duration > 480;
        last = note.start;
    }
    return groove;
}

Book read_book(std::span<const std::string_view> texts, u64 bar, bool swings = false) {
    Book book;
    for (const std::string_view text : texts) book.push_back(read_groove(text, bar, swings));
    return book;
}

// The order of the tests matters: compound feel and three-time win over style, and the quarters
// book only serves other metres. The books are built on the first call and live until the program
// ends, so the reference stays valid, but they are shared and must not be changed. Each book holds
// at least one line that passes is_known without any skill, so GrooveBook always has an entry.
const Book& book_for(const Sketch& sketch) {
    static const Book of_folk = read_book(folk, 1920), of_jigs = read_book(jigs, 1440),
                      of_waltzes = read_book(waltzes, 1440), of_pop = read_book(pop, 1920),
                      of_rock = read_book(rock, 1920), of_bossas = read_book(bossas, 1920),
                      of_blues = read_book(blues, 1920, true), in_quarters = read_book(first_steps, 1920);
    if (sketch.feel == Feel::Compound) return of_jigs;
    if (sketch.metre.numerator == 3) return of_waltzes;
    if (!sketch.has(Eighths)) return in_quarters;
    switch (sketch.style) {
    case PracticeStyle::Pop: return of_pop;
    case PracticeStyle::Rock: return of_rock;
    case PracticeStyle::Blues: return of_blues;
    case PracticeStyle::Bossa: return of_bossas;
    default: return of_folk;
    }
}

/// Whether the learner knows its rhythm.
bool is_known(const KnownGroove& groove, const Sketch& sketch) {
    // Here the flags would mislead, since they were measured against beats of 480.
    if (sketch.feel == Feel::Compound) return true;
    const bool pushes = sketch.has(Syncopation);
    // An offbeat asks for the skill that belongs to the feel, Swing or Eighths. A skipped beat is
    // allowed by either DottedQuarters or Syncopation, while a note held over a beat needs
    // Syncopation itself.
    return (!groove.between_beats || sketch.has(sketch.feel == Feel::Swing ? Swing : Eighths)) &&
           (!groove.leaves_beats || pushes || sketch.has(DottedQuarters)) && (!groove.pushes || pushes) &&
           (!groove.in_sixteenths || sketch.has(Sixteenths));
}

/// What the learner plays instead of a note that they have not been taught.
char known_role(const GrooveNote& note, const Sketch& sketch) {
    // Steps down to something simpler: '8' becomes the root and '5' becomes 'o'. Without
    // Approaches, '3' becomes the root, while '6', '7' and a short 'a' become the fifth if Fifths
    // is known, else the root.
    const char role = note.role;
    if (role == 'R') return 'R';
    if (role == '8') return sketch.has(Octaves) ? '8' : 'R';
    if (role == '5') return sketch.has(Fifths) ? '5' : 'o';
    const bool has_time = role == 'a' && note.duration >= 480; // to find the way without having learned it
    if (sketch.has(Approaches) || has_time) return role;
    return role != '3' && sketch.has(Fifths) ? '5' : 'R';
}

/// Returns how gladly that is played: the less is left of a groove, the duller it is.
f64 keep_to_known_notes(Groove& groove, const Sketch& sketch) {
    // Rewrites the groove in place, so the caller must pass a copy of what the book holds. Each
    // note turned into a root halves the liking, and any other change takes a tenth.
    f64 liking = 1;
    for (GrooveNote& note : groove)
        if (const char role = known_role(note, sketch); role != note.role) {
            note.role = role;
            liking *= role == 'R' ? 0.5 : 0.9;
        }
    // Checked after the replacements, so a groove that lost its movement counts as standing still
    // too. "R-R-8-R-" without Octaves gets 0.5 for the lost octave and then 0.4, in all 0.2.
    const bool stands_still =
        std::ranges::all_of(groove, [](const GrooveNote& note) { return note.role == 'R'; });
    return stands_still ? 0.4 * liking : liking;
}

/// How often it leaves a note for another.
f64 moves(const Groove& groove) {
    // Compares neighbours within the bar only, not the last note with the next bar: "R-5-R-5-"
    // gives 3 and "R---R---" gives 0.
    f64 count = 0;
    for (std::size_t i = 1; i < groove.size(); ++i) count += groove[i].role != groove[i - 1].role;
    return count;
}

/// How it will measure, about as `piece_difficulty` does.
PieceDifficulty estimate(const Groove& groove, const Sketch& sketch) {
    // The bar in quarters times the seconds in a quarter: four quarters at 120 bpm last 2 seconds,
    // so eight notes make a rate of 4. The groove must not be empty, because its size is a divisor
    // further down.
    const f64 seconds = static_cast<f64>(sketch.bar()) / ticks_per_quarter * 60 / sketch.bpm();
    const f64 count = static_cast<f64>(groove.size()), rate = count / seconds;
    const u64 beat = sketch.feel == Feel::Compound ? 720 : 480;
    f64 across = 0, leaps = 0;
    u64 lengths = 0; // one bit for each, in sixteenths
    for (std::size_t i = 0; i < groove.size(); ++i) {
        const u64 offset = groove[i].start % beat;
        across += offset != 0 && offset + groove[i].duration > beat;
        const bool last = i + 1 == groove.size();
        // Gaps run from start to start, so a rest counts as part of the note before it, and the
        // last gap runs to the end of the bar. The remainder keeps the shift below the 64 bits
        // there are. "R--R5-8-" has gaps of 6, 2, 4 and 4 sixteenths, so three bits are set.
        lengths |= u64{1} << ((last ? sketch.bar() : groove[i + 1].start) - groove[i].start) / 120 % 64;
        // The last note is measured against a root, as if the next bar began on the same chord.
        const int leap = std::abs(above_root(last ? 'R' : groove[i + 1].role) - above_root(groove[i].role));
        // The first 4 semitones count in full, the next 3 by half and those beyond 7 in full
        // again: a fifth of 7 costs 5.5 and an octave of 12 costs 10.5.
        leaps += std::min(leap, 4) + 0.5 * std::clamp(leap - 4, 0, 3) + std::max(leap - 7, 0);
    }
    // The first number is for the notes and the second for the rhythm; the constructor unpacks
    // them in that order. Equal gaps set one bit and add nothing for variety.
    return {940 + 60 * rate + 14 * leaps / count,
            720 + 170 * rate + 420 * across / count + 28 * (std::popcount(lengths) - 1)};
}

/// How well a groove and a tune share a bar: one speaks while the other listens, and somebody always does.
f64 conversation(const Groove& groove, Beats tune, const Sketch& sketch) {
    // Bits are beats of the bar: a 4/4 bar has four and a compound one of 1440 ticks has two. The
    // tune has to be counted in the same beats.
    const u64 beat = sketch.feel == Feel::Compound ? 720 : 480;
    unsigned bass = 0;
    for (const GrooveNote& note : groove) bass |= 1u << note.start / beat;
    const unsigned all = (1u << sketch.bar() / beat) - 1;
    // A beat nobody strikes costs a factor of 4 and a beat both strike a factor of 2, except the
    // first, where meeting is free. With the bass on beats 1 and 3 and the tune on 1 and 2, only
    // beat 4 is silent, which gives 0.25.
    return std::pow(0.25, std::popcount(all & ~(bass | tune))) *
           std::pow(0.5, std::popcount(bass & tune & ~1u));
}

// A bell curve: 1 at the wish, about 0.61 one width away and 0.14 at two widths, the same on
// either side.
f64 closeness(f64 value, f64 wish, f64 width) {
    const f64 off = (value - wish) / width;
    return std::exp(-off * off / 2);
}

} // namespace

// The sizes serve only to measure leaps. 'R' and 'a' both give 0 through the default, so a step
// between them costs nothing.
int above_root(char role) {
    switch (role) {
    case '3': return 4;
    case 'o': return 5;
    case '5': return 7;
    case '6': return 9;
    case '7': return 10;
    case '8': return 12;
    default: return 0; // what leads on is near some root
    }
}

// Only a reference to the sketch is kept, and draw and improvise read it later, so the sketch must
// outlive the book.
GrooveBook::GrooveBook(const Sketch& sketch) : sketch_(sketch) {
    for (const KnownGroove& known : book_for(sketch)) {
        if (!is_known(known, sketch)) continue;
        // A copy, since the book is shared by all sketches and the notes are about to be
        // rewritten.
        Groove groove = known.notes;
        const f64 hammers = known.runs && sketch.style != PracticeStyle::Rock ? 0.2 : 1;
        const f64 liking = hammers * keep_to_known_notes(groove, sketch);
        // Measured after the replacements, so the difficulty is that of the notes the learner will
        // really play.
        const auto [notes, rhythm] = estimate(groove, sketch);
        // An estimate for the notes starts above 940, so a very low aim would push every weight
        // close to nothing. With the floor, an aim of 600 counts as 850, and a groove of 970 keeps
        // a weight near 0.49 instead of 0.001.
        const f64 fitting = liking * closeness(notes, std::max(sketch.aim.pitch, 850.0), 100);
        // Looks at the replaced notes, so the bonus is lost where known_role has taken the 'a'
        // away.
        const f64 leads_on = groove.back().role == 'a' ? 4 : 1;
        const f64 too_hard = std::max(notes - sketch.aim.pitch, 0.0);
        // As a model a groove lends only its notes, so its rhythm is not weighed, and being too
        // easy costs nothing. The cube favours movement strongly: three moves at full liking give
        // 27.1, none gives 0.1, which still leaves a chance. The groove is moved in last because
        // moves reads it in the line before.
        entries_.push_back(
            {.within_phrase = fitting * closeness(rhythm, sketch.aim.rhythm, 60),
             .at_its_end = leads_on * fitting * closeness(rhythm, sketch.aim.rhythm + 50, 60),
             .as_model = (liking * std::pow(moves(groove), 3) + 0.1) * closeness(too_hard, 0, 100),
             .groove = std::move(groove)});
    }
}

/// The less the book has that suits, the more often the bass makes up something of its own.
Groove GrooveBook::draw(f64 Entry::*liking, Beats tune, Dice& dice) const {
    // The weights stand in the order of the entries, with improvising added after them, so an
    // index equal to the number of entries means that nothing from the book was taken.
    std::vector<f64> weights;
    for (const Entry& entry : entries_)
        weights.push_back(entry.*liking * conversation(entry.groove, tune, sketch_));
    // Set against the sum of the other weights: if the grooves add up to 0.8 it is one part in
    // five, if they add up to 0.2 it is half.
    constexpr f64 own_idea = 0.2;
    weights.push_back(own_idea);
    const std::size_t drawn = dice.weighted(weights);
    return drawn < entries_.size() ? entries_[drawn].groove : improvise(dice);
}

/// The notes of one of the book's grooves, to a rhythm of their own.
Groove GrooveBook::improvise(Dice& dice) const {
    std::vector<f64> weights;
    for (const Entry& entry : entries_) weights.push_back(entry.as_model);
    const Groove& model = entries_[dice.weighted(weights)].groove;
    Groove groove;
    for (const RhythmBeat& beat : RhythmMaker(sketch_).typical_bar(dice)) {
        if (beat.rest) continue;
        // Finds the last model note that starts at or before this beat. With the model "R---5---",
        // a beat at 720 takes the root and one at 960 the fifth. The model must be sorted by start
        // and begin at tick 0, or there would be no note to step back to.
        const auto next = std::ranges::upper_bound(model, beat.start, {}, &GrooveNote::start);
        groove.push_back({beat.start, beat.duration, std::prev(next)->role});
    }
    return groove;
}

} // namespace zorv
