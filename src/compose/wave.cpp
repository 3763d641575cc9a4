/*
 * Plans one practice wave from a learner's rating and history. The level at which the learner is
 * at ease is lowered after bad waves or raised on one side for a stretch, then brought within what
 * the skills allow, and a piece is composed for it. The finished score is measured again, and that
 * measure, not the plan, decides whether the wave counts as recovery or stretch and what passes.
 * The coach's words come last, as they read the finished result.
 */
#include "compose/wave.hpp"

#include "base/dice.hpp"
#include "base/enum_table.hpp"
#include "base/text.hpp"
#include "compose/sketch.hpp"
#include "curriculum/skills.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

using enum WaveFocus;

constexpr f64 as_usual = 75, eased = 68; // what passes, in percent

/// Without a stored state the interface's list of accuracies tells what it can.
LearnerState learner_of(const WaveRequest& request, f64 rating) {
    // A stored state wins outright, and the list is then ignored. Otherwise the accuracies are
    // replayed in order, each against the level at which the learner is at ease by then. Values
    // that are not finite are skipped, the others held between 0 and 100.
    if (request.learner) return *request.learner;
    LearnerState learner;
    for (const f64 accuracy : request.recent_accuracies)
        if (std::isfinite(accuracy))
            learner.record(rating, learner.at_ease(rating), evidence_of(std::clamp(accuracy, 0.0, 100.0)));
    return learner;
}

/// The later a wave, the more it counts.
std::optional<f64> rolling_accuracy(const std::vector<f64>& recent) {
    // No waves give no value, which is not the same as 0. For 60 and then 90 the result is (1 * 60
    // + 2 * 90) / 3 = 80.
    if (recent.empty()) return {};
    f64 sum = 0, weights = 0;
    for (std::size_t i = 0; i < recent.size(); ++i) {
        const f64 weight = static_cast<f64>(i + 1);
        sum += weight * recent[i];
        weights += weight;
    }
    return sum / weights;
}

f64 mean(PieceDifficulty difficulty) { return (difficulty.pitch + difficulty.rhythm) / 2; }

/// How easy and how hard pieces for these skills can be.
struct Reach {
    f64 easiest_notes = 830, hardest_notes = 2100, easiest_rhythm = 800, hardest_rhythm = 2100;
};
Reach reach_of(InstrumentKind instrument, SkillSet skills) {
    Reach reach;
    if (!skills.has(Skill::Eighths)) reach.hardest_rhythm = 1060;
    // A tune has more notes than a bass line. Asked for less, all of them would drag at the slowest beat.
    if (instrument != InstrumentKind::Bass) reach.easiest_rhythm = 900;
    if (instrument == InstrumentKind::Piano) {
        if (!skills.has(Skill::HandsTogether)) reach.hardest_notes = skills.has(Skill::LeftHand) ? 1000 : 930;
    } else if (skills.has(Skill::Fretted)) {
        // With strings, fretted notes raise the floor and open strings alone lower the ceiling. So
        // `skills` must already have gone through `manageable`, which may take the frets away.
        reach.easiest_notes = 970;
    } else {
        reach.hardest_notes = 940;
    }
    return reach;
}

/// Towards the easiest there is the steps grow small, but don't end: who does well there gets a little more.
f64 above_easiest(f64 wish, f64 easiest) {
    // The two branches meet 40 above the easiest. With an easiest of 830, a wish of 870 stays 870,
    // 830 becomes 860 and 750 becomes 840; from 710 down it is flat at 830.
    return std::max(wish, easiest + std::max(wish - easiest + 120, 0.0) / 4);
}

/// The piece that comes nearest to this. Of what its notes ask more than they should, the rhythm makes up for
/// half: all of it would leave nothing but long notes.
PieceDifficulty within(const Reach& reach, PieceDifficulty wish) {
    constexpr f64 widest_gap = 160; // a busy rhythm makes any notes harder
    // For a bass with frets and eighths left out of account, notes of 900 under a rhythm of 1200
    // show the rule: (2100 - 160) / 2 lifts the notes to 970, and half of these 70 comes off the
    // rhythm, which leaves 1165.
    const f64 least = std::max(wish.pitch, (wish.pitch + wish.rhythm - widest_gap) / 2);
    const f64 notes = std::min(above_easiest(least, reach.easiest_notes), reach.hardest_notes);
    const f64 excess = std::max(notes - wish.pitch, 0.0);
    const f64 rhythm = above_easiest(wish.rhythm - excess / 2, reach.easiest_rhythm);
    // The ceiling may still cut the notes below `least`, and then the gap to the rhythm can be
    // wider than 160.
    return {notes, std::clamp(rhythm, 850.0, reach.hardest_rhythm)};
}

/// Nothing with frets is as easy as this: whoever needs it is better off on open strings.
SkillSet manageable(SkillSet skills, PieceDifficulty level) {
    // The set is intersected, so nothing is gained that the learner did not have. `Fretted` itself
    // goes, and with it whatever else is not listed.
    if (skills.has(Skill::Fretted) && level.pitch < 900)
        skills &= {Skill::Eighths, Skill::DottedQuarters, Skill::ThreeFour};
    return skills;
}

// Each fourth wave stretches unless the last one fell below 78, even straight after another
// stretch. Between them, from the second wave on, it takes two waves of 92 or more, the last of
// them no stretch.
bool is_time_to_stretch(u32 number, const LearnerState& learner) {
    const auto& recent = learner.recent;
    const bool is_on_a_run = recent.size() >= 2 && recent.back() >= 92 && recent[recent.size() - 2] >= 92 &&
                             !learner.last_was_stretch;
    if (number % 4 == 0) return recent.empty() || recent.back() >= 78 || is_on_a_run;
    return number >= 2 && is_on_a_run;
}

/// How much of a piece goes wrong because its notes are the learner's weak ones.
f64 weak_share(const LearnerState& learner, const SongScore& score) {
    // This is the mean weight over all played notes, where a note that is not weak counts 0. Ten
    // notes of weight 0.4 among forty give 0.1. The lower bound of 1 avoids a division by zero in
    // a score without played notes.
    f64 sum = 0, notes = 0;
    for (const NoteEvent& note : score.notes) {
        if (!is_played(note)) continue;
        ++notes;
        const auto weak = std::ranges::find(learner.weak_pitches, note.pitch_midi, &WeakPitch::midi);
        if (weak != learner.weak_pitches.end()) sum += weak->weight;
    }
    return sum / std::max(notes, 1.0);
}

// Counts back from the newest wave to the first with 75 or more; an empty history gives 0. The
// measure is the usual mark even for eased waves, so 70 counts as a miss although 68 may have been
// enough there.
std::size_t misses_in_a_row(const LearnerState& learner) {
    const auto& recent = learner.recent;
    const auto passed = [](f64 accuracy) { return accuracy >= as_usual; };
    return static_cast<std::size_t>(std::find_if(recent.rbegin(), recent.rend(), passed) - recent.rbegin());
}

// `recovers` and `stretch` exclude each other: a learner who needs relief is not stretched.
struct Plan {
    PieceDifficulty level{}; // where 85 % are right
    f64 skill{};             // what the learner may have been taught
    bool recovers{};
    std::optional<StretchKind> stretch{};
};

Plan plan_for(u32 number, f64 rating, const LearnerState& learner) {
    Plan plan{learner.at_ease(rating)};
    // Evidence limits only the gain: offsets with a mean of 100 and an evidence of 8 add 40. A
    // negative mean below that limit counts in full.
    plan.skill =
        rating + std::min((learner.pitch_offset + learner.rhythm_offset) / 2, 5.0 * learner.pitch_evidence);
    const auto accuracy = rolling_accuracy(learner.recent);
    // `accuracy` has a value only if `recent` is not empty, so it must be tested before `back()`.
    plan.recovers = accuracy && (learner.recent.back() < 70 || *accuracy < 76);
    if (plan.recovers) {
        // The lower bound of 1 matters where the rolling accuracy is poor but the last wave
        // passed: there are no misses in a row then, yet 60 still comes off. Three misses or more
        // take off 180.
        const f64 relief = 60.0 * std::clamp<std::size_t>(misses_in_a_row(learner), 1, 3);
        for (f64* target : {&plan.level.pitch, &plan.level.rhythm, &plan.skill}) *target -= relief;
    } else if (is_time_to_stretch(number, learner)) {
        // Bit 4 makes the planned stretches take turns: wave 4 reads, wave 8 has the rhythm, wave
        // 12 reads again. One that comes early on a run follows the same bit, so wave 2 has the
        // rhythm and wave 5 reads.
        plan.stretch = number & 4 ? StretchKind::Reading : StretchKind::Rhythm;
    }
    return plan;
}

PieceDifficulty stretched(PieceDifficulty usual, StretchKind kind) {
    // A mean of 1000 gives 0.35 * 100 + 60 = 95. Up to 900 it is 60, from 1100 on it is 130. The
    // side that is not stretched still rises by 20.
    const f64 amount = std::clamp(0.35 * (mean(usual) - 900) + 60, 60.0, 130.0);
    const bool reads = kind == StretchKind::Reading;
    return {usual.pitch + (reads ? amount : 20), usual.rhythm + (reads ? 20 : amount)};
}

/// What passes: the usual, but no more than a learner who plays as always reaches nine times in ten. In a
/// short piece, where each slip weighs more, and where even the easiest lies above them, that is less.
f64 pass_mark(const LearnerState& learner, f64 rating, PieceDifficulty difficulty, const SongScore& score,
              WaveFocus focus, f64 usual) {
    constexpr f64 least = 60, after_two_misses = 50, after_three = 30;
    const std::size_t misses = misses_in_a_row(learner);
    // Whatever the day, nobody fails four times in a row.
    if (misses >= 3 && learner.recent.back() < least) return after_three;
    f64 expected = learner.expected_accuracy(rating, difficulty) / 100;
    // The order counts: weak notes lower the expectation first, then the last wave may pull it
    // halfway down. From 0.85, a last wave of 60 gives 0.725; a good one changes nothing, because
    // the lesser value is taken.
    if (focus == WeakSpotRepair) expected *= 1 - weak_share(learner, score);
    // Half of a bad day is left the next time.
    if (!learner.recent.empty()) expected = std::min(expected, (expected + learner.recent.back() / 100) / 2);
    const auto notes = static_cast<f64>(std::ranges::count_if(score.notes, is_played));
    // The spread of a share among so many notes. At 0.85 expected, 40 notes give about 0.056 and a
    // mark of 76, cut to the usual 75; 10 notes give about 0.113 and a mark of 66.
    const f64 spread = std::sqrt(expected * (1 - expected) / std::max(notes, 1.0));
    return std::clamp(std::round(100 * (expected - 1.65 * spread)), misses < 2 ? least : after_two_misses,
                      usual);
}

// Whether the pitch lies where these skills let the hands go. On strings one string that has it
// within reach is enough; with no frets learned the reach is 0 and only the open pitches count.
bool can_play(u8 pitch, const WaveRequest& request, const GuitarTuning& tuning, SkillSet skills) {
    if (request.instrument == InstrumentKind::Piano)
        return pitch > (skills.has(Skill::LeftHand) ? 35 : 54) &&
               pitch <= (skills.has(Skill::CScale) ? 88 : 74);
    const bool is_bass = request.instrument == InstrumentKind::Bass;
    const int reach = !skills.has(Skill::Fretted)    ? 0
                      : skills.has(Skill::HighNeck)  ? (is_bass ? 14 : 15)
                      : skills.has(Skill::Positions) ? 9
                                                     : 4;
    const auto& open = tuning.open_midi;
    for (std::size_t i = 0; i < open.size(); ++i) {
        // Adding to `i` rather than subtracting from the unsigned size keeps this right for
        // tunings of fewer than three strings, where the subtraction would wrap around.
        const bool is_highest = i + 1 == open.size(), is_high = i + 3 >= open.size();
        if (!is_bass && !is_high && reach > 0 && !skills.has(Skill::LowStrings)) continue;
        // Higher positions on a bass count on its highest string alone: with a reach of 14 the
        // others still end at the fourth fret.
        const int frets = is_bass && !is_highest ? std::min(reach, 4) : reach;
        if (pitch >= open[i] && pitch <= open[i] + frets) return true;
    }
    return false;
}

std::vector<u8> targeted_pitches(const WaveRequest& request, const LearnerState& learner,
                                 const GuitarTuning& tuning, SkillSet skills) {
    // A limit of 0 ends the loop before its first candidate, so such a focus has no targets.
    constexpr EnumTable<WaveFocus, std::size_t> limits{{2, 2, 0, 1, 4}};
    // The request's pitches come before the stored ones and so take the places first. A pitch may
    // be in both lists, hence the search for duplicates below.
    std::vector<u8> candidates = request.weak_pitches, targets;
    for (const WeakPitch& weak : learner.weak_pitches) candidates.push_back(weak.midi);
    for (const u8 pitch : candidates) {
        if (targets.size() >= limits[request.focus]) break;
        if (std::ranges::find(targets, pitch) != targets.end()) continue;
        // The distance is taken from the first target alone: after a first 60, pitches from 41 to
        // 79 may join.
        if (!targets.empty() && std::abs(pitch - targets.front()) > 19) continue;
        if (can_play(pitch, request, tuning, skills)) targets.push_back(pitch);
    }
    return targets;
}

// Used only when nothing more particular can be said. The words for weak spots rely on that: with
// targeted pitches, `coach_callout` has returned before.
std::string_view focus_tip(WaveFocus focus) {
    switch (focus) {
    case SightReading: return "Mostly new material: keep your eyes ahead of your hands.";
    case RhythmGroove: return "Few notes, busy rhythm. Lock in with the beat.";
    case TransitionsAndChords: return "Prepare the next chord before you leave this one.";
    case WeakSpotRepair: return "No clear weak notes yet, so play this one carefully.";
    default: return "Listen for the opening idea when it comes back.";
    }
}

// The first case that fits speaks, so a recovery or stretch wave does not name its targeted notes.
// The last cases compare the two offsets: only a lead of more than 80 is worth a word.
std::string coach_callout(const Wave& wave, const LearnerState& learner) {
    const std::string style = style_in_key(wave.piece);
    const auto& [info, piece] = wave;
    if (info.is_recovery_wave)
        return fmt::format("Recovery wave: {}, a step easier. Settle in and play it cleanly.", style);
    if (info.stretch == StretchKind::Reading)
        return fmt::format("Stretch wave: {}. Harder notes over a rhythm you can handle.", style);
    if (info.stretch == StretchKind::Rhythm)
        return fmt::format("Stretch wave: {}. Busier rhythm over notes you can handle.", style);
    if (!info.targeted_pitches.empty()) {
        std::vector<std::string> names;
        for (const u8 pitch : info.targeted_pitches) names.push_back(note_name(pitch, piece.key));
        return fmt::format("{}. Listen for {}: you will meet them several times.", style,
                           fmt::join(names, ", "));
    }
    const f64 ahead = learner.pitch_offset - learner.rhythm_offset;
    if (ahead > 80)
        return fmt::format("{}. Your reading is ahead of your timing, so the rhythm stays simpler.", style);
    if (ahead < -80)
        return fmt::format("{}. Your timing is ahead of your reading, so the notes stay simpler.", style);
    return fmt::format("{}. {}", style, focus_tip(info.focus));
}

} // namespace

WaveFocus parse_focus(std::string_view text) {
    constexpr std::pair<WaveFocus, std::string_view> names[] = {
        {SightReading, "sightreading sight_reading sight-reading"},
        {RhythmGroove, "rhythm groove rhythm_groove rhythm-groove"},
        {TransitionsAndChords, "chords transitions transitions_and_chords"},
        {WeakSpotRepair, "repair weak_spots weak_spot_repair weak-spot-repair"},
    };
    // Case and outer blanks don't matter, but a whole word must match: a mere part such as "sight"
    // falls through to the balanced focus, like anything unknown.
    const std::string name = lower_ascii(trim(text));
    for (const auto& [focus, known] : names)
        if (std::ranges::count(words(known), name) > 0) return focus;
    return BalancedFlow;
}

Wave plan_wave(const WaveRequest& request) {
    // Without the lower bound, wave 0 would pass for a fourth wave, since 0 % 4 is 0, and could be
    // a stretch.
    const u32 number = std::max(request.number, 1U);
    const f64 rating = clamp_finite(request.rating, 850.0, 2000.0, 1000.0);
    const LearnerState learner = learner_of(request, rating);
    const Plan plan = plan_for(number, rating, learner);
    // Skills that were really learned take precedence; `plan.skill` matters only without them.
    const SkillSet known = request.learned_skills ? skill_set(request.instrument, *request.learned_skills)
                                                  : skills_by_rating(request.instrument, plan.skill);
    const SkillSet skills = manageable(known, plan.level);
    const Reach reach = reach_of(request.instrument, skills);
    const PieceDifficulty usual = within(reach, plan.level);
    // A stretch goes through `within` a second time, so a ceiling may take back part of it or all.
    // The seed mixes in number and focus, so that neighbouring waves of one session differ.
    PieceRequest wanted{
        .instrument = request.instrument,
        .tuning = tuning_for_open_strings(request.instrument, request.tuning),
        .skills = skills,
        .demand = plan.stretch ? within(reach, stretched(usual, *plan.stretch)) : usual,
        .focus = request.focus,
        .recent_styles = learner.styles,
        .seed = mix_seeds({request.seed, number, static_cast<u64>(request.focus)}),
    };
    // This waits until `wanted` exists, because the targets must be playable with its tuning and
    // its reduced skills.
    wanted.focus_pitches = targeted_pitches(request, learner, wanted.tuning, wanted.skills);

    std::vector<u64> heard; // elsewhere counts as long ago
    for (const u64 print : request.also_heard)
        if (std::ranges::find(learner.fingerprints, print) == learner.fingerprints.end())
            heard.push_back(print);
    // A print in both lists was left out above, so it keeps only its place among the learner's
    // own.
    heard.insert(heard.end(), learner.fingerprints.begin(), learner.fingerprints.end());

    Wave wave{.piece = compose_piece(wanted, heard)};
    const PieceDifficulty difficulty = piece_difficulty(wave.piece.score);
    // With few skills there are few pieces: this one may be easier or harder than planned.
    const PieceDifficulty level = learner.at_ease(rating);
    // Only the side that was to be stretched counts. Where 1000 was usual and the piece measures
    // 1025, the rise of 25 is too small: the wave goes out as an ordinary one, without the higher
    // multiplier. Without a planned stretch the value is not used.
    const f64 raised = plan.stretch == StretchKind::Reading ? difficulty.pitch - usual.pitch
                                                            : difficulty.rhythm - usual.rhythm;
    const bool stretches = plan.stretch && raised > 30;
    const bool recovers = plan.recovers && mean(difficulty) < mean(level);
    // The `_mu` values for pitch and rhythm are what was asked of the composer, the `_demand`
    // values what the finished piece measures. The targeted pitches are those that the piece
    // reports as hit, not all that were wanted.
    wave.info = {
        .wave_index = number,
        .focus = request.focus,
        .base_skill_mu = rating,
        .effective_mu = mean(wanted.demand),
        .rolling_accuracy_pct = rolling_accuracy(learner.recent),
        .is_recovery_wave = recovers,
        .is_stretch_challenge = stretches,
        .xp_multiplier = stretches ? 1.5 : 1,
        .recommended_pass_pct = pass_mark(learner, rating, difficulty, wave.piece.score, request.focus,
                                          stretches || recovers ? eased : as_usual),
        .zone_label = recovers    ? "Confidence Recovery"
                      : stretches ? "Stretch Challenge"
                                  : "85% Flow Zone",
        .targeted_pitches = wave.piece.focus_hits,
        .pitch_mu = wanted.demand.pitch,
        .rhythm_mu = wanted.demand.rhythm,
        .pitch_demand = difficulty.pitch,
        .rhythm_demand = difficulty.rhythm,
        .stretch = stretches ? plan.stretch : std::nullopt,
        .style = wave.piece.style,
        .key_label = key_label(wave.piece.key),
    };
    // Must come after `info` is filled, since the words are chosen from its flags, its stretch and
    // its targeted pitches.
    wave.info.coach_callout = coach_callout(wave, learner);
    wave.piece.score.title =
        fmt::format("Wave {} • {} ({})", number, style_in_key(wave.piece), label(request.instrument));
    return wave;
}

} // namespace zorv
