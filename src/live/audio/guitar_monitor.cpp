#include "live/audio/guitar_monitor.hpp"

#include "base/numbers.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

void drop(SampleQueue& input, std::size_t count) {
    while (count-- > 0) input.consume_one([](f32) {});
}

/// Of a low-pass filter whose limit is given as its angular frequency.
f32 smoothing(f32 limit, u32 rate) { return std::clamp(limit / static_cast<f32>(rate), 0.05f, 0.9f); }

} // namespace

void GuitarMonitor::set(const MonitorSettings& settings) {
    enabled_ = settings.enabled;
    gain_ = clamp_finite(settings.gain, 0.0f, 2.0f, 0.85f);
    gate_db_ = clamp_finite(settings.gate_db, -65.0f, -18.0f, -50.0f);
    program_ = settings.program;
}

void GuitarMonitor::mix(SampleQueue& input, u32 input_rate, f32* stereo, int frames, u32 output_rate) {
    const f32 gain = gain_;
    const std::size_t waiting = input.read_available();
    if (!enabled_ || gain <= 0.001f) return drop(input, waiting);

    const f32 step = std::clamp(static_cast<f32>(input_rate) / static_cast<f32>(output_rate), 0.25f, 4.0f);
    // A recording that lags by more than 27 ms is cut to 16 ms, else the player hears himself late from then
    // on. Of these, 11 ms are played at once, and the next samples may come 5 ms late.
    const auto buffer = static_cast<std::size_t>(step * static_cast<f32>(frames));
    if (waiting > buffer * 5 / 2) drop(input, waiting - buffer * 3 / 2);

    const f32 threshold = std::pow(10.0f, std::clamp(gate_db_ - 8, -68.0f, -24.0f) / 20);
    const int program = program_;
    for (int i = 0; i < frames; ++i) {
        const f32 sample = amplify(gate(next_sample(input, step), threshold), program, output_rate) * gain;
        stereo[2 * i] += sample;
        stereo[2 * i + 1] += sample;
    }
}

/// At the output's rate, without the constant part that cheap interfaces add.
f32 GuitarMonitor::next_sample(SampleQueue& input, f32 step) {
    for (phase_ += step; phase_ >= 1; phase_ -= 1) {
        previous_ = current_;
        if (!input.pop(current_)) current_ *= 0.985f; // fades out instead of clicking
    }
    const f32 sample = previous_ + (current_ - previous_) * phase_;
    dc_out_ = 0.995f * dc_out_ + sample - dc_in_;
    dc_in_ = sample;
    return dc_out_;
}

f32 GuitarMonitor::gate(f32 sample, f32 threshold) {
    const f32 level = std::abs(sample);
    envelope_ += (level - envelope_) * (level > envelope_ ? 0.15f : 0.00018f);
    const f32 openness = envelope_ / threshold;
    return openness < 1 ? sample * openness * openness : sample;
}

f32 GuitarMonitor::amplify(f32 sample, int program, u32 output_rate) {
    const auto low_pass = [&](f32& state, f32 value, f32 limit) {
        return state += (value - state) * smoothing(limit, output_rate);
    };
    switch (program) {
    case 30: // distorted
    case 31: {
        high_pass_out_ = (high_pass_out_ + sample - high_pass_in_) * 0.985f;
        high_pass_in_ = sample;
        const f32 driven = 0.45f * std::tanh(12 * high_pass_out_);
        return low_pass(low_pass_2_, low_pass(low_pass_1_, driven, 22619.466796875f), 22619.466796875f);
    }
    case 29: { // overdriven
        const f32 driven = 0.52f * std::tanh(6.5f * sample);
        return low_pass(low_pass_2_, low_pass(low_pass_1_, driven, 24504.423828125f), 24504.423828125f);
    }
    case 26: // jazz, clean, muted
    case 27:
    case 28: return low_pass(low_pass_1_, 0.65f * std::tanh(3 * sample), 30159.291015625f);
    default: return 0.72f * std::tanh(2.2f * sample);
    }
}

} // namespace zorv
