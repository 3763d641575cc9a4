/*
 * Holds the fixed list of what coins buy and decides whether one entry of such a list may be
 * bought. The two functions don't call each other: the caller passes the items to search, along
 * with the coins and the owned ids of the account. Nothing here changes an account, so taking the
 * coins and storing the id after a successful answer is left to the caller, who should use the
 * cost in the returned item for it.
 */
#include "engine/shop.hpp"

#include <algorithm>

namespace zorv {

// The list is built on the first call, which the language makes safe across threads, and every
// later call returns the same vector, so references and spans into it stay valid while the program
// runs normally. Each row follows the field order of ShopItem. Four of the six fields are strings,
// so two of them swapped would still compile. An id must stay as it is once sold: accounts store
// it, and under a new id the owner would no longer count as owning the item. The preview value is
// separate from the id, as theme_midnight with "dark" shows, and the category is not read from the
// id's prefix either.
const std::vector<ShopItem>& shop_catalogue() {
    using enum ShopCategory;
    // clang-format off
    static const std::vector<ShopItem> catalogue = {
        {"theme_sakura", "Sakura Blossom",
         "Soft cherry-blossom pastel studio theme with rosewood highlights.", Theme, 120, "sakura"},
        {"theme_ocean", "Ocean Breeze",
         "Crisp coastal aqua and deep sapphire stage palette.", Theme, 120, "ocean"},
        {"theme_forest", "Emerald Forest",
         "Botanical sage and cedarwood acoustic practice theme.", Theme, 120, "forest"},
        {"theme_midnight", "Midnight Dark",
         "Sleek low-glare obsidian stage theme for focused late-night sessions.", Theme, 100, "dark"},
        {"theme_aurora", "Aurora Synth",
         "Bioluminescent teal and violet cascade backdrop.", Theme, 180, "aurora_neon"},
        {"theme_midnight_studio", "Midnight Studio",
         "Deep obsidian stage theme with warm amber staff highlights.", Theme, 120, "dark_amber"},
        {"theme_sunset_boulevard", "Sunset Boulevard",
         "Warm tangerine dusk gradient with golden horizon highlights.", Theme, 240, "sunset_boulevard"},
        {"theme_arctic_glacier", "Arctic Glacier",
         "Crisp frost-blue northern lights studio with crystalline contrast.", Theme, 260, "arctic_glacier"},
        {"theme_lofi_vinyl", "Lo-Fi Vinyl Lounge",
         "Cozy late-night café espresso tones with vintage plum accents.", Theme, 300, "lofi_vinyl"},
        {"theme_cyberpunk_stage", "Cyberpunk Stage",
         "Electric magenta and laser-cyan synthwave arena palette.", Theme, 380, "cyberpunk_stage"},
        {"theme_volcanic_forge", "Volcanic Forge",
         "Molten magma amber and obsidian concert hall for high-energy runs.", Theme, 460, "volcanic_forge"},
        {"theme_royal_conservatory", "Royal Conservatory",
         "Prestige velvet burgundy and gilded gold recital hall theme.", Theme, 620, "royal_conservatory"},
        {"trail_golden_comet", "Golden Comet",
         "Sparkling golden comet trails behind Perfect note hits.", NoteTrail, 90, "golden_comet"},
        {"trail_rainbow_sparks", "Rainbow Sparks",
         "Harmonic rainbow spark bursts connecting clean note strikes.", NoteTrail, 130, "rainbow_sparks"},
        {"trail_neon_pulse", "Neon Pulse",
         "Electric cyan-violet shockwave rings pulsing on beat.", NoteTrail, 150, "neon_pulse"},
        {"trail_sakura_petals", "Sakura Petals",
         "Drifting cherry-blossom petals released on every accurate hit.", NoteTrail, 160, "sakura_petals"},
        {"trail_ember_glow", "Ember Glow",
         "Warm crimson-orange combo embers that intensify above 25x.", NoteTrail, 200, "ember_glow"},
        {"trail_crystal_prism", "Crystal Prism",
         "Refractive diamond shards dispersing spectral light on hits.", NoteTrail, 220, "crystal_prism"},
        {"trail_lightning_arc", "Lightning Arc",
         "High-voltage electric cyan arcs snapping across clean strikes.", NoteTrail, 280, "lightning_arc"},
        {"trail_aurora_ribbon", "Aurora Ribbon",
         "Flowing northern-lights emerald and violet stardust plumes.", NoteTrail, 340, "aurora_ribbon"},
        {"trail_cosmic_stardust", "Cosmic Stardust",
         "Deep-space nebula dust and twinkling star bursts per note.", NoteTrail, 420, "cosmic_stardust"},
        {"trail_solar_flare", "Solar Flare",
         "Blazing gold-white coronal bursts erupting from Perfect hits.", NoteTrail, 520, "solar_flare"},
        {"trail_diamond_supernova", "Diamond Supernova",
         "Prestige supernova shockwaves and prism comets for grand masters.", NoteTrail, 750, "diamond_supernova"},
        {"koda_tuxedo", "Wolverine Tuxedo",
         "Tailored concert tuxedo and maestro baton for your Quillomere Wolverine.", Outfit, 110, "tuxedo"},
        {"koda_rockstar", "Wolverine Rockstar",
         "Stage shades and studded vest for your Quillomere Wolverine.", Outfit, 130, "rockstar"},
        {"koda_wizard", "Wolverine Wizard",
         "Starry midnight wizard hat and cape for your Quillomere Wolverine.", Outfit, 150, "wizard"},
        {"koda_golden", "Wolverine Golden Crown",
         "Royal velvet cape and jeweled golden crown for your Quillomere Wolverine.", Outfit, 220, "golden"},
        {"wolverine_jazz_beret", "Wolverine Jazz Beret",
         "Smooth midnight beret and brass saxophone pin for jazz sessions.", Outfit, 240, "jazz_beret"},
        {"wolverine_classical_maestro", "Wolverine Classical Maestro",
         "Recital tailcoat, cravat, and gilded conductor's medallion.", Outfit, 320, "classical_maestro"},
        {"wolverine_cyber_visor", "Wolverine Cyber Visor",
         "Holographic neon synth visor and futuristic studio headphones.", Outfit, 400, "cyber_visor"},
        {"wolverine_ronin_headband", "Wolverine Rhythm Ronin",
         "Crimson dojo headband and gold-trimmed stage haori.", Outfit, 480, "ronin_headband"},
        {"wolverine_cosmic_astronaut", "Wolverine Cosmic Astronaut",
         "Starlight glass space helmet and zero-gravity mission patch.", Outfit, 650, "cosmic_astronaut"},
        {"wolverine_grand_legend", "Wolverine Grand Legend",
         "Prestige diamond-crested crown, radiant aura, and maestro cloak.", Outfit, 950, "grand_legend"},
        {"synth_warm_rhodes", "Warm Electric Tines",
         "Bell-like vintage electric piano voicing for practice playback.", SynthPreset, 140, "rhodes"},
        {"synth_celesta_box", "Crystal Celesta",
         "Delicate music-box celesta preset ideal for sight-reading clarity.", SynthPreset, 140, "celesta"},
        {"synth_nylon_concert", "Concert Nylon",
         "Resonant warm classical nylon guitar voicing.", SynthPreset, 160, "nylon_guitar"},
        {"synth_bright_piano", "Bright Studio Piano",
         "Crisp pop/rock concert grand voicing that cuts through dense mixes.", SynthPreset, 200, "bright_piano"},
        {"synth_steel_acoustic", "Dreadnought Steel Acoustic",
         "Shimmering steel-string acoustic guitar voicing for folk and strumming.", SynthPreset, 220, "steel_acoustic"},
        {"synth_honky_tonk", "Honky-Tonk Ragtime",
         "Playful detuned saloon piano ideal for ragtime and blues.", SynthPreset, 240, "honky_tonk"},
        {"synth_harpsichord", "Baroque Harpsichord",
         "Crisp, articulate plucked harpsichord voicing for baroque and classical études.", SynthPreset, 280, "harpsichord"},
        {"synth_jazz_hollowbody", "Warm Jazz Hollowbody",
         "Mellow archtop electric guitar tone for smooth jazz voicings.", SynthPreset, 280, "jazz_hollowbody"},
        {"synth_high_gain_lead", "Modern High-Gain Lead",
         "Tight, singing rock & 7-string distortion tone with cab smoothing.", SynthPreset, 360, "high_gain_lead"},
        {"song_autumn_prelude", "Autumn Waltz in Am",
         "Lyrical 3/4 piano piece focusing on left-hand waltz accompaniment.", BonusSong, 175, "piano_waltz"},
        {"song_spanish_romance_etude", "Andalusian Arpeggio Etude",
         "Expressive fingerstyle guitar arpeggio study in E minor.", BonusSong, 175, "guitar_etude"},
        {"song_syncopated_rag", "Sunburst Ragtime",
         "Playful syncopated piano showcase with stride bass challenges.", BonusSong, 250, "piano_rag"},
    };
    // clang-format on
    return catalogue;
}

// The checks run from the item to the account to the price, and the first that fails names the
// error. Someone who owns an item and has no coins is therefore told that it is owned, not that
// coins are lacking. With 100 coins and nothing owned, theme_midnight at 100 is returned, while
// theme_sakura at 120 fails with 120 required and 100 available. The answer holds only for the
// coins and ids passed in; if either changes before the purchase is stored, ask again.
Result<ShopItem, ShopError> find_shop_item(std::span<const ShopItem> items, std::string_view item_id,
                                           u32 available_coins, const std::set<std::string>& owned_ids) {
    // Ids are compared exactly, upper and lower case included. The first match wins, so of two
    // entries with one id the second could never be bought; ids have to be unique within the list.
    const auto item = std::ranges::find(items, item_id, &ShopItem::id);
    // This has to come before the checks below, which read through the iterator. An empty list
    // also ends here. The coin fields of the error stay zero, as there is no price to report.
    if (item == items.end()) return fail(ShopError{ShopError::Kind::UnknownItem});
    // Ownership goes by id alone, so an item with a new name, price or description still counts as
    // owned.
    if (owned_ids.contains(item->id)) return fail(ShopError{ShopError::Kind::AlreadyOwned});
    // Having exactly the price is enough. The amounts are compared, not subtracted, since an
    // unsigned difference would wrap around when coins are short. Both go into the error, so the
    // caller can tell how many are missing without another lookup.
    if (available_coins < item->cost_coins)
        return fail(ShopError{ShopError::Kind::InsufficientCoins, item->cost_coins, available_coins});
    // The result carries a ShopItem of its own, so it stays usable when the list that was searched
    // is gone.
    return *item;
}

} // namespace zorv
