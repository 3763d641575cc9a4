// Which style comes next, and in which metre.

#include "compose/draft.hpp"

#include "base/enum_table.hpp"
#include "compose/progressions.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum PracticeStyle;

/// Styles that groove come more often to whom wants to groove; what was just played comes seldom.
f64 weight_of(PracticeStyle style, const PieceRequest& request) {
    constexpr EnumTable<PracticeStyle, f64> grooves{{1, 0.2, 1, 1, 2, 2, 2, 0.2}};
    const f64 base = request.focus == WaveFocus::RhythmGroove ? grooves[style] : 1;
    const auto& recent = request.recent_styles;
    const auto newest = std::find(recent.rbegin(), recent.rend(), style);
    if (newest == recent.rend()) return base;
    const auto ago = newest - recent.rbegin();
    return base * (ago == 0 ? 0.05 : ago == 1 ? 0.3 : 0.8);
}

/// Whether the learner has what the style takes. Under a newcomer's quarters, and with a bass that plays only
/// roots, the band has it.
bool suits(PracticeStyle style, const PieceRequest& request) {
    const bool piano = request.instrument == InstrumentKind::Piano,
               bass = request.instrument == InstrumentKind::Bass;
    const auto has = [&](Skill skill) { return request.skills.has(skill); };
    if (first_notes(request) && (bass || !has(Skill::Eighths))) {
        const bool is_of_band = style != Waltz && style != Baroque && !(bass && style == Classical);
        return style == Folk || (is_of_band && !newcomers_keys(style, request).empty());
    }
    switch (style) {
    case Folk: return true;
    case Classical: return (piano && has(Skill::Skips)) || has(Skill::Arpeggio);
    case Waltz: return has(Skill::ThreeFour);
    case Pop: return has(Skill::Eighths) || !request.frozen; // the band has them before the learner
    case Rock:
        return has(Skill::Eighths) && has(Skill::MinorKeys) &&
               (bass || (piano && has(Skill::Syncopation)) || has(Skill::PowerChords));
    case Blues: // its first bass lines walk in quarters
        return (has(Skill::BluesScale) && has(Skill::Swing)) ||
               (bass && !request.frozen && request.demand.rhythm < 1100);
    case Bossa: return has(Skill::Bossa) && has(Skill::Syncopation) && has(Skill::Sevenths);
    case Baroque:
        return !bass && has(Skill::Eighths) && has(Skill::MoreKeys) && (!piano || has(Skill::TwoVoices));
    }
    return false;
}

PracticeStyle choose_style(const PieceRequest& request, Dice& dice) {
    if (request.style) return *request.style;
    std::vector<PracticeStyle> known;
    std::vector<f64> weights;
    for (const PracticeStyle style : enum_values<PracticeStyle>)
        if (suits(style, request)) {
            known.push_back(style);
            weights.push_back(weight_of(style, request));
        }
    return known[dice.weighted(weights)];
}

} // namespace

Setting choose_setting(const PieceRequest& request) {
    Dice dice(request.seed ^ 0x574156455354594c); // "WAVESTYL"
    const auto maybe = [&](Skill skill, f64 chance) {
        return request.skills.has(skill) && dice.chance(chance);
    };
    const PracticeStyle style = choose_style(request, dice);
    switch (style) {
    case Folk:
    case Classical:
        if (maybe(Skill::SixEight, style == Folk ? 0.6 : 0.25)) return {style, {6, 8}, Feel::Compound};
        if (style == Folk) break;
        [[fallthrough]];
    case Baroque:
        if (maybe(Skill::ThreeFour, 0.3)) return {style, {3, 4}};
        break;
    case Waltz: return {style, {3, 4}};
    case Blues: return {style, {4, 4}, Feel::Swing};
    default: break;
    }
    return {style, {4, 4}};
}

} // namespace zorv
