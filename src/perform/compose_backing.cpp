#include "perform/compose_backing.hpp"

#include "band/chords.hpp"
#include "base/enum_table.hpp"
#include "base/numbers.hpp"
#include "curriculum/track_roles.hpp"
#include "engine/note_result.hpp"
#include "perform/backing_plan.hpp"
#include "perform/band_tracks.hpp"
#include "perform/bars.hpp"
#include "perform/score_performance.hpp"
#include "perform/score_tracks.hpp"
#include "perform/set_layout.hpp"

#include <cmath>
#include <fmt/format.h>
#include <set>

namespace zorv {

namespace {

constexpr u16 band_ppqn = 480;
constexpr u32 firm_beat_units = 7; // the courses' first need a clear one in each bar
constexpr f64 band_below_db = 8.5, most_offset_db = 12;
constexpr f64 most_overlap = 0.12; // of an arranged band with the learner's notes

std::optional<band::BandKey> written_key(const SongScore& score) {
    const auto& keys = score.tempo_map.key_sigs;
    if (keys.empty()) return {};
    const auto [tick, fifths, is_minor] = keys.front();
    return band::BandKey{is_minor, static_cast<u8>((84 + 7 * fifths + (is_minor ? 9 : 0)) % 12)};
}

class Composer {
public:
    Composer(const BackingRequest& request, BackingPlan plan)
        : request_(request), plan_(std::move(plan)), backing_(plan_.set.backing),
          planned_(request.score, backing_, plan_.upbeat) {}

    Result<band::BandRequest, std::string> ask_band() {
        lay_out_set(performance_, planned_, plan_.set);
        written_ = TRY(
            add_score_tracks(performance_, planned_, plan_.set, request_.tone ? request_.tone : plan_.tone));
        return band_request();
    }

    Result<Performance, std::string> compose() {
        const band::BandRequest band = TRY(ask_band());
        add_pedals(performance_, planned_.score);
        TRY(add_band(band));
        add_beats();

        performance_.duration_ms = std::max(planned_.score.duration_ms, planned_.ms(planned_.bars.back()));
        performance_.let_ring = plan_.activity == Activity::Discover;
        performance_.wait_policy = plan_.wait_policy;
        const bool by_ear =
            !performance_.echoes.empty() || plan_.activity == Activity::SightRead || plan_.is_match;
        performance_.demo_policy = by_ear ? DemoPolicy::AfterAttempt : DemoPolicy::Always;
        performance_.style_id = backing_.style_id;
        std::ranges::stable_sort(performance_.notes, {}, &PerformanceNote::start_ms);
        std::ranges::stable_sort(performance_.controls, {}, &PerformanceControl::at_ms);
        return std::move(performance_);
    }

private:
    Result<band::BandRequest, std::string> band_request() const {
        band::BandRequest band;
        band.style_id = backing_.style_id;
        for (const auto& [tick, bpm] : backing_.tempo) band.tempo.push_back({tick, bpm});
        const auto add_metre = [&](u64 tick, u8 numerator, u8 denominator) {
            // A waltz has three beats, however short they are written.
            band.metres.push_back({numerator == 3 ? std::vector<u8>{1, 1, 1} : std::vector<u8>{}, tick,
                                   numerator, denominator});
        };
        for (const auto& [tick, numerator, denominator] : backing_.metres)
            add_metre(tick, numerator, denominator);
        if (band.metres.empty()) add_metre(0, backing_.numerator, backing_.denominator);
        for (const PlanChord& chord : backing_.chords) band.chords.push_back(TRY(band_chord(chord)));
        for (const PlanSection& section : backing_.sections) {
            constexpr EnumTable<PlanSectionKind, band::SectionKind> kinds{
                {band::SectionKind::Intro, band::SectionKind::A, band::SectionKind::B,
                 band::SectionKind::Ending}};
            const auto density =
                section.density > 0 ? std::optional(with_offset(section.density)) : std::nullopt;
            band.sections.push_back({planned_.bar_tick(section.start_bar), kinds[section.kind], density});
        }
        for (const DropOut& silence : backing_.drop_outs)
            band.drop_outs.push_back(
                {planned_.bar_tick(silence.start_bar), planned_.bar_tick(silence.end_bar), false});
        for (std::size_t i = 0; i < planned_.score.notes.size(); ++i)
            if (const NoteEvent& note = planned_.score.notes[i];
                planned_.is_players[i] || is_of_tune(note, planned_.score))
                band.player_notes.push_back({note.start_tick, note.duration_ticks, note.pitch_midi});
        std::ranges::stable_sort(band.player_notes, {}, &band::PlayerNote::tick);
        if (plan_.tune) band.player_ranges = {*plan_.tune};
        Channels used = written_.used;
        while (const auto channel = free_channel(used)) {
            band.channels.push_back(*channel);
            used.set(*channel);
        }

        const bool is_bass = planned_.score.instrument == InstrumentKind::Bass;
        band.pickup = plan_.upbeat;
        band.length = planned_.bars.back();
        band.key = plan_.key ? plan_.key : written_key(planned_.score);
        band.seed = request_.seed.value_or(backing_.seed);
        band.ppqn = backing_.ppqn;
        band.density = with_offset(backing_.density);
        band.anchor_downbeats = is_bass || (plan_.unit && *plan_.unit < firm_beat_units);
        band.no_melody = plan_.beginner || !performance_.echoes.empty();
        band.no_bass = is_bass;
        if (backing_.swing_ratio != 0.5f || has_straight_offbeats(planned_.score, plan_.upbeat))
            band.swing_percent = backing_.swing_ratio * 100; // else as the style has it
        band.level_offset_db =
            static_cast<f32>(band_below_db - std::clamp(written_.players_db, -most_offset_db, 0.0) -
                             written_.players_fullness_db);
        band.parts = plan_.parts;
        band.count_in_bars = std::min<u8>(request_.count_in_bars.value_or(plan_.count_in_bars), 4);
        return band;
    }

    u8 with_offset(u8 density) const {
        return static_cast<u8>(std::clamp(density + request_.density_offset, 1, 5));
    }

    static Result<band::BandChord, std::string> band_chord(const PlanChord& chord) {
        constexpr EnumTable<PlanQuality, ChordQuality> qualities{
            {ChordQuality::Major, ChordQuality::Minor, ChordQuality::Diminished, ChordQuality::Dominant7,
             ChordQuality::Major7, ChordQuality::Minor7, ChordQuality::HalfDiminished7}};
        band::BandChord heard{chord.tick, static_cast<u8>(chord.root_pc % 12), qualities[chord.quality], {}};
        if (chord.bass_pc) heard.bass = *chord.bass_pc % 12;
        if (chord.symbol.empty()) return heard;
        const auto parsed = band::parse_chord_symbol_with_bass(chord.symbol);
        if (!parsed) return fail(fmt::format("unknown chord symbol '{}'", chord.symbol));
        heard = *parsed;
        heard.tick = chord.tick;
        return heard;
    }

    Result<void, std::string> add_band(const band::BandRequest& request) {
        auto band = band::render_band(request);
        if (!band) return fail(band.error().text());
        const auto pad = band::render_pad(request);
        if (!pad) return fail(pad.error().text());
        zorv::add_band(performance_, *band, planned_.score.tempo_map, bar_gains());
        performance_.seed = request.seed;
        performance_.warnings = std::move(band->warnings);
        performance_.wait = {pad->channel,          pad->program,          pad->volume,
                             f64{1} * pad->hold_ms, f64{1} * pad->fade_ms, {}};
        for (const band::PadChord& chord : pad->chords)
            performance_.wait.steps.push_back(
                {planned_.ms(chord.start), planned_.ms(chord.end), chord.keys, chord.velocity});
        count_in(*band, request);
        return {};
    }

    void count_in(const band::BandRender& band, const band::BandRequest& request) {
        if (request.count_in_bars == 0) return;
        const f64 tick_ms =
            60'000 / (backing_.tempo.empty() ? 100 : backing_.tempo.front().bpm) / backing_.ppqn;
        const PlanMetre metre = metre_at(backing_, plan_.upbeat);
        performance_.count_in = {.bars = request.count_in_bars,
                                 .duration_ms = band.count_in_ticks * tick_ms,
                                 .clicks = {},
                                 .bar_ms = metre.numerator * beat_ticks(metre, backing_.ppqn) * tick_ms};
        for (const band::CountInClick& click : band.clicks)
            performance_.count_in.clicks.push_back({click.tick * tick_ms - performance_.count_in.duration_ms,
                                                    click.duration * tick_ms, click.key, click.velocity,
                                                    click.beat});
    }

    /// The band follows a learner who plays softer than usual.
    std::vector<BarGain> bar_gains() const {
        std::vector<f64> sums(planned_.bars.size()), counts(planned_.bars.size());
        f64 sum = 0, count = 0;
        for (std::size_t i = 0; i < planned_.score.notes.size(); ++i) {
            if (!planned_.is_players[i]) continue;
            const u64 bar = planned_.bar_at(planned_.score.notes[i].start_tick);
            sums[bar] += planned_.score.notes[i].velocity;
            ++counts[bar];
            sum += planned_.score.notes[i].velocity;
            ++count;
        }
        const f64 usual_db = count > 0 ? decibels(sum / count) : 0;
        std::vector<BarGain> gains;
        f64 gain = 1;
        for (std::size_t bar = 0; bar + 1 < planned_.bars.size(); ++bar) {
            if (counts[bar] > 0)
                gain = std::pow(
                    10, std::clamp(decibels(sums[bar] / counts[bar]) - usual_db, -most_offset_db, 0.0) / 40);
            gains.push_back({planned_.bars[bar], gain});
        }
        return gains;
    }

    void add_beats() {
        const auto add = [&](u64 tick, bool accent) {
            const f64 at_ms = planned_.ms(tick);
            if (std::ranges::none_of(performance_.drop_outs,
                                     [&](const Span& span) { return span.contains(at_ms); }))
                performance_.beats.push_back({at_ms, accent});
        };
        const u64 first_beat = beat_ticks(metre_at(backing_, plan_.upbeat), backing_.ppqn);
        for (u64 tick = plan_.upbeat % std::max<u64>(first_beat, 1); tick < plan_.upbeat; tick += first_beat)
            add(tick, false);
        for (std::size_t bar = 0; bar + 1 < planned_.bars.size(); ++bar) {
            const u64 beat =
                std::max<u64>(beat_ticks(metre_at(backing_, planned_.bars[bar]), backing_.ppqn), 1);
            for (u64 tick = planned_.bars[bar]; tick < planned_.bars[bar + 1]; tick += beat)
                add(tick, tick == planned_.bars[bar]);
        }
    }

    const BackingRequest& request_;
    const BackingPlan plan_;
    const BackingSpec& backing_;
    const PlannedScore planned_;
    ScoreTracks written_;
    Performance performance_;
};

/// How much of the learner's time the band clashes with them, a minor second or ninth apart. Passing notes
/// don't count.
f64 overlap(const Performance& performance, const SongScore& score) {
    std::vector<PerformanceNote> band;
    f64 longest_ms = 0;
    for (const PerformanceNote& note : performance.notes) {
        const TrackRole role = performance.tracks[note.track].role;
        if (role < TrackRole::Bass || role > TrackRole::Drone) continue;
        band.push_back(note);
        longest_ms = std::max(longest_ms, note.duration_ms);
    }
    const auto is_firm = [&](const PerformanceNote& note) {
        const auto beat = std::ranges::lower_bound(performance.beats, note.start_ms - 1, {}, &Beat::at_ms);
        return (beat != performance.beats.end() && beat->at_ms <= note.start_ms + 1) ||
               (*note.note_id < score.notes.size() &&
                score.notes[*note.note_id].duration_ticks >= score.ppqn);
    };
    f64 total_ms = 0, clashing_ms = 0;
    for (const PerformanceNote& note : performance.notes) {
        if (performance.tracks[note.track].role != TrackRole::Player || !is_firm(note)) continue;
        total_ms += note.duration_ms;
        f64 counted_ms = note.start_ms;
        for (auto other =
                 std::ranges::lower_bound(band, note.start_ms - longest_ms, {}, &PerformanceNote::start_ms);
             other != band.end() && other->start_ms < note.end_ms(); ++other) {
            if (std::abs(other->pitch - note.pitch) % 12 != 1) continue; // major sevenths are welcome
            const f64 until_ms = std::min(other->end_ms(), note.end_ms());
            clashing_ms += std::max(until_ms - std::max(other->start_ms, counted_ms), 0.0);
            counted_ms = std::max(counted_ms, until_ms);
        }
    }
    return total_ms > 0 ? clashing_ms / total_ms : 0;
}

/// Files count in ticks of their own.
SongScore at_band_resolution(SongScore score) {
    const f64 scale = f64{band_ppqn} / std::max<u16>(score.ppqn, 1);
    const auto scaled = [&](u64 tick) { return round_to<u64>(tick * scale); };
    for (NoteEvent& note : score.notes) {
        const u64 end = scaled(end_tick(note));
        note.start_tick = scaled(note.start_tick);
        note.duration_ticks = end - note.start_tick;
    }
    for (MeasureMarker& measure : score.measures) measure.start_tick = scaled(measure.start_tick);
    TempoMap& map = score.tempo_map;
    for (TempoEvent& tempo : map.tempos) tempo.tick = scaled(tempo.tick);
    for (TimeSigEvent& metre : map.time_sigs) metre.tick = scaled(metre.tick);
    for (KeySigEvent& key : map.key_sigs) key.tick = scaled(key.tick);
    score.ppqn = map.ppqn = band_ppqn;
    return score;
}

Result<BackingPlan, std::string> plan_for(const BackingRequest& request, bool plain) {
    BackingPlan plan = TRY(plan_backing(request, plain));
    const BackingSpec& backing = plan.set.backing;
    if (request.score.ppqn != backing.ppqn)
        return fail(
            fmt::format("the score has {} ticks per beat, its backing {}", request.score.ppqn, backing.ppqn));
    if (backing.sections.empty()) return fail<std::string>("the backing has no sections");
    return plan;
}

Result<Performance, std::string> compose(const BackingRequest& request, bool plain) {
    return Composer(request, TRY(plan_for(request, plain))).compose();
}

} // namespace

bool lacks_accompaniment(const SongScore& score) {
    std::set<u64> learners; // their tracks, of which a neck may lack a note or two
    for (const NoteEvent& note : score.notes)
        if (is_to_play(score, note, HandFilter::Both)) learners.insert(note.track_idx);
    return !score.notes.empty() && std::ranges::all_of(score.notes, [&](const NoteEvent& note) {
        return note.channel != percussion_channel && learners.contains(note.track_idx);
    });
}

Result<band::BandRequest, std::string> ask_band(const BackingRequest& request) {
    return Composer(request, TRY(plan_for(request, false))).ask_band();
}

Result<Performance, std::string> compose_backing(const BackingRequest& request) {
    if (!std::holds_alternative<Piece>(request.source)) return compose(request, false);
    if (request.score.ppqn != band_ppqn) {
        const SongScore score = at_band_resolution(request.score);
        return compose_backing({score, request.source, request.seed, request.tone, request.count_in_bars,
                                request.density_offset});
    }
    Performance performance = TRY(compose(request, false));
    return overlap(performance, request.score) > most_overlap ? compose(request, true)
                                                              : std::move(performance);
}

Performance with_short_times(Performance performance) {
    const auto shorten = [](auto&... times) { ((times = std::round(times * 1000) / 1000), ...); };
    const auto shorten_spans = [&](auto& spans) {
        for (auto& span : spans) shorten(span.start_ms, span.end_ms);
    };
    shorten(performance.duration_ms, performance.count_in.duration_ms);
    for (CountInClick& click : performance.count_in.clicks) shorten(click.at_ms, click.duration_ms);
    for (PerformanceNote& note : performance.notes) shorten(note.start_ms, note.duration_ms);
    for (PerformanceControl& control : performance.controls) shorten(control.at_ms);
    for (Beat& beat : performance.beats) shorten(beat.at_ms);
    for (PerformanceCue& cue : performance.cues) shorten(cue.at_ms);
    for (Echo& echo : performance.echoes)
        shorten(echo.call.start_ms, echo.call.end_ms, echo.answer.start_ms, echo.answer.end_ms);
    shorten_spans(performance.wait.steps);
    shorten_spans(performance.drop_outs);
    shorten_spans(performance.free);
    shorten_spans(performance.stops);
    shorten_spans(performance.sections);
    return performance;
}

} // namespace zorv
