#include "compose/phrases.hpp"

#include "base/text.hpp"

namespace zorv {

namespace {

using enum PhraseRole;

constexpr BarPlan idea(std::size_t n) { return {BarPlan::Idea, static_cast<u8>(n % 12)}; }
constexpr BarPlan vary(u8 n) { return {BarPlan::Variation, n}; }
constexpr BarPlan lift(u8 n) { return {BarPlan::Sequence, n}; }
constexpr BarPlan close{BarPlan::Close}, final{BarPlan::Final};

constexpr PhrasePlan contrast = {{idea(2), idea(3), vary(2), close}, 1, Middle};

/// Always something new to read.
std::vector<PhrasePlan> new_ideas(std::size_t count) {
    std::vector<PhrasePlan> phrases;
    for (std::size_t i = 0; i < count; ++i) {
        const bool last = i + 1 == count;
        phrases.push_back({{idea(3 * i), idea(3 * i + 1), idea(3 * i + 2), last ? final : close},
                           static_cast<u8>(i > 0),
                           last    ? Closing
                           : i > 0 ? Middle
                                   : Opening});
    }
    return phrases;
}

/// One idea again and again, so that the notes in it settle.
std::vector<PhrasePlan> drill(std::size_t count) {
    std::vector<PhrasePlan> phrases;
    for (std::size_t i = 0; i + 1 < count; ++i)
        phrases.push_back(i % 2 ? PhrasePlan{{idea(2), idea(2), vary(2), close}, 1, Middle}
                                : PhrasePlan{{idea(0), idea(0), vary(0), close}, 0, Opening});
    phrases.push_back({{idea(0), vary(0), lift(0), final}, 0, Closing});
    return phrases;
}

/// "a b a' ." is a phrase: two ideas, the first once more with another end, and a rest. "a^" is the first
/// idea from another note, "!" the end of the piece.
PhrasePlan read_phrase(std::string_view text, PhraseRole role) {
    PhrasePlan phrase{{}, text.front() != 'a', role};
    std::size_t bar = 0;
    for (const std::string_view word : words(text)) {
        const auto idea = static_cast<u8>(word.front() - 'a');
        phrase.bars[bar++] = word == "."            ? close
                             : word == "!"          ? final
                             : word.ends_with('\'') ? BarPlan{BarPlan::Variation, idea}
                             : word.ends_with('^')  ? BarPlan{BarPlan::Sequence, idea}
                                                    : BarPlan{BarPlan::Idea, idea};
    }
    return phrase;
}

/// How people know tunes. The contrast comes before the closing where there is room for it.
struct Form {
    std::string_view opening, contrast, closing;
};
constexpr Form tunes[] = {
    {"a b a .", "c d c' .", "a b a' !"},   {"a b a .", "c c^ d .", "a b e !"},
    {"a a^ b .", "c c^ d .", "a a^ b' !"}, {"a b c .", "e e^ c' .", "a b e !"},
    {"a a' b .", "c d c .", "a a' e !"},   {"a b a' .", "e e^ e .", "a b^ b !"},
    {"a b b^ .", "c c' d .", "a b c !"},
};
constexpr Form riffs[] = {
    {"a a a' .", "c c c' .", "a a a' !"},
    {"a a^ a .", "c d c .", "a a^ a' !"},
    {"a b a .", "c c^ c .", "a b a' !"},
};
/// A blues sings two bars and leaves two to whoever answers.
constexpr Form blues_forms[] = {{"a . b .", "a . b' .", "c . a !"}, {"a b a .", "a b a' .", "c d a !"}};

std::vector<PhrasePlan> plan_tune(std::size_t count, const Form& form) {
    std::vector<PhrasePlan> phrases;
    for (std::size_t i = 0; i + 1 < count; ++i) {
        const bool contrasts = i + 2 == count && count > 2;
        // The same again is no news, unless its chords come home.
        const PhraseRole role = contrasts ? Middle : i > 0 ? Closing : Opening;
        phrases.push_back(read_phrase(contrasts ? form.contrast : form.opening, role));
    }
    phrases.push_back(read_phrase(form.closing, Closing));
    return phrases;
}

/// The forms of stored seeds.
std::vector<PhrasePlan> plan_frozen_tune(std::size_t count, bool is_blues, bool is_riff, Dice& dice) {
    const BarPlan answer = is_riff ? vary(0) : idea(1), turn = is_riff ? idea(0) : idea(4);
    const BarPlan reply = is_riff ? vary(0) : vary(1), rise = is_riff ? lift(0) : idea(5);
    const PhrasePlan opening = {{idea(0), answer, turn, close}, 0, Opening};
    const PhrasePlan closing = {{idea(0), reply, rise, final}, 0, Closing};
    const PhrasePlan long_opening = {{idea(0), idea(1), vary(0), vary(1)}, 0, Opening};
    const PhrasePlan long_closing = {{lift(0), lift(0), idea(4), final}, 0, Closing};

    if (is_blues && count == 3)
        return {opening,
                {{idea(0), vary(1), idea(4), close}, 0, Middle},
                {{idea(2), lift(0), idea(5), final}, 1, Closing}};
    if (count <= 1) return {closing};
    if (count == 2) {
        if (!is_riff && dice.chance(0.35)) return {long_opening, long_closing};
        return {opening, closing};
    }
    if (count == 3) {
        if (dice.chance(0.5)) return {long_opening, contrast, long_closing};
        return {opening, contrast, closing};
    }
    std::vector<PhrasePlan> phrases = {opening, closing};
    phrases.resize(count - 1, contrast);
    phrases.push_back(closing);
    return phrases;
}

} // namespace

std::vector<PhrasePlan> plan_phrases(std::size_t count, PracticeStyle style, const PieceRequest& request,
                                     Dice& dice) {
    if (request.focus == WaveFocus::SightReading) return new_ideas(count);
    const bool is_blues = style == PracticeStyle::Blues;
    if (request.focus == WaveFocus::WeakSpotRepair && !is_blues) return drill(count);

    // A riff stays with its idea; a tune has more to tell.
    const bool is_riff = style == PracticeStyle::Rock || request.focus == WaveFocus::RhythmGroove;
    if (request.frozen) return plan_frozen_tune(count, is_blues, is_riff, dice);
    return plan_tune(count, is_blues  ? dice.pick(blues_forms)
                            : is_riff ? dice.pick(riffs)
                                      : dice.pick(tunes));
}

} // namespace zorv
