#pragma once
// The rows that the store keeps for an account, as plain values. A field is a column of the same name.
// The JSON form of a row is what travels in a sync bundle; answers have records of their own.

#include "base/json/json.hpp"
#include "base/json/time.hpp"
#include "base/time.hpp"
#include "base/types.hpp"
#include "core/practice_log.hpp"

#include <optional>
#include <string>
#include <vector>

namespace zorv {

struct Account {
    std::string id;
    std::string name;
    std::optional<std::string> username; // none: no password, the account is picked from the list
    std::string avatar_id;
    i64 xp = 0;
    i32 level = 1;
    i64 coins = 60;
    i32 current_streak = 0;
    i32 longest_streak = 0;
    std::optional<Day> last_practice_date;
    bool is_admin = false;
    Instant created_at;
    Instant last_active_at;
};
JSON_RECORD(Account, KEY(id), KEY(name), KEY(username), KEY(avatar_id), KEY(xp), KEY(level), KEY(coins),
            KEY(current_streak), KEY(longest_streak), KEY(last_practice_date), KEY(is_admin), KEY(created_at),
            KEY(last_active_at))

struct AccountSettings {
    std::string account_id;
    std::string primary_instrument = "piano";
    std::string experience_level = "beginner";
    bool onboarding_completed = false;
    std::optional<std::string> midi_input_device;
    std::optional<std::string> audio_input_device;
    std::optional<std::string> audio_output_device;
    std::optional<std::string> soundfont_name;
    f64 audio_latency_ms = 0.0;
    f64 master_volume = 0.85;
    f64 metronome_volume = 0.7;
    std::string theme = "dark";
    json::Value extra_json = json::Object{}; // every setting without a column of its own
    Instant updated_at;
};
JSON_RECORD(AccountSettings, KEY(account_id), KEY(primary_instrument), KEY(experience_level),
            KEY(onboarding_completed), KEY(midi_input_device), KEY(audio_input_device),
            KEY(audio_output_device), KEY(soundfont_name), KEY(audio_latency_ms), KEY(master_volume),
            KEY(metronome_volume), KEY(theme), KEY(extra_json), KEY(updated_at))

struct LessonProgress {
    std::string account_id;
    std::string lesson_id;
    std::string status = "locked"; // "locked", "unlocked" or "completed"
    bool unlocked = false;
    bool completed = false;
    f64 best_accuracy = 0.0; // percent
    i64 best_score = 0;
    i32 stars = 0;
    i32 crown_level = 0;
    i32 attempts = 0;
    std::optional<Instant> last_attempted_at;
    std::optional<Instant> completed_at; // the first time
};
JSON_RECORD(LessonProgress, KEY(account_id), KEY(lesson_id), KEY(status), KEY(unlocked), KEY(completed),
            KEY(best_accuracy), KEY(best_score), KEY(stars), KEY(crown_level), KEY(attempts),
            KEY(last_attempted_at), KEY(completed_at))

/// One graded take.
struct PerformanceAttempt {
    std::string id; // empty: the store gives one
    std::string account_id;
    std::string mode;
    std::string source_id;
    std::string instrument;
    i64 score = 0;
    f64 accuracy = 0.0;
    f64 timing_accuracy = 0.0;
    f64 pitch_accuracy = 0.0;
    i32 max_combo = 0;
    i32 notes_hit = 0;
    i32 notes_total = 0;
    i64 xp_earned = 0;
    i64 coins_earned = 0;
    std::optional<std::string> recording_path;
    std::string breakdown_json = "{}"; // stays text: a listing of thousands need not read it
    Instant recorded_at;
};

/// What counts of a take for good. The rest of its breakdown is read with Repository::breakdown.
struct AttemptOutcome {
    i64 rowid = 0; // until the next change of the store
    std::string mode;
    std::string source_id;
    std::string instrument;
    f64 accuracy = 0.0;
    i32 max_combo = 0;
    i32 notes_hit = 0;
    i32 notes_total = 0;
    // From the breakdown. What is missing there, or of another kind, reads as what stands here.
    bool passed = false;
    u8 stars = 0;
    std::string practice_mode;
    std::string hand_filter;
    bool used_sustain_pedal = false;
    f64 tempo_factor = 1.0;
    std::optional<f64> avg_offset_ms;
};

/// The best that was reached in a song, in one take or another.
struct SongResult {
    std::string source_id;
    f64 accuracy = 0.0;
    i32 stars = 0;
};

struct LibrarySong {
    std::string id;
    std::optional<std::string> owner_account_id; // none: a built-in song
    std::string title;
    std::string composer;
    std::string instrument; // "both" suits every instrument
    i32 difficulty = 1;
    f64 duration_secs = 0.0;
    f64 bpm = 120.0;
    std::string source_format;
    std::string file_path;
    json::Value hand_config_json = json::Object{};
    json::Value metadata_json = json::Object{};
    Instant created_at;
    Instant updated_at;
};

struct CompetitiveRating {
    std::string account_id;
    std::string instrument;
    f64 mu = 1200.0;
    f64 rd = 350.0;
    f64 vol = 0.06;
    i32 matches_played = 0;
    i32 wins = 0;
    i32 losses = 0;
    i32 draws = 0;
    Instant updated_at;
};
JSON_RECORD(CompetitiveRating, KEY(account_id), KEY(instrument), KEY(mu), KEY(rd), KEY(vol),
            KEY(matches_played), KEY(wins), KEY(losses), KEY(draws), KEY(updated_at))

struct CompetitiveMatch {
    std::string id; // empty: the store gives one
    std::string account_id;
    std::string instrument;
    std::string opponent_name;
    bool opponent_is_bot = true;
    f64 opponent_mu = 0.0;
    i32 difficulty = 0;
    i64 player_score = 0;
    i64 opponent_score = 0;
    f64 player_accuracy = 0.0;
    f64 opponent_accuracy = 0.0;
    std::string outcome; // "win", "draw", "loss" or "no_contest"
    f64 mu_before = 0.0;
    f64 mu_after = 0.0;
    f64 rd_before = 0.0;
    f64 rd_after = 0.0;
    std::string breakdown_json = "{}"; // text, as in PerformanceAttempt
    Instant played_at;
};

struct LeaderboardEntry {
    std::string account_id;
    std::string name;
    std::string avatar_id;
    std::string instrument;
    f64 mu = 0.0;
    f64 rd = 0.0;
    f64 vol = 0.0;
    i32 matches_played = 0;
    i32 wins = 0;
    i32 losses = 0;
    i32 draws = 0;
};

/// One week of an account's challenge on one instrument.
struct WeeklyChallengeRow {
    std::string week_start; // its Monday, 2025-03-03
    u8 camp = 0;
    f64 player_mu = 0.0; // as it was when the week began
    u32 best_points = 0;
    u32 runs = 0;
};

struct DailyQuest {
    std::string account_id;
    std::string quest_date; // 2025-03-01
    std::string quest_id;
    std::string title;
    std::string description;
    i32 progress = 0;
    i32 target = 0;
    i64 reward_coins = 0;
    i64 reward_xp = 0;
    bool claimed = false;
};

struct ShopUnlock {
    std::string account_id;
    std::string item_id;
    std::string category;
    i64 cost_coins = 0;
    Instant purchased_at;
};
JSON_RECORD(ShopUnlock, KEY(account_id), KEY(item_id), KEY(category), KEY(cost_coins), KEY(purchased_at))

struct AchievementUnlock {
    std::string account_id;
    std::string achievement_id;
    f64 progress = 0.0; // 1 is unlocked
    Instant unlocked_at;
};
JSON_RECORD(AchievementUnlock, KEY(account_id), KEY(achievement_id), KEY(progress), KEY(unlocked_at))

/// An account with everything that it can take along to another installation.
struct AccountSyncBundle {
    u32 schema_version = 1;
    Instant exported_at;
    Account account;
    AccountSettings settings;
    std::vector<LessonProgress> lesson_progress;
    std::vector<CompetitiveRating> ratings;
    std::vector<ShopUnlock> shop_unlocks;
    std::vector<AchievementUnlock> achievements;
    std::optional<PracticeLog> practice_log; // older programs send none
};
JSON_RECORD(AccountSyncBundle, KEY(schema_version), KEY(exported_at), KEY(account), KEY(settings),
            KEY(lesson_progress), KEY(ratings), KEY(shop_unlocks), KEY(achievements),
            KEY(practice_log, Dflt | Omit))

} // namespace zorv
