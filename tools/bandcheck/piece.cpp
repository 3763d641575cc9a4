/*
 * Builds pieces for a band to accompany, from three origins: a tune made here over a fixed
 * progression, compiled lessons and songs, and compiled pieces of the older courses. All end as a
 * TestPiece, and what is filled in marks the origin: older for the older courses, design for
 * carried ones, neither for the tune. source() turns that mark into the matching BackingSource,
 * and request_for() hands it to ask_band with the score before laying the wish over the answer.
 * The embedded texts must compile, as their results are unwrapped without a test.
 */
#include "piece.hpp"

#include "band/chords.hpp"
#include "base/enum_table.hpp"
#include "core/finish.hpp"
#include "curriculum/bass_parts.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/older_compiler.hpp"
#include "curriculum/older_content.hpp"

#include <algorithm>

namespace zorv::bandcheck {

namespace {

// One symbol a bar. Each must parse, since practice_piece dereferences the result untested, and
// the count must stay a multiple of four because sections are cut four bars at a time.
constexpr std::string_view progression[] = {"C", "Am",  "F",   "G7", "C",  "Em",     "Dm7", "G7",
                                            "F", "Fm6", "C/E", "A7", "Dm", "G7sus4", "C",   "C"};

/// A key for each step of the tune: near the middle of what a beginner plays.
struct Beginner {
    int lowest;
    u8 program;
};
// Looked up by InstrumentKind, so the rows must keep the order of its values.
constexpr EnumTable<InstrumentKind, Beginner> beginners{{{60, 0}, {52, 25}, {31, 33}}};

} // namespace

TestPiece practice_piece(InstrumentKind instrument, Metre metre) {
    const auto [lowest, program] = beginners[instrument];
    TestPiece piece{.title = "16 bars", .score = {}, .backing = {}, .program = program};
    // In eighth metres the tune steps by three eighths, so 6/8 gets two notes to a bar where 4/4
    // gets four.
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
    // 60,000,000 / 600,000 microseconds is 100 quarters a minute, the tempo that the backing has
    // above. The two must change together, as must the 480 ticks in both.
    score.tempo_map = make_tempo_map(480, {{.tick = 0, .us_per_quarter = 600'000}}, {}, {});
    score.tracks = {{.name = "Learner", .program = program}};
    score.tuning = default_tuning(instrument);
    for (u64 i = 0; i < std::size(progression); ++i) {
        const band::BandChord chord = *band::parse_chord_symbol_with_bass(progression[i]);
        backing.chords.push_back({i * bar, chord.root, {}, chord.bass, std::string(progression[i])});
        // Sections start at bars 0, 4, 8 and 12 as A, B, A, B, and their end is the bar after the
        // last one.
        if (i % 4 == 0)
            backing.sections.push_back({i % 8 == 0 ? PlanSectionKind::A : PlanSectionKind::B,
                                        static_cast<u32>(i), static_cast<u32>(i + 4), "", 0});
        // Chord tones up and down; the fourth bar rests after its first note.
        for (u64 step = 0; step * beat < bar && (i % 4 < 3 || step == 0); ++step) {
            const auto tones = chord_tones(chord.quality);
            // Steps 0, 1 and 2 take the first three chord tones and later ones return to the
            // second, so a bar of C in 4/4 runs C E G E. The remainder keeps the index inside a
            // shorter list of tones.
            const int tone = chord.root + tones[(step < 3 ? step : 1) % tones.size()];
            NoteEvent& note = score.notes.emplace_back();
            // Folds the tone into the twelve keys from lowest upwards. With lowest 52 and a C, 52
            // % 12 is 4, (0 - 4 + 24) % 12 is 8, and the key is 60. Adding 24 keeps the left side
            // of % from going negative, which would give a key below lowest.
            note.pitch_midi = static_cast<u8>(lowest + (tone - lowest % 12 + 24) % 12);
            note.start_tick = i * bar + step * beat;
            note.duration_ticks = beat * 9 / 10;
            note.velocity = 84;
        }
    }
    finish_score(score);
    return piece;
}

std::vector<TestPiece> carried_pieces() {
    std::vector<TestPiece> pieces;
    const auto add = [&](const std::string& id, const LessonDesign& design, std::size_t set,
                         SongScore score) {
        // The piece owns a copy of its design, because the unit or song it came from is gone when
        // the loop moves on, while source() reads the design later.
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
        // The lists run in parallel: scores[i][set] belongs to lessons[i] and to variants[set] of
        // its design.
        for (std::size_t i = 0; i < unit.def.lessons.size(); ++i)
            for (std::size_t set = 0; set < unit.scores[i].size(); ++set)
                add(unit.def.lessons[i].id, *unit.def.lessons[i].design, set, unit.scores[i][set]);
    }
    return pieces;
}

std::vector<TestPiece> older_pieces() {
    std::vector<TestPiece> pieces;
    const auto add = [&](Piece known, SongScore score) {
        if (!lacks_accompaniment(score)) return;
        // Must be read before known and score are moved from below.
        const u8 program = known.recommended_program.value_or(beginners[score.instrument].program);
        pieces.push_back(
            {.title = known.id, .score = std::move(score), .program = program, .older = std::move(known)});
    };
    for (const embedded::File& file : embedded::files) {
        if (!file.path.ends_with(".qv") || !file.path.starts_with("older/")) continue;
        if (file.name().starts_with("songs")) {
            auto songs = compile_older_songs(file.name(), file.text).value();
            for (auto& [entry, score] : songs) {
                // Has to be set before add, which looks up the fallback program by it.
                score.instrument = entry.instrument;
                add({.id = entry.id, .genre = entry.genre, .title = entry.title, .composer = entry.composer},
                    std::move(score));
            }
            continue;
        }
        auto [unit, scores] = compile_older_unit(file.name(), file.text).value();
        for (std::size_t i = 0; i < scores.size(); ++i)
            add(piece_of(unit.lessons[i]), make_playable(unit.lessons[i], std::move(scores[i])));
    }
    return pieces;
}

BackingSource TestPiece::source() const {
    if (older) return *older;
    if (design) return DesignedSet{*design, title, set};
    return PracticePiece{backing};
}

band::BandRequest request_for(const TestPiece& piece, const Wish& wish) {
    band::BandRequest request =
        ask_band({.score = piece.score, .source = piece.source(), .seed = wish.seed}).value();
    if (!wish.style.empty()) request.style_id = wish.style;
    if (wish.density) {
        // Brings 0 up to 1 and 9 down to 5. Sections carry a density of their own, so each is
        // overwritten as well.
        request.density = std::clamp<u8>(*wish.density, 1, 5);
        for (band::BandSection& section : request.sections) section.density = request.density;
    }
    if (wish.swing) request.swing_percent = wish.swing;
    request.count_in_bars = 0;
    return request;
}

} // namespace zorv::bandcheck
