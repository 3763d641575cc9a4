/*
 * Turns the embedded texts into the list of styles and looks styles up in it. Recipes are parsed
 * into a map by id, and the entries of the catalogue then pick from it, each adding its own
 * family, density and level to a copy. The result is built once and shared, with either the styles
 * or the error in it. Lookups go through `catalogue`, which throws on that error.
 */
#include "band/catalogue.hpp"

#include "band/recipe.hpp"
#include "band/takes.hpp"
#include "base/json/json.hpp"
#include "base/text.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/notation.hpp"

#include <algorithm>
#include <map>
#include <set>

namespace zorv::band {

namespace {

using Recipes = std::map<std::string, Style, std::less<>>;

// Collects the errors of all files before refusing, so that one run shows every faulty file. Of
// two styles with one id the first stays in the map, but the whole set is refused.
Parsed<Recipes> read_recipes(const std::vector<RecipeFile>& files) {
    Recipes recipes;
    std::vector<std::string> errors;
    for (const auto& [name, text] : files) {
        auto styles = parse_backing_recipes(text, name);
        if (!styles) {
            errors.push_back(std::move(styles.error()));
            continue;
        }
        for (Style& style : *styles) {
            // Copied because the style, and its own id with it, is moved into the map on the next
            // line.
            const std::string id = style.id;
            if (!recipes.try_emplace(id, std::move(style)).second)
                errors.push_back(fmt::format("{}: {} is written twice", name, id));
        }
    }
    if (!errors.empty()) return refuse("built-in recipes: {}", join(errors, "\n"));
    return recipes;
}

/// A line is a style's id, a blank and its level.
std::map<std::string_view, f32> read_levels(std::string_view text) {
    // The keys point into `text`, which must outlive the map. A line "waltz -2.5" gives -2.5, an
    // unreadable number gives 0, and a line without a blank is passed over.
    std::map<std::string_view, f32> levels;
    for (const std::string_view line : split(text, '\n'))
        if (const auto parts = split_once(line, ' '))
            levels.emplace(parts->before, read_number<f32>(trim(parts->after)).value_or(0.f));
    return levels;
}

std::vector<std::string> instruments_of(const Style& style) {
    // The set drops repeated names and leaves them in alphabetical order.
    std::set<std::string_view> names;
    for (const Groove& groove : style.grooves)
        for (const Lane& lane : groove)
            names.insert(lane.instrument ? lane.instrument->name : drum_set(lane.drum_key));
    return {names.begin(), names.end()};
}

} // namespace

CatalogueTexts built_in_texts() {
    CatalogueTexts texts{{},
                         embedded::text("band/catalogue.json"),
                         embedded::text("band/takes.txt"),
                         embedded::text("band/levels.txt")};
    for (const embedded::File& file : embedded::files)
        if (file.path.starts_with("band/styles/")) texts.recipes.push_back({file.name(), file.text});
    return texts;
}

Result<std::vector<Style>, std::string> build_catalogue(const CatalogueTexts& texts) {
    const Recipes recipes = TRY(read_recipes(texts.recipes));
    const auto document = json::parse<StyleDocument>(texts.entries);
    if (!document) return refuse("built-in catalogue parses: {}", document.error().text());
    const std::vector<TakeRules> takes = TRY(parse_takes(texts.takes));
    const auto levels = read_levels(texts.levels);

    std::vector<Style> styles;
    for (const StyleEntry& entry : document->styles) {
        auto recipe = recipes.find(entry.id);
        // A recipe of its own comes first; `variant_of` is followed only without one, and only one
        // step, as it is looked up among the recipes and not the entries.
        const bool derived = recipe == recipes.end() && entry.variant_of;
        if (derived) recipe = recipes.find(*entry.variant_of);
        if (recipe == recipes.end()) continue;
        Style& style = styles.emplace_back(recipe->second);
        style.id = entry.id;
        style.family = entry.family;
        style.instruments = instruments_of(style);
        style.density = entry.density;
        style.full |= derived;
        // The level is looked up by the entry's id, so a variant does not take over the one listed
        // for the style it borrows from.
        if (const auto level = levels.find(entry.id); level != levels.end()) style.level_db = level->second;
        apply_take_rules(takes, style);
    }
    return styles;
}

const Result<std::vector<Style>, std::string>& built_in_catalogue() {
    static const auto built = build_catalogue(built_in_texts());
    return built;
}

const std::vector<Style>& catalogue() {
    const auto& built = built_in_catalogue();
    if (!built) throw std::logic_error(built.error()); // only a faulty build has faulty texts
    return *built;
}

// The pointer stays valid while the program runs, as the catalogue is never changed after it is
// built.
const Style* find_style(std::string_view id) {
    const auto found = std::ranges::find(catalogue(), id, &Style::id);
    return found == catalogue().end() ? nullptr : &*found;
}

// One drum lane that enters at density 2 or below is enough for a groove. A style without grooves
// passes too.
bool has_drum_groove(const Style& style) {
    return std::ranges::all_of(style.grooves, [](const Groove& groove) {
        return std::ranges::any_of(
            groove, [](const Lane& lane) { return lane.kind == LaneKind::Drum && lane.min_density <= 2; });
    });
}

} // namespace zorv::band
