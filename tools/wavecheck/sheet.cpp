/*
 * Writes a played wave as text: a heading with the demands and the result, then lines of four bars
 * with a row each for chords, tune and hands. sheet() takes one column width in ticks from
 * step_of() for the whole piece and asks cell() what each row shows in a column. The rows grow
 * together column by column, which keeps them aligned.
 */
#include "sheet.hpp"

#include "compose/sketch.hpp"

#include <algorithm>

namespace zorv::wavecheck {

namespace {

constexpr u64 bars_a_line = 4;

/// The widest columns that show every note.
u64 step_of(const SongScore& score) {
    // Tried from wide to narrow: quarters alone give 480, a single eighth off the beat gives 240.
    // A score without notes gets 480.
    for (const u64 step : {480, 240, 160, 120})
        if (std::ranges::all_of(score.notes,
                                [&](const NoteEvent& note) { return note.start_tick % step == 0; }))
            return step;
    // Notes off this grid still appear, in the column in which they begin.
    return 40;
}

/// "C4" or "C4EG" for what begins here, "-" for what goes on, "." for silence.
std::string cell(const ComposedPiece& piece, Hand hand, u64 start, u64 step) {
    std::string text;
    bool goes_on = false;
    for (const NoteEvent& note : piece.score.notes) {
        if (note.hand != hand) continue;
        // Used only when nothing begins in this column, since a new note hides one that is held.
        goes_on |= note.start_tick < start && end_tick(note) > start;
        if (note.start_tick < start || note.start_tick >= start + step) continue;
        // The first note found gets its octave, so the score must list a chord from below for
        // "C4EG" to come out.
        const bool is_lowest = text.empty();
        text += is_lowest ? note_name(note.pitch_midi, piece.key)
                          : std::string(pitch_name(note.pitch_midi, piece.key));
    }
    return !text.empty() ? text : goes_on ? "-" : ".";
}

} // namespace

std::string sheet(const PlayedWave& wave) {
    const auto& [info, piece, accuracy, passed, tried] = wave;
    const SongScore& score = piece.score;
    // A whole note has 1920 ticks, so 3/4 and 6/8 both give 1440.
    const u64 step = step_of(score), bar = u64{piece.backing.numerator} * 1920 / piece.backing.denominator;
    std::string text = fmt::format(
        "{}, {}/{} at {}, {}\n{}\npitch {:.0f} for {:.0f}, rhythm {:.0f} for {:.0f}, "
        "played {:.0f} %{}\n",
        score.title, piece.backing.numerator, piece.backing.denominator, piece.backing.tempo.front().bpm,
        piece.backing.style_id, info.coach_callout, info.pitch_demand, info.pitch_mu, info.rhythm_demand,
        info.rhythm_mu, accuracy, passed ? "" : ": failed");
    const bool has_tune =
        std::ranges::find(score.notes, Hand::Accompaniment, &NoteEvent::hand) != score.notes.end();
    for (u64 first = 0; first < score.measures.size(); first += bars_a_line) {
        std::string chords = "   ", tune = "T  ", right = "R  ", left = "L  ";
        // The last line may be shorter: of ten bars, it holds two.
        for (u64 tick = first * bar;
             tick < std::min((first + bars_a_line) * bar, score.measures.size() * bar); tick += step) {
            // The first chord that begins in this column; one that merely goes on leaves it blank.
            const auto chord = std::ranges::find_if(piece.backing.chords, [&](const PlanChord& each) {
                return each.tick >= tick && each.tick < tick + step;
            });
            const std::string cells[] = {chord == piece.backing.chords.end() ? "" : chord->symbol,
                                         cell(piece, Hand::Accompaniment, tick, step),
                                         cell(piece, Hand::Right, tick, step),
                                         cell(piece, Hand::Left, tick, step)};
            // The widest of the four cells sets the width for all rows, those left out below
            // included.
            std::size_t width = 2;
            for (const std::string& each : cells) width = std::max(width, each.size());
            const std::string_view gap = tick % bar == 0 ? "| " : "";
            chords += fmt::format("{}{:<{}} ", gap, cells[0], width);
            tune += fmt::format("{}{:<{}} ", gap, cells[1], width);
            right += fmt::format("{}{:<{}} ", gap, cells[2], width);
            left += fmt::format("{}{:<{}} ", gap, cells[3], width);
        }
        text += chords + "\n";
        if (has_tune) text += tune + "\n";
        text += right + "\n";
        if (score.instrument == InstrumentKind::Piano) text += left + "\n";
    }
    return text;
}

} // namespace zorv::wavecheck
