#pragma once
// What is played: everything that guitar and bass players meet in the program, and drills for single
// difficulties.

#include "core/score.hpp"
#include "curriculum/design.hpp"

#include <memory>

namespace zorv::earcheck {

struct Piece {
    std::string id; // "g8_u02_l6", or with a set "g8_u02_l6/2"
    std::shared_ptr<const SongScore> score;
    std::shared_ptr<const LessonDesign> design{};
    u64 set = 0;
    bool has_rules = false; // of its own: a designed lesson's
    f64 pass_pct = 75;
    std::shared_ptr<const SongScore> played{}; // in place of the score, by somebody who is wrong
};

/// Lessons, older lessons, songs and some waves.
std::vector<Piece> course_pieces();

} // namespace zorv::earcheck
