/*
 * Sounds six plucked strings as delay loops: a wave circulates in a ring buffer, and on each turn
 * filters dull it, shift its high partials and scale it down. strike() tunes a string's two loops,
 * sets how they fade and prepares a push, which sound() then feeds in sample by sample from the
 * string's own state. The result passes either a pickup or a row of body resonances and is added
 * to the caller's samples. Tuning has to come before fading, because the loss per turn is worked
 * out from the frequency.
 */
#include "base/biquad.hpp"
#include "core/note_names.hpp"
#include "guitar/detection.hpp"
#include "instrument.hpp"

#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <utility>

namespace zorv::earcheck {

namespace {

constexpr f64 pi = std::numbers::pi;

/// By how many samples a filter of first order holds a frequency back.
f64 delay_of(f64 b0, f64 b1, f64 a1, f64 radians) {
    const std::complex<f64> back = std::polar(1.0, -radians);
    // The phase shift at this one frequency, divided by the frequency, gives samples. The
    // coefficients are those of (b0 + b1/z) / (1 + a1/z).
    return -std::arg((b0 + b1 * back) / (1.0 + a1 * back)) / radians;
}

/// A wave that runs along a string and back. Each turn it loses a little, more of what is high, and what is
/// high runs faster, for strings are stiff.
class Wave {
public:
    void tune(f64 hz, f64 stiffness) {
        stiffness_ = -stiffness;
        const f64 radians = 2 * pi * hz / string_rate;
        // One turn has to last string_rate / hz samples, so what the filters hold back comes off
        // the length in the buffer. The 0.6 is kept for fraction_, whose share then lies from 0.6
        // up to 1.6 and its coefficient between 0.25 and -0.23: a rest of 97.3 gives 97 whole
        // samples and 0.9 for the filter.
        const f64 rest = string_rate / hz - delay_of(1 - dull_, dull_, 0, radians) -
                         2 * delay_of(stiffness_, 1, stiffness_, radians) - 0.6;
        length_ = static_cast<std::size_t>(rest);
        const f64 part = rest - std::floor(rest) + 0.6;
        tuning_ = (1 - part) / (1 + part);
        hz_ = hz;
    }
    void fade(f64 seconds, f64 dull) {
        dull_ = dull;
        // After hz * seconds turns the wave is down to a thousandth, or by 60 dB: 100 Hz and 2 s
        // make 200 turns that keep 0.966 each.
        kept_ = std::pow(10, -3 / (hz_ * seconds));
    }
    f64 next(f64 push) {
        f64 x = past(length_);
        x = kept_ * ((1 - dull_) * x + dull_ * std::exchange(last_, x));
        for (Delay& delay : stiff_) x = delay(x, stiffness_);
        x = fraction_(x, tuning_) + push;
        wave_[at_++ % wave_.size()] = x;
        return x;
    }
    // at_ is the place of the next write, so after next() the newest sample is past(1).
    f64 past(std::size_t samples) const { return wave_[(at_ - samples) % wave_.size()]; }
    std::size_t length() const { return length_; }

private:
    struct Delay {
        f64 in = 0, out = 0;
        // An all-pass of first order: it leaves the strength of each partial alone and changes
        // only its timing.
        f64 operator()(f64 x, f64 a) { return out = a * x + std::exchange(in, x) - a * out; }
    };
    std::array<f64, 2048> wave_{};
    std::size_t at_ = 2048, length_ = 100;
    f64 hz_ = 100, kept_ = 0, dull_ = 0.1, stiffness_ = 0, tuning_ = 0, last_ = 0;
    std::array<Delay, 2> stiff_;
    Delay fraction_;
};

class Strings : public Instrument {
public:
    Strings(const WaveStrings& kind, InstrumentKind instrument, u64 seed)
        : kind_(kind), bass_(instrument == InstrumentKind::Bass), random_(seed) {
        for (String& string : strings_) string.detuned = between(-7, 7);
        if (kind.has_body)
            for (const f64 hz : {104.0, 211.0, 395.0, 680.0})
                body_.push_back(Biquad::band_pass(hz * between(0.93, 1.07), between(4, 12), string_rate));
    }

    void strike(std::size_t at, u8 pitch, Touch touch, f64 force) override {
        String& string = strings_[at];
        const f64 hz = midi_to_frequency(pitch + string.detuned / 100);
        // It swings in two directions, between which the neck is not equally stiff.
        f64 apart = 0;
        // The second loop runs 0.1 to 0.4 Hz higher, so the two beat slowly: at 0.25 Hz once in
        // four seconds.
        for (Wave& wave : string.waves) {
            wave.tune(hz + apart, 0.35 + 0.1 * static_cast<f64>(bass_));
            apart += between(0.1, 0.4);
        }
        // A note of 80 Hz gets the full time, one of 320 Hz 0.57 of it.
        const f64 open_seconds = kind_.seconds * std::pow(80 / hz, 0.4);
        switch (touch) {
        case Touch::pluck: string.fade(open_seconds, 0.12); break;
        case Touch::slur: string.fade(0.8 * open_seconds, 0.14), force *= 0.3; break;
        case Touch::palm_mute: string.fade(between(0.25, 0.5), 0.35); break;
        case Touch::scratch: string.fade(between(0.02, 0.04), 0.4); break;
        }
        const f64 bright_hz = kind_.bright_hz * between(0.7, 1.2) * (bass_ ? 0.4 : 1);
        string.turn = 2 * pi * hz / string_rate;
        string.push_ms = 1000 / bright_hz;
        string.pushed_ms = 0;
        string.force = force * (touch == Touch::scratch ? 0.5 : 1) * 100 / hz;
        // At 0 the push would be subtracted from itself in next() and the string would stay
        // silent.
        string.picked_at = std::max<std::size_t>(
            static_cast<std::size_t>(between(0.1, 0.3) * static_cast<f64>(string.waves[0].length())), 1);
        string.rustle = force * (touch == Touch::scratch ? 0.12 : between(0.01, 0.04));
    }

    void damp(std::size_t at) override {
        strings_[at].fade(between(0.03, 0.07), 0.3);
        strings_[at].rustle += between(0.001, 0.006);
    }

    void sound(std::span<f32> samples) override {
        // The pickup's subtraction in next() gives the fundamental a gain of about 2 * sin(pi *
        // pickup). The division evens that out, so pickup must lie between 0 and 1.
        const f64 level = kind_.has_body ? 0.35 : 0.28 / std::sin(pi * kind_.pickup);
        for (f32& sample : samples) {
            f64 sum = 0;
            for (String& string : strings_) sum += next(string);
            f64 heard = sum;
            for (Biquad& resonance : body_) heard += 1.5 * resonance(sum);
            sample += static_cast<f32>(level * heard);
        }
    }

private:
    struct String {
        std::array<Wave, 2> waves;
        f64 detuned = 0;
        f64 push_ms = 1, pushed_ms = 1e9, force = 0; // of the pick
        std::size_t picked_at = 1;
        std::array<f64, 2048> pushes{}; // they start in both directions, and one returns upside down
        std::size_t at = 2048;
        f64 turn = 0, pushed = 0; // a string gives way: the higher a partial, the less it is moved
        f64 rustle = 0, rustled = 0;

        void fade(f64 seconds, f64 dull) {
            for (Wave& wave : waves) wave.fade(seconds, dull);
        }
    };

    f64 between(f64 low, f64 high) { return std::uniform_real_distribution(low, high)(random_); }

    f64 next(String& string) {
        f64 push = 0;
        if (string.pushed_ms < string.push_ms) {
            push = string.force * std::pow(std::sin(pi * string.pushed_ms / string.push_ms), 2);
            string.pushed_ms += 1000 / string_rate;
        }
        // From 0.04 the noise takes some 1760 samples to sink below this limit.
        if (string.rustle > 1e-6) {
            string.rustled += 0.4 * (string.rustle * between(-1, 1) - string.rustled);
            push += string.rustled;
            string.rustle *= 0.994;
        }
        string.pushes[string.at % string.pushes.size()] = push;
        push -= string.pushes[(string.at++ - string.picked_at) % string.pushes.size()];
        string.pushed += string.turn * (1.5 * push - string.pushed);
        const f64 moved = string.waves[0].next(string.pushed) + 0.3 * string.waves[1].next(string.pushed);
        if (kind_.has_body) return moved;
        const auto pickup =
            static_cast<std::size_t>(kind_.pickup * static_cast<f64>(string.waves[0].length()));
        // The loops have already stepped on, so the + 1 makes the distance to the current sample
        // exactly `pickup`.
        return moved - string.waves[0].past(pickup + 1) - 0.3 * string.waves[1].past(pickup + 1);
    }

    const WaveStrings kind_;
    const bool bass_;
    std::mt19937_64 random_;
    std::array<String, 6> strings_;
    std::vector<Biquad> body_;
};

} // namespace

std::unique_ptr<Instrument> make_wave_strings(const WaveStrings& strings, InstrumentKind kind, u64 seed) {
    return std::make_unique<Strings>(strings, kind, seed);
}

} // namespace zorv::earcheck
