#include "perform/band_tracks.hpp"

#include <algorithm>
#include <array>
#include <cmath>

namespace zorv {

namespace {

constexpr f64 near_ms = 30;      // what is played so close to an edge belongs behind it
constexpr f64 same_idea_ms = 90; // a chord doubles a note of the idea
constexpr f64 shortest_ms = 5;
constexpr u8 usual_volume = 100, volume_controller = 7;
constexpr std::pair<f64, f64> fade_out[] = {{30, 0.6}, {60, 0.25}, {90, 0}};

struct IdeaNote {
    f64 start_ms{};
    u8 pitch_class{};
};

std::vector<IdeaNote> idea_notes(const Performance& performance) {
    std::vector<IdeaNote> ideas;
    for (const PerformanceNote& note : performance.notes)
        if (performance.tracks[note.track].role == TrackRole::Idea)
            ideas.push_back({note.start_ms, static_cast<u8>(note.pitch % 12)});
    return ideas;
}

/// The learner has free bars to themselves.
bool is_in_the_way(const PerformanceNote& note, TrackRole role, const Performance& performance,
                   const std::vector<IdeaNote>& ideas) {
    if (role != TrackRole::Line && role != TrackRole::Fill && role != TrackRole::Chords) return false;
    const auto contains = [&](const FreeWindow& window) {
        return note.start_ms + near_ms >= window.start_ms && note.start_ms + near_ms < window.end_ms;
    };
    if (std::ranges::none_of(performance.free, contains)) return false;
    return role != TrackRole::Chords || std::ranges::any_of(ideas, [&](const IdeaNote& idea) {
               return std::abs(idea.start_ms - note.start_ms) < same_idea_ms &&
                      idea.pitch_class == note.pitch % 12;
           });
}

/// False when nothing of the note is left outside the drop-outs.
bool keep_out(PerformanceNote& note, const std::vector<Span>& drop_outs) {
    for (const Span& silence : drop_outs) {
        if (silence.contains(note.start_ms)) {
            if (silence.end_ms - note.start_ms > near_ms) return false;
            note.duration_ms -= silence.end_ms - note.start_ms;
            note.start_ms = silence.end_ms;
        } else if (note.start_ms < silence.start_ms && note.end_ms() > silence.start_ms) {
            note.duration_ms = silence.start_ms - note.start_ms;
        }
    }
    return true;
}

/// The volumes of one channel along the piece.
class Volumes {
public:
    Volumes(const band::BandRender& band, u8 channel, const TempoMap& tempo,
            const std::vector<BarGain>& gains) {
        f64 volume = usual_volume;
        auto change = band.volume_changes.begin();
        for (const BarGain& bar : gains) {
            for (; change != band.volume_changes.end() && change->tick <= bar.tick; ++change)
                if (change->channel == channel) volume = change->volume;
            const u8 value = static_cast<u8>(std::clamp(std::round(volume * bar.gain), 0.0, 127.0));
            if (steps_.empty() || steps_.back().second != value)
                steps_.emplace_back(tempo.tick_to_ms(bar.tick), value);
        }
    }
    u8 at(f64 time_ms) const {
        const auto next = std::ranges::upper_bound(steps_, time_ms, {}, &std::pair<f64, u8>::first);
        return next != steps_.begin() ? std::prev(next)->second
               : steps_.empty()       ? usual_volume
                                      : steps_[0].second;
    }
    const std::vector<std::pair<f64, u8>>& steps() const { return steps_; }

private:
    std::vector<std::pair<f64, u8>> steps_;
};

void add_volumes(Performance& performance, u8 channel, const Volumes& volumes) {
    const auto& drop_outs = performance.drop_outs;
    const auto is_silent = [&](f64 time_ms) {
        return std::ranges::any_of(drop_outs, [&](const Span& span) { return span.contains(time_ms); });
    };
    const auto set = [&](f64 at_ms, f64 volume) {
        if (at_ms > 0)
            performance.controls.push_back(
                {at_ms, channel, volume_controller, static_cast<u8>(std::round(volume))});
    };
    for (const auto& [at_ms, volume] : volumes.steps())
        if (!is_silent(at_ms)) set(at_ms, volume);
    for (const Span& silence : drop_outs) {
        for (const auto& [after_ms, share] : fade_out)
            set(silence.start_ms + after_ms, share * volumes.at(silence.start_ms));
        if (!is_silent(silence.end_ms)) set(silence.end_ms, volumes.at(silence.end_ms));
    }
}

} // namespace

void add_band(Performance& performance, const band::BandRender& band, const TempoMap& tempo,
              const std::vector<BarGain>& gains) {
    const std::vector<IdeaNote> ideas = idea_notes(performance);
    const std::size_t first_track = performance.tracks.size();
    for (const band::BandChannel& channel : band.channels) {
        const Volumes volumes(band, channel.channel, tempo, gains);
        const auto role =
            static_cast<TrackRole>(static_cast<u8>(TrackRole::Drums) + static_cast<u8>(channel.family));
        performance.tracks.push_back(
            {role, channel.name, channel.channel, channel.program, volumes.at(0), channel.pan, {}});
        add_volumes(performance, channel.channel, volumes);
    }
    for (const band::BandEvent& event : band.events) {
        const f64 start_ms = tempo.tick_to_ms(event.tick);
        PerformanceNote note{static_cast<u16>(first_track + event.channel_index),
                             start_ms,
                             tempo.tick_to_ms(event.tick + event.duration) - start_ms,
                             event.key,
                             event.velocity,
                             {}};
        if (is_in_the_way(note, performance.tracks[note.track].role, performance, ideas) ||
            !keep_out(note, performance.drop_outs))
            continue;
        note.duration_ms = std::max(note.duration_ms, shortest_ms);
        performance.notes.push_back(note);
    }
}

} // namespace zorv
