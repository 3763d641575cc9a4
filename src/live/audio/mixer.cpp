/*
 * Feeds the audio thread through one queue that carries both commands and pointers to the sources
 * to play, so that a new synthesiser takes over at a definite place among the commands. `start`
 * and `stop` frame the life of a stream; in between, `render` takes from the queue and `tidy`
 * frees the sources it has left behind.
 */
#include "live/audio/mixer.hpp"

#include <algorithm>

namespace zorv {

namespace {

/// More would overrun the synthesiser between two blocks of sound. The rest waits for the next buffer.
constexpr int most_orders = 512;

} // namespace

void Mixer::send(const SynthCommand& command) {
    std::lock_guard lock(mutex_);
    channels_.follow(command);
    if (is_playing_) push({command});
}

void Mixer::set_synth(std::shared_ptr<SoundFontSynth> synth) {
    std::lock_guard lock(mutex_);
    replace([&](Sources& sources) { sources.synth = std::move(synth); });
    if (is_playing_) push_channel_state();
}

void Mixer::set_guitar(std::shared_ptr<SampleQueue> samples, u32 sample_rate) {
    std::lock_guard lock(mutex_);
    replace([&](Sources& sources) {
        sources.guitar = std::move(samples);
        sources.guitar_rate = sample_rate;
    });
}

// The audio thread may be reading the current sources, so a changed copy follows them and they
// stay untouched.
void Mixer::replace(const std::function<void(Sources&)>& change) {
    auto next = std::make_unique<Sources>(sources_.empty() ? Sources{} : *sources_.back());
    change(*next);
    if (is_playing_)
        push({{}, next.get()});
    else
        sources_.clear();
    sources_.push_back(std::move(next));
}

void Mixer::start() {
    std::lock_guard lock(mutex_);
    is_playing_ = true;
    // The sources go first, since `render` needs a synthesiser for the commands behind them.
    push({{}, sources_.back().get()});
    push({SynthCommand::reset()});
    push_channel_state();
}

void Mixer::stop() {
    std::lock_guard lock(mutex_);
    is_playing_ = false;
    jammed_ = false;
    // Allowed only because the stream has ended: the queue must not be reset while another thread
    // reads it.
    orders_.reset();
    playing_ = nullptr;
    sources_.erase(sources_.begin(), sources_.end() - 1);
}

void Mixer::tidy() {
    const auto playing = std::ranges::find(sources_, playing_.load(), &std::unique_ptr<const Sources>::get);
    // With A, B and C listed and B playing, A is freed and C may still wait in the queue. Null
    // matches none, and nothing is freed.
    if (playing != sources_.end()) sources_.erase(sources_.begin(), playing);
}

void Mixer::push(const Order& order) {
    if (!orders_.push(order)) jammed_ = true;
}

void Mixer::push_channel_state() {
    for (const auto& command : channels_.commands()) push({command});
}

void Mixer::render(f32* stereo, int frames) {
    const Sources* sources = playing_;
    Order order;
    // The count is tested before the pop, so the order after the 512th stays queued.
    for (int i = 0; i < most_orders && orders_.pop(order); ++i) {
        if (order.sources)
            sources = order.sources;
        else
            sources->synth->handle(order.command);
    }
    playing_ = sources;
    if (!sources) return (void)std::fill_n(stereo, 2 * frames, 0.0f);

    sources->synth->render(stereo, frames);
    if (sources->guitar) monitor.mix(*sources->guitar, sources->guitar_rate, stereo, frames, sample_rate_);
    for (int i = 0; i < 2 * frames; ++i) stereo[i] = std::clamp(stereo[i], -1.0f, 1.0f);
}

} // namespace zorv
