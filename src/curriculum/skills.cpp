#include "curriculum/skills.hpp"

#include "base/text.hpp"
#include "curriculum/trail.hpp"

#include <algorithm>
#include <span>

namespace zorv {

namespace {

using enum Skill;

struct SkillRow {
    std::string_view skill, lesson_id;
    SkillSet allows{}; // in composed pieces
};

// clang-format off
constexpr SkillRow piano_skills[] = {
    {"black", "p8_u01_l1"}, {"fingers", "p8_u01_l1"}, {"pulse", "p8_u01_l2"}, {"qh", "p8_u01_l3"},
    {"echo", "p8_u01_l4"}, {"cpos_lh", "p8_u01_l5", {LeftHand}}, {"improv5", "p8_u01_l6"},
    {"alt_hands", "p8_u01_l7"}, {"ens", "p8_u01_l8"}, {"land", "p8_u02_l1"},
    {"cpos_rh", "p8_u02_l1", {WhiteKeys}}, {"steps", "p8_u02_l2"}, {"legato", "p8_u02_l3"},
    {"staccato", "p8_u02_l4"}, {"skips", "p8_u02_l5", {Skips}}, {"rests", "p8_u02_l6"},
    {"whole", "p8_u02_l7"}, {"bassclef", "p8_u03_l1"}, {"three4", "p8_u03_l3", {ThreeFour}},
    {"ties", "p8_u03_l4"}, {"dyn", "p8_u03_l5"}, {"eighth", "p8_u04_l1", {Eighths}}, {"gpos", "p8_u04_l3"},
    {"pickup", "p8_u04_l4"}, {"int45", "p8_u04_l5"}, {"drone", "p8_u05_l1", {HandsTogether}},
    {"fifth", "p8_u05_l2"}, {"triads", "p8_u05_l2", {Triads}}, {"lead", "p8_u05_l3"},
    {"earchord", "p8_u05_l5"}, {"boomchuck", "p8_u05_l6"}, {"minor5", "p8_u06_l1", {MinorKeys}},
    {"acc", "p8_u06_l1"}, {"ht_contrary", "p8_u06_l3", {HandsTogether}},
    {"ht_parallel", "p8_u06_l5", {HandsTogether}}, {"mem", "p8_u06_l7"}, {"thumb", "p8_u07_l1"},
    {"cscale", "p8_u07_l2", {CScale}}, {"dotq", "p8_u07_l3", {DottedQuarters}}, {"callans", "p8_u07_l6"},
    {"pedal", "p8_u08_l1"}, {"broken", "p8_u08_l2"}, {"ht_indep", "p8_u08_l3"},
    {"keyG", "p8_u08_l4", {MoreKeys}}, {"compose", "p8_u08_l6"}, {"sync", "p8_u09_l1", {Syncopation}},
    {"inv", "p8_u09_l2", {Inversions}}, {"fourch", "p8_u09_l3"}, {"offcomp", "p8_u09_l6"},
    {"alberti", "p8_u10_l1", {Alberti}}, {"waltzlh", "p8_u10_l2"}, {"keyF", "p8_u10_l3", {MoreKeys}},
    {"balance", "p8_u10_l5"}, {"six8", "p8_u11_l1", {SixEight}}, {"siciliano", "p8_u11_l2"},
    {"modes", "p8_u11_l5"}, {"harmmin", "p8_u12_l1"}, {"hairpin", "p8_u12_l2"}, {"keepgoing", "p8_u12_l4"},
    {"swing", "p8_u13_l1", {Swing}}, {"blues12", "p8_u13_l2"}, {"dom7", "p8_u13_l2"},
    {"bluesscale", "p8_u13_l4", {BluesScale}}, {"boogie", "p8_u14_l1"}, {"crush", "p8_u14_l2"},
    {"triplet", "p8_u14_l3"}, {"rag", "p8_u14_l5"}, {"sev", "p8_u15_l1", {Sevenths}}, {"iiVI", "p8_u15_l2"},
    {"charl", "p8_u15_l3"}, {"walk", "p8_u15_l4"}, {"tres", "p8_u16_l1"}, {"bossa", "p8_u16_l3", {Bossa}},
    {"clave", "p8_u16_l4"}, {"sus", "p8_u17_l1"}, {"sixteen", "p8_u17_l2", {Sixteenths}},
    {"ostinato", "p8_u17_l3"}, {"lydian", "p8_u17_l5"}, {"odd", "p8_u18_l1"}, {"wholetone", "p8_u18_l4"},
    {"voices2", "p8_u19_l1", {TwoVoices}}, {"keyD", "p8_u19_l3", {MoreKeys}}, {"orn", "p8_u19_l5"},
    {"scale2", "p8_u20_l1"}, {"thirds", "p8_u20_l3"}, {"voicing", "p8_u21_l1"}, {"rubato", "p8_u21_l2"},
    {"poly", "p8_u21_l4"}, {"chrom", "p8_u21_l7", {AllKeys}}, {"chordmel", "p8_u22_l1"},
    {"transpose", "p8_u22_l2"}, {"reharm", "p8_u22_l3"}, {"stride", "p8_u23_l1", {Stride}},
    {"oct", "p8_u23_l2", {LeftOctaves}},
};
constexpr SkillRow guitar_skills[] = {
    {"hold", "g8_u01_l1"}, {"open", "g8_u01_l1"}, {"pulse", "g8_u01_l2"}, {"mute", "g8_u01_l3"},
    {"fret", "g8_u01_l4"}, {"echo", "g8_u01_l5"}, {"cross", "g8_u01_l6"}, {"qh", "g8_u01_l7"},
    {"ens", "g8_u01_l8"}, {"treble", "g8_u02_l1", {Fretted, Skips}}, {"eighth", "g8_u02_l3", {Eighths}},
    {"tab", "g8_u02_l5"}, {"improv", "g8_u02_l6"}, {"dyn", "g8_u02_l7"},
    {"em", "g8_u03_l1", {ChordEm, MinorKeys}}, {"strumd", "g8_u03_l2"}, {"asus", "g8_u03_l3"},
    {"earchord", "g8_u03_l4"}, {"d", "g8_u03_l5", {ChordD}}, {"change", "g8_u03_l5"},
    {"a", "g8_u04_l1", {ChordA, MoreKeys}}, {"strumdu", "g8_u04_l2"}, {"e", "g8_u04_l3", {ChordE}},
    {"g", "g8_u04_l5", {ChordG, MoreKeys}}, {"am", "g8_u05_l1", {ChordAm, MinorKeys}},
    {"c", "g8_u05_l1", {ChordC}}, {"bassstrum", "g8_u05_l2"},
    {"strumsync", "g8_u05_l3", {DottedQuarters, Syncopation}}, {"three4", "g8_u05_l4", {ThreeFour}},
    {"compose", "g8_u05_l6"}, {"bassnotes", "g8_u06_l1", {LowStrings}}, {"pent0", "g8_u06_l2"},
    {"altpick", "g8_u06_l3"}, {"pm", "g8_u06_l4"}, {"callans", "g8_u06_l6"},
    {"power", "g8_u07_l1", {PowerChords}}, {"powermove", "g8_u07_l2"},
    {"sync", "g8_u07_l4", {DottedQuarters, Syncopation}}, {"swing", "g8_u08_l1", {Swing}},
    {"shuffle", "g8_u08_l2"}, {"blues12", "g8_u08_l3"}, {"dom7", "g8_u08_l3", {Sevenths}},
    {"box1", "g8_u08_l4", {BluesScale, Positions}}, {"bend", "g8_u08_l5"}, {"vib", "g8_u08_l5"},
    {"hop", "g8_u09_l1"}, {"slide", "g8_u09_l3"}, {"box2", "g8_u09_l5"}, {"solo", "g8_u09_l6"},
    {"pima", "g8_u10_l1"}, {"arp", "g8_u10_l2", {Arpeggio}}, {"pinch", "g8_u10_l3"},
    {"dm", "g8_u10_l5", {ChordDm}}, {"voicing", "g8_u10_l6"}, {"altthumb", "g8_u11_l1"},
    {"travis", "g8_u11_l2"}, {"melbass", "g8_u11_l5"}, {"six8", "g8_u12_l1", {SixEight}},
    {"fsmall", "g8_u12_l2", {ChordF}}, {"sev", "g8_u12_l3", {Sevenths}}, {"pickup", "g8_u12_l4"},
    {"capo", "g8_u12_l5"}, {"mem", "g8_u12_l6"}, {"barree", "g8_u13_l1", {Barre}},
    {"sixteen", "g8_u13_l2", {Sixteenths}}, {"scratch", "g8_u13_l2"}, {"skank", "g8_u13_l3"},
    {"barrea", "g8_u13_l4", {Barre, AllKeys}}, {"dbl", "g8_u13_l6"}, {"majpent", "g8_u14_l1"},
    {"gscale", "g8_u14_l2", {Positions}}, {"neck", "g8_u14_l4", {HighNeck}}, {"dropd", "g8_u15_l1"},
    {"dadgad", "g8_u15_l2"}, {"modes", "g8_u15_l3"}, {"odd", "g8_u15_l4"}, {"shell", "g8_u16_l1"},
    {"iivi", "g8_u16_l2"}, {"charl", "g8_u16_l3"}, {"walk", "g8_u16_l4"}, {"chordmel", "g8_u16_l7"},
    {"phryg", "g8_u17_l1"}, {"rasg", "g8_u17_l1"}, {"hemiola", "g8_u17_l2"}, {"bossa", "g8_u17_l3", {Bossa}},
    {"harm", "g8_u18_l2"},
};
constexpr SkillRow bass_skills[] = {
    {"hold", "b8_u01_l1"}, {"open", "b8_u01_l1"}, {"pulse", "b8_u01_l2"}, {"stop", "b8_u01_l3", {ShortNotes}},
    {"qh", "b8_u01_l4"}, {"cross", "b8_u01_l5"}, {"echo", "b8_u01_l6"}, {"fret", "b8_u01_l7", {Fretted}},
    {"ens", "b8_u01_l8"}, {"root", "b8_u02_l1", {Skips}}, {"pos1", "b8_u02_l2", {Fretted}},
    {"chart", "b8_u02_l4", {MinorKeys, MoreKeys}}, {"earroot", "b8_u02_l5"}, {"kick", "b8_u03_l1"},
    {"eighth", "b8_u03_l2", {Eighths}}, {"earkick", "b8_u03_l3"}, {"andbeat", "b8_u03_l4"},
    {"improv", "b8_u03_l5"}, {"length", "b8_u04_l1", {ShortNotes}}, {"legato", "b8_u04_l3"},
    {"earlength", "b8_u04_l4"}, {"space", "b8_u04_l6"}, {"octave", "b8_u05_l1", {Octaves}},
    {"octfret", "b8_u05_l3"}, {"earoct", "b8_u05_l4"}, {"octeighth", "b8_u05_l5"}, {"octmove", "b8_u05_l6"},
    {"fifth", "b8_u06_l1", {Fifths}}, {"twobeat", "b8_u06_l2"}, {"fifthlow", "b8_u06_l3"},
    {"slash", "b8_u06_l4"}, {"waltz", "b8_u06_l5", {ThreeFour}}, {"earfifth", "b8_u06_l6"},
    {"clefopen", "b8_u07_l1"}, {"march", "b8_u07_l2"}, {"clefline", "b8_u07_l3"}, {"readahead", "b8_u07_l4"},
    {"readmem", "b8_u07_l5"}, {"twostaff", "b8_u07_l6"}, {"blues12", "b8_u08_l1"},
    {"push", "b8_u08_l1", {Syncopation}}, {"shuffle", "b8_u08_l2", {Swing}},
    {"boogie", "b8_u08_l3", {BluesScale}}, {"earblues", "b8_u08_l4"}, {"fill", "b8_u08_l5"},
    {"stoptime", "b8_u08_l6", {ShortNotes}},
};

/// From which rating on a learner without a course to go by counts as having learned something.
struct SkillLevel {
    Skill skill;
    u16 rating;
};
constexpr SkillLevel piano_levels[] = {
    {WhiteKeys, 0}, {Skips, 960}, {LeftHand, 990}, {ThreeFour, 1020}, {HandsTogether, 1035}, {Eighths, 1040},
    {DottedQuarters, 1050}, {CScale, 1060}, {Syncopation, 1090}, {Triads, 1095}, {Alberti, 1120},
    {MinorKeys, 1135}, {Inversions, 1175}, {MoreKeys, 1200}, {SixEight, 1330}, {Sixteenths, 1340},
    {Swing, 1400}, {BluesScale, 1410}, {Sevenths, 1440}, {Bossa, 1450}, {TwoVoices, 1490}, {AllKeys, 1500},
    {Stride, 1530}, {LeftOctaves, 1570},
};
constexpr SkillLevel guitar_levels[] = {
    {Fretted, 945}, {Skips, 960}, {LowStrings, 1000}, {Eighths, 1015}, {ChordEm, 1030}, {ThreeFour, 1040},
    {ChordD, 1045}, {ChordA, 1060}, {MinorKeys, 1060}, {ChordE, 1070}, {DottedQuarters, 1080}, {ChordG, 1085},
    {MoreKeys, 1085}, {ChordAm, 1100}, {ChordC, 1110}, {ChordDm, 1160}, {Arpeggio, 1165}, {Syncopation, 1180},
    {PowerChords, 1215}, {Swing, 1270}, {BluesScale, 1275}, {ChordF, 1320}, {SixEight, 1330},
    {Positions, 1375}, {Sevenths, 1430}, {Barre, 1440}, {HighNeck, 1480}, {Sixteenths, 1535}, {AllKeys, 1600},
    {Bossa, 1700},
};
constexpr SkillLevel bass_levels[] = {
    {Fretted, 945}, {Skips, 960}, {Eighths, 1000}, {Fifths, 1030}, {ShortNotes, 1045}, {ThreeFour, 1060},
    {Octaves, 1070}, {MoreKeys, 1080}, {MinorKeys, 1095}, {DottedQuarters, 1105}, {Approaches, 1140},
    {Syncopation, 1190}, {Swing, 1255}, {BluesScale, 1260}, {Walking, 1280}, {Sevenths, 1300},
    {Positions, 1330}, {SixEight, 1360}, {Sixteenths, 1430}, {Bossa, 1490}, {HighNeck, 1530}, {AllKeys, 1600},
};

/// What the older courses taught. A key that ends in "_" stands for all lessons that begin with it.
constexpr std::pair<std::string_view, std::string_view> older_skills[] = {
    {"p_u1_", "black fingers land cpos_rh steps qh pulse whole"},
    {"p_u1_ear", "echo"},
    {"p_u1_con", "echo ens"},
    {"p_u2_", "bassclef cpos_lh"},
    {"p_u2_rg", "three4"},
    {"p_u2_b3", "alt_hands"},
    {"p_u2_con", "alt_hands three4 drone"},
    {"p_u3_", "skips int45"},
    {"p_u4_", "eighth"},
    {"p_u5_", "thumb"},
    {"p_u5_con", "cscale"},
    {"p_u6_", "fifth triads"},
    {"p_u6_con", "alberti"},
    {"p_u7_", "minor5 harmmin"},
    {"p_u8_", "inv fourch offcomp"},
    {"p_u9_", "keyG keyF"},
    {"p_u10_", "pedal broken"},
    {"p_u11_", "dyn balance thirds"},
    {"p_u12_", "six8 sixteen"},
    {"p_u13_", "sus ostinato"},
    {"p_u14_", "swing blues12 dom7 bluesscale boogie crush triplet"},
    {"p_u15_", "sev iiVI bossa clave"},
    {"p_u16_", "voices2 orn"},
    {"p_u17_", "sync rag stride"},
    {"p_u18_", "oct"},
    {"p_u19_", "tres keyD chrom"},
    {"p_u21_", "modes lydian odd"},
    {"p_u23_", "rubato poly"},
    {"g_u2_", "fret treble"},
    {"g_u3_", "bassnotes eighth"},
    {"g_u4_", "em am d strumd strumdu change"},
    {"g_u5_", "c g e bassstrum"},
    {"g_u6_", "pima arp pinch"},
    {"g_u7_", "power powermove pm"},
    {"g_u8_", "pent0 box1 blues12"},
    {"g_u9_", "hop dropd dadgad"},
    {"g_u10_", "gscale dbl"},
    {"g_u11_", "sev dom7 fsmall barree"},
    {"g_u12_", "neck"},
    {"g_u13_", "sixteen"},
    {"g_u14_", "swing shuffle"},
    {"g_u16_", "shell iivi walk chordmel"},
    {"g_u17_", "bossa"},
};
// clang-format on

std::span<const SkillRow> skill_table(InstrumentKind instrument) {
    switch (instrument) {
    case InstrumentKind::Guitar: return guitar_skills;
    case InstrumentKind::Bass: return bass_skills;
    default: return piano_skills;
    }
}

std::span<const SkillLevel> skill_levels(InstrumentKind instrument) {
    switch (instrument) {
    case InstrumentKind::Guitar: return guitar_levels;
    case InstrumentKind::Bass: return bass_levels;
    default: return piano_levels;
    }
}

std::set<std::string_view> carried_over(InstrumentKind instrument, const std::set<std::string>& lesson_ids) {
    std::set<std::string_view> skills;
    for (const auto& [key, taught] : older_skills) {
        if (!key.starts_with(id(instrument).front())) continue;
        const auto matches = [&](std::string_view id) {
            return key.ends_with('_') ? id.starts_with(key) : id == key;
        };
        if (std::ranges::any_of(lesson_ids, matches))
            for (const std::string_view skill : words(taught)) skills.insert(skill);
    }
    return skills;
}

void add_lessons(const UnitDef& unit, std::set<std::string>& ids) {
    for (const LessonDef& lesson : unit.lessons) ids.insert(lesson.id);
}

} // namespace

std::vector<std::string> skills_taught_by(InstrumentKind instrument,
                                          const std::set<std::string>& lesson_ids) {
    const auto older = carried_over(instrument, lesson_ids);
    std::vector<std::string> skills;
    for (const SkillRow& row : skill_table(instrument))
        if (older.contains(row.skill) || lesson_ids.contains(std::string(row.lesson_id)))
            skills.emplace_back(row.skill);
    return skills;
}

std::string_view lesson_that_teaches(InstrumentKind instrument, std::string_view skill) {
    const std::span<const SkillRow> table = skill_table(instrument);
    const auto row = std::ranges::find(table, skill, &SkillRow::skill);
    return row == table.end() ? "" : row->lesson_id;
}

std::optional<std::vector<std::string>> learned_skills(const CourseManifest& course, u32 unit_order,
                                                       const std::set<std::string>& completed_lessons,
                                                       std::string_view experience) {
    unit_order = std::max(unit_order, 1U);
    if (unit_order > course.units.size()) return {};

    std::set<std::string> all;
    for (const UnitDef& unit : course.units) add_lessons(unit, all);
    const bool is_experienced =
        experience == "advanced" || experience == "intermediate" || experience == "intermediate_plus";
    if (std::ranges::all_of(course.units, has_design) &&
        (is_experienced || std::ranges::includes(completed_lessons, all)))
        return {};
    if (skills_taught_by(course.instrument, all).empty()) return {};

    std::set<std::string> behind = completed_lessons;
    for (const UnitDef& unit : course.units) {
        if (unit.order >= unit_order) break;
        add_lessons(unit, behind);
    }
    return skills_taught_by(course.instrument, behind);
}

SkillSet skill_set(InstrumentKind instrument, std::span<const std::string> names) {
    SkillSet set;
    for (const SkillRow& row : skill_table(instrument))
        if (std::ranges::find(names, row.skill) != names.end()) set |= row.allows;
    // The first piano lessons keep to the black keys. Who has not had even those gets white ones.
    if (instrument == InstrumentKind::Piano && std::ranges::find(names, "black") == names.end())
        set |= {WhiteKeys};
    return set;
}

SkillSet skills_by_rating(InstrumentKind instrument, f64 rating) {
    SkillSet set;
    for (const auto& [skill, from] : skill_levels(instrument))
        if (from <= rating) set |= {skill};
    return set;
}

} // namespace zorv
