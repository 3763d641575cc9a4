/*
 * Checks how account settings are read from a row and written back. Some values have columns of
 * their own and others sit in `extra_json`, which may hold anything, so `read_settings` has to
 * turn odd values into usable ones. The tests cover such values, the older onboarding column, and
 * a write followed by a read.
 */
#include "progress/settings.hpp"

#include <gtest/gtest.h>

namespace zorv {
namespace {

// Puts `extras` in an otherwise default row and gives one setting as compact JSON, so strings keep
// their quotes.
std::string shown(const json::Value& extras, std::string_view key) {
    AccountSettings row;
    row.extra_json = extras;
    return json::compact(json::to_value(read_settings(row))[key]);
}

TEST(AccountSettings, ReadsWhateverARowHolds) {
    // Some numbers are pulled to the nearest bound, as 90 daily minutes become 60 and 0 becomes 1;
    // others fall back to a default, as a range start of -3 gives 36. A value of the wrong type
    // also gets the default, so "long" gives 10.
    const struct {
        const char* key;
        json::Value stored;
        const char* shown;
    } cases[] = {
        {"keyboard_range_end", 300, "127"},
        {"keyboard_range_start", -3, "36"},
        {"keyboard_range_start", 40.5, "36"},
        {"piano_tone_program", 1000, "127"},
        {"daily_goal_minutes", 0, "1"},
        {"daily_goal_minutes", 90, "60"},
        {"daily_goal_minutes", "long", "10"},
        {"instrument_volume", 1.7, "1.0"},
        {"instrument_volume", -1, "0.0"},
        {"instrument_volume", nullptr, "0.9"},
        {"band_density", 5, "2"},
        {"band_density", -700, "-2"},
        {"band_density", 1.5, "0"},
        {"audio_input_channel", 70000, "null"},
        {"audio_input_channel", 2, "2"},
        {"guitar_forgiveness", "strict", "\"strict\""},
        {"guitar_forgiveness", "Strict", "\"standard\""},
        {"active_note_trail", "  ", "\"classic\""},
        {"active_note_trail", " comet ", "\"comet\""},
        {"midi_output_device", "", "\"\""},
        {"color_theme", "stale", "\"dark\""}, // has a column
    };
    for (const auto& each : cases)
        EXPECT_EQ(shown({{each.key, each.stored}}, each.key), each.shown)
            << each.key << " " << json::compact(each.stored);
    // An array in place of the object counts as no extras.
    EXPECT_EQ(shown(json::Array{1}, "noise_gate_db"), "-52.0");
}

TEST(AccountSettings, TakesTheOldOnboardingFlagForTheInstrumentOfThatTime) {
    AccountSettings row;
    // The space and the capital must not matter when the instrument is matched.
    row.primary_instrument = " Guitar";
    row.onboarding_completed = true;
    EXPECT_TRUE(read_settings(row).onboarding_completed_guitar);
    EXPECT_FALSE(read_settings(row).onboarding_completed_piano);
    // The instrument's own key wins over the old column, even when it says false.
    row.extra_json = {{"onboarding_completed_guitar", false}};
    EXPECT_FALSE(read_settings(row).onboarding_completed_guitar);
}

TEST(AccountSettings, ComeBackAsWrittenAndKeepForeignKeys) {
    AccountSettings row;
    row.extra_json = {{"mascot_outfit", "tuxedo"}};
    AccountSettingsDto settings = read_settings(row);
    settings.active_instrument = InstrumentKind::Bass;
    settings.onboarding_completed_bass = true;
    settings.color_theme = "light";
    settings.soundfont_path = "/sounds/grand.sf2";
    settings.audio_input_channel = 3;
    settings.noise_gate_db = -40.5;
    settings.guitar_forgiveness = Forgiveness::Relaxed;
    write_settings(settings, row);
    EXPECT_EQ(json::compact(read_settings(row)), json::compact(settings));
    // The old column is set as well once bass, the active instrument, is completed.
    EXPECT_TRUE(row.onboarding_completed);
    EXPECT_EQ(row.extra_json["mascot_outfit"], json::Value("tuxedo"));
    EXPECT_FALSE(row.extra_json.find("color_theme")) << "has a column";
}

} // namespace
} // namespace zorv
