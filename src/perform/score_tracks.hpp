#pragma once
// The parts that are written in the score: the learner's, those of others, and ideas for free bars.

#include "base/result.hpp"
#include "curriculum/design.hpp"
#include "engine/accompaniment.hpp"
#include "perform/planned_score.hpp"

namespace zorv {

struct ScoreTracks {
    Channels used;             // by them, and by the learner
    f64 players_db{};          // how loud the notes of the learner's loudest part are
    f64 players_fullness_db{}; // what chords add to it
};

/// The learner's tracks get the tone, if there is one. The error says that no channel was left.
Result<ScoreTracks, std::string> add_score_tracks(Performance& performance, const PlannedScore& planned,
                                                  const design::Variant& set, std::optional<u8> tone);

} // namespace zorv
