#pragma once
// Everything that this program answers: its routes, the interface's files, and the rules about who may ask.

#include "base/files.hpp"
#include "desktop/http/router.hpp"

namespace zorv {

struct Site {
    Router router;
    std::optional<Path> interface_folder;

    /// Status 101 approves a socket: what follows on this connection is telemetry.
    Response answer(Request request) const;
};

} // namespace zorv
