/*
 * Builds short scores by rule, as pieces for trying out the ears: chords, broken chords and a bass
 * line. Each score starts empty with a fixed tempo, gets its notes in ticks, and is finished once
 * before it is shared as read-only. The mistaken pieces pair the right score with a second one
 * made by the same loop, so the two agree in timing and differ only in what is played.
 */
#include "drill.hpp"

#include "core/finish.hpp"

#include <algorithm>

namespace zorv::earcheck {

namespace {

// In each pair the major shape comes first. One character stands for one string, with x for a
// string left out, so frets above 9 cannot be written.
constexpr std::pair<std::string_view, std::string_view> shapes[] = { // frets, from the lowest string
    {"022100", "022000"}, {"x02220", "x02210"}, {"xx0232", "xx0231"}, {"320003", "355333"},
    {"x32010", "x35543"}, {"133211", "133111"}, {"x24442", "x24432"}};

// Strings are numbered from the highest, which is 1; the lowest of six is 6.
struct Place {
    u8 string_num, pitch;
};
std::vector<Place> grip(std::string_view frets) {
    const GuitarTuning& tuning = default_tuning(InstrumentKind::Guitar);
    std::vector<Place> places;
    // Text and tuning both run from the lowest string. In x02220 the first character is skipped,
    // the 0 gives string 5 at its open pitch, and the next 2 gives string 4 two semitones above
    // its own.
    for (std::size_t i = 0; i < frets.size(); ++i)
        if (frets[i] != 'x')
            places.push_back({static_cast<u8>(6 - i), static_cast<u8>(tuning.open_midi[i] + frets[i] - '0')});
    return places;
}

SongScore empty_score(InstrumentKind instrument) {
    SongScore score{.title = "Drill", .instrument = instrument, .ppqn = 480};
    // Half a million microseconds to the beat: 480 ticks last 500 ms.
    score.tempo_map = make_tempo_map(480, {{0, 500'000, 0}}, {{0, 4, 4}}, {});
    score.tracks.push_back({.name = "Strings"});
    score.tuning = default_tuning(instrument);
    return score;
}
void add(SongScore& score, const Place& place, u64 tick, u64 duration) {
    score.notes.push_back({.pitch_midi = place.pitch,
                           .start_tick = tick,
                           .duration_ticks = duration,
                           .velocity = 80,
                           .string_num = place.string_num});
}
std::shared_ptr<const SongScore> finished(SongScore score) {
    finish_score(score);
    return std::make_shared<SongScore>(std::move(score));
}

std::shared_ptr<const SongScore> chord_score(bool mistaken) {
    SongScore score = empty_score(InstrumentKind::Guitar);
    u64 tick = 0;
    for (const bool minor : {false, true})
        for (const auto& [major_frets, minor_frets] : shapes) {
            // The comparison swaps the shapes when mistaken is set: in the major round it is then
            // false != true, which takes the minor frets.
            for (const Place& place : grip(minor != mistaken ? minor_frets : major_frets))
                add(score, place, tick, 1300);
            // Three beats from chord to chord, of which the strings are written for 1300 ticks.
            // The remaining 140 are a gap of about 146 ms.
            tick += 1440;
        }
    return finished(std::move(score));
}

/// Notes repeated, and each interval up and down, with and without a rest before it.
std::shared_ptr<const SongScore> bass_score(bool mistaken) {
    SongScore score = empty_score(InstrumentKind::Bass);
    const GuitarTuning& tuning = score.tuning;
    constexpr int steps[] = {0, 0, 2, -1, 12, 0, -7, 5, -12, 3, 0, 7, -5, 4, -2, 0, -3, 10, -12, 1};
    constexpr int mistakes[] = {12, -12, 7, -7, 5, -5, 1, -1, 2, -2, 4, -3, 19};
    constexpr int lowest = 28, highest = 50;
    int pitch = 33;
    u64 tick = 0;
    for (std::size_t i = 0; i < 4 * std::size(steps); ++i) {
        const int step = steps[i % std::size(steps)];
        // A step that would leave the range is turned round. In the fourth round, 12 up from 40
        // would reach 52, so the line drops to 28 instead.
        pitch += pitch + step < lowest || pitch + step > highest ? -step : step;
        int played = pitch;
        // Starts with the right pitch, so a mistaken note goes through at least once, then tries
        // one mistake after the other until the result lies between 28 and 55. The second note,
        // 33, would fall to 21 with -12, so it takes the next, +7, and becomes 40.
        for (std::size_t m = i; mistaken && (played == pitch || played < lowest || played > highest + 5); ++m)
            played = pitch + mistakes[m % std::size(mistakes)];
        const auto place = lowest_position(tuning, static_cast<u8>(played));
        // Each fifth note is half as long. The lengths of notes and rests hang on the index alone,
        // which keeps the right and the mistaken line in step.
        const u64 duration = i % 5 == 4 ? 240 : 480;
        add(score, {place->string_num, static_cast<u8>(played)}, tick, duration - 20);
        // After every third note comes a rest as long as the note itself.
        tick += i % 3 == 2 ? 2 * duration : duration;
    }
    return finished(std::move(score));
}

} // namespace

Piece bass_line() { return {.id = "bass", .score = bass_score(false)}; }
Piece mistaken_bass_line() {
    // The first score is what is asked for, the second what the hands do.
    return {.id = "bass mistaken", .score = bass_score(false), .played = bass_score(true)};
}

Piece chords() { return {.id = "chords", .score = chord_score(false)}; }
Piece mistaken_chords() {
    return {.id = "mistaken", .score = chord_score(false), .played = chord_score(true)};
}

Piece arpeggios() {
    constexpr u64 apart = 288; // 300 ms
    SongScore score = empty_score(InstrumentKind::Guitar);
    u64 tick = 0;
    for (const auto& [major_frets, minor_frets] : shapes)
        for (const auto frets : {major_frets, minor_frets}) {
            const std::vector<Place> places = grip(frets);
            // The pattern needs three sounding strings at least; the shapes have four or more. Six
            // strings give 0, 3, 4, 5, 4, 3, 5, 4, which is the bass string and then the top
            // three.
            const std::size_t top = places.size() - 1;
            for (const std::size_t i :
                 {std::size_t{0}, top - 2, top - 1, top, top - 1, top - 2, top, top - 1}) {
                // Written only until the next note.
                add(score, places[i], tick, apart);
                tick += apart;
            }
        }
    return {.id = "arpeggios", .score = finished(std::move(score))};
}

} // namespace zorv::earcheck
