/*
 * Reads the arguments from left to right into `Options`, or stops at the first one that asks for a
 * text or is unknown and returns that text with its exit code. What stands behind such an argument
 * is not looked at.
 */
#include "desktop/app/options.hpp"

#include "base/numbers.hpp"
#include "desktop/app/version.hpp"

#include <fmt/format.h>

namespace zorv {

namespace {

constexpr std::string_view usage = R"(Usage: quillomere [OPTIONS]

  --server-only       Run without opening a window
  --port <PORT>       Local port (default 3457)
  --data-dir <DIR>    Use this folder for saved data
  --ui-dist <DIR>     Serve the interface from this folder
  -V, --version       Print the version and exit
  -h, --help          Print this help and exit
)";

// A leading plus is taken off first, so "+3457" reads as 3457.
std::optional<u16> parse_port(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    return parse_number<u16>(text);
}

} // namespace

std::variant<Options, Farewell> read_options(std::span<const char* const> arguments) {
    Options options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view argument = arguments[i];
        // An option whose value is missing has no effect.
        const auto value = [&] {
            // Moves `i` on, so the loop doesn't read the value as an option of its own. The next
            // argument is taken whatever it looks like, even with dashes in front.
            return ++i < arguments.size() ? std::optional(arguments[i]) : std::nullopt;
        };

        if (argument == "--server-only") {
            options.server_only = true;
        } else if (argument == "--port") {
            // A port that can't be read leaves both fields as they were, so `port_given` is set
            // only along with a port that was understood.
            if (const auto port = parse_port(value().value_or(""))) {
                options.port = *port;
                options.port_given = true;
            }
        } else if (argument == "--data-dir") {
            if (const auto folder = value()) options.data_dir = *folder;
        } else if (argument == "--ui-dist") {
            if (const auto folder = value()) options.ui_dist = *folder;
        } else if (argument == "-V" || argument == "--version") {
            return Farewell{0, fmt::format("quillomere {}\n", app_version)};
        } else if (argument == "-h" || argument == "--help") {
            return Farewell{0, std::string(usage)};
        } else if (!argument.starts_with("-psn_")) { // some desktops add this one by themselves
            return Farewell{2, fmt::format("quillomere: unknown option '{}'\n\n{}", argument, usage)};
        }
    }
    return options;
}

} // namespace zorv
