/*
 * Turns parsed units and songs of the older edition into scores with their lesson or library
 * records. OlderScore hands one voice at a time to a VoiceWriter; both work on the same
 * ScoreBuilder, and a set of voices still to be written has to be empty before the score is built.
 * The score comes first, because lesson_def and library_entry read hands, chords, difficulty or
 * length from the finished notes. Failures travel up as plain messages, to which the public
 * functions at the end add the file and the line of the lesson.
 */
#include "curriculum/older_compiler.hpp"

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/lesson_parser.hpp"
#include "curriculum/score_builder.hpp"

#include <algorithm>
#include <array>
#include <set>

namespace zorv {

namespace {

/// The sound that suits a lesson: of the first row with a word that is part of any tag.
struct GenreSound {
    InstrumentKind instrument;
    u8 program;
    // Parted by spaces and in lower case, since the tags are lowered before the search; a capital
    // letter here would never match.
    std::string_view words;
};
// clang-format off
constexpr GenreSound genre_sounds[] = {
    {InstrumentKind::Piano,   4, "jazz blues soul gospel"},
    {InstrumentKind::Piano,   6, "baroque kestrin invention fugue"},
    {InstrumentKind::Piano,   2, "nocturne waltz lullaby ballad"},
    {InstrumentKind::Piano,   1, "ragtime boogie pop"},
    {InstrumentKind::Guitar, 29, "rock power_chord overdrive riff pentatonic"},
    {InstrumentKind::Guitar, 26, "jazz bossa archtop seventh"},
    {InstrumentKind::Guitar, 27, "clean funk electric chorus"},
    {InstrumentKind::Guitar, 24, "classical spanish nylon fingerstyle"},
    {InstrumentKind::Guitar, 25, "campfire folk acoustic"},
};

// Gives the builder's drum methods one common signature, so that a name from the lesson text can
// pick one at run time. Only simple_beat makes use of the beats; the other entries drop that
// argument.
struct Drums {
    std::string_view pattern;
    void (*add)(ScoreBuilder&, u64 track, u64 bars, u64 beats, int velocity);
};
constexpr Drums drum_patterns[] = {
    {"simple_beat",      [](auto& to, u64 track, u64 bars, u64 beats, int v) { to.add_simple_beat(track, bars, beats, v); }},
    {"eighth_groove",    [](auto& to, u64 track, u64 bars, u64, int v) { to.add_eighth_groove(track, bars, v); }},
    {"ride_pattern",     [](auto& to, u64 track, u64 bars, u64, int v) { to.add_ride_pattern(track, bars, v); }},
    {"kick_hat_pattern", [](auto& to, u64 track, u64 bars, u64, int v) { to.add_kick_hat_pattern(track, bars, v); }},
};
// clang-format on

std::optional<u8> genre_program(InstrumentKind instrument, std::string_view tags) {
    const std::string text = lower_ascii(tags);
    // The order of rows decides: a guitar lesson tagged "folk jazz" gets 26, because the jazz row
    // stands before the folk row. The search looks for parts of words, so a piano tag "popular" is
    // caught by "pop". Without a match the lesson has no recommended program.
    for (const GenreSound& sound : genre_sounds)
        for (const std::string_view word : words(sound.words))
            if (sound.instrument == instrument && text.find(word) != text.npos) return sound.program;
    return {};
}

// Three units in a row share a rival: units 1 to 3 take index 0, 4 to 6 index 1, and from unit 22
// on, (22 - 1) / 3 = 7, the last entry stays. Unit 0 is raised to 1 first, as the unsigned
// subtraction would otherwise wrap round and land on the last rival.
std::string_view concert_rival(u32 unit) {
    constexpr std::string_view rivals[] = {"barnaby_bot", "clara_bot",  "milo_bot",   "milo_bot",
                                           "nadia_bot",   "viktor_bot", "viktor_bot", "aria_bot"};
    return rivals[std::min<std::size_t>((std::max(unit, 1U) - 1) / 3, std::size(rivals) - 1)];
}

// Reads exactly N numbers, all or nothing: a missing word, a surplus word or one that is no number
// gives an empty result. The word count is tested before parts[i] is touched, which keeps the
// index in range.
template <std::size_t N> std::optional<std::array<u32, N>> read_numbers(std::string_view text) {
    const auto parts = words(text);
    std::array<u32, N> numbers{};
    for (std::size_t i = 0; i < N; ++i) {
        const auto number = parts.size() == N ? read_number<u32>(parts[i]) : std::nullopt;
        if (!number) return {};
        numbers[i] = *number;
    }
    return numbers;
}

/// Writes the notes of one voice into its track, one after the other.
class VoiceWriter {
public:
    VoiceWriter(ScoreBuilder& score, u64 track, Hand hand) : score_(score), track_(track), hand_(hand) {}

    // A level takes no time: a number changes the velocity of the notes that follow, while a name
    // waits for the next new note. For other items, every pitch starts at the same tick, and time
    // moves on only after the whole chord is written.
    void add(const Item& item) {
        if (item.kind == Item::Level) {
            if (item.marks.empty())
                velocity_ = item.velocity;
            else
                marking_ = item.marks.front();
            return;
        }
        for (const Pitch& pitch : item.pitches) add_note(item, pitch);
        marking_.reset(); // one that stands before a rest is lost with it
        tick_ += item.duration;
    }
    void rest(u64 ticks) { tick_ += ticks; }

private:
    // Either starts a new note or lengthens the one tied to it. Two tied quarters at tick 0 become
    // one note: the first is added with length 0 and grows to 480, the second finds that end equal
    // to its own tick and grows it to 960. The velocity, finger and marking of the first stay.
    void add_note(const Item& item, const Pitch& pitch) {
        // The string is part of the key, so the same pitch on two guitar strings is held as two
        // separate ties.
        const std::pair held_on(pitch.midi, pitch.string);
        auto& notes = score_.score.notes;
        // Taking the tie out of the map closes it in any case; a chain of ties lives on only
        // because an item that is itself tied enters it again below.
        const auto tie = open_ties_.extract(held_on);
        // A tie holds only without a gap: if a rest came between, the old note ends before the
        // current tick and a new one is started.
        const bool goes_on = !tie.empty() && end_tick(notes[tie.mapped()]) == tick_;
        // An index is kept, not a pointer, as the list of notes may move in memory while it grows.
        // Taking the size beforehand relies on add_note putting the new note at the end.
        const std::size_t index = goes_on ? tie.mapped() : notes.size();
        if (!goes_on) {
            NoteEvent& note = score_.add_note(track_, pitch.midi, tick_, 0, velocity_, hand_);
            note.finger = pitch.finger;
            note.string_num = pitch.string;
            note.fret = pitch.fret;
            // Handed over and cleared at once, so in a chord only the first newly started note
            // carries the marking.
            note.dynamic_marking = std::exchange(marking_, {});
        }
        notes[index].duration_ticks += item.duration;
        if (item.tie) open_ties_[held_on] = index;
    }

    ScoreBuilder& score_;
    u64 track_, tick_ = 0;
    Hand hand_;
    int velocity_ = 76;
    std::optional<std::string> marking_;
    std::map<std::pair<u8, std::optional<u8>>, std::size_t>
        open_ties_; // key and string: the note that goes on
};

/// The music of one lesson or song.
class OlderScore {
public:
    // Only the first set of sections is read, so there has to be one. A "score" field, if present,
    // names the score in place of the title. The voices are collected over all those sections,
    // each name once.
    OlderScore(InstrumentKind instrument, const LessonSrc& source)
        : source_(source),
          score_(std::string(source.fields.contains("score") ? source.field("score") : source.title),
                 std::string(source.field("composer")), instrument, source.tempo, source.metre, source.key) {
        score_.score.tuning = source.tuning;
        for (const Section& section : source.sets.front())
            for (const auto& [voice, bars] : section.voices) voices_.insert(voice);
    }

    // Writes the hands first, then the tracks in the order of their lines, which fixes the order
    // of tracks in the score. A hand with a track line of its own is left to that line. May be
    // called on a temporary only, because the builder is moved out at the end.
    Parsed<SongScore> compile() && {
        if (voices_.contains("rh") && !has_track("rh"))
            add_voices(score_.add_right_hand_track(), "rh", Hand::Right);
        if (voices_.contains("lh") && !has_track("lh"))
            add_voices(score_.add_left_hand_track(), "lh", Hand::Left);
        for (const TrackSrc& track : source_.tracks) {
            // Written voices have left the set, so a second track line for the same voice is
            // refused here too.
            if (!voices_.contains(track.voice)) return refuse("track '{}' has no notes", track.voice);
            add_voices(score_.add_track(track.name, track.channel, track.program, hand_of(track.voice)),
                       track.voice, hand_of(track.voice));
        }
        // Whatever remains would be missing from the score without a word, such as an "rh2" with
        // neither an "rh" nor a track line. The message names the first one in alphabetical order.
        if (!voices_.empty())
            return refuse("voice '{0}' needs a line: track {0} <channel> <program> <name>", *voices_.begin());
        if (source_.fields.contains("drums")) TRY(add_drums());
        if (source_.fields.contains("pedal")) TRY(add_pedals());
        return std::move(score_).build();
    }

private:
    // Matches "rh" and "lh" exactly: an "rh2" with its own track line is Unassigned, while one
    // written beside "rh" takes over the right hand.
    static Hand hand_of(std::string_view voice) {
        if (voice.starts_with("acc")) return Hand::Accompaniment;
        return voice == "rh" ? Hand::Right : voice == "lh" ? Hand::Left : Hand::Unassigned;
    }

    bool has_track(std::string_view voice) const {
        return std::ranges::find(source_.tracks, voice, &TrackSrc::voice) != source_.tracks.end();
    }

    /// A voice and the second one beside it, unless that has a track of its own.
    void add_voices(u64 track, const std::string& voice, Hand hand) {
        add_voice(track, voice, hand);
        // Both voices share the track but get a writer each, so the second starts again at tick 0
        // with its own velocity and ties.
        if (const std::string second = voice + "2"; voices_.contains(second) && !has_track(second))
            add_voice(track, second, hand);
    }

    // Walks the form, in which a section may come back several times, and writes its bars afresh
    // each time. One writer serves the whole form, so velocity and ties carry over from section to
    // section.
    void add_voice(u64 track, const std::string& voice, Hand hand) {
        VoiceWriter writer(score_, track, hand);
        for (const std::string& name : source_.form) {
            // Relies on each name in the form being that of a section in the first set.
            const Section& section = *std::ranges::find(source_.sets.front(), name, &Section::name);
            const auto bars = section.voices.find(voice);
            if (bars == section.voices.end()) {
                // A silent section still takes its full time, or later sections would sound too
                // early: four bars of 3/4 are 4 * 1440 = 5760 ticks.
                writer.rest(section.bars * bar_ticks(source_.metre));
                continue;
            }
            // Nothing is padded here: the voices stay together only if the items of each bar add
            // up to its length.
            for (const Bar& bar : bars->second)
                for (const Item& item : bar.items) writer.add(item);
        }
        // Marks the voice as written. The argument must not refer to an element of this set, since
        // add_voices still uses the name afterwards.
        voices_.erase(voice);
    }

    Parsed<> add_drums() {
        const auto parts = words(source_.field("drums"));
        const auto drums = std::ranges::find(drum_patterns, parts.front(), &Drums::pattern);
        const auto bars = parts.size() > 3 ? read_number<u32>(parts[1]) : std::nullopt;
        const auto velocity = parts.size() > 3 ? read_number<u8>(parts[2]) : std::nullopt;
        if (drums == std::end(drum_patterns) || !bars || *bars > most_bars || !velocity)
            return refuse("expected: drums <pattern> <bars> <velocity> <name>");
        // The name runs from the fourth word to the end of the field, inner spaces included:
        // "simple_beat 16 70 Soft Kit" gives 16 bars, velocity 70 and the name "Soft Kit".
        const std::string name(parts[3].data(), source_.field("drums").end());
        drums->add(score_, score_.add_drum_track(name), *bars, source_.metre.numerator, *velocity);
        return {};
    }

    Parsed<> add_pedals() {
        const auto numbers = read_numbers<3>(source_.field("pedal"));
        if (!numbers || (*numbers)[2] > most_bars)
            return refuse("expected: pedal <first tick> <ticks> <count>");
        const auto [first, length, count] = *numbers;
        // The pedal spans follow each other without a gap: "0 1920 4" starts them at 0, 1920, 3840
        // and 5760. The 64-bit counter keeps the product from overflowing 32 bits.
        for (u64 i = 0; i < count; ++i) score_.add_pedal(first + i * length, length, 0);
        return {};
    }

    // Held by reference, so the parsed lesson has to outlive this object.
    const LessonSrc& source_;
    ScoreBuilder score_;
    std::set<std::string> voices_; // that are not written yet
};

std::vector<std::string> tags_of(const LessonSrc& source) {
    const auto tags = words(source.field("tags"));
    return {tags.begin(), tags.end()};
}

/// Whether chords are heard as a whole. The exercises between the lessons need it for any chord.
bool needs_chord_mode(const LessonSrc& source, const SongScore& score) {
    if (source.id.find("_b") == source.id.npos)
        return source.field("tags").find("experimental_chord_mode") != std::string_view::npos;
    // Compares neighbours only, and so relies on the finished score listing notes that start
    // together side by side.
    return std::ranges::adjacent_find(score.notes, [](const NoteEvent& a, const NoteEvent& b) {
               return a.start_tick == b.start_tick && is_played(a) && is_played(b);
           }) != score.notes.end();
}

// Has to run before the lesson is added to the unit: the lessons already there give its place in
// the order, and the last of them becomes its prerequisite. The three composite fields are checked
// first, so no half-filled definition is returned.
Parsed<LessonDef> lesson_def(const UnitDef& unit, const LessonSrc& source, const SongScore& score) {
    const auto kind = split_once(source.field("kind"), ' ');
    const auto node = kind ? json::from_name<NodeKind>(kind->before) : std::nullopt;
    const auto format = kind ? json::from_name<ChallengeFormat>(trim(kind->after)) : std::nullopt;
    if (!node || !format) return refuse("expected: kind <node kind> <challenge format>");
    const auto goal = read_numbers<3>(source.field("goal"));
    if (!goal) return refuse("expected: goal <percent to pass> <experience> <coins>");
    const auto tip = split_once(source.field("tip"), '|');
    if (!tip) return refuse("expected: tip <title> | <text>");

    LessonDef def;
    def.id = source.id;
    def.unit_id = unit.id;
    def.order_in_unit = static_cast<u32>(unit.lessons.size() + 1);
    def.title = source.title;
    def.subtitle = source.field("sub");
    def.kind = *node;
    def.challenge_format = *format;
    def.theory_cards = source.cards;
    def.instrument = unit.instrument;
    // A lesson without a level of its own takes the tier of its unit.
    def.skill_level =
        source.fields.contains("level") ? source.field("level") : std::string_view(unit.skill_tier);
    def.objective = source.field("purpose");
    def.tip_title = trim(tip->before);
    def.tip_body = trim(tip->after);
    if (!unit.lessons.empty()) def.prerequisites = {unit.lessons.back().id};
    def.pass_threshold_pct = (*goal)[0];
    def.xp_reward = (*goal)[1];
    def.coin_reward = (*goal)[2];
    def.default_hand = unit.instrument == InstrumentKind::Piano ? played_hands(score) : "unassigned";
    def.recommended_tempo_bpm = source.tempo;
    // Only the paths are set here; no file is written. The sheet path stays unset unless the field
    // says exactly "yes".
    def.midi_rel_path = fmt::format("curriculum/midi/{}/{}.mid", id(unit.instrument), source.id);
    if (source.field("sheet") == "yes")
        def.musicxml_rel_path =
            fmt::format("curriculum/musicxml/{}/{}.musicxml", id(unit.instrument), source.id);
    def.tags = tags_of(source);
    def.requires_sustain = source.fields.contains("pedal");
    def.experimental_chord_mode =
        unit.instrument == InstrumentKind::Guitar && needs_chord_mode(source, score);
    def.recommended_program = genre_program(unit.instrument, source.field("tags"));
    if (*format == ChallengeFormat::BossConcert) def.rival_bot_id = concert_rival(unit.order);
    return def;
}

Parsed<LibraryEntryDef> library_entry(InstrumentKind instrument, const LessonSrc& source,
                                      const SongScore& score) {
    const std::string_view rights = source.field("rights");
    if (rights != "arrangement" && rights != "etude") return refuse("expected: rights arrangement|etude");
    // A song may do without this field, but one that is there and cannot be read is refused, so
    // that a slip in the text does not pass for a song without a price.
    const auto coins = read_number<u32>(source.field("coins"));
    if (source.fields.contains("coins") && !coins) return refuse("bad number for 'coins'");

    LibraryEntryDef entry;
    entry.id = source.id;
    entry.title = source.title;
    // A "credit" field replaces the composer in the library only; the score itself keeps the
    // "composer" field.
    entry.composer = source.field(source.fields.contains("credit") ? "credit" : "composer");
    entry.instrument = instrument;
    entry.genre = source.field("genre");
    entry.skill_level = source.field("level");
    entry.difficulty_tier = score.difficulty.tier;
    entry.difficulty_mu = score.difficulty.rating_mu;
    entry.duration_ms = score.duration_ms;
    entry.midi_rel_path = fmt::format("library/midi/{}.mid", source.id);
    if (source.field("sheet") == "yes")
        entry.musicxml_rel_path = fmt::format("library/musicxml/{}.musicxml", source.id);
    entry.license_notice = rights == "etude"
                               ? "Original Quillomere Etude (1st-Party)"
                               : "Public Domain Composition / Original Quillomere Arrangement (1st-Party)";
    entry.tags = tags_of(source);
    if (source.fields.contains("unlock")) entry.unlock_lesson_id = source.field("unlock");
    entry.shop_cost_coins = coins;
    return entry;
}

} // namespace

// Compiles the lessons in file order and stops at the first error. Definition and score are added
// together, after both have succeeded, so the same index finds both.
Result<OlderUnit, CurriculumError> compile_older_unit(std::string_view file, std::string_view text) {
    const UnitSrc source = TRY(parse_unit(file, text, Edition::Older));
    OlderUnit unit{TRY(unit_def(source)), {}};
    for (const LessonSrc& lesson : source.lessons) {
        auto score = OlderScore(source.instrument, lesson).compile();
        if (!score) return fail(source_error(file, lesson.line, score.error()));
        auto def = lesson_def(unit.def, lesson, *score);
        if (!def) return fail(source_error(file, lesson.line, def.error()));
        unit.def.lessons.push_back(std::move(*def));
        unit.scores.push_back(std::move(*score));
    }
    return unit;
}

// The whole file is parsed, so a parse error in another lesson fails this call as well. Only the
// chosen lesson is compiled, and its kind, goal and tip fields are not checked, as no definition
// is made.
Result<SongScore, CurriculumError> compile_older_score(std::string_view file, std::string_view text,
                                                       std::string_view lesson_id) {
    const UnitSrc source = TRY(parse_unit(file, text, Edition::Older));
    const auto lesson = std::ranges::find(source.lessons, lesson_id, &LessonSrc::id);
    if (lesson == source.lessons.end())
        return fail(CurriculumError{CurriculumError::Kind::NotFound,
                                    fmt::format("{} has no lesson {}", file, lesson_id)});
    auto score = OlderScore(source.instrument, *lesson).compile();
    if (!score) return fail(source_error(file, lesson->line, score.error()));
    return std::move(*score);
}

// Songs do not depend on each other as lessons do, but one that fails still fails the whole file.
Result<std::vector<OlderSong>, CurriculumError> compile_older_songs(std::string_view file,
                                                                    std::string_view text) {
    const SongsSrc source = TRY(parse_songs(file, text, Edition::Older));
    std::vector<OlderSong> songs;
    for (const LessonSrc& song : source.songs) {
        auto score = OlderScore(source.instrument, song).compile();
        if (!score) return fail(source_error(file, song.line, score.error()));
        auto entry = library_entry(source.instrument, song, *score);
        if (!entry) return fail(source_error(file, song.line, entry.error()));
        songs.push_back({std::move(*entry), std::move(*score)});
    }
    return songs;
}

} // namespace zorv
