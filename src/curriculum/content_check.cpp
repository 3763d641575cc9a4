#include "curriculum/content_check.hpp"

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "core/note_names.hpp"
#include "curriculum/taught.hpp"
#include "curriculum/track_roles.hpp"

#include <algorithm>
#include <fmt/ranges.h>
#include <set>

namespace zorv {

namespace {

/// What an interface can draw beside a card.
constexpr std::string_view diagrams[] = {"keyboard",   "fretboard", "strings", "tab",    "staff_treble",
                                         "staff_bass", "rhythm",    "chart",   "form",   "dynamics",
                                         "hand",       "fermata",   "pedal",   "contest"};

constexpr f64 slowest = 30, fastest = 240; // beats a minute

/// Between what an author can mean the number at this place of a header line.
struct HeaderNumber {
    std::string_view key;
    std::size_t place;
    std::string_view name;
    f64 least, most;
};
constexpr HeaderNumber header_numbers[] = {
    {"tempo", 0, "tempo", slowest, fastest},
    {"count", 0, "count", 0, 4},
    {"swing", 0, "swing", 0.5, 0.75},
    {"spread", 0, "spread", 0, 100},
    {"coins", 0, "coins", 1, 1000},
    {"success", 1, "the percent of success", 40, 90},
    {"success", 2, "the window of success", 40, 1000},
    {"goal", 0, "the percent of goal", 40, 90},
    {"goal", 1, "the experience of goal", 10, 500},
    {"goal", 2, "the coins of goal", 10, 500},
};

template <class T> std::string out_of_range(std::string_view what, const T& value, f64 least, f64 most) {
    return fmt::format("{} {}: between {} and {} is usual", what, value, least, most);
}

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
          scores_(compiled.scores), is_song_(lesson.fields.contains("level")) {}

    std::vector<ContentFault> run() {
        check_band();
        faults_ = check_numbers(lesson_);
        check_words();
        check_success();
        for (const auto& set : lesson_.sets)
            for (const Section& section : set) check_section(section);
        check_upbeat();
        check_reach();
        if (lesson_.capo > 0) check_capo();
        for (auto& [text, found] : found_) {
            if (found.times > 1) found.fault.text += fmt::format(" ({} times)", found.times);
            faults_.push_back(std::move(found.fault));
        }
        std::ranges::copy(check_taught(unit_, lesson_), std::back_inserter(faults_));
        std::ranges::stable_sort(faults_, {}, &ContentFault::line);
        return std::move(faults_);
    }

private:
    void add(std::size_t line, std::string text) { faults_.push_back({line, std::move(text)}); }

    /// A fault that tends to come in numbers is told once, at its first place.
    void add_once(std::string_view kind, std::size_t line, std::string text) {
        auto& found = found_[std::string(kind)];
        if (found.times++ == 0) found.fault = {line, std::move(text)};
    }

    void check_band() {
        if (std::ranges::find(bands_, lesson_.band) == bands_.end())
            add(lesson_.line, fmt::format("the band knows no style '{}': content/band/catalogue.json tells "
                                          "what each is like",
                                          lesson_.band));
    }

    void check_tempo_and_flaws(const Section& section) {
        const auto expect = [&](std::string_view what, f64 value, f64 least, f64 most) {
            if (value < least || value > most) add(section.line, out_of_range(what, value, least, most));
        };
        expect("tempo", section.tempo.value_or(slowest), slowest, fastest);
        if (section.ramp) expect("ramp to", section.ramp->target_bpm, slowest, fastest);
        for (const f64 flaw : {section.rush_ms, section.drag_ms})
            if (flaw != 0) expect("a flaw of", flaw, 50, 400);
        if ((section.rush_ms > 0 || section.drag_ms > 0 || section.ring) && !section.voices.contains("rival"))
            add(section.line, fmt::format("section [{}]: flaw= needs a rival line", section.name));
    }

    /// What a name stands for, and what has to stand beside it.
    void check_words() {
        if (!belongs_to(unit_.instrument, lesson_.tone.program))
            add(lesson_.line, fmt::format("tone {} belongs to another instrument", lesson_.tone.id));
        if (!lesson_.field("composer").starts_with("Quillomere") && !lesson_.fields.contains("source"))
            add(lesson_.line, "a borrowed tune needs a 'source' line: where it stands");
        for (const auto& [voice, keys] : lesson_.ranges)
            if (keys.first > keys.second || !is_player_voice(voice))
                add(lesson_.line, fmt::format("range {}: write a part of the learner, its lowest and its "
                                              "highest note",
                                              voice));
        for (const TheoryCard& card : lesson_.cards) {
            if (card.body.empty()) add(lesson_.line, fmt::format("card '{}' has no text", card.title));
            if (std::ranges::find(diagrams, card.diagram_kind) == std::end(diagrams))
                add(lesson_.line, fmt::format("unknown diagram '{}'{}", card.diagram_kind, known(diagrams)));
        }
    }

    static bool belongs_to(InstrumentKind instrument, u8 program) {
        const bool is_bass = program >= 32 && program < 40;
        const bool is_guitar = (program >= 24 && program < 32) || (program >= 82 && program < 87);
        switch (instrument) {
        case InstrumentKind::Piano: return !is_bass && !is_guitar;
        case InstrumentKind::Guitar: return is_guitar;
        case InstrumentKind::Bass: return is_bass;
        }
        return true;
    }

    /// A rule that the music gives no chance to meet locks every lesson behind this one.
    void check_success() {
        const bool waits = design_.wait_policy == WaitPolicy::FreeTime;
        for (std::size_t i = 0; i < design_.variants.size(); ++i) {
            const design::Variant& set = design_.variants[i];
            const auto needs = [&](bool has, std::string_view what) {
                if (!has)
                    add_once(what, lesson_.line,
                             fmt::format("activity {} with success {} needs {}", lesson_.field("activity"),
                                         json::name(design_.success.metric), what));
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
        check_tempo_and_flaws(section);
        if (section.tension && !section.part)
            add(section.line,
                fmt::format("section [{}]: tension= belongs to concerts, beside part=", section.name));
        if (metre.numerator > 32) add(section.line, "a bar has at most 32 beats");
        if (section.kind && std::string_view("iabe").find(*section.kind) == std::string_view::npos)
            add(section.line,
                fmt::format("section [{}] kind={}: write i for an introduction, a or b, or e for "
                            "an ending",
                            section.name, *section.kind));
        for (const ChordBar& bar : section.chords)
            for (const ChordAt& at : bar) check_chord(section, at.chord);
        for (const auto& [name, bars] : section.voices) {
            check_hairpins(section, name, bars);
            // The learner answers an echo with the notes of the call.
            const bool is_call = section.echo && (name == "call" || name == "rival");
            if (is_player_voice(name) || is_call)
                check_voice({section, is_call ? std::string_view(section.echo->voice) : name, bars});
        }
    }

    void check_chord(const Section& section, const ChordSymbol& chord) {
        for (const std::string_view name : split(chord.text, '/'))
            if (const auto root = read_note_name(name, 1);
                root->rest.starts_with('b') || root->rest.starts_with('#'))
                add_once("chord", section.line,
                         fmt::format("the band reads no second accidental: {}", chord.text));
    }

    /// A swell stays as soft as it began without a louder level at its top.
    void check_hairpins(const Section& section, std::string_view name, const std::vector<Bar>& bars) {
        const Item* open = nullptr;
        std::size_t line = section.line, number = 0;
        std::optional<u8> level; // the one before this section is not known
        const auto close = [&](std::optional<u8> reached) {
            if (!open) return;
            const bool rises = open->marks.front() == "<";
            if (!reached || (level && (rises ? *reached <= *level : *reached >= *level)))
                add_once("hairpin", line,
                         fmt::format("section [{}] {} bar {}: the hairpin leads nowhere, write the {} level "
                                     "that it reaches, as in {}",
                                     section.name, name, number, rises ? "louder" : "softer",
                                     rises ? "(p) (<) ... (f)" : "(f) (>) ... (p)"));
            open = nullptr;
        };
        for (std::size_t i = 0; i < bars.size(); ++i)
            for (const Item& item : bars[i].items) {
                if (item.kind == Item::Level) {
                    close(item.velocity);
                    level = item.velocity;
                }
                if (item.kind != Item::Hairpin) continue;
                close({});
                open = &item;
                line = bars[i].line;
                number = i + 1;
            }
        close({});
    }

    /// Where nothing sounds in the first half of the first bar, the piece begins before the beat.
    void check_upbeat() {
        const Section& first = *std::ranges::find(lesson_.sets.front(), lesson_.form.front(), &Section::name);
        const Metre metre = first.metre.value_or(lesson_.metre);
        u64 silence = bar_ticks(metre);
        for (const auto& [name, bars] : first.voices)
            for (u64 tick = 0; const Item& item : bars.front().items) {
                if (item.kind == Item::Notes) silence = std::min(silence, tick);
                tick += item.duration;
            }
        const u64 beats = silence == 0 ? 0 : (bar_ticks(metre) - silence) / beat_ticks(metre);
        const auto written = read_number<f64>(lesson_.field("pickup"));
        if (written && beats == 0)
            add(lesson_.line, "the piece has no upbeat, it begins on the first beat: no pickup");
        else if (written && *written != static_cast<f64>(beats))
            add(lesson_.line,
                fmt::format("pickup {}: the first bar has {} beats behind its rests", *written, beats));
        else if (!written && 2 * silence >= bar_ticks(metre) && beats > 0)
            add(lesson_.line, fmt::format("the piece begins with an upbeat: pickup {}", beats));
    }

    /// What two notes of one line ask of the hand: joined notes lie on one string, and fingers follow the
    /// keys.
    void check_line(const PlayedVoice& voice) {
        const Pitch* last = nullptr;
        for (std::size_t i = 0; i < voice.bars.size(); ++i) {
            const Pitch* last_in_bar = nullptr; // from bar to bar the hand may move
            for (const Item& item : voice.bars[i].items) {
                if (item.duration == 0 && !item.grace) continue;
                const Pitch* next = item.kind == Item::Notes ? &item.pitches.front() : nullptr;
                if (next) {
                    const std::string fault =
                        next->string ? slur_fault(last, item) : finger_fault(voice, last_in_bar, item);
                    if (!fault.empty())
                        add_once("line", voice.bars[i].line,
                                 fmt::format("section [{}] {} bar {}: {}", voice.section.name, voice.name,
                                             i + 1, fault));
                }
                last = last_in_bar = next;
            }
        }
    }

    static std::string slur_fault(const Pitch* last, const Item& item) {
        const Pitch& next = item.pitches.front();
        for (const std::string_view mark : item.marks) {
            if (mark != "ho" && mark != "po" && mark != "sl") continue;
            if (!last || last->string != next.string)
                return fmt::format("{{{}}} joins two notes of one string", mark);
            if (mark == "sl" && next.fret == 0) return "a slide cannot end on an open string";
            if (mark == "ho" && next.midi <= last->midi) return "a hammer-on rises";
            if (mark == "po" && next.midi >= last->midi) return "a pull-off falls";
        }
        return {};
    }

    /// The fingers stand in the order of the keys: within a chord, and from key to neighbouring key, where
    /// only the thumb passes below the others.
    static std::string finger_fault(const PlayedVoice& voice, const Pitch* last, const Item& item) {
        std::vector<std::pair<int, int>> keys; // and their fingers, from the thumb's side
        const int side = voice.name.starts_with("lh") ? -1 : 1;
        const Pitch& next = item.pitches.front();
        if (last && item.pitches.size() == 1 && std::abs(next.midi - last->midi) <= 2 &&
            last->finger.value_or(1) != 1 && next.finger.value_or(1) != 1 && last->finger != next.finger)
            keys.emplace_back(side * last->midi, *last->finger);
        for (const Pitch& pitch : item.pitches)
            if (pitch.finger) keys.emplace_back(side * pitch.midi, *pitch.finger);
        std::ranges::sort(keys);
        const auto crossed = std::ranges::adjacent_find(
            keys, [](const auto& a, const auto& b) { return a.first < b.first && a.second >= b.second; });
        return crossed == keys.end() ? ""
                                     : fmt::format("finger {} lies across finger {}", crossed->second,
                                                   std::next(crossed)->second);
    }

    void check_voice(const PlayedVoice& voice) {
        check_line(voice);
        const auto range = lesson_.ranges.find(
            voice.name.ends_with('2') ? voice.name.substr(0, voice.name.size() - 1) : voice.name);
        for (std::size_t i = 0; i < voice.bars.size(); ++i) {
            const Bar& bar = voice.bars[i];
            const std::string at =
                fmt::format("section [{}] {} bar {}", voice.section.name, voice.name, i + 1);
            for (const Item& item : bar.items)
                for (const Pitch& pitch : item.pitches) {
                    const std::string name = midi_note_name(pitch.midi);
                    if (range == lesson_.ranges.end())
                        add_once("no range", bar.line, fmt::format("{}: no range line for this voice", at));
                    else if (pitch.midi < range->second.first || pitch.midi > range->second.second)
                        add_once("range", bar.line, fmt::format("{}: {} lies outside the range", at, name));
                    if (!is_song_ && !pitch.finger && pitch.fret != 0)
                        add_once("finger", bar.line,
                                 fmt::format("{}: {} has no finger: {}, or write one behind it, as in {}", at,
                                             name, pitch.fret ? "add a 'pos' line" : "name its key in 'hand'",
                                             pitch.fret ? "3/2:2" : name + ":2"));
                }
        }
    }

    /// What lies below one hand at each moment, second voices and held notes included.
    void check_reach() {
        for (const SongScore& score : scores_) {
            // The pedal keeps what the hand has left.
            const bool has_pedal = std::ranges::any_of(score.controls, [](const ControlEvent& c) {
                return std::holds_alternative<SustainPedal>(c);
            });
            std::vector<const NoteEvent*> held;
            for (const NoteEvent& note : score.notes) {
                if (!is_played(note) || note.duration_ticks == 0) continue;
                std::erase_if(held, [&](const NoteEvent* other) {
                    return (has_pedal ? other->start_tick + 1 : end_tick(*other)) <= note.start_tick;
                });
                held.push_back(&note);
                const std::string fault = note.string_num ? grip_fault(held) : span_fault(held, note.hand);
                if (fault.empty()) continue;
                const auto next_bar =
                    std::ranges::upper_bound(score.measures, note.start_tick, {}, &MeasureMarker::start_tick);
                add_once("reach", lesson_.line,
                         fmt::format("bar {}: {}", std::prev(next_bar)->number, fault));
            }
        }
    }

    static std::string span_fault(std::span<const NoteEvent* const> held, Hand hand) {
        u8 lowest = 127, highest = 0;
        for (const NoteEvent* note : held) {
            if (note->hand != hand) continue;
            lowest = std::min(lowest, note->pitch_midi);
            highest = std::max(highest, note->pitch_midi);
        }
        constexpr int ninth = 14;
        if (highest - lowest <= ninth) return {};
        return fmt::format("one hand holds {} and {}", midi_note_name(lowest), midi_note_name(highest));
    }

    static std::string grip_fault(std::span<const NoteEvent* const> held) {
        constexpr int frets_of_a_hand = 4;
        std::set<u8> strings;
        std::map<u8, u8> fingers; // and the fret that each presses
        u8 lowest = last_fret, highest = 0;
        for (const NoteEvent* note : held) {
            if (!strings.insert(*note->string_num).second)
                return fmt::format("two notes at once on string {}", *note->string_num);
            const u8 fret = note->fret.value_or(0);
            if (fret == 0) continue;
            lowest = std::min(lowest, fret);
            highest = std::max(highest, fret);
            if (note->finger && fingers.try_emplace(*note->finger, fret).first->second != fret)
                return fmt::format("finger {} on two frets at once", *note->finger);
        }
        if (highest - lowest >= frets_of_a_hand)
            return fmt::format("one hand on frets {} to {}", lowest, highest);
        return {};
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
    std::vector<ContentFault> faults_;
    std::map<std::string, Found> found_;
};

} // namespace

std::vector<ContentFault> check_numbers(const LessonSrc& lesson) {
    std::vector<ContentFault> faults;
    for (const auto& [key, place, name, least, most] : header_numbers) {
        const auto parts = words(lesson.field(key));
        if (place >= parts.size() || parts[place] == "-") continue;
        const auto value = read_number<f64>(parts[place]);
        if (!value || *value < least || *value > most)
            faults.push_back({lesson.line, out_of_range(name, parts[place], least, most)});
    }
    return faults;
}

std::vector<ContentFault> check_lesson(const UnitSrc& unit, const LessonSrc& lesson,
                                       const CompiledLesson& compiled, std::span<const std::string> bands) {
    return LessonCheck(unit, lesson, compiled, bands).run();
}

namespace {

/// At each moment the highest note of those that a filter lets through.
template <class Filter> std::vector<const NoteEvent*> highest_notes(const SongScore& score, Filter filter) {
    std::vector<const NoteEvent*> highest;
    for (const NoteEvent& note : score.notes) {
        if (!filter(note)) continue;
        if (highest.empty() || highest.back()->start_tick != note.start_tick)
            highest.push_back(&note);
        else if (highest.back()->pitch_midi < note.pitch_midi)
            highest.back() = &note;
    }
    return highest;
}

/// What one remembers of a piece, cut where a section begins and after every four bars. A few notes, or a
/// line that only goes one way or to and fro, are everybody's.
std::vector<std::string> phrases_of(const SongScore& score, const design::Variant& set) {
    const auto tune = highest_notes(score, [&](const NoteEvent& note) {
        return is_played(note) || score.tracks[note.track_idx].name == tune_track;
    });
    constexpr std::size_t phrase_bars = 4;
    constexpr std::size_t fewest_notes = 7; // behind the first
    std::vector<std::string> phrases;
    std::string rhythm, contour;
    const auto has = [&](std::string_view steps) { return contour.find(steps) != contour.npos; };
    const auto finish = [&] {
        if (contour.size() >= fewest_notes && has("+") && has("-") && (has("++") || has("--")))
            phrases.push_back(rhythm + contour);
        rhythm.clear();
        contour.clear();
    };
    auto section = set.backing.sections.begin();
    std::size_t bar = 0, first_bar = 0;
    int last = 0;
    for (const NoteEvent* note : tune) {
        while (bar + 1 < score.measures.size() && score.measures[bar + 1].start_tick <= note->start_tick)
            ++bar;
        while (section + 1 != set.backing.sections.end() && section->end_bar <= bar) ++section;
        const std::size_t begin = bar - (bar - section->start_bar) % phrase_bars;
        if (begin != first_bar) finish();
        if (!rhythm.empty()) contour += note->pitch_midi > last ? '+' : note->pitch_midi < last ? '-' : '=';
        rhythm += fmt::format("{}.{} ", bar - begin, note->start_tick - score.measures[bar].start_tick);
        first_bar = begin;
        last = note->pitch_midi;
    }
    finish();
    return phrases;
}

} // namespace

/// The scale of a signature; a minor key has its raised sixth and seventh, too.
bool is_in_key(u8 pitch, const KeySigEvent& key) {
    const int degree = ((pitch - key.fifths * 7) % 12 + 12) % 12;
    const int major = 0b101010110101, raised = key.is_minor ? 1 << 6 | 1 << 8 : 0;
    return (major | raised) >> degree & 1;
}

TuneFacts tune_facts(const SongScore& score, const design::Variant& set) {
    constexpr std::string_view degrees[] = {"1", "b2", "2", "b3", "3", "4", "#4", "5", "b6", "6", "b7", "7"};
    TuneFacts facts;
    facts.lowest = 127;
    facts.bars = set.backing.sections.back().end_bar;

    for (const NoteEvent& note : score.notes) {
        if (!is_played(note)) continue;
        ++facts.notes;
        facts.lowest = std::min(facts.lowest, note.pitch_midi);
        facts.highest = std::max(facts.highest, note.pitch_midi);
    }
    const auto tune = highest_notes(score, is_played);
    if (tune.empty()) return facts;
    std::map<u64, u8> last_of_track; // a hand's leaps are its own

    auto chord = set.backing.chords.begin();
    auto bar = score.measures.begin();
    auto section = set.backing.sections.begin();
    const auto& keys = score.tempo_map.key_sigs;
    for (auto key = keys.begin(); const NoteEvent* note : tune) {
        while (key + 1 != keys.end() && (key + 1)->tick <= note->start_tick) ++key;
        ++facts.tune_notes;
        facts.in_key += is_in_key(note->pitch_midi, *key);
        while (chord + 1 != set.backing.chords.end() && (chord + 1)->tick <= note->start_tick) ++chord;
        while (bar + 1 != score.measures.end() && (bar + 1)->start_tick <= note->start_tick) ++bar;
        while (section + 1 != set.backing.sections.end() && section->end_bar <= bar - score.measures.begin())
            ++section;
        const u64 offset = note->start_tick - bar->start_tick;
        if (offset == 0 || (bar->numerator == 4 && bar->denominator == 4 && offset == ticks_per_whole / 2)) {
            for (ChordFit* fit : {&facts.fit, &facts.section_fits[section->label]}) {
                ++fit->notes;
                fit->on_chord += parse_chord(chord->symbol)->has_tone(note->pitch_midi);
            }
        }
        const auto last = last_of_track.find(note->track_idx);
        const int step = last == last_of_track.end() ? 0 : note->pitch_midi - last->second;
        facts.largest_leap = std::max(facts.largest_leap, std::abs(step));
        last_of_track[note->track_idx] = note->pitch_midi;
    }
    facts.phrases = phrases_of(score, set);
    const KeySigEvent& key = score.tempo_map.key_sigs.front();
    const int tonic = key.fifths * 7 + (key.is_minor ? 9 : 0);
    facts.last_degree = degrees[((tune.back()->pitch_midi - tonic) % 12 + 12) % 12];
    return facts;
}

} // namespace zorv
