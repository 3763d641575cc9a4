/*
 * Checks the notes a learner makes up in a window, partly by rules read from the words of its
 * goal. judge_free_window keeps the allowed notes of the window's own time, then runs its checks
 * in a fixed order and returns the hint of the first that fails. The later checks read the first
 * note and the last group, which exist only because the empty case has returned before.
 * ending_notes needs the goal with its capitals, while the other rules use it in lower case.
 */
#include "perform/judge_free.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <bitset>

namespace zorv {

namespace {

constexpr f64 chord_ms = 60; // notes closer than this are one
// A floor in real time, so that a fast beat does not shrink the patience for an answer below it.
constexpr WallMs least_patience{200};

constexpr std::string_view numbers[] = {"one", "two", "three", "four", "five", "six", "seven", "eight"};
constexpr std::string_view silence_words[] = {"gap",   "rest",   "hole",    "stop",
                                              "pause", "breath", "breathe", "silence"};

bool has(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

template <class Is> std::vector<std::string_view> split_at(std::string_view text, Is is_separator) {
    std::vector<std::string_view> words;
    while (!text.empty()) {
        const auto end = static_cast<std::size_t>(std::ranges::find_if(text, is_separator) - text.begin());
        if (end > 0) words.push_back(text.substr(0, end));
        // With no separator left, end is already the size, and end + 1 would step past the text.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return words;
}

/// Letters beyond ASCII belong to their word.
std::vector<std::string_view> plain_words(std::string_view text) {
    return split_at(text, [](char c) {
        return !(c & 0x80) && !(c >= '0' && c <= '9') && !(c >= 'a' && c <= 'z') && !(c >= 'A' && c <= 'Z');
    });
}

std::optional<u64> number_of(std::string_view word) {
    const auto found = std::ranges::find(numbers, word);
    if (found != std::end(numbers)) return found - numbers + 1;
    return parse_number<u64>(word);
}

/// "three different keys", "2 keys"
u64 keys_asked(const std::vector<std::string_view>& words) {
    // For "three different keys" the word before "different" gives 3, and the one before "keys" is
    // no number and gives 1; the larger stays.
    u64 keys = 1;
    for (std::size_t i = 1; i < words.size(); ++i)
        if (words[i] == "different" || words[i] == "keys")
            keys = std::max(keys, number_of(words[i - 1]).value_or(1));
    return keys;
}

std::optional<u8> pitch_class(std::string_view word) {
    constexpr int classes[] = {9, 11, 0, 2, 4, 5, 7}; // A to G
    // Only capitals name a note, so the word "a" is none.
    if (word.empty() || word[0] < 'A' || word[0] > 'G') return {};
    const std::string_view sign = word.substr(1);
    const int shift = sign == "#" || sign == "♯" ? 1 : sign == "b" || sign == "♭" ? -1 : 0;
    if (!sign.empty() && shift == 0) return {};
    // The added 12 keeps the sum from going below zero: Cb is 0 - 1 + 12 = 11, and B# is 24 % 12 =
    // 0.
    return static_cast<u8>((classes[word[0] - 'A'] + shift + 12) % 12);
}

/// Notes struck together count as one.
std::vector<std::vector<u8>> groups_of(const std::vector<Onset>& notes) {
    std::vector<std::vector<u8>> groups;
    for (std::size_t i = 0; i < notes.size(); ++i) {
        // The gap is taken from the note just before, so notes at 0, 50 and 100 ms form one group.
        if (i == 0 || notes[i].time_ms - notes[i - 1].time_ms >= chord_ms) groups.emplace_back();
        groups.back().push_back(notes[i].pitch);
    }
    return groups;
}

bool ends_on(const std::vector<u8>& last_notes, const std::vector<u8>& wanted) {
    return wanted.empty() || std::ranges::any_of(last_notes, [&](u8 pitch) {
               return std::ranges::find(wanted, pitch % 12) != wanted.end();
           });
}

/// Free windows may touch: what comes just before the next one begins it.
Span own_time(const ActivityPlan& plan, const FreeWindow& window) {
    f64 end_ms = window.end_ms;
    // Every window that starts later is tried, so the list needs no order.
    for (const FreeWindow& next : plan.free)
        if (next.start_ms > window.start_ms) end_ms = std::min(end_ms, next.start_ms - rules::free_margin_ms);
    return {window.start_ms, end_ms};
}

} // namespace

std::vector<u8> ending_notes(std::string_view goal) {
    const auto words = split_at(goal, [](char c) { return has(" \t\n\r!,.:;", std::string_view(&c, 1)); });
    const auto word = [&](std::size_t i) { return i < words.size() ? lower_ascii(words[i]) : std::string(); };
    // Three phrasings mark where the notes begin. In "End on C or E" it is word 2, after "end on";
    // then C gives 0, "or" is skipped and E gives 4.
    const auto begins_at = [&](std::size_t i) {
        if (i > 0 && word(i - 1) == "last") return true;
        if (word(i + 1) == "at" && word(i + 2) == "the" && word(i + 3) == "end") return true;
        constexpr std::string_view ends[] = {"end", "ends", "land", "lands", "finish"};
        return i > 1 && word(i - 1) == "on" && std::ranges::find(ends, word(i - 2)) != std::end(ends);
    };
    std::size_t i = 0;
    while (i < words.size() && !begins_at(i)) ++i;
    std::vector<u8> notes;
    for (; i < words.size(); ++i) {
        if (const auto note = pitch_class(words[i]))
            notes.push_back(*note);
        else if (notes.empty() || (word(i) != "and" && word(i) != "or"))
            break;
    }
    return notes;
}

std::optional<MarkHint> judge_free_window(const ActivityPlan& plan, const Take& take,
                                          const FreeWindow& window) {
    const Span span = own_time(plan, window);
    const std::vector<Onset> played = take.played_for(span);
    std::vector<Onset> notes = played;
    if (!window.allowed_pcs.empty())
        std::erase_if(notes, [&](const Onset& onset) {
            return std::ranges::find(window.allowed_pcs, onset.pitch % 12) == window.allowed_pcs.end();
        });
    if (played.empty()) return MarkHint::NothingPlayed;
    // Three quarters must be allowed notes: 6 of 8 pass, 5 do not.
    if (4 * notes.size() < 3 * played.size() || notes.empty()) return MarkHint::OtherKeys;

    const bool is_answer = plan.rules.metric == SuccessMetric::Answers;
    const std::string own_goal = lower_ascii(window.goal);
    const std::string goal = is_answer ? own_goal + ' ' + lower_ascii(plan.rules.goal) : own_goal;
    const auto words = plain_words(goal);
    const f64 least_ms = take.tempo.in_score(least_patience);
    // An answer gets 0.35 of a beat, but no less than the floor: a beat of 500 gives 175, so with
    // a floor of 200 the 200 counts.
    const f64 patience_ms =
        !is_answer || has(goal, "within a beat") ? plan.beat_ms : std::max(0.35 * plan.beat_ms, least_ms);
    const f64 window_ms = is_answer ? take.tempo.in_score(plan.rules.window()) : patience_ms;
    if (notes.front().time_ms > window.start_ms + std::min(patience_ms, window_ms) + 1)
        return MarkHint::StartedLate;

    // Read from the window's own goal, so the words of the plan's goal cannot lift the demands
    // below.
    const bool one_is_enough = has(own_goal, "one note is enough");
    // The slack of 1 ms counts a bar at the window's start and leaves out one at its end, despite
    // rounding.
    const u64 bars = std::ranges::count_if(plan.bar_starts_ms, [&](f64 bar_ms) {
        return bar_ms >= window.start_ms - 1 && bar_ms < window.end_ms - 1;
    });
    const auto groups = groups_of(notes);
    // The groups needed are the bars less a quarter, rounded down, and at least two: 4 bars need
    // 3, 3 need 3, 1 needs 2.
    if (groups.size() < (one_is_enough ? 1 : std::max<u64>(bars - bars / 4, 2))) return MarkHint::FewNotes;

    std::bitset<256> different;
    for (const Onset& note : notes) different.set(note.pitch);
    if (different.count() < keys_asked(words)) return MarkHint::MoreKeys;

    // Some key must be held at least up to here: in a window from 0 to 4000 with a beat of 500
    // that is 1750.
    const f64 middle_ms = (window.start_ms + window.end_ms - plan.beat_ms) / 2;
    const bool lasts = std::ranges::any_of(take.held, [&](const HeldKey& key) {
        return key.start_ms >= window.start_ms - rules::free_margin_ms && key.start_ms < span.end_ms &&
               key.end_ms >= middle_ms;
    });
    if (!one_is_enough && !lasts) return MarkHint::TooShort;

    const bool wants_rest = std::ranges::find_first_of(words, silence_words) != words.end();
    // Silence counts from the first note on, so a late start is no rest.
    if (wants_rest && longest_silence(take, {notes.front().time_ms, window.end_ms}) < 0.9 * plan.beat_ms)
        return MarkHint::NoRest;
    if (!ends_on(groups.back(), ending_notes(window.goal))) return MarkHint::Ending;
    return {};
}

} // namespace zorv
