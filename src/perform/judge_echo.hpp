#pragma once
// Whether a call was answered: note for note, or at least in its shape.

#include "perform/take.hpp"

namespace zorv {

struct EchoResult {
    MarkState state = MarkState::Missed; // ok, close or missed
    std::optional<MarkHint> hint;
    f64 ratio{}; // how much of the answer was right
    bool notes_ok{}, shape_ok{};
};

EchoResult judge_echo(const ActivityPlan& plan, const Take& take, const Echo& echo);

} // namespace zorv
