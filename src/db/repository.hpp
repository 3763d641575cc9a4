#pragma once
// Everything that is kept for the accounts of this installation, in one SQLite file.
//
// Every call is one step: it happened whole or, with an error, not at all, also when the process dies.
// Any thread may call. Unknown accounts are an error (NotFound) unless said otherwise.

#include "core/streak.hpp"
#include "db/error.hpp"
#include "db/records.hpp"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class Database;

/// Among the extras of an account's settings when it has today's way to hear a guitar. New ones begin with
/// it.
constexpr std::string_view monitor_is_renewed = "v051_guitar_monitor_migrated";

class Repository {
public:
    /// Creates the file and its folders when missing and brings an older file up to date.
    static DbResult<std::unique_ptr<Repository>> open(const std::filesystem::path& file);
    ~Repository();

    /// All calls that `work` makes from this thread become one step, together with what it works out between
    /// them. `work` returns a Result; with an error nothing of it was stored. Other writers wait.
    template <class Work> auto in_one_step(Work&& work) {
        std::optional<std::invoke_result_t<Work&>> result;
        const DbResult<void> stored = run_step([&] { return result.emplace(work()).has_value(); });
        if (!stored && (!result || *result)) result.emplace(fail(stored.error()));
        return std::move(*result);
    }

    // Accounts. Most recently active first.
    DbResult<std::vector<Account>> list_accounts();
    DbResult<std::optional<Account>> get_account(std::string_view id);
    DbResult<Account> create_account(std::string_view name, std::string_view avatar_id);
    DbResult<Account> register_account(std::string_view username, std::string_view password,
                                       std::string_view name, std::string_view avatar_id);
    /// Takes about a fifth of a second by design; other calls go on meanwhile.
    DbResult<Account> login(std::string_view username, std::string_view password);
    DbResult<void> change_password(std::string_view id, std::string_view current, std::string_view wanted);
    /// Marks the account as active now.
    DbResult<Account> touch_account(std::string_view id);
    /// The `file_path` of every song that the account had imported: these files are the caller's to remove,
    /// as are the account's recordings. None when there is no such account.
    DbResult<std::optional<std::vector<std::string>>> delete_account(std::string_view id);

    // Settings
    DbResult<AccountSettings> get_settings(std::string_view account_id);
    /// The only way to write settings: `change` gets the row as it is now, so nothing written by another
    /// thread is lost. It must not call the store itself.
    DbResult<AccountSettings> change_settings(std::string_view account_id,
                                              const std::function<void(AccountSettings&)>& change);

    // Lessons and takes
    DbResult<std::vector<LessonProgress>> list_lesson_progress(std::string_view account_id);
    /// Keeps the best of stored and new; only the status is replaced. `account_id` of the rows is not read.
    DbResult<void> save_lesson_progress(std::string_view account_id, const std::vector<LessonProgress>& rows);
    /// Never takes anything away from a lesson that was played.
    DbResult<void> unlock_lessons(std::string_view account_id, const std::vector<std::string>& lesson_ids);
    DbResult<PerformanceAttempt> insert_attempt(PerformanceAttempt attempt);
    /// Newest first; of one lesson, song or challenge when `source_id` is given.
    DbResult<std::vector<PerformanceAttempt>>
    list_attempts(std::string_view account_id, std::optional<std::string_view> source_id, std::size_t limit);
    /// The last 2,000 takes, newest first: all that progress and achievements are made of. Reads a single
    /// index, so that it stays quick.
    DbResult<std::vector<AttemptOutcome>> list_outcomes(std::string_view account_id,
                                                        std::size_t limit = 2000);
    /// The best of all takes of each song that was played, however long ago.
    DbResult<std::vector<SongResult>> list_song_results(std::string_view account_id);
    DbResult<std::optional<std::string>> breakdown(const AttemptOutcome& take);
    /// Of the last 300 duels of this kind the one with the most points that can be raced again, the latest of
    /// equal ones. Place 0 is the best, 1 the next.
    DbResult<std::optional<PerformanceAttempt>> best_race(std::string_view account_id,
                                                          std::string_view source_id,
                                                          std::string_view instrument, i64 place);
    /// The last take of a mode on an instrument, however old. Place 0 is the newest, 1 the one before.
    DbResult<std::optional<PerformanceAttempt>>
    latest_take(std::string_view account_id, std::string_view mode, std::string_view instrument, i64 place);
    /// Milliseconds practised from one moment to another, a take counting for half an hour at most. 0 for an
    /// unknown account.
    DbResult<i64> practice_ms(std::string_view account_id, Instant from, Instant to);

    // Songs. An account sees the built-in ones and its own, with its own hand configuration.
    DbResult<std::vector<LibrarySong>> list_songs(std::string_view account_id,
                                                  std::optional<std::string_view> instrument = {});
    DbResult<std::optional<LibrarySong>> find_song_for_account(std::string_view account_id,
                                                               std::string_view song_id);
    /// The song itself, whoever owns it.
    DbResult<std::optional<LibrarySong>> get_song(std::string_view song_id);
    /// Adds or renews the built-in songs.
    DbResult<void> seed_songs(const std::vector<LibrarySong>& songs);
    /// `keep_file` is the last step: without the song's file there is no song, nor the other way round.
    DbResult<LibrarySong> import_song(const LibrarySong& song,
                                      const std::function<Result<void, std::error_code>()>& keep_file = {});
    /// False when there is no such song.
    DbResult<bool> delete_song(std::string_view account_id, std::string_view song_id);
    DbResult<std::vector<LibrarySong>> list_favorite_songs(std::string_view account_id);
    /// Whether the song is a favourite now.
    DbResult<bool> toggle_favorite(std::string_view account_id, std::string_view song_id);
    DbResult<void> save_hand_config(std::string_view account_id, std::string_view song_id,
                                    const json::Value& config);
    /// How hard a song is with the hands that the account has chosen for it.
    DbResult<void> save_song_difficulty(std::string_view account_id, std::string_view song_id, i32 tier,
                                        f64 mu);
    struct SongMove {
        std::string from, to;
    };
    /// Favourites and hand configurations of retired songs go to their successors, each configuration as
    /// `convert` carries it over.
    DbResult<void> move_song_references(const std::vector<SongMove>& moves,
                                        const std::function<json::Value(const json::Value&)>& convert);

    // Duels
    /// A player without a rating gets the first one.
    DbResult<CompetitiveRating> rating_or_default(std::string_view account_id, std::string_view instrument);
    DbResult<CompetitiveRating> save_rating(CompetitiveRating rating);
    /// A match and the rating that it led to.
    DbResult<CompetitiveMatch> record_match(CompetitiveMatch match, CompetitiveRating rating);
    /// Newest first.
    DbResult<std::vector<CompetitiveMatch>> list_matches(std::string_view account_id,
                                                         std::string_view instrument, std::size_t limit);
    DbResult<std::vector<LeaderboardEntry>> leaderboard(std::string_view instrument);

    // Weekly challenges, oldest week first. Listing does not check the account.
    DbResult<std::vector<WeeklyChallengeRow>> list_weekly_challenges(std::string_view account_id,
                                                                     std::string_view instrument);
    /// A week that is stored already stays as it is.
    DbResult<void> ensure_weekly_challenge(std::string_view account_id, std::string_view instrument,
                                           const WeeklyChallengeRow& week);
    DbResult<void> record_weekly_run(std::string_view account_id, std::string_view instrument,
                                     const WeeklyChallengeRow& week, u32 points);

    // Rewards and the streak
    /// With a practice day the streak grows too: the learner's own day, not UTC.
    DbResult<Account> add_rewards(std::string_view account_id, i64 xp, i64 coins,
                                  std::optional<WallDay> practice_day);
    DbResult<StreakState> streak_for_account(std::string_view account_id, WallDay today);
    /// Unset stays as it is; `pressure` can also be set back to "not chosen". Days before `today` are judged
    /// by the old target.
    DbResult<StreakState> set_streak_prefs(std::string_view account_id, WallDay today,
                                           std::optional<u8> weekly_target,
                                           std::optional<std::optional<bool>> pressure);

    // Quests of a UTC day, always in the same order
    DbResult<std::vector<DailyQuest>> ensure_daily_quests(std::string_view account_id, Day day);
    struct QuestRun {
        i32 accurate_notes = 0;
        bool completed = false; // a lesson or challenge was passed
        bool precise = false;
    };
    DbResult<std::vector<DailyQuest>> advance_quests(std::string_view account_id, Day day,
                                                     const QuestRun& run);
    struct ClaimedQuest {
        Account account;
        std::vector<DailyQuest> quests;
    };
    DbResult<ClaimedQuest> claim_quest(std::string_view account_id, Day day, std::string_view quest_id);

    // Achievements and the shop, newest first
    DbResult<std::vector<AchievementUnlock>> list_achievements(std::string_view account_id);
    struct AchievementAward {
        std::string achievement_id;
        i64 xp = 0, coins = 0;
    };
    /// Records achievements as unlocked and pays those that were not unlocked before.
    DbResult<Account> award_achievements(std::string_view account_id,
                                         const std::vector<AchievementAward>& awards);
    DbResult<std::vector<ShopUnlock>> list_shop_unlocks(std::string_view account_id);
    DbResult<ShopUnlock> purchase_item(std::string_view account_id, std::string_view item_id,
                                       std::string_view category, i64 cost_coins);

    // An account on its way to another installation
    DbResult<AccountSyncBundle> export_account(std::string_view account_id);
    /// Merges the bundle into this account: the better, later or newer side wins. Returns the merged account.
    DbResult<AccountSyncBundle> import_account(std::string_view account_id, const AccountSyncBundle& bundle,
                                               WallDay today);

private:
    DbResult<void> run_step(const std::function<bool()>& work);
    explicit Repository(std::unique_ptr<Database> database);
    std::unique_ptr<Database> database_;
};

/// Level n begins at 100 (n - 1)² points.
i32 level_for_xp(i64 xp);
/// What one take adds to the day's practice time: whole milliseconds, half an hour at most.
i64 clamp_practice_ms(f64 ms);

} // namespace zorv
