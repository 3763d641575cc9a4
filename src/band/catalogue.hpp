#pragma once
// Every style that the band can play, built from the texts in content/band.

#include "band/style.hpp"
#include "base/json/record.hpp"
#include "base/result.hpp"

namespace zorv::band {

/// Made once. Ask for its fault before anything plays: `catalogue` takes it for granted that there is none.
const Result<std::vector<Style>, std::string>& built_in_catalogue();
/// All styles, by id. Built at the first call.
const std::vector<Style>& catalogue();
const Style* find_style(std::string_view id);
/// Drums play in each of its grooves from density 2 on.
bool has_drum_groove(const Style&);

/// An entry of catalogue.json.
struct StyleEntry {
    std::string id, family, feel; // feel: for people who look for a style
    u8 density{};
    std::optional<std::string> variant_of; // plays that style's recipe when it has none of its own
};
JSON_RECORD(StyleEntry, KEY(id), KEY(family), KEY(feel, Dflt), KEY(density), KEY(variant_of, Omit))

struct StyleDocument {
    std::vector<StyleEntry> styles;
};
JSON_RECORD(StyleDocument, KEY(styles))

struct RecipeFile {
    std::string_view name, text;
};

struct CatalogueTexts {
    std::vector<RecipeFile> recipes;
    std::string_view entries, takes, levels;
};
/// Those that the program carries.
CatalogueTexts built_in_texts();

/// An entry without recipe is left out.
Result<std::vector<Style>, std::string> build_catalogue(const CatalogueTexts& texts);

} // namespace zorv::band
