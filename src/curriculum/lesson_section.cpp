// The lines inside a section: voices, chords, pedal, lyrics, prompts and free bars.

#include "base/text.hpp"
#include "curriculum/lesson_parser.hpp"

#include <algorithm>

namespace zorv {

namespace {

// Compared after voice_name has done its work, which is why the bass names are not listed.
constexpr std::string_view voice_names[] = {"rh",   "lh",   "rh2",  "lh2",   "gtr",
                                            "gtr2", "call", "tune", "rival", "idea"};
// Only printed in the message about unknown lines; read_section_line holds the real tests, so a
// new kind of line needs both.
constexpr std::string_view other_lines[] = {"ch", "ped", "ly", "say", "riff", "bramble", "free"};
constexpr std::string_view older_voice_names[] = {"rh", "lh", "rh2", "lh2", "gtr", "gtr2", "acc", "acc2"};

/// "3: C4 D" writes from bar 3 on.
struct Numbered {
    std::optional<std::size_t> bar;
    std::string_view text;
};
// The number counts only if it is followed by a colon and a blank and is at least 1. Otherwise the
// whole value stays as text, colon included. Later code relies on a bar from here never being 0.
Numbered read_bar_number(std::string_view value) {
    const std::size_t colon = value.find(": ");
    if (colon != value.npos)
        if (const auto bar = read_number<std::size_t>(trim(value.substr(0, colon))); bar && *bar > 0)
            return {bar, value.substr(colon + 2)};
    return {{}, value};
}

/// "C4w *3" stands for three bars.
struct Repeated {
    std::string_view body;
    std::size_t times = 1;
};
// Without a star the piece stands once. The limit is tested here, before anyone makes that many
// bars.
std::optional<Repeated> read_repeats(std::string_view piece) {
    piece = trim(piece);
    const std::size_t star = piece.rfind('*');
    if (star == piece.npos) return Repeated{piece};
    const auto times = read_number<std::size_t>(trim(piece.substr(star + 1)));
    if (!times || *times > most_bars) return {};
    return Repeated{trim(piece.substr(0, star)), *times};
}

// Holds a reference and views into the caller's data, so it is meant to live only for the reading
// of one line.
struct VoiceLine {
    const PlayingState& playing;
    std::size_t line;
    std::string_view voice, hand, section; // the hand whose fingers are shown
    Metre metre;
    std::size_t first_bar;

    f64 beats(u64 ticks) const { return static_cast<f64>(ticks) / static_cast<f64>(beat_ticks(metre)); }

    // Beats are counted from 1 for the reader: tick 0 is beat 1, and one and a half beats into the
    // bar is beat 2.5.
    std::string place(std::size_t bar, u64 tick) const {
        return fmt::format("section [{}] {} bar {} beat {}", section, voice, bar, 1 + beats(tick));
    }

    // The items must fill the bar exactly. The source line is stored with the bar because
    // read_voice later tells copied bars from new ones by it.
    Parsed<Bar> read_bar(std::string_view body, std::size_t number, Octave& octave) const {
        const u64 length = bar_ticks(metre);
        Bar bar{line, {}};
        u64 tick = 0;
        for (const std::string_view token : words(body)) {
            Item item;
            if (token == "-") {
                // Lasts the whole bar whatever the metre, so it has to stand alone: after any note
                // it would run past the bar line.
                item.duration = length;
            } else {
                auto read = read_item(playing, hand, token, octave);
                if (!read) return refuse("{}: {}", place(number, tick), read.error());
                item = std::move(*read);
            }
            // Tested before the item is added, so the message names the beat where the item begins
            // and only the excess.
            if (tick + item.duration > length)
                return refuse("{}: '{}' runs {} beats past the bar line", place(number, tick), token,
                              beats(tick + item.duration - length));
            tick += item.duration;
            bar.items.push_back(std::move(item));
        }
        // In a bar of four beats that holds three, the message says 1 beat short, has 3, needs 4.
        if (tick != length)
            return refuse("{}: bar is {} beats short (has {}, needs {})", place(number, tick),
                          beats(length - tick), beats(tick), beats(length));
        return bar;
    }

    Parsed<std::vector<Bar>> read(std::string_view text) const {
        std::vector<Bar> bars;
        // One octave state is handed through all bars of the line, so a bar can go on from where
        // the last one left it. A new line starts afresh.
        Octave octave;
        for (const std::string_view piece : split(text, '|')) {
            // Counts the bars after repeats: in "C4w *3 | D4w", read from bar 1 on, the second
            // piece is bar 4.
            const std::size_t number = first_bar + bars.size();
            const auto repeated = read_repeats(piece);
            if (!repeated) return refuse("{}: bad repeat count", place(number, 0));
            const bool again = repeated->body == "%";
            if (again && bars.empty())
                return refuse("{}: '%' has no bar before it on this line", place(number, 0));
            // '%' takes the last bar of this line only, not one from an earlier line of the voice.
            // "% *2" adds it two more times.
            const Bar bar = again ? bars.back() : TRY(read_bar(repeated->body, number, octave));
            bars.insert(bars.end(), repeated->times, bar);
        }
        return bars;
    }
};

// Chords carry only their starting tick within the bar, not a duration.
Parsed<std::vector<ChordBar>> read_chord_bars(std::string_view text, const Section& section, Metre metre) {
    const u64 length = bar_ticks(metre);
    std::vector<ChordBar> bars;
    for (const std::string_view piece : split(text, '|')) {
        const std::string at = fmt::format("section [{}] ch bar {}", section.name, bars.size() + 1);
        const auto repeated = read_repeats(piece);
        if (!repeated) return refuse("{}: bad repeat count", at);
        ChordBar bar;
        if (repeated->body == "%") {
            if (bars.empty()) return refuse("{}: nothing to repeat", at);
            bar = bars.back();
        } else {
            const auto symbols = words(repeated->body);
            // The symbols share the bar evenly, so their number must divide its ticks without
            // remainder; an empty piece is refused as well, which also keeps the division below
            // from dividing by 0.
            if (symbols.empty() || length % symbols.size() != 0)
                return refuse("{}: {} chords do not divide the bar", at, symbols.size());
            const u64 step = length / symbols.size();
            for (std::size_t i = 0; i < symbols.size(); ++i) {
                // A dot takes up a step without storing anything: in a bar of four beats "C . G ."
                // puts C at tick 0 and G at two steps, which is beat 3.
                if (symbols[i] == ".") continue;
                auto chord = parse_chord(symbols[i]);
                if (!chord)
                    return refuse(
                        "{}: unknown chord '{}': write a root and{}, and /E for another bass", at, symbols[i],
                        fmt::join(std::views::transform(enum_values<ChordQuality>, chord_suffix), " "));
                bar.push_back({i * step, std::move(*chord)});
            }
        }
        bars.insert(bars.end(), repeated->times, bar);
    }
    return bars;
}

/// Puts new bars in the place of old ones from bar `first` on; false when there are not that many.
template <class T> bool replace_bars(std::vector<T>& bars, std::size_t first, std::vector<T> with) {
    // Subtracts instead of adding, so a huge bar number can't overflow, and the first test keeps
    // the subtraction from going below 0. With 8 bars, two new ones fit from bar 7 on (2 <= 8 - 6)
    // and three do not. Nothing changes when it returns false.
    if (first - 1 > bars.size() || with.size() > bars.size() - (first - 1)) return false;
    std::ranges::move(with, bars.begin() + static_cast<std::ptrdiff_t>(first - 1));
    return true;
}

// A line without a bar number adds to the voice, one with a number replaces bars that must already
// be there. Copied bars are known by a line number below that of the section's head. Once any bar
// of the voice is newer, further plain lines add to it instead of starting over.
Parsed<> read_voice(const PlayingState& playing, std::size_t line, Metre metre, std::string_view voice,
                    Numbered value, Section& section) {
    // Voices that belong to no hand, such as call, tune, rival and idea, are open to every
    // instrument.
    const bool foreign = playing.instrument == InstrumentKind::Piano
                             ? voice.starts_with("gtr")
                             : voice.starts_with("rh") || voice.starts_with("lh");
    if (foreign) return refuse("voice '{}' does not belong to this instrument", voice);

    // A plain line in a copied section begins the voice anew.
    if (const auto copied = section.voices.find(voice); !value.bar && copied != section.voices.end())
        if (std::ranges::all_of(copied->second, [&](const Bar& bar) { return bar.line < section.line; }))
            section.voices.erase(copied);

    // Looked up again because the voice may just have been erased. When bars are added, `first`
    // only numbers them for the messages.
    const auto written = section.voices.find(voice);
    const std::size_t have = written == section.voices.end() ? 0 : written->second.size();
    const std::size_t first = value.bar.value_or(have + 1);
    // A call shows the fingers of the hand that answers it.
    const bool is_call = section.echo && (voice == "call" || voice == "rival");
    // If no fingers are set for the answering voice, the call is read under its own name.
    const std::string_view hand =
        is_call && playing.fingers.contains(section.echo->voice) ? section.echo->voice : voice;
    // The whole line is read before the section's bars are touched. The count is taken right
    // after, because the bars are moved away below and the message still needs it.
    auto bars = TRY((VoiceLine{playing, line, voice, hand, section.name, metre, first}.read(value.text)));
    const std::size_t count = bars.size();
    auto& all = section.voices[std::string(voice)];
    if (!value.bar)
        all.insert(all.end(), std::move_iterator(bars.begin()), std::move_iterator(bars.end()));
    else if (!replace_bars(all, first, std::move(bars)))
        return refuse("section [{}] {}: no bars {}-{} to replace", section.name, voice, first,
                      first - 1 + count);
    // Too many bars are refused at once; too few are left to check_section, since another line may
    // still bring the rest.
    if (all.size() > section.bars)
        return refuse("section [{}] {} has {} bars, the section has {}", section.name, voice, all.size(),
                      section.bars);
    return {};
}

// Unlike a voice, the chords can't be spread over several plain lines: each plain line replaces
// them all and must fill the section. A numbered line changes single bars of chords that are
// already there.
Parsed<> read_chords(Metre metre, Numbered value, Section& section) {
    auto bars = TRY(read_chord_bars(value.text, section, metre));
    const std::size_t count = bars.size();
    if (!value.bar)
        section.chords = std::move(bars);
    else if (!replace_bars(section.chords, *value.bar, std::move(bars)))
        return refuse("section [{}] ch: no bars {}-{} to replace", section.name, *value.bar,
                      *value.bar - 1 + count);
    if (section.chords.size() != section.bars)
        return refuse("section [{}] ch has {} bars, the section has {}", section.name, section.chords.size(),
                      section.bars);
    return {};
}

Parsed<> read_pedal(std::string_view value, Section& section) {
    constexpr std::string_view known = "-12~";
    std::vector<u8> marks;
    for (const std::string_view mark : words(value)) {
        // The position in `known` is the value stored: '-' is 0, '1' is 1, '2' is 2 and '~' is 3.
        const std::size_t pedals = mark.size() == 1 ? known.find(mark) : known.npos;
        // '~' has to follow a mark that is not '-': "1 ~ ~" is accepted, "- ~" and a leading '~'
        // are not.
        const bool holds_nothing = mark == "~" && (marks.empty() || marks.back() == 0);
        if (pedals == known.npos || holds_nothing) {
            // An empty list can't match the bar count, which is at least 1, so every bad mark ends
            // in the one message below.
            marks.clear();
            break;
        }
        marks.push_back(static_cast<u8>(pedals));
    }
    // A single mark stands for the whole section: "1" in 8 bars becomes eight ones.
    if (marks.size() == 1) marks.assign(section.bars, marks.front());
    if (marks.size() != section.bars)
        return refuse("section [{}] ped needs 1 or {} marks (-, 1, 2, ~)", section.name, section.bars);
    section.pedal = std::move(marks);
    return {};
}

// A plain line throws away all lyrics and begins at bar 1; a numbered one changes only the bars it
// covers. An empty piece clears its bar: "3: la | | la" writes bars 3 and 5 and leaves bar 4
// without words.
void read_lyrics(Numbered value, Section& section) {
    if (!value.bar) section.lyrics.clear();
    std::size_t bar = value.bar.value_or(1);
    for (const std::string_view piece : split(value.text, '|')) {
        std::erase_if(section.lyrics, [&](const Section::Lyric& lyric) { return lyric.bar == bar; });
        const auto syllables = words(piece);
        if (!syllables.empty()) section.lyrics.push_back({bar, {syllables.begin(), syllables.end()}});
        ++bar;
    }
}

/// A line that stands for the same speaker at the same bar is replaced.
Parsed<> read_speech(std::string_view key, Numbered value, std::size_t bars,
                     std::vector<Section::Speech>& speech) {
    // Only the upper end needs a test, as read_bar_number gives no bar below 1.
    if (!value.bar || *value.bar > bars)
        return refuse("expected: {} <bar>: <text>, the bar from 1 to {}", key, bars);
    // Prompts are kept with an empty speaker. Other names are mapped before the search below, so
    // that it compares them in the form in which they are stored.
    const std::string_view speaker = key == "say" ? std::string_view{} : speaker_name(key);
    std::erase_if(speech,
                  [&](const Section::Speech& s) { return s.bar == *value.bar && s.speaker == speaker; });
    speech.push_back({*value.bar, std::string(speaker), std::string(trim(value.text))});
    return {};
}

// Takes the raw value, because the bars are a span such as 3-4 that read_bar_number would not
// accept as a number.
Parsed<> read_free(std::string_view value, Section& section) {
    const std::size_t colon = value.find(": ");
    const auto bars = colon == value.npos ? std::nullopt : parse_span(trim(value.substr(0, colon)));
    if (!bars || bars->last > section.bars)
        return refuse("expected: free 3-4: <goal>, the bars from 1 to {}", section.bars);
    // Only the first bar decides: 3-6 replaces an earlier 3-4, while 4-5 is kept beside it.
    std::erase_if(section.free, [&](const Section::Free& free) { return free.bars.first == bars->first; });
    section.free.push_back({*bars, std::string(trim(value.substr(colon + 2)))});
    return {};
}

} // namespace

// Names of other instruments pass unchanged, so "bass" in a guitar lesson is refused later as an
// unknown line.
std::string_view voice_name(InstrumentKind instrument, std::string_view written) {
    if (instrument != InstrumentKind::Bass) return written;
    return written == "bass" ? "gtr" : written == "bass2" ? "gtr2" : written;
}

Parsed<> read_section_line(const PlayingState& playing, std::size_t line_number, Metre metre,
                           std::string_view key, std::string_view value, Section& section) {
    // Split off for every line, but ped and free below get the whole value: pedal marks always
    // cover the full section, and free reads its own span.
    const Numbered numbered = read_bar_number(value);
    const std::string_view name = voice_name(playing.instrument, key);
    // The older edition has only voices within a section; chords, pedal, lyrics and speech are
    // refused as unknown voices.
    if (playing.edition == Edition::Older) {
        if (std::ranges::find(older_voice_names, name) == std::end(older_voice_names))
            return refuse("unknown voice '{}'{}", name, known(older_voice_names));
        return read_voice(playing, line_number, metre, name, numbered, section);
    }
    if (std::ranges::find(voice_names, name) != std::end(voice_names))
        return read_voice(playing, line_number, metre, name, numbered, section);
    if (name == "ch") return read_chords(metre, numbered, section);
    if (name == "ped") return read_pedal(value, section);
    if (name == "say") return read_speech(name, numbered, section.bars, section.prompts);
    if (name == "riff" || name == "walnut" || name == "bramble")
        return read_speech(name, numbered, section.bars, section.speech);
    if (name == "free") return read_free(value, section);
    // Every other name has been dealt with by now, so what passes this test is a line of lyrics.
    if (name != "ly")
        return refuse("unknown line '{}' (known: {} {})", name, fmt::join(voice_names, " "),
                      fmt::join(other_lines, " "));
    read_lyrics(numbered, section);
    return {};
}

} // namespace zorv
