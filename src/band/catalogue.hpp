#pragma once
// Every style that the band can play, built once from the texts in content/band.

#include "band/style.hpp"

namespace zorv::band {

/// What one needs to know of a style to choose it.
struct StyleSummary {
    std::string_view id, family;
    std::span<const std::string> instruments;
    f32 level_db{};
    u8 density{};
    bool has_drum_groove{}; // drums play in each of its grooves from density 2 on
};

/// By id.
const std::vector<Style>& catalogue();
const Style* find_style(std::string_view id);
std::vector<StyleSummary> list_style_summaries();

} // namespace zorv::band
