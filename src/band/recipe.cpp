/*
 * Turns backing recipes, a text format read line by line, into styles. A line that starts with "=
 * " opens a style, "~" adds a groove, and "[" sets a beat count for the lanes below it; other
 * lines, unless blank or starting with "#", are lanes, which read_lane splits into role, options,
 * density, volume and pattern. RecipeReader carries the open style and the beat count from line to
 * line. Bad lines are collected and reported together, and a single one withholds all styles.
 */
#include "band/recipe.hpp"

#include "base/text.hpp"
#include "curriculum/notation.hpp"

#include <algorithm>

namespace zorv::band {

namespace {

// Each stands at the place of its value.
constexpr std::string_view endings[] = {"none", "ring", "button", "fade", "tag"};
constexpr std::string_view fills[] = {"none", "kit", "jazz", "brush", "hand", "orch"};
constexpr std::string_view voicings[] = {"tri", "open", "shell", "pow", "two", "oct", "one", "gtr"};
constexpr std::string_view registers[] = {"l", "m", "h"};
// Serves only the error message. The names accepted are those tested in read_header, so a new
// setting belongs in both places.
constexpr std::string_view settings[] = {"end", "fill", "sw8", "sw16", "late", "crash", "full", "beats"};

struct Role {
    std::string_view letter;
    LaneKind kind;
    std::string_view symbols; // none: the lane has no pattern
};
constexpr Role roles[] = {
    {"b", LaneKind::Bass, ".-12356789awg"},
    {"c", LaneKind::Chords, ".-xXgsdu12345678"},
    {"p", LaneKind::Pad, ""},
    {"d", LaneKind::Drone, ""},
    {"l", LaneKind::Guide, ""},
    {"r", LaneKind::Riff, ".-123456789"},
    {"f", LaneKind::Fill, ".-123456789"},
};
constexpr u8 hi_hat = 42;
// Only key 42 accepts "o"; the other drums refuse it.
constexpr std::string_view drum_symbols = ".xXg", hi_hat_symbols = ".xXgo";

// The position found is cast to the enum, so "button" at index 2 becomes the ending with value 2.
// The enum's values must therefore run from 0 without gaps.
template <class E, std::size_t N>
std::optional<E> find_value(const std::string_view (&names)[N], std::string_view name) {
    const auto* found = std::ranges::find(names, name);
    if (found == std::end(names)) return {};
    return static_cast<E>(found - names);
}

Parsed<Style> read_header(std::string_view text) {
    const auto parts = words(text);
    if (parts.empty()) return refuse("no id");
    Style style;
    style.id = parts.front();
    for (const std::string_view word : std::span(parts).subspan(1)) {
        // A word without "=" becomes a key with an empty value, which is how crash and full can be
        // written. sw8=60 is stored as 0.6, while late keeps its number as given. A repeated
        // setting overwrites the earlier one.
        const auto [key, value] = split_once(word, '=').value_or(SplitText{word, ""});
        if (key == "sw8" || key == "sw16" || key == "late") {
            const auto number = read_number<f64>(value);
            if (!number) return refuse("bad number in {}", word);
            if (key == "late")
                style.late_ms = *number;
            else
                (key == "sw8" ? style.sw8 : style.sw16) = *number / 100;
        } else if (key == "end") {
            const auto ending = find_value<Ending>(endings, value);
            if (!ending) return refuse("unknown ending {}{}", value, known(endings));
            style.ending = *ending;
        } else if (key == "fill") {
            const auto fill = find_value<FillKind>(fills, value);
            if (!fill) return refuse("unknown fill {}{}", value, known(fills));
            style.fill = *fill;
        } else if (key == "crash") {
            style.crash = true;
        } else if (key == "full") {
            style.full = true;
        } else if (key != "beats") { // which the lanes tell themselves
            return refuse("unknown setting {}{}", key, known(settings));
        }
    }
    return style;
}

Parsed<std::vector<PatternBar>> read_pattern(std::string_view text, std::string_view symbols) {
    std::vector<PatternBar> bars;
    for (const std::string_view bar : split(text, '|')) {
        const auto beats = words(bar);
        bars.emplace_back(beats.begin(), beats.end());
    }
    const auto differs = [&](const PatternBar& bar) { return bar.size() != bars.front().size(); };
    if (std::ranges::any_of(bars, differs)) return refuse("bars differ in length");
    // Runs before the step count below: the allowed symbols are single bytes, so once all have
    // passed, the size of a beat is its number of steps. Beats of 1, 2, 3, 4 or 6 steps are
    // accepted.
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view symbol = first_chars(rest, 1);
        rest.remove_prefix(symbol.size());
        if (symbol != "|" && !is_blank(symbol) && symbols.find(symbol) == symbols.npos)
            return refuse("symbol '{}' not allowed here", symbol);
    }
    for (const PatternBar& bar : bars)
        for (const PatternBeat& beat : bar)
            if (beat.size() == 5 || beat.size() > 6)
                return refuse("a beat has an unsupported number of steps");
    return bars;
}

/// What stands between the name and the first "@".
Parsed<> read_options(std::span<const std::string_view> options, Lane& lane) {
    // Options may come in any order, and a later one of the same sort replaces the earlier.
    // Registers and voicings share no name, and a new one must keep it so, since registers are
    // tried first. "guide" is accepted but sets nothing here.
    for (const std::string_view option : options) {
        if (const auto reg = find_value<Register>(registers, option))
            lane.reg = *reg;
        else if (const auto voicing = find_value<Voicing>(voicings, option))
            lane.voicing = *voicing;
        else if (option != "guide")
            return refuse("unknown option {} (known: {} and l m h)", option, fmt::join(voicings, " "));
    }
    return {};
}

/// Says what the lane is, and returns the symbols of its pattern.
Parsed<std::string_view> read_role(std::string_view name, Lane& lane) {
    // A colon marks a pitched role, as in "p:organ". Without one the name is a drum and no
    // instrument is set, which is how has_pitched_lane and channel_for_lane know a drum lane.
    const auto parts = split_once(name, ':');
    if (!parts) {
        const DrumRole* drum = find_drum_role(name);
        if (!drum) return refuse("unknown drum {}{}", name, known(drum_roles(), &DrumRole::name));
        lane.kind = LaneKind::Drum;
        lane.drum_key = drum->key;
        return drum->key == hi_hat ? hi_hat_symbols : drum_symbols;
    }
    const Role* role = std::ranges::find(roles, parts->before, &Role::letter);
    if (role == std::end(roles))
        return refuse("unknown role {}{}", parts->before, known(roles, &Role::letter));
    lane.kind = role->kind;
    lane.instrument = find_instrument(parts->after);
    if (!lane.instrument)
        return refuse("unknown instrument {}{}", parts->after,
                      known(band_instruments(), &BandInstrument::name));
    return role->symbols;
}

Parsed<Lane> read_lane(std::string_view line) {
    Lane lane;
    // The spaces tell this colon from the one inside a role. In "p:organ/m@2%80" there is no
    // pattern, so the whole line is the head: "%" cuts off the volume, stored as 0.8, "@" the
    // density level 2, and "/" the register m from the role.
    const std::size_t colon = line.find(" : ");
    const std::string_view head = line.substr(0, colon);
    const std::size_t percent = head.find('%');
    const auto parts = split_once(head.substr(0, percent), '@');
    if (!parts) return refuse("no density level");
    if (percent != head.npos) {
        const auto volume = read_number<f32>(head.substr(percent + 1));
        if (!volume) return refuse("bad volume");
        lane.volume = *volume / 100;
    }
    const auto density = read_number<u8>(parts->after);
    if (!density) return refuse("bad density level");
    lane.min_density = *density;

    const auto pieces = split(parts->before, '/');
    TRY(read_options(std::span(pieces).subspan(1), lane));
    const std::string_view symbols = TRY(read_role(pieces.front(), lane));
    // A pattern must be there exactly when the role has symbols: a bass without one is refused,
    // and so is a pad with one. The role has to be read first, as it decides which symbols the
    // pattern may use.
    if ((colon == line.npos) != symbols.empty()) return refuse("pattern missing or not allowed");
    if (colon != line.npos) lane.bars = TRY(read_pattern(line.substr(colon + 3), symbols));
    return lane;
}

// Expects trimmed lines, in the order of the text. Lanes go to the last groove of the last style,
// and the beat count applies until the next "[", "~" or header, the latter two clearing it.
class RecipeReader {
public:
    Parsed<> read(std::string_view line) {
        if (line.empty() || line.front() == '#') return {};
        if (line.starts_with("= ")) {
            styles.push_back(TRY(read_header(line.substr(2))));
            section_.reset();
            return {};
        }
        if (styles.empty()) return refuse("lane before the first style");
        auto& grooves = styles.back().grooves;
        if (line == "~") {
            grooves.emplace_back();
            section_.reset();
        } else if (line.front() == '[') {
            // The index of the last character before the closing bracket equals the number of
            // characters after the opening one: in "[16]" it is 2, so two characters from position
            // 1 give "16".
            const auto beats = read_number<u64>(line.substr(1, line.find_last_not_of(']')));
            if (!beats) return refuse("bad beat count");
            section_ = beats;
        } else {
            Lane lane = TRY(read_lane(line));
            lane.section_beats = section_;
            grooves.back().push_back(std::move(lane));
        }
        return {};
    }

    std::vector<Style> styles;

private:
    std::optional<u64> section_; // of the lanes that follow
};

} // namespace

Result<std::vector<Style>, std::string> parse_backing_recipes(std::string_view text, std::string_view file) {
    RecipeReader reader;
    std::vector<std::string> errors;
    for (std::size_t number = 0; const std::string_view full : split(text, '\n')) {
        // Blank lines and comments count too, so that the reported number matches the text.
        ++number;
        const std::string_view line = trim(full);
        // Reading goes on after a bad line, so one run reports them all. Lanes below a refused
        // header land in the style before it, if there is one, but that result is never returned,
        // because any error discards the styles.
        if (const auto read = reader.read(line); !read)
            errors.push_back(fmt::format("{} line {}: {}: {}", file, number, read.error(), line));
    }
    if (!errors.empty()) return fail(join(errors, "\n"));
    return std::move(reader.styles);
}

} // namespace zorv::band
