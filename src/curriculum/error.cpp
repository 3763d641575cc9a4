#include "curriculum/error.hpp"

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

} // namespace zorv
