#include "live/strings.hpp"

#include "base/numbers.hpp"
#include "core/note_names.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/audio/host.hpp"
#include "live/live_input.hpp"
#include "live/session_slot.hpp"
#include "live/state.hpp"

#include <algorithm>
#include <utility>

namespace zorv {

namespace {

constexpr f64 lookahead_ms = 170; // players are early, too

struct Practice {
    std::optional<InstrumentKind> instrument; // none while nobody practises
    std::vector<ChordTarget> targets;
    bool grades{}; // what is played now
};

Practice practice_of(LiveState& state) {
    return state.session.with([](const LiveSession* live) -> Practice {
        if (!live) return {};
        const bool listens = live->instrument != InstrumentKind::Piano && live->is_playing() &&
                             !live->free_play && !live->session.finished();
        if (!listens) return {live->instrument, {}, false};
        auto targets = live->session.upcoming_steps(lookahead_ms);
        const bool grades = !targets.empty() || live->session.is_free();
        return {live->instrument, std::move(targets), grades};
    });
}

u8 velocity_of(f64 level_db) { return round_to<u8>(std::clamp((level_db + 60) / 50, 0.2, 1.0) * 115); }
u8 softened(u8 velocity, f32 gain) {
    return std::clamp<u8>(round_to<u8>(static_cast<f32>(velocity) * gain), 1, 127);
}

} // namespace

bool Strings::hear(std::span<const f32, string_hop> samples, bool live) {
    const auto [practised, targets, grades] = practice_of(state_);
    follow_settings();
    follow_instrument(practised.value_or(settings_.instrument));
    analyser_->set_gate_db(gate_db);
    matcher_.set_gate_db(gate_db);
    const GuitarDetection& now = analyser_->analyse(samples);
    const auto events = matcher_.evaluate(now, targets);
    show(now);
    for (const MatcherEvent& event : events) play(event, now, live, grades);
    return !held_.empty();
}

void Strings::change(const std::function<void(StringSettings&)>& change) {
    std::lock_guard lock(mutex_);
    change(wanted_);
    is_changed_ = true;
}

void Strings::follow_settings() {
    bool begins_anew = false;
    {
        std::lock_guard lock(mutex_);
        if (std::exchange(is_changed_, false)) {
            begins_anew = wanted_.guitar != settings_.guitar || wanted_.bass_tuning != settings_.bass_tuning;
            settings_ = wanted_;
        }
    }
    if (begins_anew) {
        release_all(); // a new matcher does not know what sounds
        analyser_.emplace(settings_.guitar);
        matcher_ = StringMatcher(); // its times are the analyser's
    }
    matcher_.set_forgiveness(settings_.forgiveness);
}

void Strings::follow_instrument(InstrumentKind played) {
    const bool has_strings = played != InstrumentKind::Piano;
    matcher_.set_instrument(has_strings ? played : settings_.instrument, settings_.bass_tuning);
    if (has_strings == has_strings_) return;
    release_all();
    std::lock_guard lock(mutex_);
    has_strings_ = has_strings;
    send_monitor();
}

void Strings::show(const GuitarDetection& now) {
    constexpr std::size_t most_levels = 64;
    const auto pitch = matcher_.pitch();
    std::lock_guard lock(mutex_);
    levels_.push_back(static_cast<f32>(now.rms_db));
    if (levels_.size() > most_levels) levels_.erase(levels_.begin());
    tuner_.rms_db = static_cast<f32>(now.rms_db);
    tuner_.freq_hz = pitch ? std::optional(pitch->freq_hz) : std::nullopt;
    tuner_.midi_note = pitch ? std::optional(pitch->midi_note) : std::nullopt;
    tuner_.note_name = pitch ? std::optional(midi_note_name(pitch->midi_note)) : std::nullopt;
    tuner_.cents_offset = pitch ? pitch->cents_offset : 0;
    tuner_.confidence = pitch ? pitch->confidence : 0;
    tuner_.is_onset = now.is_onset;
    const auto& chord = now.experimental_chord;
    tuner_.experimental_chord = chord ? std::optional(std::string(chord->name)) : std::nullopt;
    tuner_.experimental_chord_confidence = chord ? chord->confidence : 0;
}

void Strings::play(const MatcherEvent& event, const GuitarDetection& now, bool live, bool graded) {
    using Kind = MatcherEvent::Kind;
    const f64 ago_ms = live ? now.time_ms - event.onset_ms : 0;
    if (event.kind == Kind::release) return release_all(ago_ms);
    {
        std::lock_guard lock(mutex_);
        if (event.kind == Kind::muted || event.kind == Kind::buzz) {
            tuner_.muted_pluck_seq += event.kind == Kind::muted;
            tuner_.last_pluck_quality = event.kind == Kind::muted ? "muted" : "buzz";
            return;
        }
        ++tuner_.pluck_seq;
        tuner_.last_note_midi = event.notes.front();
        tuner_.last_pluck_quality = "clean";
    }
    release_all(ago_ms);
    held_ = event.notes;
    if (!has_strings_) return;
    const u8 velocity = velocity_of(now.rms_db);
    const MonitorSettings heard = monitor();
    const bool echoes = heard.enabled && !state_.guitar_input.device(); // else the instrument itself is heard
    for (const u8 pitch : held_) {
        if (echoes)
            state_.audio.send(SynthCommand::note_on(player_channel, pitch, softened(velocity, heard.gain)));
        press(state_, {.pitch = pitch,
                       .velocity = velocity,
                       .cents = event.cents,
                       .ago_ms = ago_ms,
                       .audible = false,
                       .graded = graded});
    }
}

void Strings::release_all(f64 ago_ms) {
    for (const u8 pitch : std::exchange(held_, {}))
        if (has_strings_) release(state_, pitch, ago_ms);
}

void Strings::set_monitor(const MonitorSettings& settings) {
    std::lock_guard lock(mutex_);
    monitor_ = settings;
    send_monitor();
}

/// A microphone that hears the speakers would howl.
void Strings::send_monitor() {
    MonitorSettings audible = monitor_;
    audible.enabled = monitor_.enabled && has_strings_;
    state_.audio.set_monitor(audible);
}
MonitorSettings Strings::monitor() const {
    std::lock_guard lock(mutex_);
    return monitor_;
}

GuitarTuner Strings::tuner() const {
    std::lock_guard lock(mutex_);
    return tuner_;
}

std::vector<f32> Strings::recent_levels() const {
    std::lock_guard lock(mutex_);
    return levels_;
}

} // namespace zorv
