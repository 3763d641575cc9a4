// A dozen pieces as they must stay: stored duels, ghosts and weekly races are composed anew from their seeds.
// Change a number here only when you mean to give all players new music.

#include "base/random.hpp"
#include "compose/duel_piece.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace zorv {
namespace {

// Folds a piece into one number. Each hash is the start of the next, so the order of tempos,
// chords and notes counts as well as their contents. What is not printed here can change without
// failing the test.
u64 hash_of(const ComposedPiece& piece) {
    u64 hash = fnv1a(fmt::format("{} {}", style_in_key(piece), piece.backing.style_id));
    for (const PlanTempo& tempo : piece.backing.tempo)
        hash = fnv1a(fmt::format("{} {}", tempo.tick, tempo.bpm), hash);
    // The quality goes in by its JSON name, so renaming it changes the hash, but renumbering the
    // enum does not.
    for (const PlanChord& chord : piece.backing.chords)
        hash = fnv1a(fmt::format("{} {} {}", chord.tick, chord.root_pc, json::name(chord.quality)), hash);
    // A missing string or fret counts as 0, so it hashes like a real 0.
    for (const NoteEvent& note : piece.score.notes)
        hash = fnv1a(fmt::format("{} {} {} {} {} {} {}", note.start_tick, note.duration_ticks,
                                 note.pitch_midi, note.velocity, json::name(note.hand),
                                 note.string_num.value_or(0), note.fret.value_or(0)),
                     hash);
    return hash;
}

TEST(FrozenPieces, ComeFromTheirSeedsForEver) {
    using enum InstrumentKind;
    using enum DuelKind;
    struct Frozen {
        InstrumentKind instrument;
        DuelKind kind;
        f64 target_mu;
        u64 seed, hash;
    };
    // Each instrument has pieces at 900, 1250, 1500 and 1900 and meets all three kinds.
    const Frozen pieces[] = {
        {Piano, SightReading, 900, 1, 0x459001b072fbb141},
        {Piano, RhythmBlitz, 1250, 2, 0xb1bba3f126666ec3},
        {Piano, MemoryDuel, 1500, 3, 0x9136835aee1876a9},
        {Piano, SightReading, 1900, 4, 0xfaad5988fb98d457},
        {Guitar, SightReading, 900, 5, 0x90bf381f0bcfe281},
        {Guitar, RhythmBlitz, 1250, 6, 0x23fe35ae8ec77932},
        {Guitar, MemoryDuel, 1500, 7, 0x10c67c61abb6fd02},
        {Guitar, RhythmBlitz, 1900, 8, 0x952b66e3c1602afb},
        {Bass, SightReading, 900, 9, 0x8e6dfbd8d35a98e9},
        {Bass, RhythmBlitz, 1250, 10, 0xf543b69fa7042f45},
        {Bass, MemoryDuel, 1500, 11, 0xd5afad760b0126be},
        {Bass, RhythmBlitz, 1900, 12, 0x81f518da1ae7d300},
    };
    for (const Frozen& frozen : pieces) {
        // The pieces are frozen for the default tuning only.
        const DuelPieceRequest request{.instrument = frozen.instrument,
                                       .kind = frozen.kind,
                                       .tuning = default_tuning(frozen.instrument),
                                       .target_mu = frozen.target_mu,
                                       .seed = frozen.seed};
        // The test goes on after a mismatch, so one run shows all changed hashes. No two rows
        // share a seed, which is enough to tell them apart.
        EXPECT_EQ(hash_of(compose_duel_piece(request)), frozen.hash) << "seed " << frozen.seed;
    }
}

} // namespace
} // namespace zorv
