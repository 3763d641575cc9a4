#pragma once
// Levelled lines on standard output, each with the place it comes from:
//
//     log::warn(log::program, "audio device '{}' is gone", name);
//
// ZORV_LOG chooses what is written: a level (error, warn, info, debug, trace, off), or levels for targets
// and all below them, as in "warn,zorv_desktop=debug". Colour is on unless NO_COLOR is set and not empty.

#include <fmt/format.h>
#include <string_view>

namespace zorv::log {

/// Where lines come from that concern the running program as a whole.
inline constexpr std::string_view program = "zorv_desktop::state";

enum class Level { trace, debug, info, warn, error, off };

/// Reads the environment. Before this call nothing is written.
void start();
void flush();
bool is_on(Level level, std::string_view target);
void write(Level level, std::string_view target, std::string_view message);

template <class... Args>
void at(Level level, std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
    if (is_on(level, target)) write(level, target, fmt::format(text, std::forward<Args>(args)...));
}
template <class... Args>
void error(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
    at(Level::error, target, text, std::forward<Args>(args)...);
}
template <class... Args>
void warn(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
    at(Level::warn, target, text, std::forward<Args>(args)...);
}
template <class... Args>
void info(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
    at(Level::info, target, text, std::forward<Args>(args)...);
}
template <class... Args>
void debug(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
    at(Level::debug, target, text, std::forward<Args>(args)...);
}

} // namespace zorv::log
