#pragma once
// Those to play against, as several answers show them.

#include "engine/opponents.hpp"

namespace zorv {

struct BotDto {
    std::string id, display_name;
    f64 rating_mu{}, timing_sigma_ms{};
    std::string skill_label, bio;
};
JSON_RECORD(BotDto, KEY(id), KEY(display_name), KEY(rating_mu), KEY(timing_sigma_ms), KEY(skill_label),
            KEY(bio))
BotDto bot_dto(const Opponent& bot);

} // namespace zorv
