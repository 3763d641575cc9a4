#include "perform/score_tracks.hpp"

#include "curriculum/track_roles.hpp"
#include "engine/note_result.hpp"

#include <cmath>
#include <fmt/format.h>
#include <map>

namespace zorv {

namespace {

constexpr f64 gap_ms = 8, shortest_ms = 20; // between notes of one key, and of a note
constexpr u8 tune_pan = 76, others_pan = 52, player_gain = 100;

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

class ScoreReader {
public:
    ScoreReader(Performance& performance, const PlannedScore& planned, const design::Variant& set,
                std::optional<u8> tone)
        : performance_(performance), planned_(planned), set_(set), tone_(tone) {
        result_.used.set(player_channel).set(percussion_channel);
    }

    Result<ScoreTracks, std::string> read() {
        add_players_tracks();
        TRY(add_other_tracks());
        TRY(add_ideas());
        return result_;
    }

private:
    std::vector<bool> notes_of(u64 track, bool players) const {
        std::vector<bool> chosen;
        for (std::size_t i = 0; i < planned_.score.notes.size(); ++i)
            chosen.push_back(planned_.score.notes[i].track_idx == track && planned_.is_players[i] == players);
        return chosen;
    }

    f64 level_db(const std::vector<bool>& chosen, u8 program) const {
        f64 sum = 0, count = 0;
        for (std::size_t i = 0; i < chosen.size(); ++i)
            if (chosen[i]) {
                sum += planned_.score.notes[i].velocity;
                ++count;
            }
        return (count > 0 ? decibels(sum / count) : 0) + correction_db(program);
    }

    f64 fullness_db(const std::vector<bool>& chosen) const {
        return 10 * std::log10(std::max(keys_at_once(planned_.score, chosen), 1.0));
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
        for (const design::Strum& strum : set_.strums) strums[strum.tick] = &strum;
        for (std::size_t i = 0; i < planned_.score.notes.size(); ++i) {
            const NoteEvent& note = planned_.score.notes[i];
            if (!planned_.is_players[i] || note.track_idx >= planned_.score.tracks.size()) continue;
            const TrackInfo& info = planned_.score.tracks[note.track_idx];
            const std::optional<Hand> hand = planned_.score.instrument == InstrumentKind::Piano
                                                 ? std::optional(hand_of(planned_.score, note))
                                                 : std::nullopt;
            auto track = tracks.find({note.track_idx, hand});
            if (track == tracks.end()) {
                const u8 program = std::min<u8>(tone_.value_or(info.program), 127);
                const u16 index =
                    add_track({TrackRole::Player, info.name, note.channel, program, player_gain, 64, hand});
                track = tracks.emplace(std::pair(note.track_idx, hand), index).first;
                result_.used.set(note.channel);
                loudest =
                    std::max(loudest.value_or(-1000), level_db(notes_of(note.track_idx, true), program));
            }
            const auto strum = strums.find(note.start_tick);
            add_note(note, track->second, strum == strums.end() ? 0 : strum_delay(*strum->second, note));
        }
        result_.players_db = loudest.value_or(0);
        result_.players_fullness_db = fullness_db(planned_.is_players);
    }

    static f64 strum_delay(const design::Strum& strum, const NoteEvent& note) {
        if (!note.string_num) return 0;
        const int string = *note.string_num;
        const int place =
            strum.direction == design::StrumDirection::Up ? std::min(string - 1, 5) : std::max(6 - string, 0);
        return std::max(place, 0) / 5.0 * strum.spread_ms;
    }

    Result<u8, std::string> take_channel(u8 wanted) {
        const auto channel =
            wanted < 16 && !result_.used.test(wanted) ? std::optional(wanted) : free_channel(result_.used);
        if (!channel) return fail<std::string>("the score uses every channel");
        result_.used.set(*channel);
        return *channel;
    }

    /// The parts that others play in the score.
    Result<void, std::string> add_other_tracks() {
        std::map<u64, u16> tracks;
        for (std::size_t i = 0; i < planned_.score.notes.size(); ++i) {
            const NoteEvent& note = planned_.score.notes[i];
            if (planned_.is_players[i] || note.track_idx >= planned_.score.tracks.size()) continue;
            auto track = tracks.find(note.track_idx);
            if (track == tracks.end()) {
                const TrackInfo& info = planned_.score.tracks[note.track_idx];
                const bool is_drums = info.is_percussion || note.channel == percussion_channel;
                const bool is_tune = info.name == tune_track;
                const u8 program = std::min<u8>(info.program, 127);
                const f64 below_db = is_tune ? 7 : 1;
                const auto own = notes_of(note.track_idx, false);
                const f64 gain_db = result_.players_db + result_.players_fullness_db - below_db -
                                    level_db(own, program) - fullness_db(own);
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
        for (const design::FreeRegion& free : set_.free_regions)
            for (const design::IdeaNote& note : free.idea) {
                if (!track) {
                    const auto players =
                        std::ranges::find(performance_.tracks, TrackRole::Player, &PerformanceTrack::role);
                    const auto program = players != performance_.tracks.end() ? players->program : tone_;
                    const u8 channel = TRY(take_channel(2));
                    track = add_track({TrackRole::Idea, "Idea", channel, program, player_gain, 64, {}});
                }
                const f64 start_ms = planned_.ms(note.tick);
                performance_.notes.push_back(
                    {*track,
                     start_ms,
                     std::max(planned_.ms(note.tick + note.duration_ticks) - start_ms - gap_ms, shortest_ms),
                     note.pitch_midi,
                     76,
                     {}});
            }
        return {};
    }

    Performance& performance_;
    const PlannedScore& planned_;
    const design::Variant& set_;
    const std::optional<u8> tone_;
    ScoreTracks result_;
};

} // namespace

Result<ScoreTracks, std::string> add_score_tracks(Performance& performance, const PlannedScore& planned,
                                                  const design::Variant& set, std::optional<u8> tone) {
    return ScoreReader(performance, planned, set, tone).read();
}

} // namespace zorv
