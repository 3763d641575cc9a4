#pragma once
// The song library as a learner sees it: which songs there are, what each costs, whether it is theirs, and
// what their history with older songs is worth. The shelf is read once at the start and never changes.

#include "base/files.hpp"
#include "base/json/value.hpp"
#include "curriculum/error.hpp"
#include "curriculum/records.hpp"

#include <map>
#include <set>

namespace zorv {

struct BestResult {
    f64 accuracy_pct{};
    i32 stars{};
};
using BestResults = std::map<std::string, BestResult>; // by song id

struct SongDetails {
    u8 level{};
    std::string skill_level, blurb, key, metre;
    f64 tempo_bpm{};
    u32 bars{};
    std::optional<std::string> version_of;
    std::optional<u32> cost_coins;
    bool owned{};
    std::optional<f64> previous_best_pct; // in the older songs that this one replaces
    std::optional<i32> previous_best_stars;
    Rights rights;
    std::string tip_title, tip_body;
};
JSON_RECORD(SongDetails, KEY(level), KEY(skill_level), KEY(blurb), KEY(key), KEY(metre), KEY(tempo_bpm),
            KEY(bars), KEY(version_of), KEY(cost_coins), KEY(owned), KEY(previous_best_pct),
            KEY(previous_best_stars), KEY(rights), KEY(tip_title), KEY(tip_body))

struct SongOffer {
    std::string id, title, blurb;
    u32 price{};
};

class SongShelf {
public:
    SongShelf() = default;
    SongShelf(std::vector<SongEntry> entries, std::vector<IdMapping> map);
    static Result<SongShelf, CurriculumError> load(const Path& data_dir);

    const std::vector<SongEntry>& entries() const { return entries_; }
    const SongEntry* entry(std::string_view id) const;
    /// The song that stands for a saved id today; an id without a successor stands for itself.
    std::string current_id(std::string_view saved_id) const;
    std::vector<std::pair<std::string, std::string>> successors() const; // old id, new id
    std::vector<SongOffer> for_sale() const;

    /// Free, bought or played before, when it was free perhaps; or the same is true of the older song that it
    /// replaces.
    bool owned(std::string_view id, const std::set<std::string>& bought, const BestResults& results) const;
    std::optional<SongDetails> details(std::string_view id, const std::set<std::string>& bought,
                                       const BestResults& results) const;

private:
    std::vector<SongEntry> entries_;
    std::vector<IdMapping> map_;
};

/// The hand settings that a song takes over from the older one it replaces: the split, but not the overrides,
/// which belong to tracks that are gone.
json::Value carried_hand_config(const json::Value& old_config);

} // namespace zorv
