/*
 * Answers questions about the song library from two lists read together: the entries and the map
 * from older song ids to new ones. What the learner has bought or played is not kept here but
 * passed in with each call, so the answers depend on the arguments and the two lists alone.
 * Ownership and earlier results look through the map backwards, from a song to the older ones it
 * replaces, while saved ids are followed forwards by a single step.
 */
#include "curriculum/song_shelf.hpp"

#include "curriculum/library.hpp"

#include <algorithm>

namespace zorv {

namespace {

// No price and a price of 0 both mean a free song, and this makes them one case for the callers.
std::optional<u32> price(const SongEntry& song) {
    const auto coins = song.base.shop_cost_coins;
    return coins == 0U ? std::nullopt : coins;
}

} // namespace

SongShelf::SongShelf(std::vector<SongEntry> entries, std::vector<IdMapping> map)
    : entries_(std::move(entries)), map_(std::move(map)) {}

Result<SongShelf, CurriculumError> SongShelf::load(const Path& data_dir) {
    return read_or_renew(data_dir, ensure_library_files, [&]() -> Result<SongShelf, CurriculumError> {
        auto manifest = TRY(read_content<SongManifest>(data_dir / "library_v8/manifest.json"));
        auto map = TRY(read_content<std::vector<IdMapping>>(data_dir / "library_v8/id_map.json"));
        return SongShelf(std::move(manifest.entries), std::move(map));
    });
}

// The pointer leads into the shelf's own list and is good only as long as that list is.
const SongEntry* SongShelf::entry(std::string_view id) const {
    const auto found = std::ranges::find(
        entries_, id, [](const SongEntry& song) -> const std::string& { return song.base.id; });
    return found == entries_.end() ? nullptr : &*found;
}

// The successor is not looked up again: if a became b and b became c, a saved a gives b.
std::string SongShelf::current_id(std::string_view saved_id) const {
    const auto found = std::ranges::find(map_, saved_id, &IdMapping::old_id);
    return found == map_.end() || !found->new_id ? std::string(saved_id) : *found->new_id;
}

std::vector<std::pair<std::string, std::string>> SongShelf::successors() const {
    std::vector<std::pair<std::string, std::string>> pairs;
    for (const IdMapping& mapping : map_)
        if (mapping.new_id) pairs.emplace_back(mapping.old_id, *mapping.new_id);
    return pairs;
}

std::vector<SongOffer> SongShelf::for_sale() const {
    std::vector<SongOffer> offers;
    for (const SongEntry& song : entries_)
        if (const auto coins = price(song))
            offers.push_back({song.base.id, song.base.title, song.blurb, *coins});
    return offers;
}

bool SongShelf::owned(std::string_view id, const std::set<std::string>& bought,
                      const BestResults& results) const {
    const SongEntry* const song = entry(id);
    // A purchase counts even for an id that the shelf does not have; a result alone does not, as
    // the next line ends the matter for unknown songs.
    if (bought.contains(std::string(id))) return true;
    if (!song) return false;
    const auto is_known = [&](const std::string& saved_id) {
        return bought.contains(saved_id) || results.contains(saved_id);
    };
    return !price(*song) || is_known(song->base.id) ||
           std::ranges::any_of(map_, [&](const IdMapping& mapping) {
               return mapping.new_id == id && is_known(mapping.old_id);
           });
}

std::optional<SongDetails> SongShelf::details(std::string_view id, const std::set<std::string>& bought,
                                              const BestResults& results) const {
    const SongEntry* const song = entry(id);
    if (!song) return {};
    SongDetails details{
        .level = song->level,
        .skill_level = song->base.skill_level,
        .blurb = song->blurb,
        .key = song->key,
        .metre = song->metre,
        .tempo_bpm = song->tempo_bpm,
        .bars = song->bars,
        .version_of = song->version_of,
        .cost_coins = price(*song),
        .owned = owned(id, bought, results),
        .previous_best_pct = {},
        .previous_best_stars = {},
        .rights = song->rights,
        .tip_title = song->tip_title,
        .tip_body = song->tip_body,
    };
    // Several older songs may have become this one. Accuracy and stars are each the best of all,
    // so 80 percent with 3 stars and 90 percent with 2 give 90 and 3. An accuracy that is NaN is
    // left out, since std::max would keep a NaN that came first, but its stars still count.
    for (const IdMapping& mapping : map_) {
        const auto previous = mapping.new_id == id ? results.find(mapping.old_id) : results.end();
        if (previous == results.end()) continue;
        const auto& [accuracy, stars] = previous->second;
        if (!std::isnan(accuracy))
            details.previous_best_pct = std::max(details.previous_best_pct.value_or(accuracy), accuracy);
        details.previous_best_stars = std::max(details.previous_best_stars.value_or(stars), stars);
    }
    return details;
}

// A split from 0 to 127 is kept, and everything else gives 60: 55 stays 55, while 200 becomes 60.
json::Value carried_hand_config(const json::Value& old_config) {
    const auto split = old_config["split_midi"].whole();
    return {{"split_midi", split && *split < 128 ? *split : u64{60}}, {"track_overrides", json::Object{}}};
}

} // namespace zorv
