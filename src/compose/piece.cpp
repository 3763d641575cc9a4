#include "compose/piece.hpp"

#include "base/enum_table.hpp"
#include "compose/draft.hpp"
#include "compose/judge.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

constexpr f64 out_of_question = 1e6, good_enough = 1;

u64 candidate_seed(u64 seed, u32 candidate) {
    return ((candidate * 0x9e3779b97f4a7c15 + seed) * 0xd1342543de82ef95) ^ (seed >> 29);
}

/// What it costs to hear a piece again: the more the later it was heard.
class Memory {
public:
    explicit Memory(std::span<const u64> heard) : length_(static_cast<f64>(heard.size())) {
        places_.reserve(heard.size());
        for (std::size_t i = heard.size(); i-- > 0;) places_.push_back({heard[i], static_cast<f64>(i)});
        std::ranges::stable_sort(places_, {}, &Place::fingerprint); // the latest comes first
    }

    f64 cost(std::span<const u64> fingerprints) const {
        f64 cost = 0;
        for (const u64 fingerprint : fingerprints) {
            const auto found = std::ranges::lower_bound(places_, fingerprint, {}, &Place::fingerprint);
            if (found != places_.end() && found->fingerprint == fingerprint)
                cost += out_of_question * (1 + found->place / length_);
        }
        return cost;
    }

private:
    struct Place {
        u64 fingerprint{};
        f64 place{};
    };
    std::vector<Place> places_;
    f64 length_;
};

/// In quarters any third length of a note measures as a leap in rhythm. Composers of a bass line who shunned
/// that would always write two half notes: up to here it is no miss.
PieceDifficulty felt_difficulty(const PlayedPart& part, const PieceRequest& request) {
    PieceDifficulty difficulty = piece_difficulty(part);
    const bool has_quarters_only =
        request.instrument == InstrumentKind::Bass && !request.skills.has(Skill::Eighths);
    if (has_quarters_only && !request.frozen)
        difficulty.rhythm += std::clamp(request.demand.rhythm - difficulty.rhythm, -45.0, 45.0);
    return difficulty;
}

/// What it costs to be too easy or too hard, by notes and by rhythm.
std::array<f64, 2> misses(PieceDifficulty difficulty, const PieceRequest& request) {
    const auto cost = [&](f64 miss) { return request.frozen ? std::abs(miss) / 60 : miss * miss / 1500; };
    return {cost(difficulty.pitch - request.demand.pitch), cost(difficulty.rhythm - request.demand.rhythm)};
}

f64 penalty_of(const Draft& draft, const PlayedPart& part, const std::array<f64, 2>& misses) {
    const PieceRequest& request = draft.sketch.request;
    const PieceVerdict verdict = judge_piece(part, draft.sketch);
    const auto above = [](f64 value, f64 limit) { return std::max(value - limit, 0.0); };
    f64 penalty = out_of_question * static_cast<f64>(verdict.faults());
    for (const f64 miss : misses) penalty += miss;
    for (const u8 pitch : request.focus_pitches)
        if (std::ranges::count(draft.score.notes, pitch, &NoteEvent::pitch_midi) < 2)
            penalty += request.frozen || request.focus == WaveFocus::WeakSpotRepair ? 3 : 1;
    const bool needs_chords = request.focus == WaveFocus::TransitionsAndChords && !request.frozen;
    penalty += (needs_chords ? 5 : 1.5) * draft.unshaped_chords;
    if (!draft.has_chords) {
        penalty += 0.5 * above(static_cast<f64>(verdict.longest_repeat), 4);
        penalty += 0.4 * static_cast<f64>(verdict.unrecovered_leaps);
    }
    if (!request.frozen) penalty += 3 * static_cast<f64>(verdict.untaught_skips);
    penalty += 4 * above(0.85, verdict.chord_tone_share) + 2 * above(0.4, verdict.echo_share) +
               (draft.has_chords ? 0 : 1.5 * above(0.9, verdict.cadence_share));
    if (!verdict.tonic_ending) penalty += 2;
    if (verdict.lead_range < 5) penalty += 1;
    // The coach tells the learner to listen for the opening.
    const bool must_return =
        request.focus == WaveFocus::BalancedFlow && !request.echo && draft.sketch.phrases.size() > 1;
    if (must_return && !verdict.opening_returns) penalty += 2;
    return penalty;
}

/// Where the next candidate has to aim after one that missed.
PieceDifficulty corrected(PieceDifficulty aim, PieceDifficulty demand, PieceDifficulty measured) {
    const auto side = [](f64 aim, f64 demand, f64 measured) {
        return std::clamp(aim + 0.5 * (demand - measured), demand - 300, demand + 700);
    };
    return {side(aim.pitch, demand.pitch, measured.pitch), side(aim.rhythm, demand.rhythm, measured.rhythm)};
}

/// How much faster a piece has to be for its rhythm to be as hard as asked. It stays within what suits it.
f64 missing_tempo(PieceDifficulty demand, PieceDifficulty measured) {
    const f64 by_tempo = std::max(measured.rhythm - 750, 100.0); // the rest is in the notes
    return std::clamp(1 + (demand.rhythm - measured.rhythm) / by_tempo, 0.88, 1.12);
}

ComposedPiece finish(Draft draft, u32 candidate) {
    ComposedPiece piece = finish_piece(std::move(draft));
    piece.fingerprints = motif_fingerprints(piece.score);
    piece.candidate = candidate;
    return piece;
}

} // namespace

std::string_view label(PracticeStyle style) {
    constexpr EnumTable<PracticeStyle, std::string_view> labels{
        {"Folk", "Classical", "Waltz", "Pop", "Rock", "Blues", "Bossa Nova", "Baroque"}};
    return labels[style];
}

std::string_view pitch_name(u8 pitch_class, Key key) {
    // Fifth by fifth. A key takes twelve neighbours: its own seven, in major more of the lowered ones beside
    // them (B flat in C), in minor more of the raised ones (C sharp in D minor).
    constexpr std::string_view names[] = {"Fb", "Cb", "Gb", "Db", "Ab", "Eb", "Bb", "F",  "C",  "G", "D",
                                          "A",  "E",  "B",  "F#", "C#", "G#", "D#", "A#", "E#", "B#"};
    constexpr int c = 8, count = std::size(names);
    const int first = std::clamp(c + key.fifths - (key.minor ? 3 : 5), 0, count - 12);
    const int place = (c + 7 * pitch_class) % 12; // of the lowest with this sound
    return names[first + (place - first % 12 + 12) % 12];
}

std::string note_name(u8 pitch, Key key) {
    const std::string_view name = pitch_name(pitch, key);
    const int written = pitch + (name.ends_with('b') ? 1 : name.ends_with('#') ? -1 : 0); // C flat 4 is a B 3
    return fmt::format("{}{}", name, written / 12 - 1);
}

std::string key_label(Key key) {
    return fmt::format("{} {}", pitch_name(tonic_of(key), key), key.minor ? "minor" : "major");
}

std::string style_in_key(const ComposedPiece& piece) {
    return fmt::format("{} in {}", label(piece.style), key_label(piece.key));
}

ComposedPiece compose_piece(const PieceRequest& request, std::span<const u64> heard) {
    Setting setting = choose_setting(request);
    const Memory memory(heard);
    std::optional<Draft> best;
    u32 chosen = 0;
    f64 least = 0;
    PieceDifficulty aim = request.demand;
    const u32 most = 18;
    const auto is_good = [&](u32 tried) {
        return request.frozen ? tried >= 12 && least < out_of_question
                              : tried > 0 && least < (tried < most ? good_enough : out_of_question);
    };
    for (u32 i = 0; i < 96 && !is_good(i); ++i) {
        setting.form = request.seed + i / 6;
        Draft draft = draft_piece(request, setting, aim, candidate_seed(request.seed, i));
        const PlayedPart part(draft.score);
        PieceDifficulty difficulty = felt_difficulty(part, request);
        if (!request.frozen) {
            aim = corrected(aim, request.demand, difficulty);
            change_tempo(draft, missing_tempo(request.demand, difficulty));
            difficulty = felt_difficulty(part, request);
        }
        // The costs only add up: who is behind already needs no closer look.
        const auto missed = misses(difficulty, request);
        if (best && missed[0] + missed[1] >= least) continue;
        f64 penalty = penalty_of(draft, part, missed);
        if (!best || penalty < least) penalty += memory.cost(motif_fingerprints(part));
        if (best && penalty >= least) continue;
        best.emplace(std::move(draft));
        chosen = i;
        least = penalty;
    }
    return finish(std::move(*best), chosen);
}

ComposedPiece compose_candidate(const PieceRequest& request, u32 candidate) {
    const u64 seed = candidate_seed(request.seed, candidate);
    return finish(draft_piece(request, choose_setting(request), request.demand, seed), candidate);
}

} // namespace zorv
