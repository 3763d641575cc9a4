#include "live/ambient_player.hpp"

#include "base/numbers.hpp"

#include <algorithm>
#include <limits>

namespace zorv {

namespace {

constexpr u8 drum_channel = 9, lead_channel = 12, pad_channel = 13, bass_channel = 14;
constexpr u8 own_channels[] = {lead_channel, pad_channel, bass_channel};
constexpr u8 all_sound_off = 120; // a controller
constexpr u8 strings = 48, acoustic_bass = 32, finger_bass = 33;
constexpr std::size_t first_lively_pattern = 4;
constexpr f64 least_volume = 0.005;
constexpr f64 loudest_gain = 85; // below the player's own sound

} // namespace

const AmbientPattern* AmbientPlayer::wanted_pattern() const {
    if (!sound_.enabled || scene_ == AmbientScene::Silent || !(sound_.volume > least_volume)) return nullptr;
    const auto patterns = ambient_patterns();
    return &patterns[scene_ == AmbientScene::Title ? 0 : std::min<std::size_t>(phase_, patterns.size() - 1)];
}

f64 AmbientPlayer::tick(f64 now_ms, bool practising) {
    std::lock_guard lock(mutex_);
    const AmbientPattern* wanted = practising ? nullptr : wanted_pattern();
    if (wanted != pattern_) {
        stop();
        if (wanted) start(*wanted, now_ms);
    } else if (pattern_ && now_ms >= step_ends_ms_) {
        const bool lost = now_ms - step_ends_ms_ > 3 * step_ms(); // then the beat starts anew
        step_ = (step_ + 1) % AmbientPattern::steps;
        play_step(lost ? now_ms : step_ends_ms_);
    }
    return pattern_ ? step_ends_ms_ : std::numeric_limits<f64>::infinity();
}

void AmbientPlayer::start(const AmbientPattern& pattern, f64 now_ms) {
    pattern_ = &pattern;
    step_ = 0;
    send_voices();
    play_step(now_ms);
}

void AmbientPlayer::stop() {
    for (const auto& [channel, key] : sounding_) audio_.send(SynthCommand::note_off(channel, key));
    sounding_.clear();
    const bool played = std::exchange(pattern_, nullptr);
    for (const u8 channel : own_channels) {
        // Its last notes would fade twenty times as loud, at the volume of those who borrow the channel.
        if (played) audio_.send(SynthCommand::control_change(channel, all_sound_off, 0));
        audio_.send(SynthCommand::set_channel_gain(channel, sound_.idle_gain));
    }
}

f64 AmbientPlayer::step_ms() const {
    const f64 beat_ms = 2 * 60'000 / pattern_->steps_per_minute;
    return beat_ms * (step_ % 2 == 0 ? pattern_->swing : 1 - pattern_->swing);
}

void AmbientPlayer::send_voices() {
    const bool piano = sound_.instrument == InstrumentKind::Piano;
    const bool lively = pattern_ >= &ambient_patterns()[first_lively_pattern];
    const u8 gain = round_to<u8>(clamp_finite(sound_.volume, 0.0, 1.0, 0.0) * loudest_gain);
    for (const auto& [channel, program] :
         {std::pair{lead_channel, piano ? sound_.piano_program : sound_.guitar_program},
          {pad_channel, strings},
          {bass_channel, lively && !piano ? finger_bass : acoustic_bass}}) {
        audio_.send(SynthCommand::program_change(channel, program));
        audio_.send(SynthCommand::set_channel_gain(channel, gain));
    }
}

void AmbientPlayer::play_step(f64 begin_ms) {
    step_ends_ms_ = begin_ms + step_ms();
    play_voice(lead_channel, pattern_->lead);
    play_voice(bass_channel, pattern_->bass);
    for (const AmbientChord& chord : pattern_->pad) {
        if (chord.step != step_) continue;
        release(pad_channel);
        for (const u8 key : chord.keys) note_on(pad_channel, key, chord.velocity);
    }
    for (const AmbientNote& hit : pattern_->drums) {
        if (hit.step != step_) continue;
        release(drum_channel);
        // Their channel has the metronome's volume, so the music's own goes into the stroke.
        note_on(drum_channel, hit.key,
                round_to<u8>(std::clamp(hit.velocity * sound_.volume * 1.15, 4.0, 68.0)));
    }
}

void AmbientPlayer::play_voice(u8 channel, const std::vector<AmbientNote>& notes) {
    for (const AmbientNote& note : notes) {
        if (note.step != step_) continue;
        release(channel);
        if (note.key) note_on(channel, note.key, note.velocity);
    }
}

void AmbientPlayer::note_on(u8 channel, u8 key, u8 velocity) {
    audio_.send(SynthCommand::note_on(channel, key, velocity));
    sounding_.emplace_back(channel, key);
}

void AmbientPlayer::release(u8 channel) {
    std::erase_if(sounding_, [&](const auto& note) {
        if (note.first != channel) return false;
        audio_.send(SynthCommand::note_off(channel, note.second));
        return true;
    });
}

void AmbientPlayer::set_sound(const AmbientSound& sound) {
    std::lock_guard lock(mutex_);
    sound_ = sound;
    follow_wishes();
}

AmbientState AmbientPlayer::set_scene(const AmbientWish& wish) {
    std::lock_guard lock(mutex_);
    scene_ = wish.scene.value_or(scene_);
    if (wish.active == false) scene_ = AmbientScene::Silent;
    if (wish.active == true && !wish.scene && scene_ == AmbientScene::Silent) scene_ = AmbientScene::Title;
    sound_.instrument = wish.instrument.value_or(sound_.instrument);
    phase_ = wish.phase_order.value_or(phase_);
    follow_wishes();
    return {sound_.enabled, sound_.instrument, pattern_ != nullptr, true, phase_, scene_};
}

void AmbientPlayer::follow_wishes() {
    if (pattern_ && wanted_pattern())
        send_voices();
    else
        stop();
}

} // namespace zorv
