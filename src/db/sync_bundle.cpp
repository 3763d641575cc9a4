#include "base/numbers.hpp"
#include "base/text.hpp"
#include "db/repository.hpp"
#include "db/rows.hpp"

#include <algorithm>
#include <span>
#include <tuple>

namespace zorv {

namespace {

AccountSyncBundle bundle_of(Connection& db, std::string_view id) {
    AccountSyncBundle bundle;
    bundle.account = require_account(db, id);
    bundle.settings = require_settings(db, id);
    bundle.lesson_progress =
        db.list<LessonProgress>(select<LessonProgress>("WHERE account_id = ?1 ORDER BY lesson_id"), id);
    bundle.ratings = db.list<CompetitiveRating>(
        select<CompetitiveRating>("WHERE account_id = ?1 ORDER BY instrument"), id);
    bundle.shop_unlocks =
        db.list<ShopUnlock>(select<ShopUnlock>("WHERE account_id = ?1 ORDER BY item_id"), id);
    bundle.achievements = db.list<AchievementUnlock>(
        select<AchievementUnlock>("WHERE account_id = ?1 ORDER BY achievement_id"), id);
    bundle.practice_log = load_practice_log(db, bundle.account);
    bundle.exported_at = now();
    return bundle;
}

/// An older program tells count, best and last day, which go on as far as they can with what is known here.
PracticeLog join_count(const PracticeLog& log, const Account& other, WallDay today) {
    const StreakState streak = log.count(today);
    StreakState joined = streak;
    joined.join(saturate<u32>(other.current_streak), saturate<u32>(other.longest_streak),
                other.last_practice_date, today.day);
    const bool is_known = joined.current == streak.current && joined.last_practice == streak.last_practice;
    return is_known ? log : PracticeLog{std::move(joined), {}, {}};
}

template <class Row> constexpr std::size_t columns_of = json::record_table<Row>.fields.size();
static_assert(columns_of<Account> == 13 && columns_of<AccountSettings> == 14,
              "say below what two machines make of the new column, then count it");

void merge_account(Connection& db, Account account, const AccountSyncBundle& bundle, WallDay today) {
    const Account& other = bundle.account;
    account.xp = std::max({account.xp, other.xp, i64{0}});
    account.level = std::max({account.level, other.level, level_for_xp(account.xp)});
    account.coins = std::max({account.coins, other.coins, i64{0}});
    PracticeLog log = load_practice_log(db, account);
    PracticeLog elsewhere = bundle.practice_log.value_or(PracticeLog{});
    elsewhere.normalize();
    if (tells(other, elsewhere.count(utc_day(bundle.exported_at))))
        log.join(std::move(elsewhere), today.day);
    else
        log = join_count(log, other, today);
    account.longest_streak = std::max(account.longest_streak, other.longest_streak);
    store_streak(db, account, log, today);
    save_standing(db, account);
}

bool contains(std::span<const std::string_view> keys, std::string_view key) {
    return std::ranges::find(keys, key) != keys.end();
}

/// Devices belong to the machine, and so does what was measured or set for them, whichever side is newer.
constexpr std::string_view kept_here[] = {
    "midi_manual_lock",       "audio_manual_lock",   "midi_output_device",       "audio_input_channel",
    "keyboard_range_start",   "keyboard_range_end",  "keyboard_size_calibrated", "noise_gate_db",
    "guitar_monitor_enabled", "guitar_monitor_gain", "visual_offset_ms"};
/// Once done is done, whichever side is newer.
constexpr std::string_view onboarding[] = {"onboarding_completed_piano", "onboarding_completed_guitar",
                                           "onboarding_completed_bass"};

void merge_extras(json::Value& extras, const json::Value& others, bool others_are_newer) {
    json::Object& merged = extras.make_object();
    for (const auto& [key, value] : others.object()) {
        if (contains(kept_here, key)) continue;
        if (contains(onboarding, key) ? value.boolean() == true : others_are_newer) merged[key] = value;
    }
}

/// Settings as old as their account were chosen by nobody: they give way, however new the account is.
Instant chosen_at(const AccountSettings& settings, const Account& account) {
    return settings.updated_at == account.created_at ? Instant::min() : settings.updated_at;
}

void merge_settings(Connection& db, const Account& account, const AccountSyncBundle& bundle) {
    AccountSettings settings = require_settings(db, account.id);
    const AccountSettings& other = bundle.settings;
    const bool other_is_newer = chosen_at(other, bundle.account) > chosen_at(settings, account);
    if (other_is_newer) {
        settings.primary_instrument = other.primary_instrument;
        settings.experience_level = other.experience_level;
        settings.theme = other.theme;
        settings.updated_at = other.updated_at;
    }
    settings.onboarding_completed |= other.onboarding_completed;
    merge_extras(settings.extra_json, other.extra_json, other_is_newer);
    insert(db, settings, overwrite<AccountSettings>());
}

void merge_rating(Connection& db, std::string_view account_id, CompetitiveRating rating) {
    rating.account_id = account_id;
    if (const auto stored = find_rating(db, account_id, rating.instrument)) {
        // The three values belong together: they come from the side that knows more matches.
        const auto experience = [](const CompetitiveRating& r) {
            return std::tie(r.matches_played, r.updated_at, r.mu);
        };
        if (experience(rating) <= experience(*stored))
            std::tie(rating.mu, rating.rd, rating.vol) = std::tie(stored->mu, stored->rd, stored->vol);
        rating.matches_played = std::max(rating.matches_played, stored->matches_played);
        rating.wins = std::max(rating.wins, stored->wins);
        rating.losses = std::max(rating.losses, stored->losses);
        rating.draws = std::max(rating.draws, stored->draws);
        rating.updated_at = std::max(rating.updated_at, stored->updated_at);
    }
    insert(db, rating, overwrite<CompetitiveRating>());
}

} // namespace

DbResult<AccountSyncBundle> Repository::export_account(std::string_view account_id) {
    return database_->read([&](Connection& db) { return bundle_of(db, account_id); });
}

DbResult<AccountSyncBundle> Repository::import_account(std::string_view account_id,
                                                       const AccountSyncBundle& bundle, WallDay today) {
    return database_->write([&](Connection& db) {
        const Account account = require_account(db, account_id);
        merge_account(db, account, bundle, today);
        merge_settings(db, account, bundle);
        for (const LessonProgress& lesson : bundle.lesson_progress)
            if (!is_blank(lesson.lesson_id)) merge_lesson(db, account_id, lesson);
        for (const CompetitiveRating& rating : bundle.ratings)
            if (!is_blank(rating.instrument)) merge_rating(db, account_id, rating);
        for (ShopUnlock item : bundle.shop_unlocks) {
            item.account_id = account_id;
            if (!is_blank(item.item_id)) insert(db, item, "ON CONFLICT DO NOTHING");
        }
        for (AchievementUnlock unlock : bundle.achievements) {
            unlock.account_id = account_id;
            if (!is_blank(unlock.achievement_id)) record_achievement(db, unlock);
        }
        return bundle_of(db, account_id);
    });
}

} // namespace zorv
