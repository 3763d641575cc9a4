#pragma once
// What can go wrong with course and library content.

#include "base/result.hpp"
#include "core/score.hpp"

#include <system_error>

namespace zorv {

namespace json {
struct Error;
}

struct CurriculumError {
    enum class Kind {
        Io,
        Json,
        Score, // a score file's reader or writer refuses
        Validation,
        Source, // a content text is at fault: "file:line: message"
        NotFound,
    };
    Kind kind{};
    std::string text;

    std::string message() const; // as logs and the interface show it
};

CurriculumError io_error(std::error_code error);
CurriculumError json_error(const json::Error& error);
CurriculumError score_error(const ScoreError& error);

} // namespace zorv
