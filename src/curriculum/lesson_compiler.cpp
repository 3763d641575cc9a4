/*
 * Builds the finished record of a unit from its text. compile_unit parses the text, takes the
 * header from unit_def and then compiles the lessons in their written order, each naming the one
 * before it as its prerequisite. compile_lesson has every set compiled into a score and a variant,
 * which are stored at the same index, and then fills the lesson from the parsed fields and from
 * set 1. The first error stops the whole unit, so a caller gets either a complete unit or none.
 */
#include "curriculum/lesson_compiler.hpp"

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "curriculum/set_compiler.hpp"

#include <algorithm>

namespace zorv {

namespace {

// Activities without a case of their own become GuidedPlay. Because of the default, a newly added
// activity ends up there without any complaint.
ChallengeFormat challenge_format(Activity activity) {
    switch (activity) {
    case Activity::Discover:
    case Activity::Create: return ChallengeFormat::TheoryInteractive;
    case Activity::RhythmGroove: return ChallengeFormat::RhythmGroove;
    case Activity::Echo: return ChallengeFormat::EarTraining;
    case Activity::SightRead: return ChallengeFormat::FlashcardBlitz;
    case Activity::Memory: return ChallengeFormat::MemoryFade;
    case Activity::Concert: return ChallengeFormat::BossConcert;
    default: return ChallengeFormat::GuidedPlay;
    }
}

/// Below the data folder. Set 1 has the lesson's name, the others a number behind it.
void set_paths(InstrumentKind instrument, std::string_view lesson_id, std::size_t set,
               design::Variant& variant) {
    // `set` counts from 0 but the names count from 1: index 0 of a lesson "x" gives "x", index 1
    // gives "x_s2".
    const std::string stem = set == 0 ? std::string(lesson_id) : fmt::format("{}_s{}", lesson_id, set + 1);
    variant.score_rel_path = fmt::format("curriculum_v8/scores/{}/{}.json", id(instrument), stem);
    variant.midi_rel_path = fmt::format("curriculum_v8/midi/{}/{}.mid", id(instrument), stem);
}

LessonDesign make_design(const LessonSrc& lesson, std::vector<design::Variant> variants) {
    LessonDesign design;
    design.activity = lesson.activity;
    design.skills_new = lesson.skills_new;
    design.skills_review = lesson.skills_review;
    design.purpose = lesson.field("purpose");
    design.different_because = lesson.field("different");
    design.arrangement = lesson.field("arrange");
    design.success = lesson.success;
    design.tone = lesson.tone.id;
    design.tone_program = lesson.tone.program;
    design.count_in_bars = lesson.count_in;
    design.wait_policy = lesson.wait;
    design.warmup_recall = lesson.recall;
    design.story = lesson.story;
    design.pickup_beats = lesson.pickup;
    design.capo = lesson.capo;
    design.variants = std::move(variants);
    // Only what follows the first '|' becomes the note; a spec without '|' leaves spec_note at its
    // default.
    if (const auto spec = split_once(lesson.field("spec"), '|')) design.spec_note = trim(spec->after);
    return design;
}

} // namespace

std::string_view played_hands(const SongScore& score) {
    const auto plays = [&](Hand hand) {
        return std::ranges::find(score.notes, hand, &NoteEvent::hand) != score.notes.end();
    };
    const bool left = plays(Hand::Left), right = plays(Hand::Right);
    // Equal flags mean both hands or neither, so a score without notes for either hand also counts
    // as "both".
    return left == right ? "both" : left ? "left" : "right";
}

Result<UnitDef, CurriculumError> unit_def(const UnitSrc& unit) {
    // The number is read from behind the last 'u': "p8_u01" gives order 1.
    const std::size_t u = unit.id.rfind('u');
    const auto order =
        u == unit.id.npos ? std::nullopt : read_number<u32>(std::string_view(unit.id).substr(u + 1));
    if (!order) return fail(source_error(unit.file, 1, "a unit id looks like p8_u01"));
    const auto phase = split_trimmed(unit.fields.at("phase"), '|');
    const auto phase_order = phase.size() == 4 ? read_number<u32>(phase[0]) : std::nullopt;
    if (!phase_order)
        return fail(source_error(unit.file, 1, "expected: phase <n> | <title> | <place> | <story>"));

    // The fields are fetched with at(), so phase, title, about, tier and color have to be present
    // before this function is called.
    UnitDef def;
    def.id = unit.id;
    def.order = *order;
    def.title = unit.fields.at("title");
    def.description = unit.fields.at("about");
    def.skill_tier = unit.fields.at("tier");
    def.color_hex = unit.fields.at("color");
    // The part of the id before the first '_' joins the phase number: "p8_u01" in phase 2 gives
    // "p8_phase_2", the same for every unit of that phase.
    def.phase_id = fmt::format("{}_phase_{}", split(unit.id, '_').front(), *phase_order);
    def.phase_order = *phase_order;
    def.phase_title = phase[1];
    def.phase_theme = phase[2];
    def.phase_story = phase[3];
    def.instrument = unit.instrument;
    return def;
}

Result<CompiledLesson, CurriculumError> compile_lesson(const UnitSrc& unit, const LessonSrc& lesson,
                                                       u32 order, std::optional<std::string> previous) {
    CompiledLesson compiled;
    std::vector<design::Variant> variants;
    // The lesson needs at least one set, because front() is taken of both lists further down.
    // read_music starts each lesson with one.
    for (std::size_t set = 0; set < lesson.sets.size(); ++set) {
        auto [score, variant] = TRY(compile_set(unit, lesson, set));
        set_paths(unit.instrument, lesson.id, set, variant);
        compiled.scores.push_back(std::move(score));
        variants.push_back(std::move(variant));
    }
    const auto tip = split_once(lesson.field("tip"), '|');
    if (!tip) return fail(source_error(unit.file, lesson.line, "expected: tip <title> | <text>"));

    const bool concert = lesson.activity == Activity::Concert;
    LessonDef& def = compiled.def;
    def.id = lesson.id;
    def.unit_id = unit.id;
    def.order_in_unit = order;
    def.title = lesson.title;
    def.subtitle = lesson.field("sub");
    def.kind = concert ? NodeKind::Concert : NodeKind::Lesson;
    def.challenge_format = challenge_format(lesson.activity);
    def.theory_cards = lesson.cards;
    def.instrument = unit.instrument;
    def.skill_level = unit.fields.at("tier");
    def.objective = lesson.field("purpose");
    def.tip_title = trim(tip->before);
    def.tip_body = trim(tip->after);
    if (previous) def.prerequisites.push_back(std::move(*previous));
    def.pass_threshold_pct = 70;
    // The hand, like the MIDI path below, comes from set 1 alone, even when later sets use other
    // hands.
    def.default_hand = played_hands(compiled.scores.front());
    def.recommended_tempo_bpm = lesson.tempo;
    def.midi_rel_path = variants.front().midi_rel_path;
    def.xp_reward = concert ? 60 : 30;
    def.coin_reward = concert ? 25 : 10;
    // The last tag depends on whether a source field exists, not on what it says.
    def.tags = {std::string(json::name(lesson.activity)), lesson.band,
                lesson.fields.contains("source") ? "public_domain" : "original"};
    def.recommended_program = lesson.tone.program;
    if (concert) def.rival_bot_id = "bramble_badger";
    // Has to stay behind the use of variants.front() above, since the variants are moved away
    // here.
    def.design = make_design(lesson, std::move(variants));
    return compiled;
}

Result<CompiledUnit, CurriculumError> compile_unit(std::string_view file, std::string_view text) {
    const UnitSrc source = TRY(parse_unit(file, text));
    CompiledUnit unit{TRY(unit_def(source)), {}};
    std::optional<std::string> previous;
    for (const LessonSrc& lesson : source.lessons) {
        // The order is the number of lessons stored so far plus one, so it runs 1, 2, 3 and must
        // be worked out before the push below. `previous` is empty for the first lesson only.
        auto compiled =
            TRY(compile_lesson(source, lesson, static_cast<u32>(unit.def.lessons.size() + 1), previous));
        previous = lesson.id;
        unit.def.lessons.push_back(std::move(compiled.def));
        unit.scores.push_back(std::move(compiled.scores));
    }
    return unit;
}

} // namespace zorv
