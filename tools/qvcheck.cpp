// For authors of lessons and songs: says what is wrong in .qv files, or what they hold.

#include "band/catalogue.hpp"
#include "base/files.hpp"
#include "base/text.hpp"
#include "base/threads.hpp"
#include "core/finish.hpp"
#include "core/midi_file.hpp"
#include "core/note_names.hpp"
#include "curriculum/content_check.hpp"
#include "curriculum/lesson_rules.hpp"
#include "curriculum/song_compiler.hpp"
#include "engine/simulated_player.hpp"
#include "perform/beginner.hpp"
#include "perform/compose_backing.hpp"
#include "perform/judge_free.hpp"

#include <algorithm>

#include "qvcheck_course.hpp"
#include "qvcheck_older.hpp"

using namespace zorv;

namespace {

constexpr std::string_view usage = R"(qvcheck [--midi FOLDER] FILE…

Checks unit and songs files together: give it all files of a course to find tunes and texts that come
twice. Prints for each set:
  chord   share of the notes on strong beats that belong to the chord
  leap    largest leap within a hand, in semitones
  last    last note, as a degree of the key
  mu      difficulty, 800 for a first lesson
It plays each set by its own rules, too: a careful beginner has to pass 19 of 20 takes and to win 9 of 10
concerts, who plays everything gets three stars, and nobody passes who sits there or hits any key, who plays
a rhythm beside the beat, or who leaves out every second note of a concert. Older pieces only have to let the
beginner pass. Where the practice waits, pianists who hurry, linger, roll chords or use the pedal get through.
--midi writes each set as a MIDI file, with its chords held below the tune.
)";

/// A set to be played.
struct Trial {
    std::string place, name;
    // All sets of a lesson share one design, while each has a score of its own. Shared ownership
    // keeps both alive until the trial is played, long after the compiled lesson is gone.
    std::shared_ptr<const LessonDesign> design;
    std::string lesson;
    // Counts from 0, unlike the names, in which the second set ends in "_s2".
    u64 set;
    std::shared_ptr<const SongScore> score;
    bool is_song;
};

/// "notes 95% (needs 70%)"
std::string in_words(const std::vector<PartProgress>& parts) {
    std::vector<std::string> words;
    for (const PartProgress& part : parts) {
        words.push_back(fmt::format("{} {:.0f}%", json::name(part.kind), part.pct));
        if (part.need_pct) words.back() += fmt::format(" (needs {}%)", *part.need_pct);
    }
    return join(words, ", ");
}

/// What is wrong with it by the lesson's own rules, in every mode that it allows.
std::vector<std::string> try_out(const Trial& trial) {
    // Plays the set with simulated learners, once for each mode, and collects what they reveal.
    // play() runs this on several threads at once, so it only reads its trial and returns the
    // faults instead of printing them.
    const auto& [place, name, design, lesson, set, score, is_song] = trial;
    // Without a performance there is nothing to play, so this fault is returned alone.
    const auto performance = compose_backing({.score = *score, .source = DesignedSet{*design, lesson, set}});
    if (!performance) return {fmt::format("{}: {}: {}", place, name, performance.error())};
    std::vector<std::string> faults;
    if (const auto complaint = complaint_of_pianists(score))
        faults.push_back(fmt::format("{}: {}: {}", place, name, *complaint));
    const ActivityPlan plan = plan_activity(*design, *score, *performance, 0);
    // The goal's closing notes have to be among the pitch classes that the window allows. A window
    // with an empty list is not checked.
    for (const FreeWindow& window : plan.free)
        for (const u8 last : ending_notes(window.goal))
            if (!window.allowed_pcs.empty() &&
                std::ranges::find(window.allowed_pcs, last) == window.allowed_pcs.end())
                faults.push_back(fmt::format("{}: {}: '{}' asks for a note that free_notes doesn't allow",
                                             place, name, window.goal));
    for (const auto& [mode, how] :
         {std::pair(PracticeMode::WaitForNotes, "waiting"), std::pair(PracticeMode::Continuous, "in time")}) {
        // The answer may have another mode than the one asked for. The lesson then doesn't offer
        // this mode, and it is skipped without a fault.
        const SessionConfig config = first_config(*design, {.mode = mode});
        if (config.mode != mode) continue;
        // One take with seed 0 shows whether the piece ends at all in this mode and whether its
        // result counts. If either is not so, the thresholds below would mean nothing and are left
        // out.
        const auto first = play_take(plan, score, config, Learner::Beginner, 0);
        if (!first) faults.push_back(fmt::format("{}: {} never ends ({})", place, name, how));
        if (!first || !first->state.counts) continue;
        const auto complain = [&](std::string_view what) {
            faults.push_back(fmt::format("{}: {} ({}): {}", place, name, how, what));
        };
        std::string shortfall; // of the first take that did not pass
        // Counts how many takes pass, with the seeds from 0 up, so a run can be repeated exactly.
        // A take that never ends counts as not passed but leaves no shortfall.
        const auto passes = [&](Learner learner, u64 takes) {
            u64 count = 0;
            for (u64 seed = 0; seed < takes; ++seed) {
                const auto grade = play_take(plan, score, config, learner, seed);
                if (!grade) continue;
                // Songs are passed by their notes alone.
                const bool passed =
                    is_song ? grade->state.parts.front().pct >= config.pass_threshold_pct : grade->passed;
                count += passed;
                if (!passed && shortfall.empty()) shortfall = in_words(grade->state.parts);
            }
            return count;
        };
        // Without a rival 19 of 20 takes have to pass, against a rival 18, which is 9 of 10. This
        // has to be the first use of passes(): the shortfall keeps the first take that failed,
        // whoever played it, and the message is about the beginner.
        if (const u64 passed = passes(Learner::Beginner, 20); passed < (plan.rival ? 18 : 19))
            complain(fmt::format("a careful beginner passes only {} of 20 takes: {}", passed,
                                 plan.rival ? "Bramble is too good, give him a larger flaw"
                                            : "ask for less in the success line, or write it easier. One "
                                              "that failed: " +
                                                  shortfall));
        // One pass among these three takes is enough for a complaint.
        if (passes(Learner::Silent, 1) + passes(Learner::Random, 2) > 0)
            complain("who does not play it passes");
        // Stars, pulse, rivals and hand-overs are looked at for lessons only.
        if (is_song) continue;
        const auto flawless = play_take(plan, score, config, Learner::Flawless, 0);
        if (flawless && flawless->stars < 3)
            complain(
                fmt::format("who plays everything gets {} stars: {}", flawless->stars,
                            plan.rival ? "give Bramble a larger flaw" : in_words(flawless->state.parts)));
        if (design->success.metric == SuccessMetric::Pulse && passes(Learner::Scattered, 3) > 0)
            complain("who plays 150 ms beside the beat passes: narrow the window of its success line");
        // Against a rival, passing means winning, so the thinned-out playing is tried only where
        // there is one.
        if (plan.rival && passes(Learner::Sparse, 3) > 0)
            complain("who leaves out every second note wins: give Bramble a smaller flaw, or the success "
                     "line a wider window, such as 300");
        // With four hand-overs one slip already costs 25 points of the percentage. Only a part
        // that has a threshold to miss is held to this. The counts come from the beginner's take
        // with seed 0.
        for (const PartProgress& part : first->state.parts)
            if (part.kind == PartKind::Handover && part.need_pct && part.of < 5)
                faults.push_back(fmt::format("{}: {} has only {} hand-overs: one slip would decide", place,
                                             name, part.of));
    }
    return faults;
}

/// Of a phrase.
struct Owner {
    std::string id;
    char known_on; // the letter of its instrument when it is a tune that people know, else '-'
    bool is_song;
};

constexpr std::string_view library = "library"; // the unit that songs are in

Result<UnitSrc, CurriculumError> read_lessons(const std::string& file, std::string_view text,
                                              Edition edition) {
    // The line break put in front lets a "songs " line match at the very start of the text too.
    // Files without such a line are read as a unit.
    if (("\n" + std::string(text)).find("\nsongs ") == std::string::npos)
        return parse_unit(file, text, edition);
    auto songs = TRY(parse_songs(file, text, edition));
    // Songs are wrapped as a unit named "library", so that lesson files and songs files go through
    // the same code from here on. The tier is left blank, and course_.unit(), which would look at
    // it, is not called for songs.
    return UnitSrc{file, std::string(library), songs.instrument, {{"tier", ""}}, std::move(songs.songs)};
}

// Reduces results of different types to one: the message, or an empty string when the compilation
// went well.
template <class T> std::string fault_of(const Result<T, CurriculumError>& compiled) {
    return compiled ? "" : compiled.error().message();
}

// Collects over all files what has to be unique: ids, texts and phrases, each with the place or
// piece that had it first. Call file() for each file, then play() once, then good(). file() checks
// what can be seen in the source, prints the table and queues the sets; play() does the slow part
// for all of them together. Since the first owner is kept, the order of the files decides which of
// two equal pieces is complained about.
class Check {
public:
    explicit Check(std::optional<Path> midi_folder) : midi_folder_(std::move(midi_folder)) {
        for (const band::Style& style : band::catalogue()) bands_.push_back(style.id);
    }

    void file(const std::string& file) {
        const auto text = read_file(file);
        if (!text) return complain(fmt::format("{}: {}", file, text.error().message()));
        const Edition edition = is_older(*text) ? Edition::Older : Edition::Current;
        const auto read = read_lessons(file, *text, edition);
        if (!read) return complain(read.error().message());
        const UnitSrc& unit = *read;
        const bool songs = unit.id == library;
        if (songs)
            for (const std::string& fault : course_.songs(file, unit.lessons)) complain(fault);
        // Older files have checks of their own and leave here: they get no line in the table, and
        // their sets are not queued for play().
        if (edition == Edition::Older) {
            for (const LessonSrc& each : unit.lessons)
                for (const ContentFault& fault : check_numbers(each))
                    complain(fmt::format("{}:{}: {}", file, fault.line, fault.text));
            // With &= the call is made even after an earlier fault, which && would skip.
            good_ &= older_.file(file, *text, midi_folder_);
            return;
        }
        // The file is compiled as a whole first. If that fails, the file ends with this one
        // message, and the checks below can count on sources that compile.
        if (const std::string fault =
                songs ? fault_of(compile_songs(file, *text)) : fault_of(compile_unit(file, *text));
            !fault.empty())
            return complain(fault);
        if (!songs)
            for (const std::string& fault : course_.unit(file, unit)) complain(fault);
        fmt::print("{:<18}{:<14}{:>5}{:>6}{:>6}  {:<9}{:>6}{:>5} {:<5}{:>5}  {}\n", songs ? "song" : "lesson",
                   "activity", "bars", "time", "notes", "range", "chord", "leap", "last", "mu", "title");
        for (const LessonSrc& each : unit.lessons) lesson(unit, each);
        fmt::print("\n");
    }

    /// Plays all that was read.
    void play() {
        // Each thread writes only to the slot of its own trial. The printing waits until all are
        // done, because complain() changes good_ without a lock, and this way the messages keep
        // the order of the files.
        std::vector<std::vector<std::string>> faults(trials_.size());
        parallel_for(trials_.size(), [&](std::size_t i) { faults[i] = try_out(trials_[i]); });
        for (const auto& each : faults)
            for (const std::string& fault : each) complain(fault);
        trials_.clear();
    }

    bool good() const { return good_; }

private:
    // Faults are printed at once and remembered only as a flag. It never turns true again, and
    // main() makes the exit code of it.
    void complain(std::string_view message) {
        fmt::print("{}\n", message);
        good_ = false;
    }

    void lesson(const UnitSrc& unit, const LessonSrc& lesson) {
        const std::string place = fmt::format("{}:{}", unit.file, lesson.line);
        auto compiled = compile_lesson(unit, lesson, 1, {});
        if (!compiled) return complain(compiled.error().message());
        // An id that was there before is reported, but the lesson is still checked in full. The
        // map keeps the first place, so a third use points there too.
        if (const auto [other, is_new] = ids_.try_emplace(lesson.id, place); !is_new)
            complain(fmt::format("{}: {} was there before, at {}", place, lesson.id, other->second));
        for (const ContentFault& fault : check_lesson(unit, lesson, *compiled, bands_))
            complain(fmt::format("{}:{}: {}", unit.file, fault.line, fault.text));
        const auto design = std::make_shared<const LessonDesign>(*compiled->def.design);
        // Scores and variants belong together by their index.
        for (std::size_t set = 0; set < compiled->scores.size(); ++set) {
            const std::string name = set == 0 ? lesson.id : fmt::format("{}_s{}", lesson.id, set + 1);
            const design::Variant& variant = compiled->def.design->variants[set];
            // show() has to come before the trial is queued, because the score is moved away
            // there.
            show(place, lesson, name, compiled->scores[set], variant);
            trials_.push_back({place, name, design, lesson.id, set,
                               std::make_shared<const SongScore>(std::move(compiled->scores[set])),
                               unit.id == library});
        }
        compare_texts(unit, lesson);
    }

    void show(const std::string& place, const LessonSrc& lesson, std::string_view name,
              const SongScore& score, const design::Variant& set) {
        const TuneFacts facts = tune_facts(score, set);
        compare_phrases(place, lesson, facts);
        // Complains when too few notes fit, and tells the caller whether enough did.
        const auto compare_chords = [&](const ChordFit& fit, int least_pct, std::string_view where) {
            if (fit.pct() < least_pct)
                complain(fmt::format("{}: {}: {} of {} strong notes belong to the chord: is the 'ch' line in "
                                     "the tune's key?",
                                     place, where, fit.on_chord, fit.notes));
            return fit.pct() >= least_pct;
        };
        // A short section may lean on other notes.
        if (compare_chords(facts.fit, 40, name))
            for (const auto& [section, fit] : facts.section_fits)
                if (fit.notes >= 8) compare_chords(fit, 30, fmt::format("{} section [{}]", name, section));
        // Multiplied out, the comparison needs no division and lets a set without notes through.
        // Of 20 notes, 12 in the key are enough (1200 < 1200 is false), while 11 are not (1100 <
        // 1200).
        if (100 * facts.in_key < 60 * facts.tune_notes)
            complain(fmt::format("{}: {} of the {} notes of {} belong to {}: write the key that it is in",
                                 place, facts.in_key, facts.tune_notes, name, lesson.field("key")));
        // Parts of a second are dropped: 95900 ms are shown as 1:35.
        const auto seconds = static_cast<int>(score.duration_ms / 1000);
        const std::string range = facts.notes == 0 ? "-"
                                                   : fmt::format("{}-{}", midi_note_name(facts.lowest),
                                                                 midi_note_name(facts.highest));
        // The widths follow the header in file(). The chord column is one narrower here, since the
        // percent sign takes the sixth place.
        fmt::print("{:<18}{:<14}{:>5}{:>6}{:>6}  {:<9}{:>5}%{:>5} {:<5}{:>5.0f}  {}\n", name,
                   lesson.field("activity"), facts.bars, fmt::format("{}:{:02}", seconds / 60, seconds % 60),
                   facts.notes, range, facts.fit.pct(), facts.largest_leap, facts.last_degree,
                   score.difficulty.rating_mu, lesson.title);
        if (midi_folder_) write_midi(name, score, set);
    }

    // The score is taken by value: the chord track is added to a copy, and the set that is queued
    // for play() stays as it was written.
    void write_midi(std::string_view name, SongScore score, const design::Variant& set) {
        constexpr u8 channel = 5, warm_pad = 89;
        // The size before the new track is added is that track's index.
        const u64 track = score.tracks.size();
        score.tracks.push_back({track, "Chords", channel, warm_pad, false, Hand::Accompaniment, 0});
        score.controls.push_back(ProgramChange{0, 0, channel, warm_pad});
        // Measured before the chords are added, so that the last chord stops with the last note of
        // the piece.
        const u64 end = score_end(score, ScoreEnd::LastNote);
        const auto& chords = set.backing.chords;
        for (std::size_t i = 0; i < chords.size(); ++i) {
            const u64 until = i + 1 < chords.size() ? chords[i + 1].tick : end;
            const ChordSymbol chord = *parse_chord(chords[i].symbol);
            // These twelve keys hold each pitch class once, so every tone of the chord sounds
            // exactly once: C major becomes 48, 52 and 55. A chord that doesn't begin before
            // `until` gets no notes, for the unsigned difference below would wrap round.
            for (u8 key = 48; key < 60 && until > chords[i].tick; ++key) {
                if (!chord.has_tone(key)) continue;
                NoteEvent& note = score.notes.emplace_back();
                note.pitch_midi = key;
                note.start_tick = chords[i].tick;
                note.duration_ticks = until - chords[i].tick;
                note.velocity = 45;
                note.channel = channel;
                note.track_idx = track;
                note.hand = Hand::Accompaniment;
            }
        }
        finish_score(score);
        const auto bytes = write_midi_bytes(score);
        const Path path = *midi_folder_ / fmt::format("{}.mid", name);
        if (!bytes) return complain(bytes.error().text());
        if (const auto written = write_file(path, *bytes); !written)
            complain(fmt::format("{}: {}", path.string(), written.error().message()));
    }

    /// Its letter: lessons begin with it, songs have it behind "s8_".
    static char instrument_of(std::string_view id) { return id[id.starts_with("s8_") ? 3 : 0]; }

    /// A phrase belongs to one piece, unless people know it: such a tune may come back on another instrument
    /// or on the shelf.
    void compare_phrases(const std::string& place, const LessonSrc& lesson, const TuneFacts& facts) {
        const bool is_song = lesson.id.starts_with("s8_");
        const bool is_borrowed = !std::string_view(lesson.field("composer")).starts_with("Quillomere");
        // Only borrowed tunes carry the letter of their instrument. The '-' marks a phrase that no
        // other piece may use.
        const Owner owner{lesson.id, is_borrowed ? instrument_of(lesson.id) : '-', is_song};
        for (const std::string& phrase : facts.phrases) {
            const Owner& first = phrases_.try_emplace(phrase, owner).first->second;
            // The sets of one lesson may repeat each other's phrases.
            if (first.id == lesson.id) continue;
            // Both pieces have to be borrowed. Two lessons for one instrument still clash, but a
            // lesson and a song for it do not, nor do lessons for different instruments.
            const bool may_share = is_borrowed && first.known_on != '-' &&
                                   (first.known_on != owner.known_on || first.is_song || is_song);
            if (may_share) continue;
            // One complaint per set is enough: the rest of its phrases are neither compared nor
            // recorded.
            return complain(fmt::format(
                "{}: {} has a phrase of {}: up to four bars with its rhythm, up and down as there", place,
                lesson.id, first.id));
        }
    }

    void compare_texts(const UnitSrc& unit, const LessonSrc& lesson) {
        // The text itself is the key, so only texts that agree in each character count as the
        // same.
        const auto compare = [&](std::string_view text, std::size_t line) {
            const auto [other, is_new] =
                texts_.try_emplace(std::string(text), fmt::format("{}:{}", unit.file, line));
            if (!is_new)
                complain(fmt::format("{}:{}: this text is used before, at {}: {}", unit.file, line,
                                     other->second, text));
        };
        // The texts of songs are compared without "purpose" and "different".
        for (const std::string_view key : {"sub", "purpose", "different", "arrange", "tip", "ending", "hook"})
            if (unit.id != library || (key != "purpose" && key != "different"))
                compare(lesson.field(key), lesson.line);
        for (const TheoryCard& card : lesson.cards) compare(card.body, lesson.line);
        for (const design::StoryLine& line : lesson.story) compare(line.text, lesson.line);
        // Of the sections, only those of the first set are read, so prompts and speech that recur
        // in later sets raise no complaint.
        for (const Section& section : lesson.sets.front()) {
            for (const Section::Speech& prompt : section.prompts) compare(prompt.text, section.line);
            for (const Section::Speech& speech : section.speech) compare(speech.text, section.line);
        }
    }

    OlderCheck older_;
    CourseCheck course_;
    std::optional<Path> midi_folder_;
    std::vector<std::string> bands_;
    std::map<std::string, std::string> ids_, texts_;
    std::map<std::string, Owner> phrases_;
    std::vector<Trial> trials_;
    bool good_ = true;
};

} // namespace

int main(int argc, char** argv) {
    std::vector<std::string> files(argv + 1, argv + argc);
    std::optional<Path> midi_folder;
    // The option needs a folder behind it. A lone --midi falls through to the usage text below, as
    // does any other option in first place.
    if (files.size() > 1 && files[0] == "--midi") {
        midi_folder = files[1];
        files.erase(files.begin(), files.begin() + 2);
    }
    if (files.empty() || files[0].starts_with("--")) {
        fmt::print("{}", usage);
        return 2;
    }
    // Tested before a Check is built, whose constructor already goes through the bands.
    if (const auto& bands = band::built_in_catalogue(); !bands) {
        fmt::print("{}\n", bands.error());
        return 1;
    }
    Check check(std::move(midi_folder));
    // All files are read before the first set is played, so the quick complaints come first. Exit
    // codes: 0 when nothing was found, 1 for faults, 2 for a wrong call.
    for (const std::string& file : files) check.file(file);
    check.play();
    return check.good() ? 0 : 1;
}
