// For who works on the composer: lets learners practise without end, and shows what they get to play.

#include "base/numbers.hpp"
#include "learners.hpp"
#include "sheet.hpp"
#include "table.hpp"

using namespace zorv;
using namespace zorv::wavecheck;

namespace {

constexpr std::string_view usage =
    R"(wavecheck [SEED]                              27 learners play 150 waves, three times; fails when that is no pleasure
wavecheck odd [SEED]                          the same for learners by leaps, after a pause, without a beat and others
wavecheck piano|guitar|bass RATING [N [SEED]] prints N waves for a steady learner, bar by bar
)";

// Returns 0 even when waves were failed; the sheet shows that.
int show_pieces(InstrumentKind instrument, f64 rating, u32 count, u64 seed) {
    for (const PlayedWave& wave : practise(learner_at(instrument, rating), count, seed))
        fmt::print("{}\n", sheet(wave));
    return 0;
}

} // namespace

int main(int argc, char** argv) {
    const std::vector<std::string_view> arguments(argv + 1, argv + argc);
    // A missing argument gives the default, but one that is no number gives nothing, so a typing
    // error leads to the usage text.
    const auto number = [&](std::size_t i, u32 otherwise) {
        return i < arguments.size() ? parse_number<u32>(arguments[i]) : std::optional(otherwise);
    };
    if (!arguments.empty() && arguments[0] == "odd") {
        if (const auto seed = number(1, 1)) return show_fates(odd_habits, *seed) ? 0 : 1;
    } else if (arguments.size() >= 2) {
        const auto instrument = json::from_name<InstrumentKind>(arguments[0]);
        // The 0 is never used, as this branch has at least two arguments.
        const auto rating = number(1, 0), count = number(2, 20), seed = number(3, 1);
        if (instrument && rating && count && seed) return show_pieces(*instrument, *rating, *count, *seed);
    } else if (const auto seed = number(0, 1)) {
        // Both run before the results are joined, so the second table is printed even when the
        // first one fails.
        const bool is_pleasure = show_fates(usual_habits, *seed), is_near = show_aims();
        return is_pleasure && is_near ? 0 : 1;
    }
    // Whatever could not be understood above ends here. 2 keeps it apart from 1, which means that
    // a table was not good enough.
    fmt::print("{}", usage);
    return 2;
}
