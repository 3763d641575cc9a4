#include "desktop/app/attempt_history.hpp"

namespace zorv {

namespace {

constexpr std::size_t recent = 20;

struct Outcome {
    json::Value practice_mode, passed, variant;
};
JSON_RECORD(Outcome, KEY(practice_mode, Dflt), KEY(passed, Dflt), KEY(variant, Dflt))

} // namespace

u32 failed_tries(Repository& store, std::string_view account_id, std::string_view lesson_id) {
    u32 count = 0;
    const auto attempts = store.list_attempts(account_id, lesson_id, recent);
    if (!attempts) return 0;
    for (const PerformanceAttempt& attempt : *attempts) {
        const auto outcome = read_breakdown<Outcome>(attempt);
        if (is_demo(outcome.practice_mode)) continue;
        if (outcome.passed.boolean() != false) break;
        ++count;
    }
    return count;
}

DbResult<std::optional<PlayedSet>> last_set(Repository& store, std::string_view account_id,
                                            std::string_view lesson_id) {
    for (const PerformanceAttempt& attempt : TRY(store.list_attempts(account_id, lesson_id, recent))) {
        const auto outcome = read_breakdown<Outcome>(attempt);
        const auto variant = outcome.variant.whole();
        const auto passed = outcome.passed.boolean();
        if (variant && passed && !is_demo(outcome.practice_mode)) return PlayedSet{*variant, *passed};
    }
    return std::nullopt;
}

} // namespace zorv
