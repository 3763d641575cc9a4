/*
 * Builds the computer players from a small table of moods and finds one by rating, by id or by the
 * learner's wish. Most ways lead to opponent_at, which copies the nearest mood and gives it the
 * exact rating asked for. Only a lookup by id can come back empty.
 */
#include "engine/opponents.hpp"

#include "base/numbers.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

namespace {

constexpr f64 average_mu = 1200; // of a player of whom nothing is known

struct Mood {
    std::string_view id, name;
    f64 rating, timing, errors; // the last two: times the usual
    std::string_view bio;
};
// clang-format off
constexpr Mood moods[] = {
    {"barnaby_bot", "Half-Asleep Bramble", 850, 1.15, 0.9,
     "Dragged out of his sett before breakfast. Late on the beat, and cross about it."},
    {"clara_bot", "Grumbling Bramble", 1100, 0.9, 1.15,
     "Keeps decent time while muttering that your scales woke him. Clumsy on jumps."},
    {"milo_bot", "Scheming Bramble", 1300, 1.0, 1.0,
     "Has been practising in secret, purely to beat you."},
    {"nadia_bot", "Riled-Up Bramble", 1500, 0.85, 1.1,
     "Stamps the beat like it owes him money. Rushes into wrong notes."},
    {"viktor_bot", "Vengeful Bramble", 1750, 1.1, 0.85,
     "Remembers every match you won. Precise, with a flair for dramatic delays."},
    {"aria_bot", "Bramble, Full Fury", 1950, 1.0, 1.0,
     "No mercy, no mistakes worth mentioning, and he has told the whole forest."},
};
// clang-format on

Opponent in_mood(const Mood& mood) {
    // Timing and errors scale the usual 62 ms and 0.07: the first mood gets 62 * 1.15 = 71.3 ms
    // and 0.07 * 0.9 = 0.063.
    return {.id = std::string(mood.id),
            .display_name = fmt::format("[BOT] {}", mood.name),
            .bio = std::string(mood.bio),
            .rating_mu = mood.rating,
            .timing_sigma_ms = 62 * mood.timing,
            .error_rate = 0.07 * mood.errors};
}

} // namespace

const std::vector<Opponent>& opponents() {
    // Built once at the first call and never changed, so references to it stay valid.
    static const std::vector<Opponent> table = [] {
        std::vector<Opponent> all;
        for (const Mood& mood : moods) all.push_back(in_mood(mood));
        return all;
    }();
    return table;
}

Opponent opponent_at(f64 rating) {
    // Rounding comes before the id is formed, so the id carries a whole number and leads back to
    // the same strength.
    rating = std::round(clamp_finite(rating, 800.0, 2100.0, average_mu));
    const auto distance = [&](const Opponent& mood) { return std::abs(mood.rating_mu - rating); };
    // Of two moods equally near, the earlier and weaker one wins: 1200 lies 100 from both 1100 and
    // 1300 and takes the one at 1100. Only id and rating are replaced below; timing and errors
    // remain those of the mood.
    Opponent opponent = *std::ranges::min_element(opponents(), {}, distance);
    opponent.id = fmt::format("bramble_{}", rating);
    opponent.rating_mu = rating;
    return opponent;
}

std::optional<Opponent> find_opponent(std::string_view id) {
    if (constexpr std::string_view any = "bramble_"; id.starts_with(any)) {
        std::string_view number = id.substr(any.size());
        // One leading plus is dropped. "+-" is left alone so that "+-900" does not turn into -900.
        if (number.starts_with('+') && !number.starts_with("+-")) number.remove_prefix(1);
        if (const auto rating = parse_number<f64>(number); rating && std::isfinite(*rating))
            return opponent_at(*rating);
        // An id with this prefix is never looked up in the table, even when its number cannot be
        // read.
        return {};
    }
    const auto found = std::ranges::find(opponents(), id, &Opponent::id);
    return found == opponents().end() ? std::nullopt : std::optional(*found);
}

std::optional<Opponent> choose_opponent(const OpponentChoice& choice, f64 player_mu) {
    struct Choose {
        f64 player_mu;
        std::optional<Opponent> operator()(const opponent::Matched&) const { return opponent_at(player_mu); }
        std::optional<Opponent> operator()(const opponent::Relative& wish) const {
            return opponent_at(player_mu + (std::isfinite(wish.offset) ? wish.offset : 0));
        }
        std::optional<Opponent> operator()(const opponent::Bramble& wish) const {
            return opponent_at(wish.rating_mu);
        }
        std::optional<Opponent> operator()(const opponent::Profile& wish) const {
            return find_opponent(wish.id);
        }
    };
    // The cast to the variant base lets std::visit work on the plain variant. Each alternative
    // needs its own overload in Choose, or this does not compile.
    return std::visit(Choose{player_mu}, static_cast<const OpponentChoice::variant&>(choice));
}

Opponent piece_rival(f64 difficulty, u32 losses) {
    // At difficulty 1500 after two losses this asks for 1500 - 60 - 90 = 1350. From the fifth loss
    // on the gap stays at 285.
    return opponent_at(difficulty - 60 - 45 * std::min(losses, 5u));
}

} // namespace zorv
