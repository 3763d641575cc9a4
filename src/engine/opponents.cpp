#include "engine/opponents.hpp"

namespace zorv {

const std::vector<Opponent>& opponents() {
    constexpr f64 sigma_ms = 62; // times what the mood does to it
    // clang-format off
    static const std::vector<Opponent> table = {
        {.id = "barnaby_bot", .display_name = "[BOT] Half-Asleep Bramble",
         .bio = "Dragged out of his sett before breakfast. Late on the beat, and cross about it.",
         .rating_mu = 850, .timing_sigma_ms = sigma_ms * 1.15},
        {.id = "clara_bot", .display_name = "[BOT] Grumbling Bramble",
         .bio = "Keeps decent time while muttering that your scales woke him. Clumsy on jumps.",
         .rating_mu = 1100, .timing_sigma_ms = sigma_ms * 0.9},
        {.id = "milo_bot", .display_name = "[BOT] Scheming Bramble",
         .bio = "Has been practising in secret, purely to beat you.",
         .rating_mu = 1300, .timing_sigma_ms = sigma_ms},
        {.id = "nadia_bot", .display_name = "[BOT] Riled-Up Bramble",
         .bio = "Stamps the beat like it owes him money. Rushes into wrong notes.",
         .rating_mu = 1500, .timing_sigma_ms = sigma_ms * 0.85},
        {.id = "viktor_bot", .display_name = "[BOT] Vengeful Bramble",
         .bio = "Remembers every match you won. Precise, with a flair for dramatic delays.",
         .rating_mu = 1750, .timing_sigma_ms = sigma_ms * 1.1},
        {.id = "aria_bot", .display_name = "[BOT] Bramble, Full Fury",
         .bio = "No mercy, no mistakes worth mentioning, and he has told the whole forest.",
         .rating_mu = 1950, .timing_sigma_ms = sigma_ms},
    };
    // clang-format on
    return table;
}

} // namespace zorv
