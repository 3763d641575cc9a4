#include "curriculum/error.hpp"

#include "base/json/json.hpp"

namespace zorv {

std::string CurriculumError::message() const {
    switch (kind) {
    case Kind::Io: return "I/O error: " + text;
    case Kind::Json: return "JSON serialization error: " + text;
    case Kind::Score: return "Music score core error: " + text;
    case Kind::Validation: return "Validation error: " + text;
    case Kind::Source: return text;
    case Kind::NotFound: return "Not found: " + text;
    }
    return text;
}

CurriculumError io_error(std::error_code error) { return {CurriculumError::Kind::Io, error.message()}; }
CurriculumError json_error(const json::Error& error) { return {CurriculumError::Kind::Json, error.text()}; }
CurriculumError score_error(const ScoreError& error) { return {CurriculumError::Kind::Score, error.text()}; }

} // namespace zorv
