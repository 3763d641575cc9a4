#include "piece.hpp"

#include "band/chords.hpp"
#include "base/enum_table.hpp"
#include "core/finish.hpp"
#include "curriculum/bass_parts.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/track_roles.hpp"
#include "perform/planned_score.hpp"

#include <algorithm>

namespace zorv::bandcheck {

namespace {

constexpr std::string_view progression[] = {"C", "Am",  "F",   "G7", "C",  "Em",     "Dm7", "G7",
                                            "F", "Fm6", "C/E", "A7", "Dm", "G7sus4", "C",   "C"};

/// A key for each step of the tune: near the middle of what a beginner plays.
struct Beginner {
    int lowest;
    u8 program;
};
constexpr EnumTable<InstrumentKind, Beginner> beginners{{{60, 0}, {52, 25}, {31, 33}}};

} // namespace

Piece practice_piece(InstrumentKind instrument, Metre metre) {
    const auto [lowest, program] = beginners[instrument];
    Piece piece{.title = "16 bars", .score = {}, .backing = {}, .program = program};
    const u64 bar = bar_ticks(metre),
              beat = metre.denominator == 8 ? 3 * beat_ticks(metre) : beat_ticks(metre);

    BackingSpec& backing = piece.backing;
    backing.ppqn = 480;
    backing.numerator = metre.numerator;
    backing.denominator = metre.denominator;
    backing.tempo = {{0, 100}};
    backing.swing_ratio = 0.5;
    backing.density = 3;
    SongScore& score = piece.score;
    score.instrument = instrument;
    score.ppqn = 480;
    score.tempo_map = make_tempo_map(480, {{.tick = 0, .us_per_quarter = 600'000}}, {}, {});
    score.tracks = {{.name = "Learner", .program = program}};
    score.tuning = default_tuning(instrument);
    for (u64 i = 0; i < std::size(progression); ++i) {
        const band::BandChord chord = *band::parse_chord_symbol_with_bass(progression[i]);
        backing.chords.push_back({i * bar, chord.root, {}, chord.bass, std::string(progression[i])});
        if (i % 4 == 0)
            backing.sections.push_back({i % 8 == 0 ? PlanSectionKind::A : PlanSectionKind::B,
                                        static_cast<u32>(i), static_cast<u32>(i + 4), "", 0});
        // Chord tones up and down; the fourth bar rests after its first note.
        for (u64 step = 0; step * beat < bar && (i % 4 < 3 || step == 0); ++step) {
            const auto tones = chord_tones(chord.quality);
            const int tone = chord.root + tones[(step < 3 ? step : 1) % tones.size()];
            NoteEvent& note = score.notes.emplace_back();
            note.pitch_midi = static_cast<u8>(lowest + (tone - lowest % 12 + 24) % 12);
            note.start_tick = i * bar + step * beat;
            note.duration_ticks = beat * 9 / 10;
            note.velocity = 84;
        }
    }
    finish_score(score);
    return piece;
}

std::vector<Piece> carried_pieces() {
    std::vector<Piece> pieces;
    const auto add = [&](const std::string& id, const LessonDesign& design, std::size_t set,
                         SongScore score) {
        pieces.push_back({set == 0 ? id : fmt::format("{}_s{}", id, set + 1), std::move(score),
                          design.variants[set].backing, design.tone_program,
                          std::make_shared<const LessonDesign>(design), set});
    };
    for (const embedded::File& file : embedded::files) {
        if (!file.path.ends_with(".qv") || file.path.starts_with("older/")) continue; // those have no plan
        if (file.path.starts_with("songs/")) {
            auto songs = compile_songs(file.path, file.text);
            for (Song& song : with_bass_parts(std::move(songs).value()))
                add(song.entry.base.id, song.entry.design, 0, std::move(song.score));
            continue;
        }
        const auto unit = compile_unit(file.path, file.text).value();
        for (std::size_t i = 0; i < unit.def.lessons.size(); ++i)
            for (std::size_t set = 0; set < unit.scores[i].size(); ++set)
                add(unit.def.lessons[i].id, *unit.def.lessons[i].design, set, unit.scores[i][set]);
    }
    return pieces;
}

band::BandRequest request_for(const Piece& piece, const Wish& wish) {
    const BackingSpec& backing = piece.backing;
    band::BandRequest request;
    request.style_id = wish.style;
    request.ppqn = backing.ppqn;
    for (const PlanTempo& tempo : backing.tempo) request.tempo.push_back({tempo.tick, tempo.bpm});
    for (const PlanMetre& metre : backing.metres)
        request.metres.push_back({{}, metre.tick, metre.numerator, metre.denominator});
    if (request.metres.empty()) request.metres.push_back({{}, 0, backing.numerator, backing.denominator});
    for (const PlanChord& chord : backing.chords) {
        request.chords.push_back(*band::parse_chord_symbol_with_bass(chord.symbol));
        request.chords.back().tick = chord.tick;
    }

    // Bars from the metres, as the plan counts them.
    std::vector<u64> bars = {0};
    while (bars.size() <= backing.sections.back().end_bar) {
        const auto next = std::ranges::upper_bound(request.metres, bars.back(), {}, &band::BandMetre::tick);
        const auto& metre = next == request.metres.begin() ? *next : *(next - 1);
        bars.push_back(bars.back() + ticks_per_whole * metre.numerator / metre.denominator);
    }
    constexpr EnumTable<PlanSectionKind, band::SectionKind> kinds{
        {band::SectionKind::Intro, band::SectionKind::A, band::SectionKind::B, band::SectionKind::Ending}};
    for (const PlanSection& section : backing.sections)
        request.sections.push_back({bars[section.start_bar], kinds[section.kind],
                                    wish.density          ? wish.density
                                    : section.density > 0 ? std::optional(section.density)
                                                          : std::nullopt});
    for (const DropOut& silence : backing.drop_outs)
        request.drop_outs.push_back({bars[silence.start_bar], bars[silence.end_bar], false});
    for (const NoteEvent& note : piece.score.notes)
        if (is_played(note) || is_of_tune(note, piece.score))
            request.player_notes.push_back({note.start_tick, note.duration_ticks, note.pitch_midi});
    std::ranges::stable_sort(request.player_notes, {}, &band::PlayerNote::tick);

    request.channels = {2, 3, 4, 5, 6, 7, 8, 10, 11, 12, 15, 13, 14};
    request.length = bars.back();
    request.seed = wish.seed;
    request.density = std::clamp<u8>(wish.density.value_or(backing.density), 1, 5);
    request.no_bass = request.anchor_downbeats = piece.score.instrument == InstrumentKind::Bass;
    request.swing_percent = wish.swing;
    if (!wish.swing && (backing.swing_ratio != 0.5f || has_straight_offbeats(piece.score, 0)))
        request.swing_percent = backing.swing_ratio * 100;
    request.level_offset_db = 8.5;
    return request;
}

} // namespace zorv::bandcheck
