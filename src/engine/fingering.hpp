#pragma once
// Fingers for piano notes, 1 (thumb) to 5 for each hand. Only notes of the left and the right hand get any.

#include "core/score.hpp"

#include <span>

namespace zorv {

/// Fingers both hands anew.
void assign_piano_fingers(std::span<NoteEvent> notes);

/// Keeps the fingers that a score brings along where a hand can play them, mends the others, and fingers
/// hands that have none.
void settle_piano_fingers(std::span<NoteEvent> notes);

struct FingeringFault {
    std::size_t note{}; // index
    std::string_view reason;
    bool operator==(const FingeringFault&) const = default;
};
std::vector<FingeringFault> check_piano_fingering(std::span<const NoteEvent> notes, Hand hand);

} // namespace zorv
