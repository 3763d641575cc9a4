#pragma once
// The courses of all instruments, read once at the start.

#include "base/files.hpp"
#include "curriculum/error.hpp"
#include "curriculum/records.hpp"

#include <array>

namespace zorv {

class Courses {
public:
    /// In the order of the instruments.
    explicit Courses(std::array<CourseManifest, all_instruments.size()> courses);
    static Result<Courses, CurriculumError> load(const Path& data_dir);

    const CourseManifest& operator[](InstrumentKind instrument) const { return courses_[index(instrument)]; }
    /// The course as the interface gets it: written once, for it is large.
    const std::string& text(InstrumentKind instrument) const { return texts_[index(instrument)]; }
    std::size_t lesson_count(InstrumentKind instrument) const;
    /// Null when no course has such a lesson.
    const LessonDef* find_lesson(std::string_view id) const;

private:
    static std::size_t index(InstrumentKind instrument) { return static_cast<std::size_t>(instrument); }

    std::array<CourseManifest, all_instruments.size()> courses_;
    std::array<std::string, all_instruments.size()> texts_;
};

} // namespace zorv
