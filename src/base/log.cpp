/*
 * Filters log lines by target and level and hands the rest to spdlog. start() turns the
 * environment into a list of rules and publishes it, with the spdlog logger, through one global
 * pointer. After that, is_on() looks up the rule that fits a target best, and write() prints
 * without asking the rules again. Until start() has run, the pointer is null and lines are
 * dropped.
 */
#include "base/log.hpp"

#include "base/text.hpp"

#include <array>
#include <cstdlib>
#include <memory>
#include <optional>
#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/spdlog.h>
#include <string>
#include <vector>

namespace zorv::log {

namespace {

// Must stay in the order of Level, because parse_level casts the index.
constexpr std::array<std::string_view, 6> level_names = {"trace", "debug", "info", "warn", "error", "off"};

struct Rule {
    std::string target; // empty: everything
    Level level;
};

struct Logger {
    std::vector<Rule> rules;
    std::shared_ptr<spdlog::logger> out;
};

// Written once, before any other thread starts, and never freed: a thread that hangs may outlive the end.
const Logger* logger = nullptr;

std::optional<Level> parse_level(std::string_view text) {
    for (std::size_t i = 0; i < level_names.size(); ++i)
        if (equal_ignoring_case(text, level_names[i])) return static_cast<Level>(i);
    return {};
}

std::vector<Rule> parse_rules(std::string_view filter) {
    // This first rule covers every target, so is_on always finds a rule. A piece without "="
    // changes its level.
    std::vector<Rule> rules{{"", Level::info}};
    for (const auto piece : split_trimmed(filter, ',')) {
        const auto rule = split_once(piece, '=');
        const auto level = parse_level(rule ? trim(rule->after) : piece);
        // Skips unknown levels, and also the single empty piece that an empty filter gives.
        if (!level) continue;
        if (rule)
            rules.push_back({std::string(trim(rule->before)), *level});
        else
            rules.front().level = *level;
    }
    return rules;
}

// A rule for "zorv_desktop" covers "zorv_desktop::state" but not "zorv_desktop2", since the name
// must end there or go on with "::".
bool covers(const Rule& rule, std::string_view target) {
    return target.starts_with(rule.target) && (rule.target.empty() || target.size() == rule.target.size() ||
                                               target.substr(rule.target.size()).starts_with("::"));
}

} // namespace

void start() {
    const char* filter = std::getenv("ZORV_LOG");
    const char* no_color = std::getenv("NO_COLOR");
    const bool color = !no_color || !*no_color;
    auto sink = std::make_shared<spdlog::sinks::stdout_color_sink_mt>(color ? spdlog::color_mode::always
                                                                            : spdlog::color_mode::never);
    auto* const made = new Logger;
    made->rules = parse_rules(filter ? filter : "");
    made->out = std::make_shared<spdlog::logger>("", std::move(sink));
    // The rules alone decide, so spdlog has to let every level through.
    made->out->set_level(spdlog::level::trace);
    made->out->flush_on(spdlog::level::trace); // a line that explains a crash must not wait in a buffer
    made->out->set_pattern("%Y-%m-%dT%H:%M:%S.%eZ %^%5l%$ %v", spdlog::pattern_time_type::utc);
    // Set last, when the logger is complete.
    logger = made;
}

void flush() {
    if (logger) logger->out->flush();
}

bool is_on(Level level, std::string_view target) {
    if (!logger) return false;
    const Rule* closest = nullptr;
    // The longest target that fits wins; of two equally long ones the later, because of the >=.
    for (const Rule& rule : logger->rules)
        if (covers(rule, target) && (!closest || rule.target.size() >= closest->target.size()))
            closest = &rule;
    return level >= closest->level;
}

// The numbers of trace to error are the same in spdlog. The message goes in as an argument, so
// braces in it are not read as a format.
void write(Level level, std::string_view target, std::string_view message) {
    if (logger) logger->out->log(static_cast<spdlog::level::level_enum>(level), "{}: {}", target, message);
}

} // namespace zorv::log
