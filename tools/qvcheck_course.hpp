#pragma once
// The part of qvcheck that looks at a unit's place in the course: its file, the trail, lessons that it
// recalls, and names that only other files know.

#include "base/files.hpp"
#include "curriculum/lesson_text.hpp"

#include <map>
#include <set>
#include <span>

namespace zorv {

class CourseCheck {
public:
    /// `file` is the unit's own; the others are found beside it.
    std::vector<std::string> unit(const Path& file, const UnitSrc& unit);
    /// In either edition.
    std::vector<std::string> songs(const Path& file, std::span<const LessonSrc> songs);

private:
    struct PhaseText {
        std::string text, unit; // which said so first
    };

    std::vector<std::string> trail(const Path& content, const UnitSrc& unit);

    std::set<Path> seen_trails_;              // their lines have been read
    std::map<std::string, PhaseText> phases_; // by id
};

} // namespace zorv
