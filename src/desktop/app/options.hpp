#pragma once
// The command line.

#include "base/types.hpp"

#include <optional>
#include <span>
#include <string>
#include <variant>

namespace zorv {

struct Options {
    bool server_only = false;
    u16 port = 3457;
    bool port_given = false; // then no other port will do
    std::optional<std::string> data_dir;
    std::optional<std::string> ui_dist;
};

/// Ends the program before anything starts: its last words, to standard error if the code is not 0.
struct Farewell {
    int exit_code;
    std::string text;
};

/// The arguments without the program's own name.
std::variant<Options, Farewell> read_options(std::span<const char* const> arguments);

} // namespace zorv
