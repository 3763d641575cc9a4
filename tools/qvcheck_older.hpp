#pragma once
// The part of qvcheck that reads the older courses and songs.

#include "base/files.hpp"
#include "curriculum/records.hpp"

#include <map>

namespace zorv {

bool is_older(std::string_view text);

class OlderCheck {
public:
    /// Prints figures and faults; false when there was a fault.
    bool file(const std::string& file, std::string_view text, const std::optional<Path>& midi_folder);

private:
    void piece(const LessonDef& lesson, const SongScore& written);
    void try_out(const LessonDef& lesson, const SongScore& score);
    void compare_text(const std::string& id, std::string_view what, const std::string& text);
    void complain(std::string_view message);

    std::string file_;
    std::optional<Path> midi_folder_;
    std::map<std::string, std::string> ids_, pieces_, phrases_, texts_; // what was seen before: where
    bool good_ = true;
};

} // namespace zorv
