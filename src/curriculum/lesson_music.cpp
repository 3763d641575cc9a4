// The music of a lesson: section heads with their options, copied and moved sections, alternative sets, the
// form, and the checks that no line can make alone.

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "curriculum/lesson_parser.hpp"

#include <algorithm>

namespace zorv {

namespace {

// The pointer leads into the vector and is good only until a section is added to it.
Section* find_section(std::vector<Section>& sections, std::string_view name) {
    const auto found = std::ranges::find(sections, name, &Section::name);
    return found == sections.end() ? nullptr : &*found;
}

// Fret and MIDI number move by the same amount. The sums are made in i64 so that the limits can be
// tested before narrowing to u8: fret 3 moved by -5 gives -2 and is refused instead of wrapping
// round. A pitch without a fret is tested against the MIDI range alone.
Parsed<> move_pitch(Pitch& pitch, std::string_view voice, i64 semitones) {
    const i64 fret = pitch.fret.value_or(0) + semitones, midi = pitch.midi + semitones;
    if (pitch.fret) {
        if (fret < 0) return refuse("{}: transposing by {} goes below fret 0", voice, semitones);
        if (fret > last_fret)
            return refuse("{}: transposing by {} goes above fret {}", voice, semitones, last_fret);
        pitch.fret = static_cast<u8>(fret);
    }
    if (midi < 0 || midi > 127) return refuse("transposed out of range");
    pitch.midi = static_cast<u8>(midi);
    return {};
}

/// Moves every written note and chord. Where the hand position does not name all notes of a voice, the hand
/// moves along and keeps its fingers.
Parsed<> transpose(const PlayingState& playing, Section& section, i32 semitones) {
    // Each voice is judged by itself, so one can get new fingers while another keeps its own. The
    // caller passes a copied section, so a refusal halfway leaves the source as it was.
    for (auto& [voice, bars] : section.voices) {
        std::vector<Pitch*> pitches;
        for (Bar& bar : bars)
            for (Item& item : bar.items)
                for (Pitch& pitch : item.pitches) pitches.push_back(&pitch);
        for (Pitch* pitch : pitches) TRY(move_pitch(*pitch, voice, semitones));
        // Asked only after all pitches have moved, because the usual finger depends on the new
        // place. Fret 0 counts as named, as an open string needs no place under the hand.
        const bool all_named = std::ranges::all_of(pitches, [&](const Pitch* pitch) {
            return pitch->fret == 0 || usual_finger(playing, voice, *pitch);
        });
        // Open strings are looked up again even when the rest keeps its fingers: a note moved from
        // fret 2 by -2 lands on fret 0, where its old finger no longer applies.
        for (Pitch* pitch : pitches)
            if (all_named || pitch->fret == 0) pitch->finger = usual_finger(playing, voice, *pitch);
    }
    for (ChordBar& bar : section.chords)
        for (ChordAt& at : bar) at.chord = transposed(at.chord, semitones);
    return {};
}

// Needs section.bars to be set already, which read_head does before it reads any option. In a
// section of 8 bars 7-8 is accepted and 7-9 is not.
std::optional<BarSpan> bars_within(std::string_view text, const Section& section) {
    const auto bars = parse_span(text);
    return bars && bars->last <= section.bars ? bars : std::nullopt;
}

// Both limits are included.
template <class T> std::optional<T> number_within(std::string_view text, T low, T high) {
    const auto value = read_number<T>(text);
    return value && *value >= low && *value <= high ? value : std::nullopt;
}

// The voice may be left out: "2" on a piano means two bars answered by rh, "2:lh" has them
// answered by lh. The count must be at least 1, since check_section divides by twice its value.
// The voice is stored under its internal name, so that it can be compared with the keys of
// section.voices.
std::optional<Section::Echo> read_echo(std::string_view value, InstrumentKind instrument) {
    const std::string_view usual = instrument == InstrumentKind::Piano ? "rh" : "gtr";
    const SplitText parts = split_once(value, ':').value_or(SplitText{value, usual});
    const auto bars = number_within<std::size_t>(parts.before, 1, most_bars);
    const std::string_view voice = voice_name(instrument, parts.after);
    if (!bars || !is_player_voice(voice)) return {};
    return Section::Echo{*bars, std::string(voice)};
}

// Options are separated by blanks, so a key that contains one is written with '_': "A_minor"
// reaches parse_key as "A minor".
std::optional<Key> read_key_option(std::string_view value) {
    std::string text(value);
    std::ranges::replace(text, '_', ' ');
    return parse_key(text);
}

// Each step runs only if the one before gave a value, so a missing ':', bars outside the section
// and a bad number all end in an empty result. "3-4:90" gives bars 3 to 4 and 90 bpm.
std::optional<Section::Ramp> read_ramp(std::string_view value, const Section& section) {
    const auto parts = split_once(value, ':');
    const auto bars = parts ? bars_within(parts->before, section) : std::nullopt;
    const auto bpm = bars ? read_number<f64>(parts->after) : std::nullopt;
    if (!bpm) return {};
    return Section::Ramp{*bars, *bpm};
}

// One option sets one flaw, and the others stay as they are, so flaw=ring and flaw=rush:200 can
// stand side by side. Nothing is written when the value is refused.
bool read_flaw(std::string_view value, Section& section) {
    if (value == "ring") return section.ring = true;
    const auto parts = split_once(value, ':');
    const auto ms = parts ? read_number<f64>(parts->after) : std::nullopt;
    if (!ms || (parts->before != "rush" && parts->before != "drag")) return false;
    (parts->before == "rush" ? section.rush_ms : section.drag_ms) = *ms;
    return true;
}

// A good value overwrites what the field held, be it from a copied section or from an earlier
// option with the same key; a bad one leaves the field alone.
template <class T>
Parsed<> store(std::optional<T> value, std::optional<T>& field, std::string_view complaint) {
    if (!value) return refuse("{}", complaint);
    field = std::move(value);
    return {};
}

// Serves only the message about unknown options. What is accepted is decided in read_option, so a
// new option has to be entered in both places.
constexpr std::string_view section_options[] = {"dens", "kind", "tempo", "ramp",    "metre", "key",
                                                "drop", "echo", "part",  "tension", "flaw"};

Parsed<> read_option(std::string_view option, InstrumentKind instrument, Section& section) {
    const auto pair = split_once(option, '=');
    if (!pair) return refuse("expected key=value, got '{}'", option);
    const auto [key, value] = *pair;
    const std::string bad_value = fmt::format("bad value in '{}'", option);

    if (key == "dens") return store(number_within<u8>(value, 0, 5), section.density, bad_value);
    if (key == "echo") return store(read_echo(value, instrument), section.echo, bad_value);
    if (key == "drop") return store(bars_within(value, section), section.drop, bad_value);
    if (key == "tempo") return store(read_number<f64>(value), section.tempo, bad_value);
    if (key == "metre") return store(parse_metre(value), section.metre, bad_value);
    if (key == "key") return store(read_key_option(value), section.key, bad_value);
    if (key == "ramp") return store(read_ramp(value, section), section.ramp, "expected ramp=<bars>:<bpm>");
    if (key == "tension")
        return store(number_within<u8>(value, 1, 10), section.tension, "expected tension=1..10");
    if (key == "part")
        return store(json::from_name<design::ConcertPart>(value), section.part,
                     "expected part=you, bramble, together or finale");
    if (key == "flaw") {
        if (!read_flaw(value, section)) return refuse("{}: write rush:200, drag:200 or ring", bad_value);
    } else if (key == "kind") {
        // Only the first character is kept. An empty "kind=" takes away the kind that a copied
        // section brought along.
        section.kind = value.empty() ? std::nullopt : std::optional(value.front());
    } else {
        return refuse("unknown section option '{}'{}", key, known(section_options));
    }
    return {};
}

/// `[A] 8 dens=2` or `[A'] = A +2 dens=3`, the opening bracket taken off.
Parsed<Section> read_head(std::string_view head, std::size_t line, const PlayingState& playing,
                          LessonSrc& lesson) {
    // After the bracket comes either a bar count or "=" with a source and perhaps a shift; every
    // word left over is an option. `option` moves forward over the words as they are used up.
    const auto parts = split_once(head, ']');
    if (!parts) return refuse("missing ']'");
    const auto options = words(parts->after);
    auto option = options.begin();

    Section section;
    if (option != options.end() && *option == "=") {
        const std::string_view source = ++option == options.end() ? std::string_view{} : *option++;
        // Searched in the set being written, so in a later set the source is that set's present
        // version of the section, replaced or not.
        const Section* copied = find_section(lesson.sets.back(), source);
        if (!copied) return refuse("section [{}] is not defined above", source);
        // A full copy, so moving it leaves the source untouched and "[A] = A +2" can replace A in
        // a later set. Everything but the prompts and the speech is taken over, including the
        // options, pedal and lyrics.
        section = *copied;
        section.prompts.clear();
        section.speech.clear();
        // The shift is known by its sign alone; a number without one would be read as an option
        // and refused.
        if (option != options.end() && (option->starts_with('+') || option->starts_with('-'))) {
            const auto semitones = read_number<i32>(*option++);
            if (!semitones) return refuse("bad transposition");
            TRY(transpose(playing, section, *semitones));
        }
    } else {
        const auto bars = option == options.end() ? std::nullopt : read_number<std::size_t>(*option++);
        if (!bars || *bars == 0 || *bars > most_bars) return refuse("expected: [A] <bars>");
        section.bars = *bars;
    }
    // Whatever is left at this point is an option. Bar counts, copies and shifts have been read
    // before and are open to the older edition too.
    if (option != options.end() && playing.edition == Edition::Older)
        return refuse("'{}': a section of the older courses has no options", *option);
    section.name = parts->before;
    // Must be the line of this head and not that of the source: read_voice takes bars with a
    // smaller line number for copied ones.
    section.line = line;
    const auto length = [&] { return bar_ticks(section.metre.value_or(lesson.metre)); };
    // Measured before the options are read, because one of them may change the metre. If the new
    // metre has bars of the same length, the copied notes stay.
    const u64 copied_length = length();
    for (; option != options.end(); ++option) TRY(read_option(*option, playing.instrument, section));
    if (length() != copied_length) { // the copied bars don't fit: all of them have to be written anew
        // Only the bars go, not the names of the voices. check_section therefore finds an empty
        // voice and refuses the section until new bars have been written for it.
        for (auto& [voice, bars] : section.voices) bars.clear();
        section.chords.clear();
    }
    return section;
}

/// Puts a section into the last set; the later sets only replace sections of the first.
Parsed<Section*> place_section(Section section, LessonSrc& lesson) {
    // The result points into the set and holds until the next section is added; read_music fetches
    // a new one with each head.
    auto& sections = lesson.sets.back();
    Section* const same = find_section(sections, section.name);
    if (lesson.sets.size() == 1) {
        if (same) return refuse("section [{}] is defined twice", section.name);
        return &sections.emplace_back(std::move(section));
    }
    // Every later set begins as a copy of set 1, so a name that is missing here is missing there
    // too. Within such a set a section may be replaced more than once.
    if (!same) return refuse("section [{}] is not in set 1", section.name);
    *same = std::move(section);
    return same;
}

// Runs after all lines have been read, since the bars of a voice may be spread over several lines
// and too few can only be seen at the end.
Parsed<> check_section(const Section& section, Edition edition) {
    for (const auto& [voice, bars] : section.voices)
        if (bars.empty())
            return refuse("section [{}] {} has no bars (a copy in another metre needs new ones)",
                          section.name, voice);
        else if (bars.size() != section.bars)
            return refuse("section [{}] {} has {} bars, the section has {}{}", section.name, voice,
                          bars.size(), section.bars,
                          section.echo && voice == "call" ? ": write '-' for each bar of an answer" : "");
    if (section.chords.empty() && edition == Edition::Current)
        return refuse("section [{}] needs a 'ch' line", section.name);
    if (section.echo) {
        const auto& [bars, voice] = *section.echo;
        const bool has_call = section.voices.contains("call") || section.voices.contains("rival");
        // Call and answer take turns of equal length, so echo=2 needs a multiple of 4 bars: 8 fit,
        // 6 do not. The answering voice must not be written out as well.
        if (section.bars % (2 * bars) != 0 || section.voices.contains(voice) || !has_call)
            return refuse(
                "section [{}] echo={} needs a call or rival line, no {} line, and a multiple of {} bars",
                section.name, bars, voice, 2 * bars);
    }
    return {};
}

// Set 1 stands for all sets, because later ones can replace sections but not add any. The check
// goes both ways: no unknown name in the form, and no section left out of it.
Parsed<> check_form(LessonSrc& lesson) {
    for (const std::string& name : lesson.form)
        if (!find_section(lesson.sets.front(), name))
            return refuse("form uses [{}], which is not defined", name);
    for (const Section& section : lesson.sets.front())
        if (std::ranges::find(lesson.form, section.name) == lesson.form.end())
            return refuse("section [{}] is never used in the form", section.name);
    return {};
}

} // namespace

Parsed<> LessonParser::read_music(TextLines body, LessonSrc& lesson) {
    lesson.sets.assign(1, {});
    Section* section = nullptr;
    for (const TextLine& text : body) {
        line = text.number;
        if (text.text.starts_with('[')) {
            const std::string_view head = std::string_view(text.text).substr(1);
            // The head is read completely before the section is placed, so the search for a source
            // still sees the old state of the set.
            section = TRY(place_section(TRY(read_head(head, line, playing, lesson)), lesson));
            continue;
        }
        const auto [key, value] = split_once(text.text, ' ').value_or(SplitText{text.text, {}});
        // A form line may stand anywhere, and the last one wins, as it replaces the names instead
        // of adding to them.
        if (key == "form") {
            const auto names = words(value);
            lesson.form.assign(names.begin(), names.end());
        } else if (key == "set") {
            // Starts from set 1, not from the set just written. The section pointer is cleared
            // because it still leads into the earlier set; music is refused until a new head has
            // come.
            lesson.sets.push_back(lesson.sets.front());
            section = nullptr;
        } else if (!section) {
            return refuse("'{}' must come after a [section]", key);
        } else {
            TRY(read_section_line(playing, line, section->metre.value_or(lesson.metre), key, value,
                                  *section));
        }
    }

    line = lesson.line;
    // Without a form line each section is played once, in the order written. If the form is still
    // empty after that, there were no sections.
    if (lesson.form.empty())
        for (const Section& each : lesson.sets.front()) lesson.form.push_back(each.name);
    if (lesson.form.empty()) return refuse("lesson {} has no music", lesson.id);
    for (const auto& set : lesson.sets)
        for (const Section& each : set) {
            // Set before the check so that a complaint leads to the head of the section and not to
            // the last line read.
            line = each.line;
            TRY(check_section(each, playing.edition));
        }
    line = lesson.line;
    TRY(check_form(lesson));
    // In each set either all sections have a part or none has. Two with a part and one without are
    // refused at the line of the one without.
    for (const auto& set : lesson.sets) {
        const auto has_part = [](const Section& each) { return each.part.has_value(); };
        if (std::ranges::none_of(set, has_part)) continue;
        const auto without_part = std::ranges::find_if_not(set, has_part);
        if (without_part != set.end()) {
            line = without_part->line;
            return refuse("section [{}] needs a part= like the other sections", without_part->name);
        }
        if (lesson.activity != Activity::Concert) return refuse("part= belongs to concerts");
    }
    return {};
}

} // namespace zorv
