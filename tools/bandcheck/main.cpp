// For authors of bands: lets them read, hear and check what their recipes play.

#include "band/catalogue.hpp"
#include "base/json/json.hpp"
#include "base/text.hpp"
#include "check.hpp"
#include "sheet.hpp"
#include "sound.hpp"

#include <algorithm>
#include <cstdio>

using namespace zorv;
using namespace zorv::bandcheck;

namespace {

constexpr std::string_view usage = R"(bandcheck                 checks all styles
bandcheck STYLE… [options] prints the first four bars of each style, and all of a lesson or a song
  --density N   how full it plays, 1 to 5       --seed N    the take; 0 is as written
  --swing N     where the second eighth falls   --with ID   under a lesson or a song
  --metre 3/4   of the progression              --for piano|guitar|bass
  --wav FILE    writes the sound instead        --midi FILE writes the notes instead
bandcheck --levels        measures all styles and prints the table of levels
)";

struct Options {
    std::vector<std::string> styles;
    // Density and seed are filled from the start, so request_for replaces the piece's own density
    // even when no option is given. An empty swing leaves the piece's swing alone.
    Wish wish{.style = {}, .density = 3, .seed = 0, .swing = {}};
    std::optional<Path> wav, midi;
    std::string with;
    Metre metre;
    InstrumentKind instrument = InstrumentKind::Piano;
    bool levels = false;
};

// Walks the arguments once. A word without leading dashes is a style, --levels stands alone, and
// the other options take the word after them, whatever it looks like. An empty result covers an
// unknown option, a missing value and a value that cannot be read; main answers all three with the
// usage.
std::optional<Options> read_options(std::span<char*> arguments) {
    Options options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view name = arguments[i];
        if (!name.starts_with("--")) {
            options.styles.emplace_back(name);
            continue;
        }
        if (name == "--levels") {
            options.levels = true;
            continue;
        }
        // Steps on to the value inside the test, so that a trailing option such as a bare --seed
        // ends the reading before arguments[i] goes past the end.
        if (++i == arguments.size()) return {};
        const std::string_view value = arguments[i];
        bool known = true;
        // Writes the target only when the value could be read, and leaves the outcome in known for
        // the one test after the chain. Options that take plain text assign directly and keep
        // known true.
        const auto set = [&](auto& target, auto read) {
            known = read.has_value();
            if (known) target = *read;
        };
        if (name == "--density")
            set(options.wish.density, read_number<u8>(value));
        else if (name == "--seed")
            set(options.wish.seed, read_number<u64>(value));
        else if (name == "--swing")
            set(options.wish.swing, read_number<f32>(value));
        else if (name == "--metre")
            set(options.metre, parse_metre(value));
        else if (name == "--for")
            set(options.instrument, json::from_name<InstrumentKind>(value));
        else if (name == "--with")
            options.with = value;
        else if (name == "--wav")
            options.wav = value;
        else if (name == "--midi")
            options.midi = value;
        else
            known = false;
        if (!known) return {};
    }
    return options;
}

int complain(std::string_view text) {
    fmt::print(stderr, "{}\n", text);
    return 1;
}

// Returns the exit code, so that a calling script sees a failure as soon as there is a single
// fault.
int check_everything() {
    const auto faults = check_all();
    for (const std::string& fault : faults) fmt::print("{}\n", fault);
    fmt::print("{} styles, {} faults\n", band::catalogue().size(), faults.size());
    return faults.empty() ? 0 : 1;
}

} // namespace

int main(int argc, char** argv) {
    // Skips the program's own name, which needs argc to be at least 1.
    auto options = read_options(std::span(argv, static_cast<std::size_t>(argc)).subspan(1));
    // Exit code 2 means that the command line could not be read, 1 that something was at fault or
    // not found.
    if (!options) {
        fmt::print("{}", usage);
        return 2;
    }
    if (const auto& built = band::built_in_catalogue(); !built) return complain(built.error());
    // Wins over styles named alongside it, as it returns before they are looked at.
    if (options->levels) {
        fmt::print("{}", level_table());
        return 0;
    }
    if (options->styles.empty()) return check_everything();

    // Metre and instrument shape only this tune. A piece named by --with replaces it whole, and
    // both options then have no effect.
    TestPiece piece = practice_piece(options->instrument, options->metre);
    if (!options->with.empty()) {
        // Carried pieces stand first, so one of them wins over an older piece of the same title.
        // The title is the id, with "_s2" added for the second set of a lesson.
        auto pieces = carried_pieces();
        std::ranges::move(older_pieces(), std::back_inserter(pieces));
        const auto found = std::ranges::find(pieces, options->with, &TestPiece::title);
        if (found == pieces.end())
            return complain(fmt::format("no lesson or song is called {}", options->with));
        piece = std::move(*found);
    }
    for (const std::string& style : options->styles) {
        if (!band::find_style(style))
            return complain(
                fmt::format("no style is called {}. If it is new: ninja -C build bandcheck", style));
        // One wish serves all styles, with only the name exchanged.
        options->wish.style = style;
        const band::BandRequest request = request_for(piece, options->wish);
        std::optional<std::string> fault;
        if (options->wav) fault = write_wav(*options->wav, piece, request);
        // One run can write both files, but a failed sound file keeps the notes from being
        // written.
        if (options->midi && !fault) fault = write_midi(*options->midi, piece, request);
        if (fault) return complain(*fault);
        // The largest size_t means no limit, because sheet takes the smaller of this and the
        // number of bars in the plan.
        constexpr std::size_t all = ~std::size_t{0};
        const std::size_t bars = options->with.empty() ? 4 : all;
        if (!options->wav && !options->midi)
            fmt::print("{}, {}\n{}\n", style, piece.title, sheet(request, bars));
    }
    return 0;
}
