#pragma once
// Something to sound now, as the practice session and the conductor of a performance hand it out.

#include "base/types.hpp"

#include <vector>

namespace zorv {

struct SessionEvent {
    enum Kind : u8 { NoteOn, NoteOff, Controller, Program, Click, AllNotesOff };

    Kind kind{};
    u8 channel{}; // of a click: 1 when it is accented
    u8 data1{};   // pitch, controller or program
    u8 data2{};   // velocity or the controller's value

    bool operator==(const SessionEvent&) const = default;
};

using SessionEvents = std::vector<SessionEvent>;

} // namespace zorv
