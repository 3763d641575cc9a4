// For those who change how the program hears strings: plays every lesson, song and wave for guitar and bass
// by sound.

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "base/threads.hpp"
#include "drill.hpp"
#include "instrument.hpp"
#include "learner.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <map>

using namespace zorv;
using namespace zorv::earcheck;

namespace {

// Printed by main, with exit code 2, when read_options gives nothing.
constexpr std::string_view usage = R"(earcheck [PIECE…] [options]
Plays what begins with these ids, or everything, by sound: as a careful beginner, waited for and in time. It
names what can't be passed and where a lesson stands still. Three instruments take turns.
  --on NAME,…       every piece on each of these instruments, or on all
  --takes N         of each, one by default
  --notes           names each note that was not heard as it was played
  --threads N
earcheck --drills [DRILL…]   strums from 8 to 60 ms a string, chords mistaken for their neighbours, arpeggios,
                    and a bass line, right and mistaken
Sampled instruments need the packages fluid-soundfont-gm and timgm6mb-soundfont.
)";

struct Options {
    std::vector<std::string> ids;
    // Views of literals or, after --on with a list, of argv, which lasts for the whole run. Trials
    // and sums pass these views on without copying the text.
    std::vector<std::string_view> instruments{"bridge", "tim-nylon", "tim-steel"};
    u64 takes = 1;
    std::size_t threads = std::thread::hardware_concurrency();
    // While in_turn is set, a piece goes to just one of the instruments; --on clears it, and then
    // each piece goes to all of them.
    bool in_turn = true, notes = false, drills = false;
};

// Expects the arguments without the program's name. An unknown option, or a count that is no
// number, gives nothing.
std::optional<Options> read_options(std::span<char*> arguments) {
    Options options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view name = arguments[i];
        // Looked up before it is known whether the option takes a value; empty behind the last
        // argument.
        const std::string_view value = i + 1 < arguments.size() ? arguments[i + 1] : std::string_view();
        if (name == "--notes" || name == "--drills") {
            (name == "--notes" ? options.notes : options.drills) = true;
        } else if (!name.starts_with("--")) {
            options.ids.emplace_back(name);
        } else if (++i; name == "--on") {
            // The ++i in the condition above has already stepped over the value, so the next round
            // doesn't take it for an id: "--takes 3 g8" sets takes to 3 and then adds the id g8.
            options.instruments = value == "all" ? instrument_names() : split(value, ',');
            options.in_turn = false;
        } else if (const auto number = parse_number<u64>(value); number && name == "--takes") {
            options.takes = *number;
        } else if (number && name == "--threads") {
            // number comes from the condition of the branch before and is still in scope here.
            options.threads = *number;
        } else {
            return {};
        }
    }
    return options;
}

// The piece is borrowed: it has to stay at its address until the results are printed, as both
// play_all and the reports go through this pointer.
struct Trial {
    const Piece* piece;
    PracticeMode mode;
    Learner learner;
};

/// Plays them all and hands over what came of each, in their order.
std::vector<std::optional<Played>> play_all(const std::vector<Trial>& trials, std::size_t threads) {
    // Sized before the threads start, so that each call writes its own element and nothing moves.
    // results[i] belongs to trials[i], whichever ends first.
    std::vector<std::optional<Played>> results(trials.size());
    // The lambda refers to locals of this function, so every call has to be done before
    // parallel_for returns.
    parallel_for(
        trials.size(),
        [&](std::size_t i) { results[i] = play(*trials[i].piece, trials[i].mode, trials[i].learner); },
        threads);
    return results;
}

// Plays the chosen pieces in both modes, prints a line for each take that went badly, then a row
// for each instrument. The result is the exit code: 1 if a take failed or a step stood still, else
// 0.
int play_course(const Options& options) {
    std::vector<Piece> pieces = course_pieces();
    if (!options.ids.empty())
        std::erase_if(pieces, [&](const Piece& piece) {
            // An id matches by its beginning: g8_u02_l6 picks g8_u02_l6/2 as well. Pieces must go
            // before the trials are made, since erasing moves the rest and would leave pointers to
            // the wrong ones.
            return std::ranges::none_of(options.ids,
                                        [&](const auto& id) { return piece.id.starts_with(id); });
        });
    std::vector<Trial> trials;
    for (std::size_t i = 0; i < pieces.size(); ++i)
        for (const std::string_view instrument : options.instruments) {
            // With three instruments, pieces 0, 3 and 6 get the first one. As i counts what the
            // filter left, a piece may meet another instrument when ids are given.
            if (options.in_turn && instrument != options.instruments[i % options.instruments.size()])
                continue;
            // The number of the take is its seed, so a second run starts from the same seeds. Two
            // takes make four trials of a piece on an instrument.
            for (u64 seed = 1; seed <= options.takes; ++seed)
                for (const auto mode : {PracticeMode::WaitForNotes, PracticeMode::Continuous})
                    trials.push_back({&pieces[i], mode, {.instrument = instrument, .seed = seed}});
        }
    const auto results = play_all(trials, options.threads);

    struct Sum {
        u64 takes = 0, failed = 0, notes = 0, missed = 0, wrong = 0, steps = 0, again = 0, stuck = 0;
    };
    std::map<std::string_view, Sum> sums;
    for (std::size_t i = 0; i < trials.size(); ++i) {
        // A trial without a result adds to no sum, not even to the takes.
        if (!results[i]) continue;
        const auto& [piece, mode, learner] = trials[i];
        const Played& played = *results[i];
        // A take that wasn't passed is held against the instrument only if counts is set.
        const bool fails = !played.passed && played.counts;
        Sum& sum = sums[learner.instrument];
        ++sum.takes;
        sum.failed += fails;
        sum.steps += played.steps;
        sum.again += played.again;
        sum.stuck += played.stuck;
        // In a lesson that waits, strokes that weren't taken are already in again, so the shares
        // of missed and wrong notes rest on the takes in time alone.
        if (mode == PracticeMode::Continuous) {
            sum.notes += played.notes;
            sum.missed += played.notes - played.hits;
            sum.wrong += played.wrong;
        }
        // With --notes even a good take gets its line, as a heading for the faults below it.
        if (fails || played.stuck || options.notes)
            fmt::print("{:<18} {:<13}{:<8} {}{}  missed {} of {}, {} wrong,{}\n", piece->id,
                       learner.instrument, mode == PracticeMode::Continuous ? "in time" : "waiting",
                       fails ? "fails" : "passes",
                       played.stuck ? fmt::format(", stands still {} times", played.stuck) : "",
                       played.notes - played.hits, played.notes, played.wrong, played.parts);
        if (options.notes)
            for (const std::string& fault : played.faults) fmt::print("    {}\n", fault);
    }
    bool good = true;
    // 6 missed of 200 notes print as 3.0 %. A step can be struck again several times, so that
    // share may pass 100: 12 strokes again in 10 steps print as 120.0 %. The max keeps a sum
    // without notes or steps from dividing by zero.
    for (const auto& [instrument, sum] : sums) {
        fmt::print(
            "{:<13} {} of {} takes fail; in time {:.1f} % missed, {:.1f} % wrong; waiting {:.1f} % struck "
            "again, {} stand still\n",
            instrument, sum.failed, sum.takes, 100.0 * sum.missed / std::max<u64>(sum.notes, 1),
            100.0 * sum.wrong / std::max<u64>(sum.notes, 1), 100.0 * sum.again / std::max<u64>(sum.steps, 1),
            sum.stuck);
        good &= sum.failed + sum.stuck == 0;
    }
    return good ? 0 : 1;
}

/// In percent of the notes or steps.
int play_drills(const Options& options) {
    // The trials point to these locals, and the table below tells the chord drills from the others
    // by their addresses.
    const Piece right = chords(), mistaken = mistaken_chords(), picked = arpeggios(), bass = bass_line(),
                mistaken_bass = mistaken_bass_line();
    std::vector<Trial> trials;
    const auto add = [&](const Piece& piece, Learner learner) {
        // Here an id has to match as a whole, not just by its beginning.
        if (!options.ids.empty() && std::ranges::count(options.ids, piece.id) == 0) return;
        // learner is this call's own copy, so its seed can serve as the counter; each trial then
        // copies it as it stands.
        for (learner.seed = 1; learner.seed <= options.takes; ++learner.seed)
            for (const auto mode : {PracticeMode::WaitForNotes, PracticeMode::Continuous})
                trials.push_back({&piece, mode, learner});
    };
    for (const std::string_view instrument : options.instruments) {
        // The time between strings varies by a tenth: 20 ms gives 18 to 22. Four speeds, two
        // directions and two pieces make 16 drills; with the three below and both modes, that is
        // 38 trials for each instrument and take. Mistaken chords get one stroke a step, right
        // ones up to 8.
        for (const f64 apart_ms : {8, 20, 40, 60})
            for (const bool up : {false, true})
                for (const Piece* piece : {&right, &mistaken})
                    add(*piece, {.instrument = instrument,
                                 .strum_from_ms = 0.9 * apart_ms,
                                 .strum_to_ms = 1.1 * apart_ms,
                                 .strums_up = up,
                                 .patience = piece == &right ? 8 : 1});
        add(picked, {.instrument = instrument});
        add(bass, {.instrument = instrument});
        add(mistaken_bass, {.instrument = instrument, .patience = 1});
    }
    const auto results = play_all(trials, options.threads);

    struct Row {
        f64 steps = 0, at_once = 0, notes = 0, hits = 0, wrong = 0;
    };
    std::map<std::tuple<std::string_view, std::string, f64, bool>, Row> rows;
    for (std::size_t i = 0; i < trials.size(); ++i) {
        if (!results[i]) continue;
        const auto& [piece, mode, learner] = trials[i];
        const Played& played = *results[i];
        // Dividing by 1.1 brings back the nominal time, 22 to 20. The same sum gives the same
        // bits, so equal speeds share a key although it is a float. Drills that aren't strummed
        // get 0, which leaves their column for the direction empty.
        Row& row =
            rows[{learner.instrument, piece->id,
                  piece == &right || piece == &mistaken ? learner.strum_to_ms / 1.1 : 0, learner.strums_up}];
        // Both modes of a drill end up in one row: the waiting take fills the steps, the one in
        // time the notes, and wrong adds up over both.
        if (mode == PracticeMode::WaitForNotes) {
            row.steps += static_cast<f64>(played.steps);
            row.at_once += static_cast<f64>(played.at_once);
        } else {
            row.notes += static_cast<f64>(played.notes);
            row.hits += static_cast<f64>(played.hits);
        }
        row.wrong += static_cast<f64>(played.wrong);
        if (options.notes)
            for (const std::string& fault : played.faults)
                fmt::print("{} {} {:.0f} {} {}: {}\n", learner.instrument, piece->id,
                           learner.strum_to_ms / 1.1, learner.strums_up ? "up" : "down",
                           mode == PracticeMode::Continuous ? "in time" : "waiting", fault);
    }
    fmt::print("{:<14}{:<14}{:>3}{:>6}{:>16}{:>16}{:>8}\n", "instrument", "drill", "ms", "", "taken, waiting",
               "taken, in time", "wrong");
    for (const auto& [key, row] : rows) {
        const auto& [instrument, drill, apart_ms, up] = key;
        // Only the two taken columns are shares; wrong is a plain count.
        fmt::print("{:<14}{:<14}{:>3.0f}{:>6}{:>15.1f}%{:>15.1f}%{:>8}\n", instrument, drill, apart_ms,
                   apart_ms == 0 ? ""
                   : up          ? "up"
                                 : "down",
                   100 * row.at_once / std::max(row.steps, 1.0), 100 * row.hits / std::max(row.notes, 1.0),
                   row.wrong);
    }
    // The drills measure and set no limit, so the exit code doesn't depend on the shares.
    return 0;
}

} // namespace

int main(int argc, char** argv) {
    auto options = read_options(std::span(argv, static_cast<std::size_t>(argc)).subspan(1));
    if (!options) {
        fmt::print("{}", usage);
        return 2;
    }
    // Each instrument is made once as a trial and dropped again, so that a missing one is named
    // here and not passed over silently later. The instruments left take turns among themselves.
    std::erase_if(options->instruments, [](std::string_view name) {
        if (make_instrument(name, InstrumentKind::Guitar, 1)) return false;
        fmt::print(stderr, "{} is unknown, or its SoundFont is not installed\n", name);
        return true;
    });
    if (options->instruments.empty()) return 2;
    return options->drills ? play_drills(*options) : play_course(*options);
}
