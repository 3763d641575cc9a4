#pragma once
// What can go wrong with course and library content.

#include <string>

#include "base/result.hpp"

namespace zorv {

struct CurriculumError {
    // clang-format off
    enum class Kind {
        Io,         ///< the system's message
        Json,       ///< the reader's message
        Score,      ///< the message of a score file's reader or writer
        Validation,
        Source,     ///< a content text is at fault: "file:line: message"
        NotFound,
    };
    // clang-format on
    Kind kind{};
    std::string text;

    std::string message() const; ///< as logs and the interface show it
};

} // namespace zorv
