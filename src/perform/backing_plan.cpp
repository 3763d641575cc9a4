#include "perform/backing_plan.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"

#include <fmt/format.h>

namespace zorv {

namespace {

constexpr u32 beginners_units = 4; // the courses' first

Result<const Moods*, std::string> known_moods() {
    const auto& moods = Moods::built_in();
    if (!moods) return fail(moods.error());
    return &*moods;
}

template <class... F> struct Overloaded : F... { using F::operator()...; };

/// 10 for "p8_u10_l1".
std::optional<u32> unit_of_lesson(std::string_view id) {
    for (const std::string_view part : split(id, '_'))
        if (part.starts_with('u'))
            if (const auto unit = parse_number<u32>(part.substr(1))) return unit;
    return {};
}

} // namespace

Result<BackingPlan, std::string> plan_backing(const BackingRequest& request, bool plain) {
    const SongScore& score = request.score;
    return std::visit(
        Overloaded{
            [](const DesignedSet& lesson) -> Result<BackingPlan, std::string> {
                const LessonDesign& design = lesson.design;
                if (lesson.index >= design.variants.size())
                    return fail(fmt::format("{} has no variant {}, only {}", lesson.id, lesson.index,
                                            design.variants.size()));
                BackingPlan plan{.set = design.variants[lesson.index], .unit = unit_of_lesson(lesson.id)};
                if (design.activity == Activity::Discover) plan.parts = band::BandParts::NoDrums;
                plan.beginner = plan.unit && *plan.unit < beginners_units;
                plan.count_in_bars = design.count_in_bars;
                plan.activity = design.activity;
                plan.wait_policy = design.wait_policy;
                return plan;
            },
            [&](const PracticePiece& piece) -> Result<BackingPlan, std::string> {
                const Moods& moods = *TRY(known_moods());
                BackingPlan plan;
                plan.set.backing = piece.backing;
                plan.tone = tone_for_style(moods, piece.backing.style_id, score, piece.backing.seed);
                return plan;
            },
            [](const MatchPiece& piece) -> Result<BackingPlan, std::string> {
                BackingPlan plan;
                plan.set.backing = piece.backing;
                plan.wait_policy = WaitPolicy::Never;
                plan.is_match = true;
                return plan;
            },
            [&](const Piece& piece) -> Result<BackingPlan, std::string> {
                if (!lacks_accompaniment(score))
                    return fail<std::string>("the piece brings its own accompaniment");
                const Moods& moods = *TRY(known_moods());
                ArrangedPiece arranged = arrange_piece(moods, piece, score, plain);
                BackingPlan plan{.upbeat = arranged.upbeat,
                                 .key = arranged.key,
                                 .tone = tone_for_piece(moods, piece, score),
                                 .unit = unit_number(piece),
                                 .parts = arranged.parts,
                                 .beginner = arranged.beginner,
                                 .tune = arranged.tune};
                plan.set.backing = std::move(arranged.backing);
                return plan;
            },
        },
        request.source);
}

} // namespace zorv
