#include "progress/courses.hpp"

#include "base/json/json.hpp"
#include "base/log.hpp"
#include "curriculum/course.hpp"
#include "curriculum/older_content.hpp"
#include "curriculum/trail.hpp"

namespace zorv {

Courses::Courses(std::array<CourseManifest, all_instruments.size()> courses) : courses_(std::move(courses)) {
    for (const InstrumentKind instrument : all_instruments)
        texts_[index(instrument)] = json::compact((*this)[instrument]);
}

Result<Courses, CurriculumError> Courses::load(const Path& data_dir) {
    std::array<CourseManifest, all_instruments.size()> courses;
    for (const InstrumentKind instrument : {InstrumentKind::Piano, InstrumentKind::Guitar}) {
        CourseManifest older = TRY(load_older_course(data_dir, instrument));
        const auto current = load_course(data_dir, instrument);
        if (!current)
            log::warn(log::program, "No v8 lessons for {}: {}", label(instrument), current.error().message());
        courses[index(instrument)] = current ? order_units_by_trail(*current, &older) : std::move(older);
    }
    courses[index(InstrumentKind::Bass)] =
        order_units_by_trail(TRY(load_course(data_dir, InstrumentKind::Bass)));
    return Courses(std::move(courses));
}

std::size_t Courses::lesson_count(InstrumentKind instrument) const {
    std::size_t count = 0;
    for (const UnitDef& unit : (*this)[instrument].units) count += unit.lessons.size();
    return count;
}

const LessonDef* Courses::find_lesson(std::string_view id) const {
    for (const CourseManifest& course : courses_)
        for (const UnitDef& unit : course.units)
            for (const LessonDef& lesson : unit.lessons)
                if (lesson.id == id) return &lesson;
    return nullptr;
}

} // namespace zorv
