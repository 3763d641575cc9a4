/*
 * Works out which lessons to open from the lessons completed in a course that may hold older units
 * and new ones, told apart by has_design. Completed older lessons are first translated through a
 * table into new ones, which also moves a frontier up to which the new units open. Then the
 * beginnings open, and whatever follows a completed unit. All rules add to one set, so they may
 * overlap, but the frontier must be final before it is used.
 */
#include "curriculum/unlocks.hpp"

#include "base/text.hpp"
#include "curriculum/trail.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

namespace {

/// For each lesson of an older unit the new lesson with the same tune or skill, else with the same activity:
/// "2.3" is lesson 3 of unit 2.
struct Successors {
    // The position of a word is the index of the older lesson, so a word added or dropped in the
    // middle would shift all those behind it.
    std::string_view unit, lessons;
};
// clang-format off
constexpr Successors successors[] = {
    {"p_u1",  "1.1 2.3 2.1 1.3 2.2 2.1 1.2 1.5 1.4 1.2 1.4 2.1 2.5 1.7 2.2 1.8"},
    {"p_u2",  "3.1 1.5 3.1 2.2 3.3 1.7 1.4 2.3 3.2 3.3 1.4 1.7 3.2 2.7 3.7 2.8"},
    {"p_u3",  "2.5 2.2 3.1 3.3 7.3 5.2 4.6 4.5 3.2 7.3 4.6 4.5 3.2 3.5 3.7 3.8"},
    {"p_u4",  "4.1 4.1 4.1 4.4 4.2 4.3 4.6 4.5 3.2 4.2 4.6 4.4 3.2 4.5 3.7 4.8"},
    {"p_u5",  "7.1 7.2 7.1 7.2 7.2 7.1 5.5 6.3 7.5 2.4 5.5 6.3 7.5 5.4 6.7 5.8"},
    {"p_u6",  "5.2 10.1 5.2 10.1 8.3 10.1 5.5 8.2 6.2 8.3 5.5 10.1 6.2 6.6 6.7 6.8"},
    {"p_u7",  "12.1 6.1 6.1 7.1 11.2 12.1 7.6 7.2 7.5 10.2 7.6 7.4 7.5 7.7 6.7 7.8"},
    {"p_u8",  "9.2 9.3 9.2 9.3 9.6 9.2 5.5 9.2 9.4 9.1 5.5 9.5 9.4 8.2 10.4 8.8"},
    {"p_u9",  "8.4 8.4 8.4 10.3 10.2 10.3 10.6 9.5 9.4 10.2 10.6 10.3 9.4 9.6 10.4 9.8"},
    {"p_u10", "8.1 8.2 8.1 8.2 8.3 8.1 10.6 8.7 9.4 8.3 10.6 10.5 9.4 10.2 10.4 10.8"},
    {"p_u11", "12.2 3.5 10.5 12.2 2.4 12.2 10.6 11.3 12.5 2.4 10.6 10.5 12.5 11.4 12.4 11.8"},
    {"p_u12", "11.1 11.2 11.1 11.2 11.1 12.3 13.3 12.3 12.5 12.7 13.3 12.3 12.5 12.2 12.4 12.8"},
    {"p_u13", "9.3 13.6 13.6 13.1 9.1 8.1 13.3 13.4 12.5 9.1 13.3 13.6 12.5 13.1 12.4 13.8"},
    {"g_u1",  "1.1 1.6 1.1 1.6 1.2 1.4 1.2 2.1 6.1 6.1 1.2 1.5 1.7 1.7 4.4 1.8"},
    {"g_u2",  "1.4 2.1 1.4 1.2 2.1 1.6 1.5 1.5 2.2 2.7 4.4 2.8"},
    {"g_u3",  "6.1 3.5 6.1 3.2 2.3 3.5 3.4 2.1 5.2 3.7 4.4 3.8"},
    {"g_u4",  "3.1 3.7 5.1 3.5 4.2 4.2 3.5 3.4 4.5 4.7 4.4 4.8"},
    {"g_u5",  "5.1 5.2 5.1 4.5 5.5 4.3 5.2 3.4 5.7 5.4 4.4 5.8"},
    {"g_u6",  "10.1 10.2 11.1 10.1 11.2 10.2 10.3 5.5 6.6 11.2 6.5 6.8"},
    {"g_u7",  "7.1 6.4 7.2 6.4 7.4 7.2 7.2 6.6 7.4 7.3 6.5 7.8"},
    {"g_u8",  "8.4 8.4 8.4 13.6 6.2 8.4 8.5 8.6 8.3 8.7 6.5 8.8"},
    {"g_u9",  "9.1 9.5 10.4 7.1 9.1 9.3 11.3 9.4 5.4 9.2 6.5 9.8"},
    {"g_u10", "9.5 9.3 12.2 10.6 10.4 13.6 11.3 11.6 11.5 10.5 12.6 10.8"},
    {"g_u11", "12.3 12.2 12.2 12.3 11.3 3.3 13.1 11.6 11.2 11.5 12.6 11.8"},
    {"g_u12", "12.3 12.5 9.5 12.1 6.3 10.6 6.3 12.2 10.2 12.4 12.6 12.8"},
    {"g_u13", "13.2 13.1 6.3 6.4 13.2 13.1 12.2 12.7 7.2 13.3 13.7 13.8"},
};
// clang-format on

std::string new_unit(const UnitDef& older_unit, std::string_view number) {
    // "p_u3" and "2" give "p8_u02". The older id must not be empty, as its first character is
    // taken.
    return fmt::format("{}8_u{:0>2}", older_unit.id.front(), number);
}

// Holds references to its input and pointers to the units in it, so the course must stay unchanged
// until run is done.
class Unlocking {
public:
    Unlocking(const CourseManifest& course, const CompletedLessons& completed)
        : course_(course), completed_(completed) {
        for (const UnitDef& unit : course.units)
            if (has_design(unit)) designed_.push_back(&unit);
    }

    // Callable only on a temporary or a moved object, because it gives its result away and can't
    // run twice.
    CourseUnlocks run() && {
        for (const UnitDef& unit : course_.units)
            if (!has_design(unit)) carry_over(unit);
        // reached_with may name one unit more than there are, hence the min.
        for (std::size_t i = 0; i < std::min(frontier_, designed_.size()); ++i) open(*designed_[i]);
        open_beginnings();
        open_what_follows();
        return std::move(unlocks_);
    }

private:
    void carry_over(const UnitDef& older) {
        for (std::size_t i = 0; i < older.lessons.size(); ++i) {
            const auto done = completed_.find(older.lessons[i].id);
            if (done == completed_.end()) continue;
            // The table names lessons whether or not this course has them; without the check, ids
            // that don't exist here would be opened and credited.
            if (const auto heir = successor(older, i); heir && is_designed(*heir)) {
                unlocks_.lessons.insert(*heir);
                u8& crown = unlocks_.credited[*heir];
                // Any crowns on the older lesson are worth one here, and none stay 0. Several
                // older lessons can share an heir, as three in "p_u1" share 2.1, so the best one
                // counts.
                crown = std::max<u8>(crown, done->second > 0);
            }
            if (done->first.ends_with("_con")) frontier_ = std::max(frontier_, reached_with(older));
        }
    }

    bool is_designed(std::string_view lesson_id) const {
        return std::ranges::any_of(designed_, [&](const UnitDef* unit) {
            return std::ranges::find(unit->lessons, lesson_id, &LessonDef::id) != unit->lessons.end();
        });
    }

    /// An older concert opens the new units up to the one behind that of its number, and all of them when
    /// the new course ends before that.
    std::size_t reached_with(const UnitDef& older) const {
        // The number behind the last 'u' is used: "p_u3" leads to "p8_u03".
        const std::string through =
            new_unit(older, std::string_view(older.id).substr(older.id.rfind('u') + 1));
        const auto unit = std::ranges::find(designed_, through, &UnitDef::id);
        // Turns an index into a count and adds the unit behind: index 2 opens four units.
        if (unit != designed_.end()) return static_cast<std::size_t>(unit - designed_.begin()) + 2;
        // Comparing ids as text follows their numbers because new_unit pads to two digits. A
        // number that is missing before the end of the new course opens nothing.
        const bool is_later =
            std::ranges::all_of(designed_, [&](const UnitDef* each) { return each->id < through; });
        return is_later ? designed_.size() : 0;
    }

    // Opens the first unit on the trail and also the first older one, so a course that holds both
    // kinds can be begun in either.
    void open_beginnings() {
        if (course_.units.empty()) return;
        open(course_.units.front());
        const auto older = std::ranges::find_if_not(course_.units, has_design);
        if (older != course_.units.end()) open(*older);
    }

    /// Optional units beside the trail open along with the next one on it.
    void open_what_follows() {
        for (auto unit = course_.units.begin(); unit != course_.units.end(); ++unit) {
            if (unit->lessons.empty() || !completed_.contains(unit->lessons.back().id)) continue;
            // Stops after the first required unit, which is itself opened.
            for (auto next = unit + 1; next != course_.units.end(); ++next) {
                open(*next);
                if (!next->optional) break;
            }
        }
    }

    void open(const UnitDef& unit) {
        if (!unit.lessons.empty()) unlocks_.lessons.insert(unit.lessons.front().id);
    }

    const CourseManifest& course_;
    const CompletedLessons& completed_;
    std::vector<const UnitDef*> designed_; // the new units
    std::size_t frontier_ = 0;             // so many of them are open
    CourseUnlocks unlocks_;
};

} // namespace

// Lesson counts from 0 while the result counts from 1: lesson 1 of "p_u1" is the second word,
// "2.3", and gives "p8_u02_l3".
std::optional<std::string> successor(const UnitDef& older_unit, std::size_t lesson) {
    const auto row = std::ranges::find(successors, older_unit.id, &Successors::unit);
    if (row == std::end(successors)) return {};
    const auto places = words(row->lessons);
    // An older unit may have more lessons than its row has words; those have no successor.
    if (lesson >= places.size()) return {};
    const auto place = split_once(places[lesson], '.');
    // The place is used unchecked, so every word in the table needs its dot.
    return fmt::format("{}_l{}", new_unit(older_unit, place->before), place->after);
}

CourseUnlocks course_unlocks(const CourseManifest& course, const CompletedLessons& completed) {
    return Unlocking(course, completed).run();
}

} // namespace zorv
