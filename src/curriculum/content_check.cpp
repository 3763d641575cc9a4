#include "curriculum/content_check.hpp"

#include "base/text.hpp"
#include "core/note_names.hpp"
#include "curriculum/track_roles.hpp"

#include <algorithm>

namespace zorv {

namespace {

/// A place in a course: everything taught up to it may be asked for.
struct CoursePlace {
    u32 unit{}, lesson{};
    auto operator<=>(const CoursePlace&) const = default;
};

enum class Skill {
    Eighths,
    Rests,
    WholeNotes,
    ThreeFour,
    Chords,
    UpStrokes,
    HandsTogether,
    Accidentals,
    Pickups
};

struct Taught {
    InstrumentKind instrument;
    Skill skill;
    CoursePlace from;
    std::string_view name;
};

// clang-format off
constexpr Taught taught[] = {
    {InstrumentKind::Piano,  Skill::Rests,         {2, 6}, "a rest"},
    {InstrumentKind::Piano,  Skill::WholeNotes,    {2, 7}, "a whole note"},
    {InstrumentKind::Piano,  Skill::ThreeFour,     {3, 3}, "3/4"},
    {InstrumentKind::Piano,  Skill::Eighths,       {4, 1}, "a note shorter than a quarter"},
    {InstrumentKind::Piano,  Skill::Pickups,       {4, 1}, "a pickup"},
    {InstrumentKind::Piano,  Skill::Chords,        {5, 1}, "a chord"},
    {InstrumentKind::Piano,  Skill::HandsTogether, {5, 1}, "both hands at once"},
    {InstrumentKind::Piano,  Skill::Accidentals,   {6, 1}, "black and white keys in one piece"},
    {InstrumentKind::Guitar, Skill::Eighths,       {2, 3}, "a note shorter than a quarter"},
    {InstrumentKind::Guitar, Skill::Chords,        {3, 1}, "a chord"},
    {InstrumentKind::Guitar, Skill::UpStrokes,     {4, 1}, "an up stroke"},
    {InstrumentKind::Guitar, Skill::ThreeFour,     {5, 1}, "3/4"},
    {InstrumentKind::Bass,   Skill::Eighths,       {3, 2}, "a note shorter than a quarter"},
    {InstrumentKind::Bass,   Skill::ThreeFour,     {6, 5}, "3/4"},
};

/// The course unit whose skills a song of level 1 to 5 may ask for.
constexpr u32 song_units[][5] = {
    {3, 6, 12, 18, 24}, // piano
    {1, 5,  9, 13, 18}, // guitar
    {1, 3,  6, 10, 14}, // bass
};
// clang-format on

bool is_black(u8 pitch) { return 0b010101001010 >> pitch % 12 & 1; }

/// One voice of a section that the learner plays, and where it is written.
struct PlayedVoice {
    const Section& section;
    std::string_view name;
    const std::vector<Bar>& bars;
};

class LessonCheck {
public:
    LessonCheck(const UnitSrc& unit, const LessonSrc& lesson, const CompiledLesson& compiled,
                std::span<const std::string> bands)
        : unit_(unit), lesson_(lesson), bands_(bands), design_(*compiled.def.design),
          scores_(compiled.scores), is_song_(lesson.fields.contains("level")), place_(place_in_course()) {}

    std::vector<ContentFault> run() {
        check_band();
        check_success();
        for (const auto& set : lesson_.sets)
            for (const Section& section : set) check_section(section);
        check_keys();
        if (lesson_.capo > 0) check_capo();
        for (auto& [text, found] : found_) {
            if (found.times > 1) found.fault.text += fmt::format(" ({} times)", found.times);
            faults_.push_back(std::move(found.fault));
        }
        std::ranges::stable_sort(faults_, {}, &ContentFault::line);
        return std::move(faults_);
    }

private:
    CoursePlace place_in_course() const {
        if (is_song_) {
            const auto level = read_number<std::size_t>(lesson_.field("level")).value_or(1);
            return {song_units[static_cast<std::size_t>(unit_.instrument)][level - 1], 99};
        }
        const auto number_after = [&](char letter) {
            const std::string_view id = lesson_.id;
            const std::size_t at = id.rfind(letter);
            const std::string_view digits = id.substr(at + 1).substr(0, id.substr(at + 1).find('_'));
            return read_number<u32>(digits).value_or(0);
        };
        return {number_after('u'), number_after('l')};
    }

    void add(std::size_t line, std::string text) { faults_.push_back({line, std::move(text)}); }

    /// A fault that tends to come in numbers is told once, at its first place.
    void add_once(std::string_view kind, std::size_t line, std::string text) {
        auto& found = found_[std::string(kind)];
        if (found.times++ == 0) found.fault = {line, std::move(text)};
    }

    void check_band() {
        if (std::ranges::find(bands_, lesson_.band) == bands_.end())
            add(lesson_.line, fmt::format("the band knows no style '{}'", lesson_.band));
        for (const design::Variant& set : design_.variants)
            for (const PlanTempo& tempo : set.backing.tempo)
                if (tempo.bpm <= 5 || tempo.bpm >= 1000)
                    add_once("tempo", lesson_.line,
                             fmt::format("nobody can play at {} beats a minute", tempo.bpm));
    }

    /// A rule that the music gives no chance to meet locks every lesson behind this one.
    void check_success() {
        const bool waits = design_.wait_policy == WaitPolicy::FreeTime;
        for (std::size_t i = 0; i < design_.variants.size(); ++i) {
            const design::Variant& set = design_.variants[i];
            const auto needs = [&](bool has, std::string_view what) {
                if (!has)
                    add_once(what, lesson_.line, fmt::format("{} needs {}", lesson_.field("success"), what));
            };
            const bool has_rival = std::ranges::find(scores_[i].tracks, rival_track, &TrackInfo::name) !=
                                   scores_[i].tracks.end();
            switch (design_.success.metric) {
            case SuccessMetric::Silence: needs(!set.stops.empty(), "stops (x)"); break;
            case SuccessMetric::Answers: needs(!set.free_regions.empty(), "free bars"); break;
            case SuccessMetric::Contour: needs(!set.echoes.empty(), "a section with echo="); break;
            case SuccessMetric::BeatRival: needs(has_rival, "a rival voice"); break;
            default: break;
            }
            const SuccessMetric metric = design_.success.metric;
            if (waits && (metric == SuccessMetric::Pulse || metric == SuccessMetric::Silence ||
                          metric == SuccessMetric::BeatRival))
                needs(false, "a clock: 'wait never'");
            const Activity activity = design_.activity;
            if (activity == Activity::Echo) needs(!set.echoes.empty(), "a section with echo=");
            if (activity == Activity::Improvise || activity == Activity::Create)
                needs(!set.free_regions.empty() && !lesson_.free_pcs.empty(), "free bars and free_notes");
        }
    }

    void check_section(const Section& section) {
        const Metre metre = section.metre.value_or(lesson_.metre);
        if (metre.numerator > 32) add(section.line, "a bar has at most 32 beats");
        if (metre == Metre{3, 4}) needs(Skill::ThreeFour, section.line, "");
        for (const ChordBar& bar : section.chords)
            for (const ChordAt& at : bar) check_chord(section, at.chord);
        for (const auto& [name, bars] : section.voices) {
            // The learner answers an echo with the notes of the call.
            const bool is_call = section.echo && (name == "call" || name == "rival");
            if (is_player_voice(name) || is_call)
                check_voice({section, is_call ? std::string_view(section.echo->voice) : name, bars},
                            bar_ticks(metre));
        }
        check_hands(section);
    }

    void check_chord(const Section& section, const ChordSymbol& chord) {
        for (const std::string_view name : split(chord.text, '/'))
            if (const auto root = read_note_name(name, 1);
                root->rest.starts_with('b') || root->rest.starts_with('#'))
                add_once("chord", section.line,
                         fmt::format("the band reads no second accidental: {}", chord.text));
    }

    void check_voice(const PlayedVoice& voice, u64 bar_length) {
        const auto range = lesson_.ranges.find(
            voice.name.ends_with('2') ? voice.name.substr(0, voice.name.size() - 1) : voice.name);
        const auto other = voice.section.voices.find(voice.name == "rh" ? "lh" : "rh");
        for (std::size_t i = 0; i < voice.bars.size(); ++i) {
            const Bar& bar = voice.bars[i];
            const std::string at =
                fmt::format("section [{}] {} bar {}", voice.section.name, voice.name, i + 1);
            for (u64 tick = 0; const Item& item : bar.items) {
                const Span span{tick, tick += item.duration};
                // While the other hand plays, a rest only says whose turn it is.
                if (item.kind == Item::Rest && item.duration < bar_length &&
                    (other == voice.section.voices.end() || !sounds_during(other->second[i], span)))
                    needs(Skill::Rests, bar.line, at);
                if (item.kind != Item::Notes) continue;
                if (!item.grace && item.duration < ticks_per_quarter) needs(Skill::Eighths, bar.line, at);
                if (item.duration == ticks_per_whole) needs(Skill::WholeNotes, bar.line, at);
                if (item.pitches.size() > 1) needs(Skill::Chords, bar.line, at);
                if (item.strum == design::StrumDirection::Up) needs(Skill::UpStrokes, bar.line, at);
                for (const Pitch& pitch : item.pitches) {
                    const std::string name = midi_note_name(pitch.midi);
                    if (range == lesson_.ranges.end())
                        add_once("no range", bar.line, fmt::format("{}: no range line for this voice", at));
                    else if (pitch.midi < range->second.first || pitch.midi > range->second.second)
                        add_once("range", bar.line, fmt::format("{}: {} lies outside the range", at, name));
                    if (!is_song_ && !pitch.finger && pitch.fret != 0)
                        add_once("finger", bar.line, fmt::format("{}: {} has no finger", at, name));
                }
            }
        }
    }

    void needs(Skill skill, std::size_t line, std::string_view at) {
        const auto found = std::ranges::find_if(
            taught, [&](const Taught& t) { return t.instrument == unit_.instrument && t.skill == skill; });
        if (found == std::end(taught) || place_ >= found->from) return;
        add_once(found->name, line,
                 fmt::format("{}{}{} comes only in unit {}, lesson {}", at, at.empty() ? "" : ": ",
                             found->name, found->from.unit, found->from.lesson));
    }

    void check_hands(const Section& section) {
        const auto right = section.voices.find("rh"), left = section.voices.find("lh");
        if (right == section.voices.end() || left == section.voices.end()) return;
        for (std::size_t i = 0; i < section.bars; ++i)
            for (u64 tick = 0; const Item& item : right->second[i].items) {
                const Span span{tick, tick += item.duration};
                if (item.kind == Item::Notes && sounds_during(left->second[i], span))
                    return needs(Skill::HandsTogether, right->second[i].line,
                                 fmt::format("section [{}] bar {}", section.name, i + 1));
            }
    }

    /// Ticks from the start of the bar.
    struct Span {
        u64 start{}, end{};
    };
    static bool sounds_during(const Bar& bar, Span span) {
        for (u64 tick = 0; const Item& item : bar.items) {
            const u64 start = tick;
            tick += item.duration;
            if (item.kind == Item::Notes && start < span.end && span.start < tick) return true;
        }
        return false;
    }

    void check_keys() {
        if (lesson_.pickup > 0) needs(Skill::Pickups, lesson_.line, "");
        for (const SongScore& score : scores_) {
            const auto played = [&](bool black) {
                return std::ranges::any_of(score.notes, [&](const NoteEvent& note) {
                    return is_played(note) && is_black(note.pitch_midi) == black;
                });
            };
            if (played(true) && played(false)) needs(Skill::Accidentals, lesson_.line, "");
        }
    }

    /// With a capo one tends to write the shape in place of the chord that sounds.
    void check_capo() {
        for (std::size_t i = 0; i < scores_.size(); ++i) {
            const auto& chords = design_.variants[i].backing.chords;
            for (std::size_t c = 0; c < chords.size(); ++c) {
                const u64 end = c + 1 < chords.size() ? chords[c + 1].tick : ~u64{0};
                const ChordSymbol chord = *parse_chord(chords[c].symbol);
                bool fits = false, fits_as_shape = false;
                for (const NoteEvent& note : scores_[i].notes) {
                    if (!is_played(note) || note.start_tick < chords[c].tick || note.start_tick >= end)
                        continue;
                    fits |= chord.has_tone(note.pitch_midi);
                    fits_as_shape |= chord.has_tone(note.pitch_midi - lesson_.capo);
                }
                if (fits_as_shape && !fits)
                    add_once("capo", lesson_.line,
                             fmt::format("no note fits the chord {}: with this capo its shape sounds as {}",
                                         chord.text, transposed(chord, lesson_.capo).text));
            }
        }
    }

    struct Found {
        ContentFault fault;
        std::size_t times = 0;
    };

    const UnitSrc& unit_;
    const LessonSrc& lesson_;
    std::span<const std::string> bands_;
    const LessonDesign& design_;
    const std::vector<SongScore>& scores_;
    bool is_song_;
    CoursePlace place_;
    std::vector<ContentFault> faults_;
    std::map<std::string, Found> found_;
};

} // namespace

std::vector<ContentFault> check_lesson(const UnitSrc& unit, const LessonSrc& lesson,
                                       const CompiledLesson& compiled, std::span<const std::string> bands) {
    return LessonCheck(unit, lesson, compiled, bands).run();
}

TuneFacts tune_facts(const SongScore& score, const design::Variant& set) {
    constexpr std::string_view degrees[] = {"1", "b2", "2", "b3", "3", "4", "#4", "5", "b6", "6", "b7", "7"};
    TuneFacts facts;
    facts.lowest = 127;
    facts.bars = set.backing.sections.back().end_bar;

    // The tune is the highest note of each moment; a hand's leaps are its own.
    std::vector<const NoteEvent*> tune;
    std::map<u64, u8> last_of_track;
    for (const NoteEvent& note : score.notes) {
        if (!is_played(note)) continue;
        ++facts.notes;
        facts.lowest = std::min(facts.lowest, note.pitch_midi);
        facts.highest = std::max(facts.highest, note.pitch_midi);
        if (!tune.empty() && tune.back()->start_tick == note.start_tick) {
            if (tune.back()->pitch_midi < note.pitch_midi) tune.back() = &note;
        } else {
            tune.push_back(&note);
        }
    }
    if (tune.empty()) return facts;

    auto chord = set.backing.chords.begin();
    auto bar = score.measures.begin();
    u32 first_bar = 0;
    for (const NoteEvent* note : tune) {
        while (chord + 1 != set.backing.chords.end() && (chord + 1)->tick <= note->start_tick) ++chord;
        while (bar + 1 != score.measures.end() && (bar + 1)->start_tick <= note->start_tick) ++bar;
        const u64 offset = note->start_tick - bar->start_tick;
        if (offset == 0 || (bar->numerator == 4 && bar->denominator == 4 && offset == ticks_per_whole / 2)) {
            ++facts.strong_beats;
            facts.on_chord += parse_chord(chord->symbol)->has_tone(note->pitch_midi);
        }
        const auto last = last_of_track.find(note->track_idx);
        const int step = last == last_of_track.end() ? 0 : note->pitch_midi - last->second;
        facts.largest_leap = std::max(facts.largest_leap, std::abs(step));
        last_of_track[note->track_idx] = note->pitch_midi;
        if (note == tune.front()) first_bar = bar->number;
        if (bar->number < first_bar + 2) {
            facts.rhythm += fmt::format("{}.{} ", bar->number - first_bar, offset);
            facts.contour += step > 0 ? '+' : step < 0 ? '-' : '=';
        }
    }
    const KeySigEvent& key = score.tempo_map.key_sigs.front();
    const int tonic = key.fifths * 7 + (key.is_minor ? 9 : 0);
    facts.last_degree = degrees[((tune.back()->pitch_midi - tonic) % 12 + 12) % 12];
    return facts;
}

} // namespace zorv
