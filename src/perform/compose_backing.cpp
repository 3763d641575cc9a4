#include "perform/compose_backing.hpp"

#include "band/chords.hpp"
#include "base/numbers.hpp"
#include "base/text.hpp"
#include "curriculum/track_roles.hpp"
#include "engine/accompaniment.hpp"
#include "engine/note_result.hpp"
#include "perform/arrange.hpp"
#include "perform/band_tracks.hpp"
#include "perform/bars.hpp"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>

namespace zorv {

namespace {

constexpr u16 band_ppqn = 480;
constexpr u32 beginners_units = 4, firm_beat_units = 7; // the courses' first units
constexpr f64 gap_ms = 8, shortest_ms = 20;             // between notes of one key, and of a note
constexpr f64 usual_velocity = 84;
constexpr f64 band_below_db = 8.5, most_offset_db = 12;
constexpr f64 most_overlap = 0.12;    // of an arranged band with the learner's notes
constexpr u64 most_quarters = 80'000; // that the band plays
constexpr u8 tune_pan = 76, others_pan = 52, player_gain = 100;

Result<const Moods*, std::string> known_moods() {
    const auto& moods = Moods::built_in();
    if (!moods) return fail(moods.error());
    return &*moods;
}

template <class... F> struct Overloaded : F... { using F::operator()...; };

/// Everything that differs between the sources of a piece.
struct Plan {
    design::Variant set{};
    u64 upbeat{};
    std::optional<u8> tone{};
    std::optional<u32> unit{};
    band::BandParts parts{};
    bool beginner{};
    f64 keys = 1;
    std::optional<band::KeyRange> tune{};

    u8 count_in_bars = 1;
    std::optional<Activity> activity{};
    WaitPolicy wait_policy = WaitPolicy::Learn;
    bool is_match{};
};

/// 10 for "p8_u10_l1".
std::optional<u32> unit_of_lesson(std::string_view id) {
    for (const std::string_view part : split(id, '_'))
        if (part.starts_with('u'))
            if (const auto unit = parse_number<u32>(part.substr(1))) return unit;
    return {};
}

Result<Plan, std::string> plan_of(const BackingRequest& request, bool plain) {
    const SongScore& score = request.score;
    return std::visit(
        Overloaded{
            [](const DesignedSet& lesson) -> Result<Plan, std::string> {
                const LessonDesign& design = lesson.design;
                if (lesson.index >= design.variants.size())
                    return fail(fmt::format("{} has no variant {}, only {}", lesson.id, lesson.index,
                                            design.variants.size()));
                Plan plan{.set = design.variants[lesson.index], .unit = unit_of_lesson(lesson.id)};
                if (design.activity == Activity::Discover) plan.parts = band::BandParts::NoDrums;
                plan.beginner = plan.unit && *plan.unit < beginners_units;
                plan.count_in_bars = design.count_in_bars;
                plan.activity = design.activity;
                plan.wait_policy = design.wait_policy;
                return plan;
            },
            [&](const PracticePiece& piece) -> Result<Plan, std::string> {
                const Moods& moods = *TRY(known_moods());
                Plan plan;
                plan.set.backing = piece.backing;
                plan.tone = tone_for_style(moods, piece.backing.style_id, score, piece.backing.seed);
                return plan;
            },
            [](const MatchPiece& piece) -> Result<Plan, std::string> {
                Plan plan;
                plan.set.backing = piece.backing;
                plan.wait_policy = WaitPolicy::Never;
                plan.is_match = true;
                return plan;
            },
            [&](const Piece& piece) -> Result<Plan, std::string> {
                if (!lacks_accompaniment(score))
                    return fail<std::string>("the piece brings its own accompaniment");
                const Moods& moods = *TRY(known_moods());
                ArrangedPiece arranged = arrange_piece(moods, piece, score, plain);
                Plan plan{.upbeat = arranged.upbeat,
                          .tone = tone_for_piece(moods, piece, score),
                          .unit = unit_number(piece),
                          .parts = arranged.parts,
                          .beginner = arranged.beginner,
                          .keys = arranged.keys,
                          .tune = arranged.tune};
                plan.set.backing = std::move(arranged.backing);
                return plan;
            },
        },
        request.source);
}

f64 decibels(f64 velocity) { return 40 * std::log10(std::max(velocity, 1.0) / usual_velocity); }

/// How much louder some programs of the SoundFont are than the others.
f64 correction_db(u8 program) {
    struct Group {
        f64 db;
        std::string_view programs;
    };
    constexpr Group groups[] = {
        {-1.1, " 16 20 "},
        {-0.4, " 17 18 19 "},
        {-1.5, " 21 22 23 49 59 88 "},
        {-7.3, " 28 "},
        {-1.2, " 40 41 110 "},
        {-0.8, " 45 84 104 106 "},
        {-1.0, " 52 53 54 68 80 81 82 "},
        {-1.8, " 89 91 92 93 94 95 "},
        {0.5, " 90 "},
        {-4.1, " 105 "},
        {-2.9, " 109 "},
    };
    const std::string word = fmt::format(" {} ", program);
    for (const auto& [db, programs] : groups)
        if (programs.find(word) != std::string_view::npos) return db;
    return 0;
}

class Composer {
public:
    Composer(const BackingRequest& request, const SongScore& score, Plan plan)
        : request_(request), score_(score), plan_(std::move(plan)), backing_(plan_.set.backing) {
        used_.set(player_channel).set(percussion_channel);
        for (const NoteEvent& note : score.notes)
            is_players_.push_back(is_to_play(score, note, HandFilter::Both));
    }

    Result<Performance, std::string> compose() {
        if (score_.ppqn != backing_.ppqn)
            return fail(
                fmt::format("the score has {} ticks per beat, its backing {}", score_.ppqn, backing_.ppqn));
        if (backing_.sections.empty()) return fail<std::string>("the backing has no sections");
        lay_bars();
        lay_out_set();
        add_players_tracks();
        TRY(add_other_tracks());
        TRY(add_ideas());
        TRY(add_band());
        add_beats();

        performance_.duration_ms = std::max(score_.duration_ms, ms(bars_.back()));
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
    f64 ms(u64 tick) const { return score_.tempo_map.tick_to_ms(tick); }
    u64 bar_tick(u64 bar) const { return bars_[std::min(bar, bars_.size() - 1)]; }
    Span span_of(u64 start_bar, u64 end_bar) const {
        return {ms(bar_tick(start_bar)), ms(bar_tick(end_bar))};
    }

    void lay_bars() {
        const u32 count = backing_.sections.back().end_bar;
        bars_ = {plan_.upbeat};
        while (bars_.size() <= count && bars_.back() <= most_quarters * score_.ppqn)
            bars_.push_back(bar_end(backing_, bars_.back()));
    }

    /// What a set says in bars and ticks, in time.
    void lay_out_set() {
        const design::Variant& set = plan_.set;
        for (const design::EchoPair& echo :
             set.echoes.empty() && set.sections.empty() ? find_echoes() : set.echoes)
            performance_.echoes.push_back({span_of(echo.call_start_bar, echo.call_start_bar + echo.bars),
                                           span_of(echo.answer_start_bar, echo.answer_start_bar + echo.bars),
                                           players_notes(bar_tick(echo.answer_start_bar),
                                                         bar_tick(echo.answer_start_bar + echo.bars))});
        for (const design::FreeRegion& free : set.free_regions) {
            const auto [start_ms, end_ms] = span_of(free.start_bar, free.end_bar);
            performance_.free.push_back({start_ms, end_ms, free.allowed_pcs, free.goal});
        }
        for (const design::Cue& cue : set.cues)
            performance_.cues.push_back({ms(bar_tick(cue.bar)), cue.bar, cue.text, cue.speaker});
        for (const auto& [tick, duration] : set.stops)
            performance_.stops.push_back({ms(tick), ms(tick + duration)});
        for (const design::ConcertSection& section : set.sections) {
            const auto [start_ms, end_ms] = span_of(section.start_bar, section.end_bar);
            performance_.sections.push_back(
                {section.label, section.part, std::clamp<u8>(section.tension, 1, 10), start_ms, end_ms});
        }
        for (const DropOut& silence : backing_.drop_outs)
            performance_.drop_outs.push_back(span_of(silence.start_bar, silence.end_bar));
    }

    std::vector<u32> players_notes(u64 from, u64 until) const {
        std::vector<u32> ids;
        for (std::size_t i = 0; i < score_.notes.size(); ++i)
            if (const NoteEvent& note = score_.notes[i];
                is_players_[i] && note.start_tick >= from && note.start_tick < until)
                ids.push_back(note.id);
        return ids;
    }

    /// Bars that the learner plays exactly as they have just been played to them.
    std::vector<design::EchoPair> find_echoes() const {
        if (std::ranges::find(is_players_, false) == is_players_.end()) return {};
        using Bar = std::vector<std::pair<u64, u8>>; // offsets and keys
        std::vector<Bar> players(bars_.size()), others(bars_.size());
        for (std::size_t i = 0; i < score_.notes.size(); ++i) {
            const NoteEvent& note = score_.notes[i];
            const auto after = std::ranges::upper_bound(bars_, note.start_tick);
            if (after == bars_.begin()) continue;
            (is_players_[i] ? players : others)[after - bars_.begin() - 1].emplace_back(
                note.start_tick - *std::prev(after), note.pitch_midi);
        }
        for (auto* bars : {&players, &others})
            for (Bar& bar : *bars) std::ranges::sort(bar);
        std::vector<design::EchoPair> echoes;
        for (u32 bar = 0; bar + 2 < bars_.size(); ++bar)
            if (!others[bar].empty() && others[bar] == players[bar + 1]) {
                echoes.push_back({bar, bar + 1, 1});
                ++bar;
            }
        return echoes;
    }

    f64 level_db(u64 track, u8 program, bool players) const {
        f64 sum = 0, count = 0;
        for (std::size_t i = 0; i < score_.notes.size(); ++i)
            if (score_.notes[i].track_idx == track && is_players_[i] == players) {
                sum += score_.notes[i].velocity;
                ++count;
            }
        return (count > 0 ? decibels(sum / count) : 0) + correction_db(program);
    }

    u16 add_track(PerformanceTrack track) {
        performance_.tracks.push_back(std::move(track));
        return static_cast<u16>(performance_.tracks.size() - 1);
    }

    void add_note(const NoteEvent& note, u16 track, f64 delay_ms = 0) {
        performance_.notes.push_back({track, note.start_ms + delay_ms,
                                      std::max(note.duration_ms - delay_ms - gap_ms, shortest_ms),
                                      note.pitch_midi, std::max<u8>(note.velocity, 1), note.id});
    }

    /// A track for each hand: the one that is not practised is played for the learner.
    void add_players_tracks() {
        std::map<std::pair<u64, std::optional<Hand>>, u16> tracks;
        std::optional<f64> loudest;
        std::map<u64, const design::Strum*> strums;
        for (const design::Strum& strum : plan_.set.strums) strums[strum.tick] = &strum;
        for (std::size_t i = 0; i < score_.notes.size(); ++i) {
            const NoteEvent& note = score_.notes[i];
            if (!is_players_[i] || note.track_idx >= score_.tracks.size()) continue;
            const TrackInfo& info = score_.tracks[note.track_idx];
            const std::optional<Hand> hand = score_.instrument == InstrumentKind::Piano
                                                 ? std::optional(hand_of(score_, note))
                                                 : std::nullopt;
            auto track = tracks.find({note.track_idx, hand});
            if (track == tracks.end()) {
                const u8 program =
                    std::min<u8>(request_.tone ? *request_.tone : plan_.tone.value_or(info.program), 127);
                const u16 index =
                    add_track({TrackRole::Player, info.name, note.channel, program, player_gain, 64, hand});
                track = tracks.emplace(std::pair(note.track_idx, hand), index).first;
                used_.set(note.channel);
                loudest = std::max(loudest.value_or(-1000), level_db(note.track_idx, program, true));
            }
            const auto strum = strums.find(note.start_tick);
            add_note(note, track->second, strum == strums.end() ? 0 : strum_delay(*strum->second, note));
        }
        players_db_ = loudest.value_or(0);
    }

    static f64 strum_delay(const design::Strum& strum, const NoteEvent& note) {
        if (!note.string_num) return 0;
        const int string = *note.string_num;
        const int place =
            strum.direction == design::StrumDirection::Up ? std::min(string - 1, 5) : std::max(6 - string, 0);
        return std::max(place, 0) / 5.0 * strum.spread_ms;
    }

    Result<u8, std::string> take_channel(u8 wanted) {
        const auto channel = wanted < 16 && !used_.test(wanted) ? std::optional(wanted) : free_channel(used_);
        if (!channel) return fail<std::string>("the score uses every channel");
        used_.set(*channel);
        return *channel;
    }

    /// The parts that others play in the score.
    Result<void, std::string> add_other_tracks() {
        std::map<u64, u16> tracks;
        for (std::size_t i = 0; i < score_.notes.size(); ++i) {
            const NoteEvent& note = score_.notes[i];
            if (is_players_[i] || note.track_idx >= score_.tracks.size()) continue;
            auto track = tracks.find(note.track_idx);
            if (track == tracks.end()) {
                const TrackInfo& info = score_.tracks[note.track_idx];
                const bool is_drums = info.is_percussion || note.channel == percussion_channel;
                const bool is_tune = info.name == tune_track;
                const u8 program = std::min<u8>(info.program, 127);
                const f64 below_db = is_tune ? 7 : 1;
                const f64 gain_db = players_db_ - below_db - level_db(note.track_idx, program, false);
                const u8 gain =
                    static_cast<u8>(std::clamp(std::round(std::pow(10, gain_db / 40) * 100), 12.0, 127.0));
                const TrackRole role = is_tune                    ? TrackRole::Tune
                                       : info.name == rival_track ? TrackRole::Rival
                                                                  : TrackRole::Call;
                const u8 channel = is_drums ? percussion_channel : TRY(take_channel(note.channel));
                const u16 index =
                    add_track({role, info.name, channel, program, gain, is_tune ? tune_pan : others_pan, {}});
                track = tracks.emplace(note.track_idx, index).first;
            }
            add_note(note, track->second);
        }
        return {};
    }

    /// Suggestions for free bars, to be heard in demonstrations.
    Result<void, std::string> add_ideas() {
        std::optional<u16> track;
        for (const design::FreeRegion& free : plan_.set.free_regions)
            for (const design::IdeaNote& note : free.idea) {
                if (!track) {
                    const auto players =
                        std::ranges::find(performance_.tracks, TrackRole::Player, &PerformanceTrack::role);
                    const auto program =
                        players != performance_.tracks.end() ? players->program : request_.tone;
                    const u8 channel = TRY(take_channel(2));
                    track = add_track({TrackRole::Idea, "Idea", channel, program, player_gain, 64, {}});
                }
                const f64 start_ms = ms(note.tick);
                performance_.notes.push_back(
                    {*track,
                     start_ms,
                     std::max(ms(note.tick + note.duration_ticks) - start_ms - gap_ms, shortest_ms),
                     note.pitch_midi,
                     76,
                     {}});
            }
        return {};
    }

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
            constexpr band::SectionKind kinds[] = {band::SectionKind::Intro, band::SectionKind::A,
                                                   band::SectionKind::B, band::SectionKind::Ending};
            const std::optional<u8> density = section.density;
            band.sections.push_back({bar_tick(section.start_bar), kinds[static_cast<u8>(section.kind)],
                                     density ? std::optional(with_offset(*density)) : std::nullopt});
        }
        for (const DropOut& silence : backing_.drop_outs)
            band.drop_outs.push_back({bar_tick(silence.start_bar), bar_tick(silence.end_bar), false});
        for (std::size_t i = 0; i < score_.notes.size(); ++i)
            if (const NoteEvent& note = score_.notes[i]; is_players_[i])
                band.player_notes.push_back({note.start_tick, note.duration_ticks, note.pitch_midi});
        std::ranges::stable_sort(band.player_notes, {}, &band::PlayerNote::tick);
        if (plan_.tune) band.player_ranges = {*plan_.tune};
        Channels used = used_;
        while (const auto channel = free_channel(used)) {
            band.channels.push_back(*channel);
            used.set(*channel);
        }

        const bool is_bass = score_.instrument == InstrumentKind::Bass;
        band.pickup = plan_.upbeat;
        band.length = bars_.back();
        band.seed = request_.seed.value_or(backing_.seed);
        band.ppqn = backing_.ppqn;
        band.density = with_offset(backing_.density);
        band.anchor_downbeats = is_bass || (plan_.unit && *plan_.unit < firm_beat_units);
        band.no_melody = plan_.beginner || !performance_.echoes.empty();
        band.no_bass = is_bass;
        band.swing_percent = backing_.swing_ratio * 100;
        band.level_offset_db =
            static_cast<f32>(band_below_db - std::clamp(players_db_, -most_offset_db, 0.0) -
                             10 * std::log10(std::max(plan_.keys, 1.0)));
        band.parts = plan_.parts;
        band.count_in_bars = std::min<u8>(request_.count_in_bars.value_or(plan_.count_in_bars), 4);
        return band;
    }

    u8 with_offset(u8 density) const {
        return static_cast<u8>(std::clamp(density + request_.density_offset, 1, 5));
    }

    static Result<band::BandChord, std::string> band_chord(const PlanChord& chord) {
        constexpr ChordQuality qualities[] = {
            ChordQuality::Major,  ChordQuality::Minor,  ChordQuality::Diminished,     ChordQuality::Dominant7,
            ChordQuality::Major7, ChordQuality::Minor7, ChordQuality::HalfDiminished7};
        band::BandChord heard{
            chord.tick, static_cast<u8>(chord.root_pc % 12), qualities[static_cast<u8>(chord.quality)], {}};
        if (chord.bass_pc) heard.bass = *chord.bass_pc % 12;
        if (chord.symbol.empty()) return heard;
        const auto parsed = band::parse_chord_symbol_with_bass(chord.symbol);
        if (!parsed) return fail(fmt::format("unknown chord symbol '{}'", chord.symbol));
        heard = *parsed;
        heard.tick = chord.tick;
        return heard;
    }

    Result<void, std::string> add_band() {
        const band::BandRequest request = TRY(band_request());
        auto band = band::render_band(request);
        if (!band) return fail(band.error().text());
        const auto pad = band::render_pad(request);
        if (!pad) return fail(pad.error().text());
        zorv::add_band(performance_, *band, score_.tempo_map, bar_gains());
        performance_.seed = request.seed;
        performance_.warnings = std::move(band->warnings);
        performance_.wait = {pad->channel,          pad->program,          pad->volume,
                             f64{1} * pad->hold_ms, f64{1} * pad->fade_ms, {}};
        for (const band::PadChord& chord : pad->chords)
            performance_.wait.steps.push_back({ms(chord.start), ms(chord.end), chord.keys, chord.velocity});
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
        std::vector<f64> sums(bars_.size()), counts(bars_.size());
        f64 sum = 0, count = 0;
        for (std::size_t i = 0; i < score_.notes.size(); ++i) {
            if (!is_players_[i]) continue;
            const u64 bar =
                std::max<i64>(std::ranges::upper_bound(bars_, score_.notes[i].start_tick) - bars_.begin(),
                              1) -
                1;
            sums[bar] += score_.notes[i].velocity;
            ++counts[bar];
            sum += score_.notes[i].velocity;
            ++count;
        }
        const f64 usual_db = decibels(count > 0 ? sum / count : usual_velocity);
        std::vector<BarGain> gains;
        f64 gain = 1;
        for (std::size_t bar = 0; bar + 1 < bars_.size(); ++bar) {
            if (counts[bar] > 0)
                gain = std::pow(
                    10, std::clamp(decibels(sums[bar] / counts[bar]) - usual_db, -most_offset_db, 0.0) / 40);
            gains.push_back({bars_[bar], gain});
        }
        return gains;
    }

    void add_beats() {
        const auto add = [&](u64 tick, bool accent) {
            const f64 at_ms = ms(tick);
            if (std::ranges::none_of(performance_.drop_outs,
                                     [&](const Span& span) { return span.contains(at_ms); }))
                performance_.beats.push_back({at_ms, accent});
        };
        const u64 first_beat = beat_ticks(metre_at(backing_, plan_.upbeat), backing_.ppqn);
        for (u64 tick = plan_.upbeat % std::max<u64>(first_beat, 1); tick < plan_.upbeat; tick += first_beat)
            add(tick, false);
        for (std::size_t bar = 0; bar + 1 < bars_.size(); ++bar) {
            const u64 beat = std::max<u64>(beat_ticks(metre_at(backing_, bars_[bar]), backing_.ppqn), 1);
            for (u64 tick = bars_[bar]; tick < bars_[bar + 1]; tick += beat) add(tick, tick == bars_[bar]);
        }
    }

    const BackingRequest& request_;
    const SongScore& score_;
    const Plan plan_;
    const BackingSpec& backing_;
    std::vector<bool> is_players_; // for each note of the score
    std::vector<u64> bars_;        // where each begins, and where the last one ends
    Channels used_;
    f64 players_db_{};
    Performance performance_;
};

/// How much of the learner's time the band clashes with them, a semitone apart. Passing notes don't count.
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
            const int apart = std::abs(other->pitch - note.pitch) % 12;
            if (apart != 1 && apart != 11) continue;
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

Result<Performance, std::string> compose(const BackingRequest& request, bool plain) {
    return Composer(request, request.score, TRY(plan_of(request, plain))).compose();
}

} // namespace

bool lacks_accompaniment(const SongScore& score) {
    return !score.notes.empty() && std::ranges::all_of(score.notes, [&](const NoteEvent& note) {
        return is_to_play(score, note, HandFilter::Both);
    });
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
