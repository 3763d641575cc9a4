// The header of a lesson or song: its required and optional lines, their defaults, and what they set for the
// notes below.

#include "base/enum_table.hpp"
#include "base/json/json.hpp"
#include "base/text.hpp"
#include "curriculum/lesson_parser.hpp"

#include <algorithm>

namespace zorv {

namespace {

// clang-format off
constexpr std::string_view required_keys[] = {
    "activity", "sub", "purpose", "different", "arrange", "success", "new", "review", "key", "metre", "tempo",
    "tone", "band", "tip", "range", "ending", "composer", "hook",
};
constexpr std::string_view optional_keys[] = {
    "swing", "count", "wait", "recall", "free_notes", "tune_tone", "rival_tone", "reprise", "spec", "pickup",
    "spread", "card", "scales", "source",
};
constexpr std::string_view song_keys[] = {"level", "genre", "pd", "replaces", "version_of", "coins", "tags"};

constexpr std::string_view older_lesson_keys[] = {
    "kind", "goal", "sub", "purpose", "tip", "tags", "composer", "key", "metre", "tempo",
};
constexpr std::string_view older_song_keys[] = {
    "genre", "level", "rights", "tags", "composer", "key", "metre", "tempo",
};
constexpr std::string_view older_optional_keys[] = {
    "score", "sheet", "track", "drums", "pedal", "card", "level", "credit", "unlock", "coins",
};

struct HeaderKeys { std::span<const std::string_view> needed, optional, more; };
struct EditionKeys { HeaderKeys lessons, songs; };
constexpr EnumTable<Edition, EditionKeys> header_keys{{
    {{required_keys, optional_keys, {}},           {required_keys, optional_keys, song_keys}},
    {{older_lesson_keys, older_optional_keys, {}}, {older_song_keys, older_optional_keys, {}}},
}};

struct Default { std::string_view key, value; };
constexpr Default song_defaults[] = {
    {"activity",  "song"},
    {"purpose",   "Play a complete piece of music from start to finish."},
    {"different", "A library song"},
    {"success",   "notes 80 - 80% of the notes."},
    {"new",       "-"},
    {"review",    "-"},
    {"count",     "1"},
};
// clang-format on

const HeaderKeys& keys_of(Edition edition, bool is_song) {
    const EditionKeys& keys = header_keys[edition];
    return is_song ? keys.songs : keys.lessons;
}

bool contains(std::span<const std::string_view> names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

std::vector<std::string> skills(std::string_view text) {
    std::vector<std::string> names;
    for (const std::string_view word : words(text))
        if (word != "-") names.emplace_back(word);
    return names;
}

Parsed<> read_title(std::string_view head, LessonSrc& lesson) {
    const auto first = split_once(head, ' ');
    const auto parts = first ? split_once(trim(first->after), ' ') : std::nullopt;
    if (!parts) return refuse("expected: lesson <id> \"Title\"");
    std::string_view title = trim(parts->after);
    while (title.starts_with('"')) title.remove_prefix(1);
    while (title.ends_with('"')) title.remove_suffix(1);
    lesson.id = parts->before;
    lesson.title = title;
    return {};
}

// The lines that tell how the notes below are played.

Parsed<> read_hand(std::string_view value, PlayingState& playing) {
    const auto parts = words(value);
    if (parts.size() != 6 || (parts[0] != "rh" && parts[0] != "lh"))
        return refuse("expected: hand rh|lh and five keys from low to high ('-' = skip)");
    for (u8 i = 0; i < 5; ++i) {
        const std::string_view name = parts[i + 1];
        if (name == "-") continue;
        const auto key = parse_midi_note(name);
        if (!key) return refuse("bad key '{}'", name);
        // Call and rival show the learner's own fingers, so they know both hands.
        for (const std::string_view voice : {parts[0], std::string_view("call"), std::string_view("rival")})
            playing.fingers[std::string(voice)][*key] = parts[0] == "rh" ? i + 1 : 5 - i;
    }
    return {};
}

std::optional<u8> fret_of(char c) {
    if (c >= '0' && c <= '9') return static_cast<u8>(c - '0');
    if (c >= 'a' && c <= 'l') return static_cast<u8>(c - 'a' + 10);
    if (c >= 'A' && c <= 'L') return static_cast<u8>(c - 'A' + 10);
    return {};
}

Parsed<> read_shape(std::string_view value, PlayingState& playing) {
    const auto named = split_once(value, ' ');
    if (!named) return refuse("expected: shape Em 022000");
    const std::string_view rest = trim(named->after);
    const SplitText parts = split_once(rest, ' ').value_or(SplitText{rest, {}});
    std::string_view frets = parts.before, fingers = trim(parts.after);
    if (!fingers.empty() && count_chars(fingers) != count_chars(frets))
        return refuse("a shape needs one finger or '-' per string, e.g. 022000 -23---");

    std::vector<PlayingState::ShapeString> strings;
    for (std::size_t string = count_chars(frets); string > 0; --string) {
        const std::string_view fret_text = first_chars(frets, 1), finger_text = first_chars(fingers, 1);
        frets.remove_prefix(fret_text.size());
        fingers.remove_prefix(finger_text.size());
        if (fret_text == "x") continue;
        const auto fret = fret_text.size() == 1 ? fret_of(fret_text.front()) : std::nullopt;
        if (!fret) return refuse("bad fret '{}'", fret_text);
        std::optional<u8> finger;
        if (!finger_text.empty() && finger_text != "-") {
            finger = parse_number<u8>(finger_text);
            if (!finger || *finger < 1 || *finger > 4) return refuse("bad finger '{}'", finger_text);
        }
        strings.push_back({saturate<u8>(string), *fret, finger});
    }
    playing.shapes.insert_or_assign(std::string(named->before), std::move(strings));
    return {};
}

Parsed<> read_tuning(std::string_view value, PlayingState& playing) {
    const auto all = tunings(playing.instrument);
    const auto tuning = std::ranges::find(all, value, &GuitarTuning::id);
    if (tuning == all.end()) return refuse("unknown tuning '{}'{}", value, known(all, &GuitarTuning::id));
    playing.tuning = *tuning;
    return {};
}

Parsed<std::vector<Pitch>> read_card_notes(std::string_view text, const PlayingState& playing) {
    std::vector<Pitch> notes;
    Octave octave;
    for (std::string_view token : words(text)) {
        auto pitch = read_pitch(playing, "card", token, octave);
        if (!pitch) return refuse("card: {}", pitch.error());
        notes.push_back(*pitch);
    }
    return notes;
}

/// An older card tells the notes to play beside those to show, and shows either keys or frets.
Parsed<TheoryCard> read_card(std::string_view value, const PlayingState& playing) {
    const bool is_older = playing.edition == Edition::Older;
    auto pieces = split_trimmed(value, '|');
    pieces.resize(std::max<std::size_t>(pieces.size(), 5));
    TheoryCard card;
    card.title = pieces[0];
    card.body = pieces[1];
    card.diagram_kind = pieces[2];
    for (const Pitch& pitch : TRY(read_card_notes(pieces[3], playing))) {
        if (pitch.string) card.highlight_frets.emplace_back(*pitch.string, *pitch.fret);
        if (!pitch.string || !is_older) card.highlight_midis.push_back(pitch.midi);
    }
    for (const Pitch& pitch : TRY(read_card_notes(pieces[is_older ? 4 : 3], playing)))
        card.preview_notes.push_back(pitch.midi);
    return card;
}

Parsed<TrackSrc> read_track(std::string_view value) {
    const auto parts = words(value);
    const auto channel = parts.size() > 3 ? read_number<u8>(parts[1]) : std::nullopt;
    const auto program = parts.size() > 3 ? read_number<u8>(parts[2]) : std::nullopt;
    if (!channel || *channel > 15 || !program || *program > 127)
        return refuse("expected: track <voice> <channel> <program> <name>");
    return TrackSrc{std::string(parts[0]), *channel, *program, std::string(parts[3].data(), value.end())};
}

Parsed<> read_range(std::string_view value, InstrumentKind instrument, LessonSrc& lesson) {
    const auto parts = words(value);
    const auto low = parts.size() == 3 ? parse_midi_note(parts[1]) : std::nullopt;
    const auto high = parts.size() == 3 ? parse_midi_note(parts[2]) : std::nullopt;
    if (!low || !high) return refuse("expected: range rh Gb4 Eb5");
    lesson.ranges.insert_or_assign(std::string(voice_name(instrument, parts[0])), std::pair(*low, *high));
    return {};
}

Parsed<> read_header_line(std::string_view text, bool is_song, PlayingState& playing, LessonSrc& lesson) {
    const auto pair = split_once(text, ' ');
    if (!pair) return refuse("'{}' needs a value", text);
    const std::string_view key = pair->before, value = trim(pair->after);

    if (key == "hand") return read_hand(value, playing);
    if (key == "shape") return read_shape(value, playing);
    if (key == "tuning") return read_tuning(value, playing);
    if (key == "capo") {
        const auto capo = read_number<u8>(value);
        if (!capo) return refuse("bad capo");
        playing.capo = *capo;
        return {};
    }
    if (key == "pos") {
        playing.position = read_number<u8>(value);
        if (!playing.position) return refuse("bad position");
        return {};
    }
    if (const auto said = split_once(key, '.');
        said && contains({{"riff", "walnut", "bramble"}}, said->before)) {
        const auto moment = json::from_name<design::Moment>(said->after);
        if (!moment)
            return refuse("unknown story moment '{}'{}", said->after, known(json::names_of<design::Moment>));
        lesson.story.push_back({std::string(speaker_name(said->before)), *moment, std::string(value)});
        return {};
    }

    const auto& [needed, optional, more] = keys_of(playing.edition, is_song);
    if (!contains(needed, key) && !contains(optional, key) && !contains(more, key))
        return refuse("unknown field '{}'", key);
    const bool repeats = key == "card" || key == "range" || key == "track";
    if (key == "card") lesson.cards.push_back(TRY(read_card(value, playing)));
    if (key == "range") TRY(read_range(value, playing.instrument, lesson));
    if (key == "track") lesson.tracks.push_back(TRY(read_track(value)));
    const bool is_new = lesson.fields.insert_or_assign(std::string(key), value).second;
    if (!is_new && !repeats) return refuse("'{}' is given twice", key);
    return {};
}

// What the header's texts mean, once all of them are there.

template <class T> Parsed<T> number(const LessonSrc& lesson, std::string_view key, T otherwise = {}) {
    if (!lesson.fields.contains(key)) return otherwise;
    const auto value = read_number<T>(lesson.field(key));
    if (!value) return refuse("bad number for '{}'", key);
    return *value;
}

Parsed<SuccessCriterion> read_success(std::string_view text) {
    const auto metric_text = split_once(text, ' ');
    const auto target_text = metric_text ? split_once(metric_text->after, ' ') : std::nullopt;
    const auto window_text = target_text ? split_once(target_text->after, ' ') : std::nullopt;
    const auto metric = window_text ? json::from_name<SuccessMetric>(metric_text->before) : std::nullopt;
    const auto target = metric ? read_number<u8>(target_text->before) : std::nullopt;
    if (!target)
        return refuse(
            "expected: success <metric> <percent> <window ms or -> <text>, the metric being one of {}",
            fmt::join(json::names_of<SuccessMetric>, " "));
    return SuccessCriterion{*metric, *target, read_number<u32>(window_text->before),
                            std::string(window_text->after)};
}

Parsed<WaitPolicy> read_wait(const LessonSrc& lesson) {
    const std::string_view wait = lesson.field("wait");
    if (wait == "learn") return WaitPolicy::Learn;
    if (wait == "never") return WaitPolicy::Never;
    if (wait == "free") return WaitPolicy::FreeTime;
    if (lesson.fields.contains("wait"))
        return refuse("unknown wait policy '{}' (known: learn never free)", wait);
    switch (lesson.activity) {
    case Activity::Discover:
    case Activity::Create: return WaitPolicy::FreeTime;
    case Activity::RhythmGroove:
    case Activity::SightRead:
    case Activity::Improvise:
    case Activity::Concert: return WaitPolicy::Never;
    default: return WaitPolicy::Learn;
    }
}

Parsed<std::optional<Recall>> read_recall(const LessonSrc& lesson) {
    if (!lesson.fields.contains("recall")) return std::nullopt;
    const auto parts = split_once(lesson.field("recall"), ' ');
    const auto bars = parts ? parse_span(parts->after) : std::nullopt;
    if (!bars) return refuse("expected: recall <lesson id> 1-4");
    return Recall{std::string(parts->before), saturate<u32>(bars->first - 1), saturate<u32>(bars->last)};
}

/// The number of the course unit decides how long a lesson counts in when it does not say so.
Parsed<u8> usual_count_in(const LessonSrc& lesson, bool is_song) {
    u32 unit = 0;
    if (is_song) {
        const auto level = read_number<u32>(lesson.field("level"));
        if (!level || *level < 1 || *level > 5) return refuse("song {} needs 'level' 1-5", lesson.id);
    } else {
        const auto pieces = split(lesson.id, '_');
        const auto number = pieces.size() > 1 && !pieces[1].empty()
                                ? read_number<u32>(pieces[1].substr(first_chars(pieces[1], 1).size()))
                                : std::nullopt;
        if (!number) return refuse("a lesson id looks like p8_u01_l1");
        unit = *number;
    }
    return unit <= 3 ? 2 : 1;
}

Parsed<Tone> read_tone(std::string_view id) {
    const auto program = tone_program(id);
    if (!program) return refuse("unknown tone '{}': {}, or a program from 0 to 127", id, known_tone_names());
    return Tone{std::string(id), *program};
}

std::string_view field_or(const LessonSrc& lesson, std::string_view key, std::string_view otherwise) {
    return lesson.fields.contains(key) ? lesson.field(key) : otherwise;
}

std::string_view usual_rival_tone(InstrumentKind instrument) {
    switch (instrument) {
    case InstrumentKind::Piano: return "bright";
    case InstrumentKind::Guitar: return "odrive";
    case InstrumentKind::Bass: return "pick";
    }
    return {};
}

Parsed<> read_time(LessonSrc& lesson) {
    const auto key = parse_key(lesson.field("key"));
    if (!key) return refuse("bad key: write e.g. 'Gb major' or 'Eb minor'");
    lesson.key = *key;
    const auto metre = parse_metre(lesson.field("metre"));
    if (!metre) return refuse("bad metre: write e.g. 3/4");
    lesson.metre = *metre;
    lesson.tempo = TRY(number<f64>(lesson, "tempo"));
    return {};
}

Parsed<> interpret(LessonSrc& lesson, bool is_song, const PlayingState& playing) {
    const bool is_older = playing.edition == Edition::Older;
    if (is_song && !is_older)
        for (const auto& [key, value] : song_defaults) lesson.fields.try_emplace(std::string(key), value);
    for (const std::string_view key : keys_of(playing.edition, is_song).needed)
        if (!lesson.fields.contains(key)) return refuse("lesson {} needs '{}'", lesson.id, key);
    lesson.tuning = playing.tuning;
    lesson.capo = playing.capo;
    if (is_older) return read_time(lesson);

    const auto activity = json::from_name<Activity>(lesson.field("activity"));
    if (!activity)
        return refuse("unknown activity '{}'{}", lesson.field("activity"), known(json::names_of<Activity>));
    lesson.activity = *activity;
    lesson.success = TRY(read_success(lesson.field("success")));
    lesson.wait = TRY(read_wait(lesson));
    lesson.recall = TRY(read_recall(lesson));
    for (const std::string_view name : words(lesson.field("free_notes"))) {
        const auto pitch_class = parse_pitch_class(name);
        if (!pitch_class) return refuse("bad note name '{}'", name);
        lesson.free_pcs.push_back(*pitch_class);
    }
    const u8 count_in = TRY(usual_count_in(lesson, is_song));
    lesson.skills_new = skills(lesson.field("new"));
    lesson.skills_review = skills(lesson.field("review"));

    TRY(read_time(lesson));
    lesson.swing = TRY(number<f32>(lesson, "swing", 0.5F));
    // The off-beat would fall behind the next beat: "62" for "0.62".
    if (lesson.swing > 1) return refuse("bad number for 'swing'");
    lesson.pickup = saturate<u8>(TRY(number<f64>(lesson, "pickup")));
    lesson.spread_ms = saturate<u32>(TRY(number<f64>(lesson, "spread", 18)));
    lesson.tone = TRY(read_tone(lesson.field("tone")));
    lesson.tune_tone = TRY(read_tone(field_or(lesson, "tune_tone", "flute")));
    lesson.rival_tone = TRY(read_tone(field_or(lesson, "rival_tone", usual_rival_tone(playing.instrument))));

    const auto band = split_once(lesson.field("band"), ' ');
    const auto density = band ? read_number<u8>(trim(band->after)) : std::nullopt;
    if (!density || *density > 5) return refuse("expected: band <style> <density 0-5>");
    lesson.band = band->before;
    lesson.density = *density;
    lesson.count_in = saturate<u8>(TRY(number<f64>(lesson, "count", count_in)));
    return {};
}

} // namespace

std::string_view speaker_name(std::string_view written) { return written == "walnut" ? "riff" : written; }

Parsed<LessonSrc> LessonParser::read_block(TextLines block, bool is_song) {
    line = block.front().number;
    playing = {playing.instrument, default_tuning(playing.instrument), 0, {}, {}, {}, playing.edition};
    LessonSrc lesson;
    lesson.line = line;
    TRY(read_title(block.front().text, lesson));

    const auto music = std::ranges::find_if(block, [](const TextLine& l) { return l.text.starts_with('['); });
    for (const TextLine& header : TextLines(block.begin() + 1, music)) {
        line = header.number;
        TRY(read_header_line(header.text, is_song, playing, lesson));
    }
    line = lesson.line;
    TRY(interpret(lesson, is_song, playing));
    TRY(read_music({music, block.end()}, lesson));
    return lesson;
}

} // namespace zorv
