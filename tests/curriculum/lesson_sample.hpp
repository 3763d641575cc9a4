/*
 * Wraps a few lines of music in a complete unit text, so that a test states only what it is about.
 * compile_sample gives the compiled lesson with its score, and compile_error the message of a
 * refusal.
 */
#pragma once
// A short lesson to write music into.

#include "curriculum/lesson_compiler.hpp"
#include "printed.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace zorv {

/// A unit with one lesson. `header` lines stand before the music.
inline std::string unit_with(std::string_view music, std::string_view header = "",
                             std::string_view instrument = "piano") {
    const bool piano = instrument == "piano";
    // A header that names an activity replaces the default "activity song", and one with "tempo"
    // replaces "tempo 120", since a field may not be given twice. The word is searched for
    // anywhere in the header.
    const bool concert = header.find("activity") != header.npos;
    return fmt::format(
        "unit p8_u05 {}\ntitle T\nabout A\ntier Beginner I\ncolor #3F7CAC\nphase 02 | First Light | A hill | "
        "Morning.\n"
        "lesson p8_u05_l1 \"Sample\"\nsub S\npurpose P\ndifferent D\narrange A\nsuccess notes 80 - All\n"
        "new -\nreview -\nkey C major\nmetre 4/4\ntone {}\nband drift 1\ntip One | Two | Three\nrange {} "
        "C2 C6\n"
        "ending E\ncomposer Quillomere original\nhook H\n{}{}{}\n{}\n",
        instrument, piano ? "grand" : "steel", piano ? "rh" : "gtr", concert ? "" : "activity song\n",
        header.find("tempo") == header.npos ? "tempo 120\n" : "", header, music);
}

struct Sample {
    LessonDef def;
    SongScore score;
    design::Variant set;
};
inline Sample compile_sample(std::string_view music, std::string_view header = "",
                             std::string_view instrument = "piano") {
    auto unit = compile_unit("u.qv", unit_with(music, header, instrument));
    EXPECT_TRUE(unit) << unit.error().message();
    if (!unit) return {};
    Sample sample{std::move(unit->def.lessons.front()), std::move(unit->scores.front().front()), {}};
    // Read from the sample, because the unit's lesson has been moved from. An empty Sample comes
    // back earlier if compiling failed.
    sample.set = sample.def.design->variants.front();
    return sample;
}

inline std::string compile_error(std::string_view music, std::string_view header = "") {
    const auto unit = compile_unit("u.qv", unit_with(music, header));
    // The words "no error" make a test that expects a message fail legibly.
    return unit ? "no error" : unit.error().message();
}

} // namespace zorv
