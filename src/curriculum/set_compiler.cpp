#include "curriculum/set_compiler.hpp"

#include "base/numbers.hpp"
#include "curriculum/score_builder.hpp"
#include "curriculum/track_roles.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr u8 usual_velocity = 76;
constexpr u64 grace_ticks = 60;
constexpr std::string_view idea_voice = "idea"; // feeds free bars only, and never becomes a track

/// A note on its way into the score.
struct Note {
    u64 start{}, duration{};
    u32 bar{};
    Pitch pitch;
    std::vector<std::string_view> marks;
    std::optional<std::string> lyric;
};

struct DynamicAt {
    u64 tick{};
    std::optional<u8> level; // none where a hairpin starts
};

struct Voice {
    std::vector<Note> notes; // in the order written
    std::vector<DynamicAt> dynamics;
    std::map<std::pair<u8, std::optional<u8>>, std::size_t>
        open_ties; // key and string: the note that goes on
    std::vector<design::Stop> stops;
    std::vector<design::Strum> strums;

    int velocity_at(u64 tick) const;
};

/// A hairpin runs from the level before it to the next one.
int Voice::velocity_at(u64 tick) const {
    f64 level = usual_velocity;
    std::optional<u64> hairpin;
    for (const DynamicAt& dynamic : dynamics) {
        if (dynamic.tick <= tick) {
            if (dynamic.level) level = *dynamic.level;
            hairpin = dynamic.level ? std::nullopt : std::optional(dynamic.tick);
        } else if (dynamic.level) {
            if (!hairpin) break;
            const f64 way = static_cast<f64>(tick - *hairpin) / static_cast<f64>(dynamic.tick - *hairpin);
            return round_to<int>(level + way * (*dynamic.level - level));
        }
    }
    return static_cast<int>(level);
}

/// Where the places of one bar fall: the first half of each beat is stretched, the second half pressed
/// together. A beat written in triplets stays as it is, and so does what is left of a beat at the end of 7/8.
class Swing {
public:
    Swing(const Bar& bar, u64 length, f64 ratio)
        : middle_(ratio * quarter), is_straight_(length / ticks_per_quarter + 1, ratio <= 0.5) {
        constexpr u64 least_binary = ticks_per_quarter / 16; // a dotted 32nd ends on it, no triplet does
        is_straight_.back() = true;
        for (u64 tick = 0; const Item& item : bar.items) {
            tick += item.duration;
            if (tick % least_binary != 0) is_straight_[tick / ticks_per_quarter] = true;
        }
    }

    u64 operator()(u64 tick) const {
        if (is_straight_[tick / ticks_per_quarter]) return tick;
        const u64 offset = tick % ticks_per_quarter;
        const f64 x = static_cast<f64>(offset);
        const f64 moved = x <= half ? x / half * middle_ : middle_ + (x - half) / half * (quarter - middle_);
        return tick - offset + round_to<u64>(moved);
    }

private:
    static constexpr f64 quarter = ticks_per_quarter, half = quarter / 2;
    f64 middle_;
    std::vector<bool> is_straight_; // for each beat of the bar
};

/// A section on its place in the piece.
struct Place {
    const Section& section;
    u64 start{};
    u32 first_bar{};
    u64 bar_length{}, beat{};
    f64 bpm{};

    u32 bar(std::size_t written) const { return first_bar + static_cast<u32>(written) - 1; }
    u64 bar_start(u32 bar) const { return start + (bar - first_bar) * bar_length; }
    u64 phrase() const { return (section.echo ? section.echo->bars : section.bars) * bar_length; }
};

bool has_notes(const Bar& bar) {
    return std::ranges::any_of(bar.items, [](const Item& item) { return item.kind == Item::Notes; });
}

/// The answering voice: silent while the call sounds, then a copy of it.
std::vector<Bar> answer_bars(const Section& section) {
    std::vector<Bar> bars(section.bars, Bar{section.line, {}});
    for (std::size_t bar = 0; bar < section.bars; ++bar) {
        if (bar / section.echo->bars % 2 == 0) continue;
        for (const std::string_view caller : {"call", "rival"}) {
            const auto voice = section.voices.find(caller);
            if (voice == section.voices.end() || !has_notes(voice->second[bar - section.echo->bars]))
                continue;
            bars[bar] = voice->second[bar - section.echo->bars];
            break;
        }
    }
    return bars;
}

PlanSectionKind section_kind(const Section& section) {
    switch (section.kind.value_or(section.name.empty() ? ' ' : section.name.front())) {
    case 'i':
    case 'I': return PlanSectionKind::Intro;
    case 'a':
    case 'A': return PlanSectionKind::A;
    case 'e':
    case 'E': return PlanSectionKind::Ending;
    default: return PlanSectionKind::B;
    }
}

/// The same lesson always gets the same default band.
u64 band_seed(std::string_view lesson_id) {
    u64 seed = 1;
    for (const char byte : lesson_id) seed = (seed * 131 + static_cast<u8>(byte)) % (u64{1} << 40);
    return seed;
}

template <class T> void append(std::vector<T>& to, const std::vector<T>& from) {
    to.insert(to.end(), from.begin(), from.end());
}

class SetCompiler {
public:
    SetCompiler(const UnitSrc& unit, const LessonSrc& lesson, const std::vector<Section>& sections)
        : unit_(unit), lesson_(lesson), sections_(sections),
          builder_(lesson.title, std::string(lesson.field("composer")), unit.instrument, lesson.tempo,
                   lesson.metre, lesson.key) {
        builder_.score.tuning = lesson.tuning;
        plan_.ppqn = ticks_per_quarter;
        plan_.numerator = lesson.metre.numerator;
        plan_.denominator = lesson.metre.denominator;
        plan_.tempo = {{0, lesson.tempo}};
        plan_.swing_ratio = lesson.swing;
        plan_.style_id = lesson.band;
        plan_.density = lesson.density;
        plan_.seed = band_seed(lesson.id);
        plan_.metres = {{0, lesson.metre.numerator, lesson.metre.denominator}};
    }

    Result<CompiledSet, CurriculumError> compile() {
        for (const std::string& name : lesson_.form)
            TRY(add_section(*std::ranges::find(sections_, name, &Section::name)));
        std::ranges::stable_sort(variant_.cues, {}, &design::Cue::bar);
        raise_tension();
        if (plan_.chords.empty() || plan_.chords.front().tick != 0)
            return fail(error(lesson_.line, "the first bar needs a chord on beat 1"));
        if (!std::ranges::all_of(plan_.tempo,
                                 [](const PlanTempo& tempo) { return std::isfinite(tempo.bpm); }))
            return fail(
                error(lesson_.line, fmt::format("the tempo of {} is beyond all numbers", lesson_.id)));

        for (const auto& [tick, bpm] : plan_.tempo) builder_.set_tempo(tick, bpm);
        for (const VoiceTrack& role : track_roles) add_track(role);
        for (const auto& [tick, length] : pedals_) {
            builder_.add_pedal(tick, length, 0);
            if (unit_.instrument == InstrumentKind::Piano) builder_.add_pedal(tick, length, 1);
        }
        variant_.backing = std::move(plan_);
        CompiledSet set{std::move(builder_).build(), std::move(variant_)};
        // Bars at the end may be free, or the band's alone.
        if (set.score.measures.size() < bar_) set.score.measures = set.score.tempo_map.measures(tick_);
        return set;
    }

private:
    CurriculumError error(std::size_t line, std::string_view message) const {
        return source_error(unit_.file, line, message);
    }

    Result<void, CurriculumError> add_section(const Section& section) {
        change_metre_and_key(section);
        const Place place{section,
                          tick_,
                          bar_,
                          bar_ticks(metre_),
                          beat_ticks(metre_),
                          section.tempo.value_or(lesson_.tempo)};
        add_tempo(place);
        add_voices(place);
        TRY(add_lyrics(place));
        TRY(add_free_bars(place));
        add_chords(place);
        add_pedals(place);
        add_plan(place);
        tick_ += section.bars * place.bar_length;
        bar_ += static_cast<u32>(section.bars);
        return {};
    }

    void change_metre_and_key(const Section& section) {
        if (const Metre metre = section.metre.value_or(lesson_.metre); metre != metre_) {
            metre_ = metre;
            builder_.set_metre(tick_, metre);
            std::erase_if(plan_.metres, [&](const PlanMetre& other) { return other.tick == tick_; });
            plan_.metres.push_back({tick_, metre.numerator, metre.denominator});
        }
        if (const Key key = section.key.value_or(lesson_.key); key != key_) {
            key_ = key;
            builder_.set_key(tick_, key);
        }
    }

    void set_tempo(u64 tick, f64 bpm) {
        if (plan_.tempo.back().bpm == bpm) return;
        std::erase_if(plan_.tempo, [&](const PlanTempo& tempo) { return tempo.tick == tick; });
        plan_.tempo.push_back({tick, bpm});
    }

    void add_tempo(const Place& place) {
        set_tempo(place.start, place.bpm);
        if (!place.section.ramp) return;
        const auto& [bars, target] = *place.section.ramp;
        const u64 steps = (bars.last - bars.first + 1) * metre_.numerator;
        const u64 start = place.bar_start(place.bar(bars.first));
        for (u64 step = 1; step <= steps; ++step) {
            const f64 bpm =
                place.bpm + (target - place.bpm) * static_cast<f64>(step) / static_cast<f64>(steps);
            set_tempo(start + (step - 1) * place.beat, std::round(bpm * 100) / 100);
        }
    }

    void add_voices(const Place& place) {
        const Section& section = place.section;
        std::map<std::string_view, const std::vector<Bar>*> voices;
        for (const auto& [name, bars] : section.voices) voices[name] = &bars;
        std::vector<Bar> answer;
        if (section.echo) {
            answer = answer_bars(section);
            voices[section.echo->voice] = &answer;
            const u32 bars = static_cast<u32>(section.echo->bars);
            for (u32 bar = place.first_bar; bar < place.first_bar + section.bars; bar += 2 * bars)
                variant_.echoes.push_back({bar, bar + bars, bars});
        }
        for (const auto& [name, bars] : voices) {
            Voice& voice = voices_[std::string(name)];
            const std::size_t first = voice.notes.size();
            for (std::size_t i = 0; i < bars->size(); ++i)
                add_bar((*bars)[i], place, place.bar(i + 1), voice);
            if (name == "rival") play_like_a_rival(place, voice.notes, first);
        }
    }

    void add_bar(const Bar& bar, const Place& place, u32 number, Voice& voice) const {
        const u64 bar_start = place.bar_start(number);
        const Swing swung(bar, place.bar_length, lesson_.swing);
        u64 written = 0;
        for (const Item& item : bar.items) {
            u64 start = bar_start + swung(written);
            u64 end = bar_start + swung(written + item.duration);
            written += item.duration;
            switch (item.kind) {
            case Item::Rest: break;
            case Item::Stop: voice.stops.push_back({start, end - start}); break;
            case Item::Level: voice.dynamics.push_back({start, item.velocity}); break;
            case Item::Hairpin: voice.dynamics.push_back({start, {}}); break;
            case Item::Notes:
                if (item.grace) {
                    end = start;
                    start -= std::min(start, grace_ticks);
                }
                add_notes(item, start, end, number, voice);
            }
        }
    }

    void add_notes(const Item& item, u64 start, u64 end, u32 bar, Voice& voice) const {
        for (const Pitch& pitch : item.pitches) {
            std::size_t index = voice.notes.size();
            const std::pair held_on(pitch.midi, pitch.string);
            if (const auto tie = voice.open_ties.extract(held_on); !tie.empty())
                if (const Note& held = voice.notes[tie.mapped()]; held.start + held.duration == start)
                    index = tie.mapped();
            if (index == voice.notes.size()) voice.notes.push_back({start, 0, bar, pitch, item.marks, {}});
            voice.notes[index].duration = end - voice.notes[index].start;
            if (item.tie) voice.open_ties[held_on] = index;
        }
        if (item.pitches.size() > 1 && (item.strum || item.pitches.front().string)) {
            const bool slow =
                std::ranges::any_of(item.marks, [](auto mark) { return mark == "slow" || mark == "roll"; });
            voice.strums.push_back(
                {start, item.strum.value_or(design::StrumDirection::Down),
                 slow ? multiply_saturating<u32>(4, lesson_.spread_ms) : lesson_.spread_ms});
        }
    }

    /// The rival lets notes ring into the next ones, hurries through a phrase, or comes late to the beat.
    static void play_like_a_rival(const Place& place, std::vector<Note>& notes, std::size_t first) {
        const Section& section = place.section;
        const u64 phrase = place.phrase();
        const auto ticks = [&](f64 ms) { return ms * place.bpm / 60'000 * ticks_per_quarter; };
        // A grace note on the first beat starts before the section.
        const auto into_section = [&](const Note& note) {
            return std::max(note.start, place.start) - place.start;
        };

        if (section.ring)
            for (std::size_t i = first; i < notes.size(); ++i) {
                Note& note = notes[i];
                const u64 phrase_end = place.start + (into_section(note) / phrase + 1) * phrase;
                const auto next = std::find_if(
                    notes.begin() + static_cast<std::ptrdiff_t>(i), notes.end(), [&](const Note& later) {
                        return later.start > note.start && later.pitch.string == note.pitch.string;
                    });
                note.duration =
                    (next == notes.end() ? phrase_end : std::min(next->start, phrase_end)) - note.start;
            }

        for (std::size_t i = first; i < notes.size(); ++i) {
            Note& note = notes[i];
            const u64 into = into_section(note) % phrase;
            const u64 early =
                round_to<u64>(ticks(section.rush_ms) * static_cast<f64>(into) / static_cast<f64>(phrase));
            note.start -= std::min(early, note.start);
            if (section.drag_ms <= 0) continue;
            const u64 beat = into % place.bar_length / place.beat;
            const f64 share = beat == 0 ? 0 : beat == 1 ? 1 : 0.5;
            const u64 late = std::min(round_to<u64>(ticks(section.drag_ms) * share), note.duration / 2);
            note.start += late;
            note.duration -= late;
        }
    }

    /// The notes that the words of a bar are sung to, one for each moment: of the first voice that has enough
    /// of them, else of the one with most.
    std::vector<Note*> sung_notes(u32 bar, std::size_t words) {
        std::vector<Note*> most;
        for (const std::string_view name : {"rh", "gtr", "lh", "call", "rival", "tune"}) {
            const auto voice = voices_.find(name);
            if (voice == voices_.end()) continue;
            std::vector<Note*> notes;
            for (Note& note : voice->second.notes)
                if (note.bar == bar && (notes.empty() || notes.back()->start != note.start))
                    notes.push_back(&note);
            if (notes.size() > most.size()) most = std::move(notes);
            if (most.size() >= words) break;
        }
        return most;
    }

    Result<void, CurriculumError> add_lyrics(const Place& place) {
        for (const auto& [bar, syllables] : place.section.lyrics) {
            const auto notes = sung_notes(place.bar(bar), syllables.size());
            if (notes.size() < syllables.size())
                return fail(error(place.section.line,
                                  fmt::format("section [{}] ly bar {}: {} words for {} notes",
                                              place.section.name, bar, syllables.size(), notes.size())));
            for (std::size_t i = 0; i < syllables.size(); ++i)
                notes[i]->lyric = syllables[i] == "_" ? std::nullopt : std::optional(syllables[i]);
        }
        return {};
    }

    Result<void, CurriculumError> add_free_bars(const Place& place) {
        for (const auto& [bars, goal] : place.section.free) {
            design::FreeRegion region{
                place.bar(bars.first), place.bar(bars.last) + 1, lesson_.free_pcs, goal, {}};
            const auto inside = [&](const Note& note) {
                return note.bar >= region.start_bar && note.bar < region.end_bar;
            };
            for (const auto& [name, voice] : voices_)
                if (is_player_voice(name) && std::ranges::any_of(voice.notes, inside))
                    return fail(error(place.section.line,
                                      fmt::format("section [{}] {} has notes inside free bars {}-{}",
                                                  place.section.name, name, bars.first, bars.last)));
            if (const auto idea = voices_.find(idea_voice); idea != voices_.end())
                for (const Note& note : idea->second.notes)
                    if (inside(note))
                        region.idea.push_back(
                            {note.start, note.duration, note.pitch.midi, note.pitch.string, note.pitch.fret});
            variant_.free_regions.push_back(std::move(region));
        }
        return {};
    }

    void add_chords(const Place& place) {
        for (u32 bar = place.first_bar; const ChordBar& chords : place.section.chords) {
            const u64 start = place.bar_start(bar++);
            for (const auto& [offset, chord] : chords)
                if (plan_.chords.empty() || plan_.chords.back().symbol != chord.text)
                    plan_.chords.push_back(
                        {start + offset, chord.root_pc, chord.family(), chord.bass_pc, chord.text});
        }
    }

    void add_pedals(const Place& place) {
        for (u32 bar = place.first_bar; const u8 count : place.section.pedal) {
            const u64 start = place.bar_start(bar++);
            if (count == 3)
                pedals_.back().second += place.bar_length;
            else
                for (u8 i = 0; i < count; ++i)
                    pedals_.push_back({start + i * (place.bar_length / count), place.bar_length / count});
        }
    }

    void add_plan(const Place& place) {
        const Section& section = place.section;
        const u32 end_bar = place.bar(section.bars) + 1;
        for (const auto& [bar, speaker, text] : section.prompts)
            variant_.cues.push_back({place.bar(bar), text, {}});
        for (const auto& [bar, speaker, text] : section.speech)
            variant_.cues.push_back({place.bar(bar), text, speaker});
        if (section.drop)
            plan_.drop_outs.push_back({place.bar(section.drop->first), place.bar(section.drop->last) + 1});
        if (section.part)
            variant_.sections.push_back(
                {section.name, *section.part, section.tension.value_or(0), place.first_bar, end_bar});
        plan_.sections.push_back({section_kind(section), place.first_bar, end_bar, section.name,
                                  section.density.value_or(lesson_.density)});
    }

    /// A concert grows tenser from section to section where it does not say otherwise.
    void raise_tension() {
        auto& sections = variant_.sections;
        const f64 steps = static_cast<f64>(std::max<std::size_t>(sections.size(), 2) - 1);
        for (std::size_t i = 0; i < sections.size(); ++i)
            if (sections[i].tension == 0)
                sections[i].tension = round_to<u8>(2 + 8 * static_cast<f64>(i) / steps);
    }

    void add_track(const VoiceTrack& role) {
        const auto first = voices_.find(role.voice);
        const auto second = voices_.find(fmt::format("{}2", role.voice));
        if (first == voices_.end() && second == voices_.end()) return;
        const Tone& tone = role.name == tune_track    ? lesson_.tune_tone
                           : role.name == rival_track ? lesson_.rival_tone
                                                      : lesson_.tone;
        const std::string_view name = role.name.empty() ? label(unit_.instrument) : role.name;
        const u64 track = builder_.add_track(std::string(name), role.channel, tone.program, role.hand);
        for (const auto voice : {first, second})
            if (voice != voices_.end()) add_voice_notes(track, role.hand, voice->first, voice->second);
    }

    void add_voice_notes(u64 track, Hand hand, std::string_view name, const Voice& voice) {
        for (const Note& note : voice.notes) {
            int velocity = voice.velocity_at(note.start);
            u64 duration = note.duration;
            for (const std::string_view mark : note.marks) {
                if (mark == "accent") velocity += 16;
                if (mark == "staccato") duration = std::max<u64>(duration / 2, 1);
                variant_.marks.push_back({note.start, note.pitch.midi, std::string(mark)});
            }
            NoteEvent& event =
                builder_.add_note(track, note.pitch.midi, note.start, duration, velocity, hand);
            event.finger = note.pitch.finger;
            event.string_num = note.pitch.string;
            event.fret = note.pitch.fret;
            event.lyric = note.lyric;
        }
        if (!is_player_voice(name)) return;
        append(variant_.stops, voice.stops);
        append(variant_.strums, voice.strums);
    }

    const UnitSrc& unit_;
    const LessonSrc& lesson_;
    const std::vector<Section>& sections_;
    ScoreBuilder builder_;
    BackingSpec plan_;
    design::Variant variant_;
    std::map<std::string, Voice, std::less<>> voices_;
    std::vector<std::pair<u64, u64>> pedals_; // tick, length
    // Where the next section begins, and what is in force there.
    u64 tick_ = 0;
    u32 bar_ = 0;
    Metre metre_ = lesson_.metre;
    Key key_ = lesson_.key;
};

} // namespace

Result<CompiledSet, CurriculumError> compile_set(const UnitSrc& unit, const LessonSrc& lesson,
                                                 std::size_t set) {
    return SetCompiler(unit, lesson, lesson.sets.at(set)).compile();
}

f64 length_ms(const SongScore& score, const BackingSpec& plan) {
    const u32 bars = plan.sections.empty() ? 0 : plan.sections.back().end_bar;
    u64 tick = 0;
    for (u32 bar = 0, metre = 0; bar < bars; ++bar) {
        while (metre + 1 < plan.metres.size() && plan.metres[metre + 1].tick <= tick) ++metre;
        tick += bar_ticks({plan.metres[metre].numerator, plan.metres[metre].denominator});
    }
    return score.tempo_map.tick_to_ms(tick);
}

} // namespace zorv
