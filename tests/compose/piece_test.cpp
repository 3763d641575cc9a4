#include "compose/duel_piece.hpp"
#include "compose/judge.hpp"
#include "curriculum/skills.hpp"

#include <deque>
#include <gmock/gmock.h>

namespace zorv {
namespace {

using enum Skill;

PieceRequest request_for(InstrumentKind instrument, f64 rating, u64 seed) {
    return {.instrument = instrument,
            .tuning = default_tuning(instrument),
            .skills = skills_by_rating(instrument, rating),
            .demand = {rating, rating},
            .seed = seed};
}

/// What a learner would object to, told without the composer's own rules.
std::string objection(const ComposedPiece& piece, const PieceRequest& request) {
    const auto has = [&](Skill skill) { return request.skills.has(skill); };
    const BackingSpec& plan = piece.backing;
    const bool in_quarters = plan.swing_ratio == 0.5f && plan.denominator == 4 && !has(Eighths);
    if (plan.numerator == 3 && !has(ThreeFour)) return "a waltz";
    if (plan.denominator == 8 && !has(SixEight)) return "6/8";
    const bool has_one_place =
        request.instrument == InstrumentKind::Piano ? !has(HandsTogether) : !has(Fretted);
    if (piece.key.minor && !has(MinorKeys) && !has_one_place) return "a minor key";
    const PlayedPart part(piece.score);
    u64 busy_until[2] = {};
    const NoteEvent* last = nullptr;
    for (const NoteEvent* note : part.notes) {
        const bool left = note->hand == Hand::Left;
        if (in_quarters && note->start_tick % 480 != 0) return "a note between the beats";
        if (request.instrument == InstrumentKind::Piano) {
            if (!has(WhiteKeys) && !(0b010101001010 >> note->pitch_midi % 12 & 1)) return "a white key";
            if (has(WhiteKeys) && has_one_place && !(0b10110101 >> note->pitch_midi % 12 & 1))
                return "a key beside the first five";
            if (busy_until[!left] > note->start_tick && !has(HandsTogether)) return "both hands at once";
            busy_until[left] = std::max(busy_until[left], end_tick(*note));
            const bool goes_on = last && note->start_tick / part.bar_ticks % 4 != 0;
            if (goes_on && !has(Skips) && std::abs(note->pitch_midi - last->pitch_midi) > 3) return "a skip";
            last = note;
            continue;
        }
        if (!note->string_num || !note->fret) return "a note without a place";
        if (open_midi_for_string(piece.score.tuning, *note->string_num).value_or(0) + *note->fret !=
            note->pitch_midi)
            return "a place that sounds otherwise";
        if (*note->fret > 0 && !has(Fretted)) return "a fret";
        if (last && last->start_tick == note->start_tick && last->string_num == note->string_num)
            return "two notes on one string";
        last = note;
    }
    const u64 end = piece.score.measures.back().start_tick + part.bar_ticks;
    if (part.notes.back()->start_tick + part.bar_ticks < end) return "an empty last bar";
    const auto final_chord =
        std::ranges::find(part.notes, part.notes.back()->start_tick, &NoteEvent::start_tick);
    const int tonic =
        piece.backing.chords.empty() ? 0 : (piece.key.fifths * 7 + 84 + 9 * piece.key.minor) % 12;
    if ((*final_chord)->pitch_midi % 12 != tonic && part.notes.back()->pitch_midi % 12 != tonic)
        return "an end away from home";
    if (request.instrument == InstrumentKind::Piano) {
        int lowest = 127, sounding = 0;
        for (const NoteEvent* note : part.notes)
            if (end_tick(*note) > part.notes.back()->start_tick)
                lowest = std::min<int>(lowest, note->pitch_midi), ++sounding;
        if (sounding > 1 && lowest % 12 != tonic) return "a last chord that does not stand on its root";
    }
    return "";
}

TEST(ComposedPiece, KeepsToWhatWasTaughtAndEndsAtHome) {
    for (const InstrumentKind instrument : all_instruments)
        for (f64 rating = 850; rating <= 2100; rating += 125)
            for (u64 seed = 1; seed <= 10; ++seed) {
                PieceRequest request = request_for(instrument, rating, seed);
                request.focus = static_cast<WaveFocus>(seed % 5);
                const ComposedPiece piece = compose_piece(request);
                EXPECT_EQ(objection(piece, request), "")
                    << label(instrument) << ' ' << rating << ", seed " << seed << ", " << style_in_key(piece);
            }
}

TEST(ComposedPiece, NamesNotesAsItsKeyWritesThem) {
    struct Case {
        Key key;
        u8 pitch;
        std::string_view name;
    };
    constexpr Case cases[] = {
        {{0}, 70, "Bb4"},       {{0}, 66, "F#4"},       {{-1, true}, 61, "C#4"}, {{-1, true}, 58, "Bb3"},
        {{0, true}, 68, "G#4"}, {{2}, 61, "C#4"},       {{-3}, 63, "Eb4"},       {{6}, 65, "E#4"},
        {{-6}, 59, "Cb4"},      {{-7, true}, 67, "G4"}, {{7, true}, 60, "B#3"},
    };
    for (const auto& [key, pitch, name] : cases) EXPECT_EQ(note_name(pitch, key), name) << key_label(key);
}

TEST(ComposedPiece, HasChordsToChangeHoweverLowTheGuitarIsTuned) {
    for (const char* tuning : {"standard", "half_step_down", "d_standard"})
        for (const f64 rating : {1050, 1150, 1350})
            for (u64 seed = 1; seed <= 5; ++seed) {
                PieceRequest request = request_for(InstrumentKind::Guitar, rating, seed);
                request.tuning = tuning_by_id(InstrumentKind::Guitar, tuning);
                request.focus = WaveFocus::TransitionsAndChords;
                std::map<u64, int> strings; // struck at once
                for (const NoteEvent& note : compose_piece(request).score.notes) ++strings[note.start_tick];
                EXPECT_TRUE(std::ranges::any_of(strings, [](const auto& at) { return at.second >= 3; }))
                    << tuning << ' ' << rating << ", seed " << seed;
            }
}

TEST(ComposedPiece, WorksInTheNotesThatAreMissed) {
    for (const InstrumentKind instrument : all_instruments) {
        int met = 0;
        for (u64 seed = 1; seed <= 20; ++seed) {
            PieceRequest request = request_for(instrument, 1500, seed);
            request.focus_pitches = {
                static_cast<u8>(instrument == InstrumentKind::Bass ? 45 : 66)}; // no key of C
            met += compose_piece(request).focus_hits == request.focus_pitches;
        }
        EXPECT_GE(met, 18) << label(instrument);
    }
}

TEST(ComposedPiece, HoldsNotesAcrossTheBeatOnlyWhereItsStyleDoes) {
    const auto pushed = [](PracticeStyle style) {
        std::size_t across = 0, notes = 0;
        for (u64 seed = 1; seed <= 20; ++seed) {
            PieceRequest request = request_for(InstrumentKind::Piano, 1320, seed); // before 6/8
            request.style = style;
            const ComposedPiece piece = compose_piece(request);
            for (const NoteEvent* note : PlayedPart(piece.score).lead) {
                const u64 offset = note->start_tick % 480;
                across += offset != 0 && offset + note->duration_ticks > 480;
                ++notes;
            }
        }
        return 100 * across / notes;
    };
    using enum PracticeStyle;
    for (const PracticeStyle style : {Folk, Classical, Waltz}) EXPECT_LE(pushed(style), 5u) << label(style);
    EXPECT_GE(pushed(Pop), 10u);
}

TEST(ComposedPiece, GivesTheBassATuneToCarry) {
    int alone = 0, in_chord = 0, with_chords = 0;
    for (const f64 rating : {850, 1100, 1350, 1600, 1800})
        for (u64 seed = 1; seed <= 20; ++seed) {
            const ComposedPiece piece = compose_piece(request_for(InstrumentKind::Bass, rating, seed));
            const PlayedPart bass(piece.score);
            const NoteEvent* last = nullptr;
            for (const NoteEvent& sung : piece.score.notes) {
                if (is_played(sung)) continue;
                last = &sung;
                EXPECT_TRUE(std::ranges::none_of(bass.notes,
                                                 [&](const NoteEvent* own) {
                                                     return own->pitch_midi >= sung.pitch_midi &&
                                                            own->start_tick < end_tick(sung) &&
                                                            sung.start_tick < end_tick(*own);
                                                 }))
                    << "below the bass, at " << rating << ", seed " << seed;
                const auto chord = std::ranges::find(piece.backing.chords, sung.start_tick, &PlanChord::tick);
                if (chord == piece.backing.chords.end()) continue;
                ++with_chords;
                in_chord += parse_chord(chord->symbol)->has_tone(sung.pitch_midi);
            }
            if (last) {
                EXPECT_EQ(last->pitch_midi % 12, tonic_of(piece.key)) << rating << ", seed " << seed;
            } else { // the bass has it
                ++alone;
                EXPECT_GT(rating, 1000) << "roots alone are no music";
            }
        }
    EXPECT_LE(alone, 30);
    EXPECT_GE(in_chord, 0.85 * with_chords) << "where chords begin";
}

TEST(ComposedPiece, TakesFourOpenStringsThroughManyKeysAndStyles) {
    for (const GuitarTuning& tuning : tunings(InstrumentKind::Bass)) {
        std::set<std::string> keys, styles;
        std::map<std::vector<u64>, int> openings; // as rhythms
        for (u64 seed = 1; seed <= 60; ++seed) {
            PieceRequest request = request_for(InstrumentKind::Bass, 860, seed);
            request.tuning = tuning;
            const ComposedPiece piece = compose_piece(request);
            keys.insert(key_label(piece.key));
            styles.insert(std::string(label(piece.style)));
            EXPECT_FALSE(piece.style == PracticeStyle::Blues && piece.key.minor) << "over major chords";
            const PlayedPart bass(piece.score);
            std::vector<u64> opening;
            for (const NoteEvent* note : bass.notes)
                if (note->start_tick < bass.bar_ticks) opening.push_back(note->start_tick);
            ++openings[opening];
            for (const PlanChord& chord : piece.backing.chords) {
                const auto root = std::ranges::find(bass.notes, chord.tick, &NoteEvent::start_tick);
                ASSERT_NE(root, bass.notes.end()) << tuning.name << ", seed " << seed;
                EXPECT_EQ((*root)->pitch_midi % 12, chord.root_pc) << tuning.name << ", seed " << seed;
            }
        }
        EXPECT_GE(keys.size(), 5u) << tuning.name;
        EXPECT_EQ(styles.size(), 5u) << tuning.name;
        for (const auto& [opening, count] : openings)
            EXPECT_LE(count, 30) << tuning.name << " begins half of the pieces alike";
    }
}

TEST(ComposedPiece, LetsTheBandFallSilentOnlyWhereTheBassGoesOn) {
    std::set<u32> silent_bars;
    for (const InstrumentKind instrument : all_instruments)
        for (u64 seed = 1; seed <= 60; ++seed) {
            const ComposedPiece piece = compose_piece(request_for(instrument, 1100, seed));
            const PlayedPart part(piece.score);
            for (const auto& [start, end] : piece.backing.drop_outs) {
                EXPECT_EQ(instrument, InstrumentKind::Bass);
                for (u32 bar = start; bar < end; ++bar) {
                    silent_bars.insert(bar);
                    const auto is_here = [&](const NoteEvent* note) {
                        return note->start_tick / part.bar_ticks == bar;
                    };
                    EXPECT_GE(std::ranges::count_if(part.notes, is_here), start == 0 ? 1 : 3)
                        << "bar " << bar << ", seed " << seed;
                }
            }
        }
    EXPECT_THAT(silent_bars, testing::ElementsAre(0, 1, 3));
}

TEST(ComposedPiece, HasABassThatWalksFromChordToChord) {
    // Root, fifth and octave alone are a machine, however fast it is.
    std::size_t changes = 0, steps = 0, pieces = 0, machines = 0;
    for (const f64 rating : {1350, 1600, 1850})
        for (u64 seed = 1; seed <= 20; ++seed) {
            const ComposedPiece piece = compose_piece(request_for(InstrumentKind::Bass, rating, seed));
            if (std::ranges::all_of(piece.score.notes, is_played)) continue; // a solo
            const PlayedPart bass(piece.score);
            const PlanChord* last_chord = nullptr;
            int last = 0;
            bool is_machine = true;
            for (const NoteEvent* note : bass.notes) {
                const auto next =
                    std::ranges::upper_bound(piece.backing.chords, note->start_tick, {}, &PlanChord::tick);
                const PlanChord& chord = *std::prev(next);
                const int above_root = (note->pitch_midi + 12 - parse_chord(chord.symbol)->root_pc) % 12;
                is_machine = is_machine && (above_root == 0 || above_root == 7);
                if (last_chord && last_chord->symbol != chord.symbol) {
                    ++changes;
                    steps += std::abs(note->pitch_midi - last) <= 2;
                }
                last_chord = &chord;
                last = note->pitch_midi;
            }
            ++pieces;
            machines += is_machine;
        }
    EXPECT_LE(machines, pieces / 10);
    EXPECT_GE(steps, 2 * changes / 5);
}

TEST(ComposedPiece, HasATuneThatAVoiceCouldFollow) {
    std::size_t steps = 0, stumbles = 0;
    for (const f64 rating : {1100, 1400, 1700})
        for (u64 seed = 1; seed <= 20; ++seed) {
            PieceRequest request = request_for(InstrumentKind::Guitar, rating, seed);
            request.focus = WaveFocus::SightReading; // all tune and no chords
            const ComposedPiece piece = compose_piece(request);
            const PlayedPart part(piece.score);
            std::map<u64, std::pair<int, int>> phrases; // their lowest and highest notes
            const NoteEvent* last = nullptr;
            for (const NoteEvent* note : part.lead) {
                const u64 phrase = note->start_tick / part.bar_ticks / 4;
                auto& [low, high] = phrases.try_emplace(phrase, 127, 0).first->second;
                low = std::min<int>(low, note->pitch_midi);
                high = std::max<int>(high, note->pitch_midi);
                const int way = last ? std::abs(note->pitch_midi - last->pitch_midi) : 0;
                const bool goes_on = last && last->start_tick / part.bar_ticks / 4 == phrase;
                steps += goes_on;
                stumbles += goes_on && (way == 6 || way == 10 || way == 11 || way > 12);
                last = note;
            }
            for (const auto& [phrase, range] : phrases)
                EXPECT_LE(range.second - range.first, 16)
                    << rating << ", seed " << seed << ", phrase " << phrase;
        }
    EXPECT_LT(static_cast<f64>(stumbles), 0.01 * static_cast<f64>(steps));
}

TEST(ComposedPiece, GoesFreelyAroundTheLeadingNoteOfMinor) {
    std::array<std::size_t, 12> sung{}; // over the dominant, by semitones above home
    for (u64 seed = 1; seed <= 60; ++seed) {
        PieceRequest request = request_for(InstrumentKind::Piano, 1300, seed);
        request.style = PracticeStyle::Folk;
        const ComposedPiece piece = compose_piece(request);
        if (!piece.key.minor) continue;
        for (const NoteEvent* note : PlayedPart(piece.score).lead) {
            const auto after =
                std::ranges::upper_bound(piece.backing.chords, note->start_tick, {}, &PlanChord::tick);
            const PlanChord& chord = *std::prev(after);
            const int tonic = tonic_of(piece.key);
            if (chord.root_pc == (tonic + 7) % 12) ++sung[(note->pitch_midi + 12 - tonic) % 12];
        }
    }
    EXPECT_EQ(sung[10], 0u) << "against the raised one in the chord";
    EXPECT_GE(sung[0], sung[11] / 4) << "home is the next note, of " << sung[11];
}

TEST(ComposedPiece, ComesAgainOnlyWhenThereIsNoOther) {
    // A bass player of the first hour has three notes and no eighths: 64 pieces.
    std::vector<u64> heard;
    std::deque<u64> last;
    for (u64 wave = 1; wave <= 150; ++wave) {
        const ComposedPiece piece = compose_piece(request_for(InstrumentKind::Bass, 850, wave), heard);
        const u64 whole = piece.fingerprints.front();
        EXPECT_EQ(std::ranges::count(last, whole), 0) << "wave " << wave;
        last.push_back(whole);
        if (last.size() > 10) last.pop_front();
        heard.insert(heard.end(), piece.fingerprints.begin(), piece.fingerprints.end());
        if (heard.size() > 400) heard.erase(heard.begin(), heard.end() - 400);
    }
}

TEST(DuelPiece, OfMemoryGivesEachBarAndWantsItBack) {
    const DuelPieceRequest request{.instrument = InstrumentKind::Guitar,
                                   .kind = DuelKind::MemoryDuel,
                                   .tuning = default_tuning(InstrumentKind::Guitar),
                                   .target_mu = 1300,
                                   .seed = 5};
    const ComposedPiece piece = compose_duel_piece(request);
    EXPECT_EQ(piece.backing.style_id, "click");
    std::vector<std::pair<u64, u8>> calls, answers;
    for (const NoteEvent& note : piece.score.notes) {
        const bool is_call = note.hand == Hand::Accompaniment;
        EXPECT_EQ(note.start_tick / 1920 % 2, is_call ? 0 : 1);
        (is_call ? calls : answers).emplace_back(note.start_tick + (is_call ? 1920 : 0), note.pitch_midi);
    }
    EXPECT_EQ(calls, answers);
    EXPECT_EQ(piece.score.measures.size(), 12u);
}

TEST(DuelPiece, OfMemoryEndsAtHomeWithBothHands) {
    for (u64 seed = 1; seed <= 10; ++seed) {
        const ComposedPiece piece =
            compose_duel_piece({.kind = DuelKind::MemoryDuel, .target_mu = 1500, .seed = seed});
        const int tonic = (piece.key.fifths * 7 + 84 + 9 * piece.key.minor) % 12;
        const u64 last = piece.score.notes.back().start_tick;
        EXPECT_TRUE(std::ranges::any_of(piece.score.notes, [&](const NoteEvent& note) {
            return note.start_tick == last && note.pitch_midi % 12 == tonic;
        })) << seed;
    }
}

TEST(DuelPiece, ComesAgainWhateverWasHeardSince) {
    DuelPieceRequest request{.kind = DuelKind::RhythmBlitz, .target_mu = 1400, .seed = 9};
    const ComposedPiece first = compose_duel_piece(request);
    const ComposedPiece other = compose_duel_piece(request, first.fingerprints);
    EXPECT_NE(first.score, other.score);
    EXPECT_EQ(recompose_duel_piece(request, first.candidate).score, first.score);
    EXPECT_EQ(recompose_duel_piece(request, other.candidate).score, other.score);
    const auto& tempo = first.backing.tempo;
    ASSERT_EQ(tempo.size(), 3u);
    EXPECT_NEAR(tempo[2].bpm / tempo[0].bpm, 1.24, 0.02);
}

} // namespace
} // namespace zorv
