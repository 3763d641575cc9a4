/*
 * Collects the faults of the band's built-in texts as lines to print. Once the catalogue is known
 * to build, one BandCheck parses the texts into its fields. Its run() first fills the set of known
 * ids, which the later checks look up, then compares recipes, catalogue entries, levels and takes
 * with each other. Last it arranges styles and pieces in parallel: those tasks read the shared
 * fields, return lists of their own, and the lists are joined afterwards.
 */
#include "check.hpp"

#include "band/catalogue.hpp"
#include "band/notes.hpp"
#include "band/recipe.hpp"
#include "band/takes.hpp"
#include "band/voicing.hpp"
#include "base/json/json.hpp"
#include "base/text.hpp"
#include "base/threads.hpp"
#include "compose/band_choice.hpp"
#include "curriculum/bass_parts.hpp"
#include "curriculum/embedded.hpp"
#include "perform/moods.hpp"
#include "piece.hpp"
#include "under_piece.hpp"

#include <algorithm>
#include <map>
#include <set>

namespace zorv::bandcheck {

namespace {

using namespace band;
using Ids = std::set<std::string, std::less<>>;

/// Given whole: they play as they are.
const Ids given = {"anthem", "funk", "jazz", "ceilidh", "oddrock", "click", "kickswap", "bare"};

/// What the program chooses by itself, for practice pieces and for music that names no band.
std::vector<BandUse> chosen_bands() {
    // The same style and metre may be listed more than once; metres_of() drops the repeats.
    std::vector<BandUse> uses = band_uses(InstrumentKind::Piano);
    std::ranges::move(band_uses(InstrumentKind::Bass), std::back_inserter(uses));
    constexpr EnumTable<MetreClass, Metre> metres{{{4, 4}, {3, 4}, {6, 8}}};
    for (const Mood& mood : Moods::built_in().value().all())
        for (const MetreClass metre : enum_values<MetreClass>)
            for (const std::string_view id : mood.styles[metre]) uses.push_back({id, metres[metre]});
    return uses;
}

// Holds the parsed texts and the faults found so far. An object is good for one run, because run()
// moves the list of faults out.
class BandCheck {
public:
    std::vector<std::string> run() {
        // Has to come first: check_known() would otherwise refuse every id.
        for (const Style& style : catalogue()) ids_.insert(style.id);
        check_ids();
        check_takes();
        // The recipes are parsed again file by file, because recipes_ no longer tells which file a
        // style came from.
        for (const RecipeFile& file : texts_.recipes) {
            const std::vector<Style> styles = parse_backing_recipes(file.text, file.name).value();
            for (const Style& style : styles) check_written(file.name, style);
        }
        check_grooves();
        check_twins();
        check_playing();
        check_pieces();
        return std::move(faults_);
    }

private:
    void refuse(std::string_view id, std::string_view what) {
        faults_.push_back(fmt::format("{}: {}", id, what));
    }

    // The name of the place that mentions the id goes into the message, since the id alone
    // wouldn't tell which text to mend.
    void check_known(std::string_view id, std::string_view where) {
        if (!ids_.contains(id)) refuse(id, fmt::format("{} names it, but the band does not know it", where));
    }

    void check_ids() {
        Ids entries, levels;
        for (const StyleEntry& entry : document_.styles) {
            // Also fills the set that the next loop needs to find recipes without an entry.
            if (!entries.insert(entry.id).second) refuse(entry.id, "stands twice in catalogue.json");
            if (!ids_.contains(entry.id)) refuse(entry.id, "has no recipe");
        }
        for (const Style& style : recipes_)
            if (!entries.contains(style.id)) refuse(style.id, "is missing in catalogue.json");
        // The first word of a line is the style's id; comment lines and blank ones are skipped.
        for (const std::string_view line : split(texts_.levels, '\n'))
            if (!line.starts_with('#') && !is_blank(line)) levels.emplace(words(line).front());
        // Compared both ways: a level for an unknown style is a fault, and so is a style without a
        // level.
        for (const std::string& id : levels) check_known(id, "levels.txt");
        for (const std::string& id : ids_)
            if (!levels.contains(id))
                refuse(id, "has no level: build/bandcheck --levels >/tmp/levels.txt, then copy that to "
                           "content/band/levels.txt");
        // Keys with an @ stand for something other than a single style, so they aren't looked up
        // among the ids.
        for (const TakeRules& rules : takes_)
            if (!rules.key.starts_with('@')) check_known(rules.key, "takes.txt");
        for (const TestPiece& piece : pieces_) check_known(piece.backing.style_id, piece.title);
        for (const auto& [without, with] : bands_with_drums())
            for (const std::string_view id : {without, with}) check_known(id, "the table of bass parts");
        for (const BandUse& use : chosen_) check_known(use.style_id, "the choice of bands");
    }

    /// What is read without complaint and nobody can mean.
    void check_written(std::string_view file, const Style& style) {
        const auto entry = std::ranges::find(document_.styles, style.id, &StyleEntry::id);
        // A style without an entry was already reported by check_ids(), so only the checks that
        // need no entry go on.
        if (entry != document_.styles.end()) {
            // The family gives the file's name: an entry of family "rock" belongs in rock.txt.
            if (entry->family + ".txt" != file)
                refuse(style.id, fmt::format("is of family {}, but written in {}", entry->family, file));
            if (entry->feel.empty()) refuse(style.id, "has no feel in catalogue.json");
            if (entry->density > 5) refuse(style.id, "has a density above 5 in catalogue.json");
        }
        // Both limits are themselves allowed.
        const auto expect = [&](std::string_view what, f64 value, f64 least, f64 most) {
            if (value < least || value > most)
                refuse(style.id, fmt::format("{}: between {} and {} is usual", what, least, most));
        };
        // Fractions are checked and reported as percentages: 0.66 counts as 66, within 50 to 75.
        expect("sw8", 100 * style.sw8, 50, 75);
        expect("sw16", 100 * style.sw16, 50, 70);
        expect("late", style.late_ms, 0, 30);
        for (const Groove& groove : style.grooves) {
            // Lanes without a section length share the key nullopt and are compared among
            // themselves.
            std::map<std::optional<u64>, std::size_t> beats; // of a bar, for each kind of section
            for (const Lane& lane : groove) {
                expect("a lane's volume", 100 * lane.volume, 10, 150);
                if (lane.bars.empty()) continue;
                const std::size_t own = lane.bars.front().size();
                // The first lane of a kind sets the number and later ones get it back: after a
                // lane of 4 beats, one of 3 is refused. Only a lane's first bar is looked at.
                const std::size_t first = beats.try_emplace(lane.section_beats, own).first->second;
                if (own != first)
                    refuse(style.id, fmt::format("one lane has {} beats in a bar, another {}", first, own));
            }
        }
    }

    void check_takes() {
        for (const TakeRules& rules : takes_) {
            const Style* style = find_style(rules.key);
            if (!style) continue; // a family's rules are for all its styles
            for (const StandInRule& rule : rules.stand_ins)
                if (std::ranges::find(style->instruments, rule.instrument->name) == style->instruments.end())
                    refuse_recipe(
                        *style, fmt::format("takes.txt replaces {}, which it lacks", rule.instrument->name));
        }
    }

    void check_grooves() {
        // Only the first groove is searched for drums, so each recipe must have at least one
        // groove.
        for (const Style& style : recipes_)
            if (style.fill != FillKind::None && std::ranges::none_of(style.grooves.front(), [](auto& lane) {
                    return lane.kind == LaneKind::Drum;
                }))
                refuse(style.id, "names a fill, but has no drums to play it: write fill=none");
        // Goes through the whole catalogue, variants included. Each groove needs a lane that
        // already plays at the lowest density, or the band would be silent there; "bare" is let
        // off.
        for (const Style& style : catalogue())
            for (const Groove& groove : style.grooves)
                if (style.id != "bare" &&
                    std::ranges::none_of(groove, [](auto& lane) { return lane.min_density <= 1; }))
                    refuse_recipe(style, "nobody plays at density 1");
        const auto has_drums = [](std::string_view id) {
            const Style* style = find_style(id);
            // An unknown id counts as having no drums, so it can be refused here as well as by
            // check_known().
            return style && has_drum_groove(*style);
        };
        for (const BandUse& use : band_uses(InstrumentKind::Bass))
            if (!has_drums(use.style_id)) refuse(use.style_id, "has no drums for a bass player");
        // Each pair leads from a band without drums to one with them. If the first has drums
        // itself, the pair is needless.
        for (const auto& [without, with] : bands_with_drums()) {
            if (!has_drums(with)) refuse(with, "has no drums for a bass player");
            if (has_drums(without))
                refuse(without, fmt::format("has drums, so bass players need no {}", with));
        }
    }

    /// Two bands with the same drums and the same bass are one band.
    void check_twins() {
        std::map<std::string, std::string> known;
        for (const Style& style : recipes_) {
            // Instrument, drum key and pattern of the drum and bass lanes, joined into one string.
            // Volumes and the other lanes are left out, so bands that differ only in those count
            // as twins.
            std::string rhythm;
            for (const Groove& groove : style.grooves)
                for (const Lane& lane : groove)
                    if (lane.kind == LaneKind::Drum || lane.kind == LaneKind::Bass) {
                        rhythm += fmt::format("{} ", lane.instrument ? lane.instrument->name : "") +
                                  std::to_string(lane.drum_key);
                        for (const PatternBar& bar : lane.bars)
                            rhythm += fmt::format("|{}", fmt::join(bar, " "));
                    }
            // Styles with neither drums nor bass would all have the same empty string.
            if (rhythm.empty()) continue;
            // The first style with a rhythm stays in the map, so the later one is refused and
            // names the earlier.
            const auto [twin, is_new] = known.try_emplace(rhythm, style.id);
            if (!is_new) refuse(style.id, fmt::format("has the drums and the bass of {}", twin->second));
        }
    }

    /// Every style under every kind of learner, as full and as thin as it is ever asked for.
    void check_playing() {
        std::vector<const Style*> styles;
        // A variant is judged by its base, so variants of the given styles are left out too.
        for (const Style& style : catalogue())
            if (!given.contains(base_of(style))) styles.push_back(&style);
        // Each task writes to its own place, so no lock is needed, and joining by index gives the
        // same order of faults however the threads ran.
        std::vector<std::vector<std::string>> found(styles.size());
        parallel_for(styles.size(), [&](std::size_t i) { found[i] = play(*styles[i]); });
        for (auto& faults : found) std::ranges::move(faults, std::back_inserter(faults_));
    }

    void check_pieces() {
        std::vector<std::vector<std::string>> found(pieces_.size());
        // Works like check_playing(): one list per piece, joined in the order of the pieces.
        parallel_for(pieces_.size(), [&](std::size_t i) { found[i] = faults_under(pieces_[i]); });
        for (auto& faults : found) std::ranges::move(faults, std::back_inserter(faults_));
    }

    /// What one kind of learner hears of a style, over all takes.
    struct Heard {
        std::set<u64> lanes; // by ordinal
        std::set<std::string> warnings;
        u64 chord_notes = 0, among_player = 0, lost = 0;
        std::string first_lost;

        void add(const BandPlan& plan, std::string_view where) {
            const Ensemble ensemble = arrange_band(plan);
            // Has to come before the sum, as a lost count of 0 is what marks the first loss.
            if (ensemble.thinned > 0 && lost == 0) first_lost = where;
            lost += ensemble.thinned;
            warnings.insert(ensemble.warnings.begin(), ensemble.warnings.end());
            for (const BandNote& note : ensemble.notes) {
                // A note's group is the ordinal of the lane that played it; play() counts the
                // lanes in the same way.
                lanes.insert(note.group);
                if (ensemble.channels[note.channel_index].family != ChannelFamily::Chords) continue;
                ++chord_notes;
                // Adds 1 if the key lies in a range that the learner uses under the chord at that
                // moment.
                among_player += is_in_any(plan.player_ranges[plan.chord_at(note.tick)], note.key);
            }
        }
    };

    Heard hear(const Style& style, InstrumentKind instrument) const {
        Heard heard;
        for (const Metre metre : metres_of(style)) {
            const TestPiece piece = practice_piece(instrument, metre);
            // Five densities with four seeds make 20 plans for each metre.
            for (u8 density = 1; density <= 5; ++density)
                for (u64 seed = 0; seed < 4; ++seed) {
                    const BandRequest request = request_for(piece, {style.id, density, seed, {}});
                    heard.add(plan_band(request).value(),
                              fmt::format("{}/{} at density {}, seed {}", metre.numerator, metre.denominator,
                                          density, seed));
                }
        }
        return heard;
    }

    // Runs on several threads at once, so it is const and returns its faults and doesn't touch
    // faults_.
    std::vector<std::string> play(const Style& style) const {
        std::vector<std::string> faults;
        for (const InstrumentKind instrument :
             {InstrumentKind::Piano, InstrumentKind::Guitar, InstrumentKind::Bass}) {
            const Heard heard = hear(style, instrument);
            // Hides the member of the same name, which writes to the shared list and must not be
            // called from a task.
            const auto refuse = [&](std::string_view what) {
                faults.push_back(fmt::format("{}: under a {}, {}", style.id, json::name(instrument), what));
            };
            if (heard.lost > 0)
                refuse(fmt::format("{} strokes find no room, first in {}", heard.lost, heard.first_lost));
            // More than 2% is too much: 21 of 1000 are refused, 20 are not. Without chord notes
            // both sides are 0, so the division below is not reached.
            if (heard.among_player * 50 > heard.chord_notes)
                refuse(fmt::format("{}% of the chord notes lie on the learner's keys",
                                   100 * heard.among_player / heard.chord_notes));
            for (const std::string& warning : heard.warnings) refuse(warning);
            // Lanes are numbered from 1 through all grooves of the style, without starting again
            // at the next groove.
            u64 ordinal = 0;
            for (const Groove& groove : style.grooves)
                for (const Lane& lane : groove) {
                    // A bass learner plays this part, so the band's own bass lane may stay silent.
                    const bool is_players = instrument == InstrumentKind::Bass && lane.kind == LaneKind::Bass;
                    // The number is raised in the first operand so that it moves on for each lane,
                    // including those the learner plays.
                    if (!heard.lanes.contains(++ordinal) && !is_players)
                        refuse(fmt::format("lane {} never sounds", ordinal));
                }
        }
        return faults;
    }

    /// Those in which pieces ask for the style, and that of its own patterns.
    std::vector<Metre> metres_of(const Style& style) const {
        std::vector<Metre> metres;
        const auto add = [&](Metre metre) {
            if (std::ranges::find(metres, metre) == metres.end()) metres.push_back(metre);
        };
        for (const Groove& groove : style.grooves)
            for (const Lane& lane : groove)
                if (!lane.bars.empty()) {
                    const PatternBar& bar = lane.bars.front();
                    const bool triplets =
                        std::ranges::all_of(bar, [](auto& beat) { return beat.size() == 3; });
                    // Three beats make 3/4, two beats of three steps each 6/8, and the rest 4/4,
                    // including two beats that are divided otherwise.
                    add(bar.size() == 3               ? Metre{3, 4}
                        : bar.size() == 2 && triplets ? Metre{6, 8}
                                                      : Metre{4, 4});
                }
        for (const TestPiece& piece : pieces_)
            if (piece.backing.style_id == style.id) add({piece.backing.numerator, piece.backing.denominator});
        for (const BandUse& use : chosen_)
            if (use.style_id == style.id) add(use.metre);
        // Makes sure that a style without patterns that no piece asks for is still heard once.
        if (metres.empty()) add({4, 4});
        return metres;
    }

    std::string base_of(const Style& style) const {
        const auto own = std::ranges::find(recipes_, style.id, &Style::id);
        const auto entry = std::ranges::find(document_.styles, style.id, &StyleEntry::id);
        // A style with a recipe is its own base. One without must have a catalogue entry, which
        // names the style it varies.
        return own != recipes_.end() ? style.id : entry->variant_of.value_or(style.id);
    }
    void refuse_recipe(const Style& style, std::string_view what) {
        // The given styles play as they are, so faults in how their recipes are written are passed
        // over in silence.
        if (!given.contains(base_of(style))) refuse(style.id, what);
    }

    // Fields are set up in the order they stand in: the texts must come before the four that are
    // parsed from them.
    const CatalogueTexts texts_ = built_in_texts();
    const StyleDocument document_ = json::parse<StyleDocument>(texts_.entries).value();
    const std::vector<TakeRules> takes_ = parse_takes(texts_.takes).value();
    const std::vector<Style> recipes_ = all_recipes(texts_);
    const std::vector<TestPiece> pieces_ = carried_pieces();
    const std::vector<BandUse> chosen_ = chosen_bands();
    // Empty until run() fills it.
    Ids ids_; // of the catalogue
    std::vector<std::string> faults_;

    // Static, because it runs while the object is still being set up and should use nothing but
    // the texts passed in.
    static std::vector<Style> all_recipes(const CatalogueTexts& texts) {
        std::vector<Style> recipes;
        for (const RecipeFile& file : texts.recipes)
            std::ranges::move(parse_backing_recipes(file.text, file.name).value(),
                              std::back_inserter(recipes));
        return recipes;
    }
};

} // namespace

// Returns one line for each fault; an empty list means that none was found. If the catalogue can't
// be built, its error is the only line.
std::vector<std::string> check_all() {
    // Without a catalogue there is nothing to check.
    if (const auto built = build_catalogue(built_in_texts()); !built) return {built.error()};
    return BandCheck().run();
}

} // namespace zorv::bandcheck
