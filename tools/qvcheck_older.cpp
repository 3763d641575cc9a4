/*
 * Compiles one text of older songs or of an older unit, prints a row of figures for its pieces and
 * a line for what is wrong with them. file() chooses the compiler and hands the pieces to piece(),
 * which looks for repeats, lets simulated players try the piece and passes its texts to
 * compare_text(). Faults go through complain(), which turns good_ to false, and file() returns
 * that. The maps of ids, notes, phrases and texts outlive a call, so repeats between files are
 * found only when one OlderCheck reads them all.
 */
#include "qvcheck_older.hpp"

#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "core/note_names.hpp"
#include "curriculum/content_check.hpp"
#include "curriculum/older_compiler.hpp"
#include "curriculum/older_content.hpp"
#include "engine/simulated_player.hpp"

#include <algorithm>
#include <fmt/ranges.h>

namespace zorv {

namespace {

// A lesson's level must equal one of these letter for letter, capitals included.
constexpr std::string_view levels[] = {"Beginner",     "Elementary",         "Early Intermediate",
                                       "Intermediate", "Upper Intermediate", "Advanced",
                                       "Virtuoso"};

/// The figures go by a plan. An older piece has none, only its bars.
design::Variant whole(const SongScore& score) {
    // One section spans all bars and one chord stands from tick 0, whatever the harmony of the
    // piece.
    design::Variant set;
    set.backing.sections = {{PlanSectionKind::A, 0, static_cast<u32>(score.measures.size()), "A", 0}};
    set.backing.chords = {{0, 0, PlanQuality::Major, {}, "C"}};
    return set;
}

/// A song as the lesson that it would be.
LessonDef as_lesson(const LibraryEntryDef& song) {
    LessonDef lesson;
    lesson.id = song.id;
    lesson.title = song.title;
    lesson.instrument = song.instrument;
    lesson.tags = song.tags;
    lesson.skill_level = song.skill_level;
    lesson.midi_rel_path = song.midi_rel_path;
    lesson.musicxml_rel_path = song.musicxml_rel_path;
    // This is below the cap of 75 in try_out(), so a song has to reach 70 % there.
    lesson.pass_threshold_pct = 70;
    return lesson;
}

} // namespace

// The line break before the word means that it must begin a line, and that a match on the very
// first line does not count.
bool is_older(std::string_view text) {
    return text.find("\nkind ") != text.npos || text.find("\nrights ") != text.npos;
}

bool OlderCheck::file(const std::string& file, std::string_view text,
                      const std::optional<Path>& midi_folder) {
    file_ = file;
    midi_folder_ = midi_folder;
    // Reset for each file, while the maps keep what earlier files brought.
    good_ = true;
    fmt::print("{:<18}{:<20}{:>5}{:>6}{:>6}  {:<9}{:>5} {:<5}{:>5}  {}\n", "older", "format", "bars", "time",
               "notes", "range", "leap", "last", "mu", "title");
    // The word may stand on the first line, which has no line break before it.
    if (text.find("\nsongs ") != text.npos || text.starts_with("songs ")) {
        const auto songs = compile_older_songs(file, text);
        // A text that does not compile ends here, before any piece is looked at.
        if (!songs) return complain(songs.error().message()), false;
        for (const auto& [entry, score] : *songs) piece(as_lesson(entry), score);
    } else {
        const auto unit = compile_older_unit(file, text);
        if (!unit) return complain(unit.error().message()), false;
        compare_text(unit->def.id, "about", unit->def.description);
        // Scores and lessons belong together by index.
        for (std::size_t i = 0; i < unit->scores.size(); ++i) piece(unit->def.lessons[i], unit->scores[i]);
    }
    fmt::print("\n");
    return good_;
}

void OlderCheck::complain(std::string_view message) {
    fmt::print("{}\n", message);
    good_ = false;
}

void OlderCheck::piece(const LessonDef& lesson, const SongScore& written) {
    // try_emplace() keeps the first entry, so a third use of an id still names the file that had
    // it first. The piece is checked further all the same.
    if (const auto [other, is_new] = ids_.try_emplace(lesson.id, file_); !is_new)
        complain(fmt::format("{}: {} was there before, in {}", file_, lesson.id, other->second));
    if (std::ranges::find(levels, lesson.skill_level) == std::end(levels))
        complain(fmt::format("{}: {}: unknown level '{}': {}", file_, lesson.id, lesson.skill_level,
                             fmt::join(levels, ", ")));
    // Made from the score as written, not from the playable one, and before the row is printed: a
    // piece that cannot become MIDI gets a complaint and no figures.
    const auto midi = write_midi_bytes(written);
    if (!midi) return complain(fmt::format("{}: {}: {}", file_, lesson.id, midi.error().text()));
    const SongScore score = make_playable(lesson, written);

    const TuneFacts facts = tune_facts(score, whole(score));
    // The key is start and pitch of the played notes, as in "0.60 480.62 ". Lengths do not count,
    // but the same tune in another key is a different one.
    std::string notes;
    for (const NoteEvent& note : written.notes)
        if (is_played(note)) notes += fmt::format("{}.{} ", note.start_tick, note.pitch_midi);
    const auto [same, is_new] = pieces_.try_emplace(notes, lesson.id);
    std::string likeness = is_new ? "" : fmt::format(", the notes of {}", same->second);
    // The loop goes on after a likeness is found, because later pieces are compared with all
    // phrases of this one. A likeness is shown behind the title and is no fault.
    for (const std::string& phrase : facts.phrases) {
        const auto [tune, is_new_phrase] = phrases_.try_emplace(phrase, lesson.id);
        if (!is_new_phrase && likeness.empty()) likeness = fmt::format(", a phrase of {}", tune->second);
    }
    const auto seconds = static_cast<int>(score.duration_ms / 1000);
    fmt::print("{:<18}{:<20}{:>5}{:>6}{:>6}  {:<9}{:>5} {:<5}{:>5.0f}  {}\n", lesson.id,
               json::name(lesson.challenge_format), facts.bars,
               fmt::format("{}:{:02}", seconds / 60, seconds % 60), facts.notes,
               fmt::format("{}-{}", midi_note_name(facts.lowest), midi_note_name(facts.highest)),
               facts.largest_leap, facts.last_degree, score.difficulty.rating_mu, lesson.title + likeness);

    if (facts.notes == 0) complain(fmt::format("{}: {} has nothing to play", file_, lesson.id));
    try_out(lesson, score);

    for (const auto& [what, content] :
         {std::pair("sub", &lesson.subtitle), std::pair("purpose", &lesson.objective),
          std::pair("tip", &lesson.tip_body)})
        compare_text(lesson.id, what, *content);
    for (const TheoryCard& card : lesson.theory_cards) compare_text(lesson.id, "card", card.body);
    if (midi_folder_)
        if (const auto saved = write_file(*midi_folder_ / (lesson.id + ".mid"), *midi); !saved)
            complain(fmt::format("{}: {}", midi_folder_->string(), saved.error().message()));
}

/// A careful beginner plays it a few times.
void OlderCheck::try_out(const LessonDef& lesson, const SongScore& score) {
    if (const auto complaint = complaint_of_pianists(std::make_shared<const SongScore>(score)))
        complain(fmt::format("{}: {}: {}", file_, lesson.id, *complaint));
    // Later lessons ask for a steadier hand than a beginner's.
    const f64 wanted = std::min(lesson.pass_threshold_pct, 75.0);
    constexpr int takes = 5;
    f64 accuracy = 0;
    for (u64 seed = 0; seed < takes; ++seed) {
        PracticeSession session(score, {.mode = PracticeMode::Continuous, .count_in_bars = 0});
        play_through(session, {.late_ms = 15, .spread_ms = 50, .wrong_share = 0.05}, seed);
        // Adds a fifth of each take, which makes the mean: 80, 70, 75, 65 and 60 give 70, enough
        // for a threshold of 70 but not for 75.
        accuracy += session.summary().accuracy_pct / takes;
    }
    if (accuracy < wanted)
        complain(fmt::format("{}: a careful beginner fails {} with {:.0f}%", file_, lesson.id, accuracy));
}

// All kinds of text share one map, so a tip that equals another lesson's purpose is a repeat too.
// Empty texts are passed over, and one with an ellipsis is reported without being remembered.
void OlderCheck::compare_text(const std::string& id, std::string_view what, const std::string& text) {
    if (text.empty()) return;
    if (text.find("…") != text.npos)
        return complain(fmt::format("{}: {}: '{}' is not written yet", file_, id, what));
    const auto [other, is_new] = texts_.try_emplace(text, id);
    if (!is_new)
        complain(fmt::format("{}: {}: '{}' is used before, in {}: {}", file_, id, what, other->second, text));
}

} // namespace zorv
