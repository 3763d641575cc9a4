#pragma once
// Which record lives in which table. Every statement that reads or writes whole rows takes its columns here.

#include "base/text.hpp"
#include "db/database.hpp"
#include "db/records.hpp"

#include <fmt/format.h>

/// The columns are the record's fields under their own names, all of them and in their order.
#define DB_TABLE(Row, table, ...)                                                                            \
    template <> struct Table<Row> {                                                                          \
        static constexpr std::string_view name = table;                                                      \
        static constexpr std::string_view columns = #__VA_ARGS__;                                            \
        static constexpr auto fields(auto& row) {                                                            \
            auto& [__VA_ARGS__] = row;                                                                       \
            return std::tie(__VA_ARGS__);                                                                    \
        }                                                                                                    \
        struct ByName : Row {                                                                                \
            constexpr auto fields() const { return std::tie(__VA_ARGS__); }                                  \
        };                                                                                                   \
        static const ByName any; /* only to be looked at by the compiler */                                  \
    };                                                                                                       \
    static_assert(places_of(Table<Row>::fields<const Row>(Table<Row>::any)) ==                               \
                      places_of(Table<Row>::any.fields()),                                                   \
                  "the columns stand in another order than the fields");

namespace zorv {

template <class... F> constexpr std::array<const void*, sizeof...(F)> places_of(std::tuple<F&...> fields) {
    return std::apply([](auto&... field) { return std::array<const void*, sizeof...(F)>{&field...}; },
                      fields);
}

// clang-format off
DB_TABLE(Account, "accounts",
         id, name, username, avatar_id, xp, level, coins, current_streak, longest_streak, last_practice_date,
         is_admin, created_at, last_active_at)
DB_TABLE(AccountSettings, "account_settings",
         account_id, primary_instrument, experience_level, onboarding_completed, midi_input_device,
         audio_input_device, audio_output_device, soundfont_name, audio_latency_ms, master_volume,
         metronome_volume, theme, extra_json, updated_at)
DB_TABLE(LessonProgress, "lesson_progress",
         account_id, lesson_id, status, unlocked, completed, best_accuracy, best_score, stars, crown_level,
         attempts, last_attempted_at, completed_at)
DB_TABLE(PerformanceAttempt, "performance_attempts",
         id, account_id, mode, source_id, instrument, score, accuracy, timing_accuracy, pitch_accuracy,
         max_combo, notes_hit, notes_total, xp_earned, coins_earned, recording_path, breakdown_json,
         recorded_at)
DB_TABLE(AttemptOutcome, "performance_attempts",
         rowid, mode, source_id, instrument, accuracy, max_combo, notes_hit, notes_total, passed, stars,
         practice_mode, hand_filter, used_sustain_pedal, tempo_factor, avg_offset_ms)
DB_TABLE(SongResult, "performance_attempts",
         source_id, accuracy, stars)
DB_TABLE(LibrarySong, "library_songs",
         id, owner_account_id, title, composer, instrument, difficulty, duration_secs, bpm, source_format,
         file_path, hand_config_json, metadata_json, created_at, updated_at)
DB_TABLE(CompetitiveRating, "competitive_ratings",
         account_id, instrument, mu, rd, vol, matches_played, wins, losses, draws, updated_at)
DB_TABLE(CompetitiveMatch, "competitive_matches",
         id, account_id, instrument, opponent_name, opponent_is_bot, opponent_mu, difficulty, player_score,
         opponent_score, player_accuracy, opponent_accuracy, outcome, mu_before, mu_after, rd_before, rd_after,
         breakdown_json, played_at)
DB_TABLE(WeeklyChallengeRow, "weekly_challenges",
         week_start, camp, player_mu, best_points, runs)
DB_TABLE(DailyQuest, "daily_quests",
         account_id, quest_date, quest_id, title, description, progress, target, reward_coins, reward_xp, claimed)
DB_TABLE(ShopUnlock, "shop_unlocks",
         account_id, item_id, category, cost_coins, purchased_at)
DB_TABLE(AchievementUnlock, "achievements",
         account_id, achievement_id, progress, unlocked_at)
// clang-format on

/// "SELECT every column FROM the record's table" and what follows.
template <Record Row> std::string select(std::string_view rest) {
    return fmt::format("SELECT {} FROM {} {}", Table<Row>::columns, Table<Row>::name, rest);
}

/// Writes a whole row. `on_conflict` says what happens when its key exists; without it that is an error.
template <Record Row> void insert(Connection& db, const Row& row, std::string_view on_conflict = {}) {
    std::apply(
        [&](const auto&... fields) {
            std::string places = "?1";
            for (std::size_t i = 2; i <= sizeof...(fields); ++i) places += fmt::format(", ?{}", i);
            db.execute(fmt::format("INSERT INTO {} ({}) VALUES ({}) {}", Table<Row>::name,
                                   Table<Row>::columns, places, on_conflict),
                       fields...);
        },
        Table<Row>::fields(row));
}

/// For insert: the new row takes the place of the old one.
template <Record Row> std::string overwrite() {
    std::string clause;
    for (const std::string_view column : split_trimmed(Table<Row>::columns, ','))
        clause += fmt::format("{} {} = excluded.{}", clause.empty() ? "ON CONFLICT DO UPDATE SET" : ",",
                              column, column);
    return clause;
}

} // namespace zorv
