/*
 * Judges endless practice by figures and prints them as tables. show_fates() lets learners
 * practise in parallel and fate_of() sums up their runs in a row; show_aims() plans pieces without
 * playing them and measures how close they come to the wished difficulty. Both collect their lines
 * first and print them in order afterwards, and return true when all lines are good.
 */
#include "table.hpp"

#include "base/dice.hpp"
#include "base/threads.hpp"
#include "learners.hpp"

#include <algorithm>
#include <cmath>
#include <set>

namespace zorv::wavecheck {

namespace {

constexpr u32 waves_each = 150, runs = 3;
constexpr f64 near_enough = 75;

// Pitch and rhythm must both be near: a pitch 10 off does not make up for a rhythm 80 off.
bool is_near(const WaveInfoDto& info) {
    return std::abs(info.pitch_demand - info.pitch_mu) <= near_enough &&
           std::abs(info.rhythm_demand - info.rhythm_mu) <= near_enough;
}

// Needs at least one wave, as it divides by their number.
f64 percent(const std::vector<PlayedWave>& waves, auto is_so) {
    return 100 * static_cast<f64>(std::ranges::count_if(waves, is_so)) / static_cast<f64>(waves.size());
}

/// Who gave up has not failed.
bool is_failed(const PlayedWave& wave) { return wave.tried && !wave.passed; }

u32 most_failed_in_a_row(const std::vector<PlayedWave>& waves) {
    u32 most = 0, row = 0;
    // The row grows with a failed wave and falls to 0 with another, also with one that was given
    // up. Two failures, a pass and a failure give 2.
    for (const PlayedWave& wave : waves) most = std::max(most, row = is_failed(wave) ? row + 1 : 0);
    return most;
}

/// How many different first bars there are: as rhythms, or as whole melodies.
std::size_t openings(const std::vector<PlayedWave>& waves, bool with_notes) {
    std::set<std::vector<i64>> known;
    for (const PlayedWave& wave : waves) {
        const PlayedPart part(wave.piece.score);
        std::vector<i64> opening;
        for (const NoteEvent* note : part.lead) {
            // Relies on the lead being in order of time, as it stops at the first note after bar
            // one.
            if (note->start_tick >= part.bar_ticks) break;
            opening.push_back(static_cast<i64>(note->start_tick));
            // Pitches count from the first note, so a melody in another key is the same opening:
            // C, E, G on the beats gives 0 0 480 4 960 7, and so does D, F sharp, A.
            if (with_notes) opening.push_back(note->pitch_midi - part.lead.front()->pitch_midi);
        }
        known.insert(std::move(opening));
    }
    return known.size();
}

/// Stretches that ask no more than the five usual waves before them.
f64 hollow_stretches(const std::vector<PlayedWave>& waves) {
    u32 hollow = 0, all = 0;
    std::vector<PieceDifficulty> usual;
    for (const auto& [info, piece, accuracy, passed, tried] : waves) {
        const PieceDifficulty measured{info.pitch_demand, info.rhythm_demand};
        // Stretches stay out of the comparison, or one would raise the mark for the next.
        if (!info.is_stretch_challenge) {
            usual.push_back(measured);
            continue;
        }
        // There may be fewer than five so far. With none the sum stays 0 and the stretch counts as
        // hollow.
        const std::size_t count = std::min<std::size_t>(usual.size(), 5);
        f64 above = 0;
        // The sum is enough, since only its sign is asked. Five waves at 1000 and a stretch at
        // 1050 give 250, which is not hollow.
        for (const PieceDifficulty& wave : std::span(usual).last(count))
            above += info.stretch == StretchKind::Reading ? measured.pitch - wave.pitch
                                                          : measured.rhythm - wave.rhythm;
        ++all;
        hollow += above <= 0;
    }
    // Without any stretch the result is 0, not a division by zero.
    return 100.0 * hollow / std::max(all, 1U);
}

struct Line {
    std::string text;
    bool good{};
};

/// How endless practice goes for one learner who begins it anew a few times.
Line fate_of(const Learner& learner, u64 seed) {
    f64 level = 0, accuracy = 0, mark = 0, failed = 0, recovered = 0, stretched = 0, hollow = 0, near = 0,
        rhythms = 0, tunes = 0;
    u32 in_a_row = 0;
    for (u32 run = 0; run < runs; ++run) {
        const auto waves = practise(learner, waves_each, mix_seeds({seed, run}));
        // Adds a third of each run's value, so the sums end as means: 10, 13 and 16 % failed give
        // 13.
        const auto count = [&](f64& mean, f64 value) { mean += value / runs; };
        for (const PlayedWave& wave : waves) {
            count(accuracy, wave.accuracy_pct / waves_each);
            count(mark, wave.info.recommended_pass_pct / waves_each);
        }
        count(level, waves.front().info.base_skill_mu);
        count(failed, percent(waves, is_failed));
        count(recovered, percent(waves, [](const PlayedWave& wave) { return wave.info.is_recovery_wave; }));
        count(stretched,
              percent(waves, [](const PlayedWave& wave) { return wave.info.is_stretch_challenge; }));
        count(hollow, hollow_stretches(waves));
        count(near, percent(waves, [](const PlayedWave& wave) { return is_near(wave.info); }));
        count(rhythms, static_cast<f64>(openings(waves, false)));
        count(tunes, static_cast<f64>(openings(waves, true)));
        // The worst of the runs, not the mean, so one bad run is enough to spoil the line.
        in_a_row = std::max(in_a_row, most_failed_in_a_row(waves));
    }
    // All four limits must hold. The other columns are shown for the reader and decide nothing.
    const bool good = failed < 12 && in_a_row <= 3 && recovered < 15 && near >= 80;
    return {
        fmt::format("{:<7}{:<10}{:<10}{:>6.0f}{:>6.0f}{:>5.0f}{:>8.0f}{:>5}{:>9.0f}{:>8.0f}{:>7.0f}{:>7.0f}"
                    "{:>9.0f}{:>9.0f}{}\n",
                    label(learner.instrument), learner.since, json::name(learner.habit), level, accuracy,
                    mark, failed, in_a_row, recovered, stretched, hollow, near, rhythms, tunes,
                    good ? "" : "  no pleasure"),
        good};
}

/// Of pieces at this level, for somebody who knows what it lets expect.
Line aim(InstrumentKind instrument, f64 rating) {
    // The seeds are 1 to 50, so each near piece adds 2 %: 40 of them are just enough, 39 are not.
    constexpr u32 count = 50;
    f64 near = 0, pitch = 0, rhythm = 0;
    for (u64 seed = 1; seed <= count; ++seed) {
        const WaveInfoDto info = plan_wave({.instrument = instrument,
                                            .tuning = default_tuning(instrument),
                                            .rating = rating,
                                            .seed = seed,
                                            .learner = LearnerState{.pitch_evidence = 100}})
                                     .info;
        near += is_near(info) * 100.0 / count;
        pitch += (info.pitch_demand - info.pitch_mu) / count;
        rhythm += (info.rhythm_demand - info.rhythm_mu) / count;
    }
    return {fmt::format("{:>6.0f} {:>+5.0f} {:>+5.0f} |", near, pitch, rhythm), near >= 80};
}

} // namespace

bool show_fates(std::span<const Habit> habits, u64 seed) {
    const std::vector<Learner> learners = learners_with(habits);
    // Sized beforehand, so that each task writes to a row of its own and needs no lock.
    std::vector<Line> rows(learners.size());
    parallel_for(learners.size(), [&](std::size_t i) {
        // The seed comes from the index, not from the order in which threads get their work.
        rows[i] = fate_of(learners[i], mix_seeds({seed, i}));
    });
    fmt::print("{} waves each     habit      level  acc. mark failed% row recovery% stretch% hollow% near% "
               "rhythms openings\n",
               waves_each);
    for (const Line& each : rows) fmt::print("{}", each.text);
    return std::ranges::all_of(rows, &Line::good);
}

bool show_aims() {
    fmt::print("\nnear%, and how far notes and rhythm lie above the wish\nasked  piano              | guitar"
               "             | bass\n");
    // Three instruments at eleven ratings, from 900 to 1900. Index 16 is the second instrument at
    // 1400, as 16 % 3 is 1 and 16 / 3 is 5.
    std::vector<Line> aims(33);
    parallel_for(aims.size(), [&](std::size_t i) {
        aims[i] = aim(all_instruments[i % 3], 900 + 100 * static_cast<f64>(i / 3));
    });
    // The rating goes before the first of three cells and the line break after the last.
    for (std::size_t i = 0; i < aims.size(); ++i)
        fmt::print("{}{}{}", i % 3 == 0 ? fmt::format("{:<5}", 900 + 100 * (i / 3)) : "", aims[i].text,
                   i % 3 == 2 ? "\n" : "");
    return std::ranges::all_of(aims, &Line::good);
}

} // namespace zorv::wavecheck
