#include "curriculum/notation.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <array>

namespace zorv {

namespace {

constexpr u8 wrap_pitch_class(int semitone) { return static_cast<u8>((semitone % 12 + 12) % 12); }

// clang-format off
struct KnownTone { std::string_view id; u8 program; };
constexpr KnownTone known_tones[] = {
    {"grand", 0},      {"bright", 1},    {"felt", 2},         {"honky", 3},    {"ep", 4},         {"glass", 5},
    {"harp", 6},       {"clav", 7},      {"celesta", 8},      {"musicbox", 10}, {"vibes", 11},    {"marimba", 12},
    {"org", 16},       {"rotary", 17},   {"church", 19},      {"reed", 20},    {"harmonica", 22}, {"nylon", 24},
    {"steel", 25},     {"jazz", 26},     {"clean", 27},       {"mut", 28},     {"odrive", 29},    {"dist", 30},
    {"upright", 32},   {"finger", 33},   {"pick", 34},        {"fretless", 35}, {"slap", 36},     {"synthbass", 38},
    {"strings", 48},   {"flute", 73},    {"tremep", 82},      {"twelve", 83},  {"pianostrings", 84}, {"chorus", 85},
    {"tremgtr", 86},   {"dream", 88},    {"warm", 90},
};

struct Dynamic { std::string_view name; u8 velocity; };
constexpr Dynamic levels[] = {{"pp", 38}, {"p", 50}, {"mp", 62}, {"mf", 76}, {"f", 92}, {"ff", 108}};

constexpr std::string_view brace_marks[] = {"pm", "ho", "po", "sl", "bu1", "bu2", "vib", "x", "harm", "roll", "let", "slow"};
// clang-format on

std::optional<u64> duration_of(char letter) {
    switch (letter) {
    case 'w': return 1920;
    case 'h': return 960;
    case 'q': return 480;
    case 'e': return 240;
    case 's': return 120;
    case 't': return 60;
    case 'g': return 0;
    default: return {};
    }
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }

Parsed<Pitch> fretted_pitch(const PlayingState& state, u8 string, u8 fret) {
    const auto open = open_midi_for_string(state.tuning, string);
    if (!open) return refuse("no string {} in this tuning", string);
    if (fret > last_fret) return refuse("fret {} is above {}", fret, last_fret);
    const int midi = *open + fret + state.capo;
    if (midi > 127) return refuse("note out of range");

    Pitch pitch{static_cast<u8>(midi), {}, string, fret};
    pitch.finger = usual_finger(state, {}, pitch);
    return pitch;
}

Parsed<Pitch> read_fretted(const PlayingState& state, std::string_view& text) {
    const auto parts = split_once(text, '/');
    if (!parts) return refuse("expected string/fret, e.g. 6/3");
    const std::string_view digits =
        parts->after.substr(0, std::ranges::find_if_not(parts->after, is_digit) - parts->after.begin());
    const auto string = read_number<u8>(parts->before);
    if (!string) return refuse("bad string number");
    const auto fret = read_number<u8>(digits);
    if (!fret) return refuse("bad fret number");
    text = parts->after.substr(digits.size());
    return fretted_pitch(state, *string, *fret);
}

Parsed<Pitch> read_named(const PlayingState& state, std::string_view voice, std::string_view& text,
                         Octave& octave) {
    const auto name = read_note_name(text);
    if (!name) return refuse("'{}' is not a note, rest or chord", text);
    if (voice.starts_with("gtr")) return refuse("guitar notes are written string/fret, e.g. 6/3");
    text = name->rest;
    if (!text.empty() && is_digit(text.front())) {
        octave = text.front() - '0';
        text.remove_prefix(1);
    }
    if (!octave) return refuse("the first note of a line needs an octave, e.g. Bb4");
    const int midi = (*octave + 1) * 12 + name->semitone;
    if (midi < 0 || midi > 127) return refuse("note out of range");

    Pitch pitch{static_cast<u8>(midi), {}, {}, {}};
    pitch.finger = usual_finger(state, voice, pitch);
    return pitch;
}

/// The text up to a closing sign, which is taken off too.
std::optional<std::string_view> take_until(std::string_view& text, char closing) {
    const auto parts = split_once(text, closing);
    if (!parts) return {};
    text = parts->after;
    return parts->before;
}

Parsed<std::vector<Pitch>> read_chord_notes(const PlayingState& state, std::string_view voice,
                                            std::string_view notes, Octave& octave) {
    std::vector<Pitch> pitches;
    for (std::string_view rest : split(notes, '_')) {
        Pitch pitch = TRY(read_pitch(state, voice, rest, octave));
        if (rest.starts_with(':')) {
            pitch.finger = read_number<u8>(rest.substr(1));
            if (!pitch.finger) return refuse("bad finger");
        } else if (!rest.empty()) {
            return refuse("unexpected '{}' inside the chord", rest);
        }
        pitches.push_back(pitch);
    }
    return pitches;
}

Parsed<std::vector<Pitch>> read_strum(const PlayingState& state, std::string_view strum) {
    const SplitText parts = split_once(strum, ':').value_or(SplitText{strum, "1-9"});
    const auto strings = parse_span(parts.after);
    if (!strings) return refuse("bad string span");
    const auto shape = state.shapes.find(parts.before);
    if (shape == state.shapes.end()) return refuse("shape '{}' is not defined in this lesson", parts.before);

    std::vector<Pitch> pitches;
    for (const auto& [string, fret, finger] : shape->second) {
        if (string < strings->first || string > strings->last) continue;
        Pitch pitch = TRY(fretted_pitch(state, string, fret));
        if (finger) pitch.finger = finger;
        pitches.push_back(pitch);
    }
    if (pitches.empty()) return refuse("no strings left in this strum");
    return pitches;
}

Parsed<Item> read_dynamic(Edition edition, std::string_view name) {
    Item item;
    item.duration = 0;
    if (edition == Edition::Older)
        if (const auto velocity = read_number<u8>(name); velocity && *velocity > 0 && *velocity < 128) {
            item.kind = Item::Level;
            item.velocity = *velocity;
            return item;
        }
    if (edition == Edition::Current && (name == "<" || name == ">")) {
        item.kind = Item::Hairpin;
        item.marks.push_back(name == "<" ? "<" : ">");
        return item;
    }
    const auto level = std::ranges::find(levels, name, &Dynamic::name);
    if (level == std::end(levels))
        return refuse("unknown dynamic '{}'{}", name, known(levels, &Dynamic::name));
    item.kind = Item::Level;
    item.velocity = level->velocity;
    item.marks.push_back(level->name);
    return item;
}

/// Takes "h", "e.", "q3" and the like.
void read_duration(std::string_view& text, Item& item) {
    if (text.empty()) return;
    if (const auto ticks = duration_of(text.front())) {
        item.duration = *ticks;
        item.grace = text.front() == 'g';
        text.remove_prefix(1);
    }
    if (text.starts_with('.'))
        item.duration = item.duration * 3 / 2;
    else if (text.starts_with('3'))
        item.duration = item.duration * 2 / 3;
    else
        return;
    text.remove_prefix(1);
}

Parsed<> read_signs(std::string_view text, std::string_view token, Item& item) {
    while (!text.empty()) {
        const std::string_view sign = first_chars(text, 1);
        text.remove_prefix(sign.size());
        switch (sign.front()) {
        case '~': item.tie = true; break;
        case '\'': item.marks.push_back("staccato"); break;
        case '!': item.marks.push_back("accent"); break;
        case '_': item.marks.push_back("tenuto"); break;
        case 'v': item.strum = design::StrumDirection::Down; break;
        case '^': item.strum = design::StrumDirection::Up; break;
        case ':':
            if (text.empty() || text.front() < '1' || text.front() > '5')
                return refuse("bad finger number after ':'");
            if (!item.pitches.empty()) item.pitches.front().finger = static_cast<u8>(text.front() - '0');
            text.remove_prefix(1);
            break;
        case '{': {
            const auto name = take_until(text, '}');
            if (!name) return refuse("missing '}}'");
            const auto mark = std::ranges::find(brace_marks, *name);
            if (mark == std::end(brace_marks))
                return refuse("unknown mark '{}'{}", *name, known(brace_marks));
            item.marks.push_back(*mark);
            break;
        }
        default: return refuse("unexpected '{}' in '{}'", sign, token);
        }
    }
    return {};
}

} // namespace

std::optional<NoteName> read_note_name(std::string_view text, std::size_t accidentals) {
    constexpr std::string_view letters = "C D EF G A B"; // a semitone each
    const std::size_t at = text.empty() || text.front() == ' ' ? letters.npos : letters.find(text.front());
    if (at == letters.npos) return {};
    NoteName name{static_cast<int>(at), text.substr(1)};
    for (; accidentals > 0 && (name.rest.starts_with('b') || name.rest.starts_with('#')); --accidentals) {
        name.semitone += name.rest.front() == '#' ? 1 : -1;
        name.rest.remove_prefix(1);
    }
    return name;
}

std::optional<u8> parse_pitch_class(std::string_view text) {
    const auto name = read_note_name(text);
    if (!name || !name->rest.empty()) return {};
    return wrap_pitch_class(name->semitone);
}

std::optional<u8> parse_midi_note(std::string_view text) {
    const auto name = read_note_name(text);
    const auto octave = name ? read_number<i32>(name->rest) : std::nullopt;
    if (!octave) return {};
    const i64 midi = (i64{*octave} + 1) * 12 + name->semitone;
    if (midi < 0 || midi > 127) return {};
    return static_cast<u8>(midi);
}

std::optional<ChordSymbol> parse_chord(std::string_view text) {
    ChordSymbol chord{std::string(text), {}, {}, {}};
    const auto slash = split_once(text, '/');
    if (slash) {
        chord.bass_pc = parse_pitch_class(slash->after);
        if (!chord.bass_pc) return {};
        text = slash->before;
    }
    const auto root = read_note_name(text);
    if (!root) return {};
    chord.root_pc = wrap_pitch_class(root->semitone);
    const auto quality = read_chord_suffix(root->rest);
    // Lessons spell each chord in one way, and have no minor chord with a major seventh.
    if (!quality || chord_suffix(*quality) != root->rest || *quality == ChordQuality::MinorMajor7) return {};
    chord.quality = *quality;
    return chord;
}

PlanQuality ChordSymbol::family() const {
    switch (quality) {
    case ChordQuality::Minor:
    case ChordQuality::MinorSixth:
    case ChordQuality::MinorMajor7: return PlanQuality::Minor;
    case ChordQuality::Diminished:
    case ChordQuality::Diminished7: return PlanQuality::Diminished;
    case ChordQuality::Dominant7:
    case ChordQuality::Dominant7Sus4:
    case ChordQuality::Dominant9: return PlanQuality::Dominant7;
    case ChordQuality::Major7:
    case ChordQuality::Major9: return PlanQuality::Major7;
    case ChordQuality::Minor7:
    case ChordQuality::Minor9: return PlanQuality::Minor7;
    case ChordQuality::HalfDiminished7: return PlanQuality::HalfDiminished7;
    default: return PlanQuality::Major;
    }
}

ChordSymbol transposed(const ChordSymbol& chord, int semitones) {
    // clang-format off
    static constexpr std::string_view sharp[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    static constexpr std::string_view flat[]  = {"C", "Db", "D", "Eb", "E", "F", "Gb", "G", "Ab", "A", "Bb", "B"};
    // clang-format on
    const auto& names = chord.text.find('b') != std::string::npos ? flat : sharp;
    ChordSymbol moved = chord;
    moved.root_pc = wrap_pitch_class(chord.root_pc + semitones % 12);
    moved.text = fmt::format("{}{}", names[moved.root_pc], chord_suffix(chord.quality));
    if (chord.bass_pc) {
        moved.bass_pc = wrap_pitch_class(*chord.bass_pc + semitones % 12);
        moved.text += fmt::format("/{}", names[*moved.bass_pc]);
    }
    return moved;
}

std::optional<Key> parse_key(std::string_view text) {
    const auto parts = words(text);
    if (parts.size() < 2) return {};
    const bool minor = parts[1] == "minor";
    if (!minor && parts[1] != "major" && parts[1] != "pent") return {};
    constexpr std::string_view circle = "FCGDAEB";
    const std::size_t at = circle.find(parts[0].front());
    if (at == circle.npos) return {};
    i64 fifths = static_cast<i64>(at) - 1 - (minor ? 3 : 0);
    for (const char accidental : parts[0].substr(1)) fifths += accidental == '#' ? 7 : -7;
    if (fifths < -7 || fifths > 7) return {};
    return Key{static_cast<i8>(fifths), minor};
}

std::optional<Metre> parse_metre(std::string_view text) {
    const auto parts = split_once(text, '/');
    if (!parts) return {};
    const auto numerator = read_number<u8>(parts->before), denominator = read_number<u8>(parts->after);
    if (!numerator || *numerator == 0 || !denominator) return {};
    if (*denominator != 2 && *denominator != 4 && *denominator != 8 && *denominator != 16) return {};
    return Metre{*numerator, *denominator};
}

std::optional<BarSpan> parse_span(std::string_view text) {
    const SplitText parts = split_once(text, '-').value_or(SplitText{text, text});
    const auto first = read_number<std::size_t>(parts.before), last = read_number<std::size_t>(parts.after);
    if (!first || !last || *first < 1 || *last < *first) return {};
    return BarSpan{*first, *last};
}

std::optional<u8> tone_program(std::string_view tone) {
    const auto known = std::ranges::find(known_tones, tone, &KnownTone::id);
    if (known != std::end(known_tones)) return known->program;
    const auto program = read_number<u8>(tone);
    return program && *program < 128 ? program : std::nullopt;
}

std::string known_tone_names() {
    std::string names;
    for (const KnownTone& tone : known_tones) names.append(names.empty() ? "" : " ").append(tone.id);
    return names;
}

std::optional<u8> usual_finger(const PlayingState& state, std::string_view voice, const Pitch& pitch) {
    if (pitch.fret) {
        if (!state.position || pitch.fret == 0) return {};
        const int finger = *pitch.fret + 1 - *state.position;
        return finger >= 1 && finger <= 4 ? std::optional(static_cast<u8>(finger)) : std::nullopt;
    }
    const auto hand = state.fingers.find(voice);
    if (hand == state.fingers.end()) return {};
    const auto finger = hand->second.find(pitch.midi);
    return finger == hand->second.end() ? std::nullopt : std::optional(finger->second);
}

Parsed<Pitch> read_pitch(const PlayingState& state, std::string_view voice, std::string_view& text,
                         Octave& octave) {
    if (!text.empty() && is_digit(text.front())) return read_fretted(state, text);
    return read_named(state, voice, text, octave);
}

Parsed<Item> read_item(const PlayingState& state, std::string_view voice, std::string_view token,
                       Octave& octave) {
    if (token.size() >= 2 && token.starts_with('(') && token.ends_with(')'))
        return read_dynamic(state.edition, token.substr(1, token.size() - 2));

    Item item;
    std::string_view rest = token.substr(1);
    switch (token.front()) {
    case 'r': break;
    case 'x': item.kind = Item::Stop; break;
    case '[': {
        const auto notes = take_until(rest, ']');
        if (!notes) return refuse("missing ']'");
        item.pitches = TRY(read_chord_notes(state, voice, *notes, octave));
        break;
    }
    case '<': {
        const auto strum = take_until(rest, '>');
        if (!strum) return refuse("missing '>'");
        item.pitches = TRY(read_strum(state, *strum));
        break;
    }
    default: rest = token; item.pitches.push_back(TRY(read_pitch(state, voice, rest, octave)));
    }
    if (!item.pitches.empty()) item.kind = Item::Notes;
    read_duration(rest, item);
    TRY(read_signs(rest, token, item));
    return item;
}

} // namespace zorv
