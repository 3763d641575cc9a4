/*
 * Turns a list of timed strokes into mono samples at 48 kHz, drawing its random details from one
 * seeded generator. play() sorts the strokes, works out the touches that precede them and walks
 * sample by sample: it applies what has come due, then asks next() for the sum of strings, thump,
 * body, hum and noise. Strokes and touches only change state, and next() makes the sound from it.
 * That state and the generator outlast a call, so a second play() starts with whatever still
 * rings.
 */
#pragma once
// A guitar or bass to test with. Each string is a set of stiff partials that a pluck sets going where the
// pick meets it, and that a pickup hears where it stands. It knows how hands play: they touch a string before
// they pluck it, let neighbours ring, strum, hammer on, damp with the palm and miss.

#include "core/instrument.hpp"
#include "core/note_names.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <vector>

namespace zorv::test {

enum class Touch { pluck, slur, palm_mute, dead, stop };

struct Stroke {
    f64 at_ms;
    // Indexes strings_ unchecked, so it must be below 6, for a bass too.
    std::size_t string; // from the lowest
    u8 pitch;
    Touch touch = Touch::pluck;
    f64 force = 1;
};

struct StringSound {
    InstrumentKind instrument = InstrumentKind::Guitar;
    bool acoustic = false; // heard through a body, else through a pickup
    u32 seed = 1;
    f64 hum_db = -68, noise_db = -75;
    f64 level = 0.12;
    f64 thin_below_hz = 0; // what is lower hardly reaches the pickup
    f64 thump_hz = 0;      // of a large body, louder than the string's lowest partial
};

class StringModel {
public:
    static constexpr f64 rate = 48000;

    explicit StringModel(const StringSound& sound) : sound_(sound), random_(sound.seed) {
        const bool bass = sound.instrument == InstrumentKind::Bass;
        pickup_ = between(0.08, 0.25);
        for (std::size_t i = 0; i < 6; ++i) {
            strings_[i].detune = between(-6, 6);
            strings_[i].stiffness = bass ? between(6e-5, 2e-4) : between(2e-5, 1e-4) * (i < 3 ? 1.0 : 0.6);
        }
        for (auto& resonance : body_)
            resonance = {between(90, 700), between(0.004, 0.02), between(0.1, 0.5), {}};
    }

    std::vector<f32> play(std::vector<Stroke> strokes, f64 length_ms) {
        std::ranges::stable_sort(strokes, {}, &Stroke::at_ms);
        std::vector<f32> samples(static_cast<std::size_t>(length_ms * rate / 1000));
        // The pick or finger rests on a string for a moment before it lets go.
        std::vector<std::pair<f64, std::size_t>> touches;
        // A touch falls at least 1 ms before its stroke; one that falls before time zero is due at
        // the first sample. Slurs get none, as the string must still ring for strike() to take
        // over its energy.
        for (const Stroke& stroke : strokes)
            if (stroke.touch != Touch::slur && stroke.touch != Touch::stop)
                touches.emplace_back(stroke.at_ms -
                                         (is_strummed(strokes, stroke) ? between(1, 4) : between(4, 25)),
                                     stroke.string);
        std::ranges::sort(touches);
        auto stroke = strokes.begin();
        auto touch = touches.begin();
        for (std::size_t n = 0; n < samples.size(); ++n) {
            const f64 now_ms = static_cast<f64>(n) * 1000 / rate;
            // Touches go first: at time zero both may be due at once, and rest_on() after strike()
            // would leave the new note damped.
            for (; touch != touches.end() && touch->first <= now_ms; ++touch) rest_on(touch->second);
            for (; stroke != strokes.end() && stroke->at_ms <= now_ms; ++stroke) strike(*stroke);
            samples[n] = static_cast<f32>(next(n) * sound_.level);
        }
        return samples;
    }

private:
    struct Partial {
        // Each sample multiplies state by a turn, whose angle sets the pitch and whose length,
        // just below 1, the fading. damped_turn has the same angle, so a hand shortens a note
        // without bending it.
        std::complex<f64> state, turn, damped_turn;
        f64 heard; // by the pickup
    };
    struct String {
        std::vector<Partial> partials;
        f64 detune, stiffness;
        f64 noise = 0, noise_kept = 0; // of pick or finger
        bool damped = false;
    };
    struct Resonance {
        f64 hz, seconds, gain;
        std::complex<f64> state;
    };

    f64 between(f64 low, f64 high) { return std::uniform_real_distribution(low, high)(random_); }
    f64 noise() { return std::uniform_real_distribution(-1.0, 1.0)(random_); }

    // Plucks at 100 and 115 ms on two strings count as a strum, so the pick rests 1 to 4 ms
    // instead of 4 to 25; at 20 ms apart they no longer do.
    static bool is_strummed(const std::vector<Stroke>& strokes, const Stroke& stroke) {
        return std::ranges::any_of(strokes, [&](const Stroke& other) {
            return other.string != stroke.string && other.touch == Touch::pluck &&
                   std::abs(other.at_ms - stroke.at_ms) < 20;
        });
    }

    void rest_on(std::size_t string) {
        strings_[string].damped = true;
        strings_[string].noise = std::max(strings_[string].noise, between(0.01, 0.05));
        strings_[string].noise_kept = std::exp(-1 / (0.0015 * rate));
    }

    void strike(const Stroke& stroke) {
        String& string = strings_[stroke.string];
        string.damped = false;
        if (stroke.touch == Touch::stop) {
            // The partials are kept and fade to 1/e in 6 ms, where clearing them would cut the
            // sound off with a click.
            string.damped = true;
            return;
        }
        const bool bass = sound_.instrument == InstrumentKind::Bass;
        const bool slur = stroke.touch == Touch::slur, mute = stroke.touch == Touch::palm_mute,
                   dead = stroke.touch == Touch::dead;
        const f64 hz = midi_to_frequency(stroke.pitch + string.detune / 100);
        const f64 place = slur ? 0.5 : between(0.09, 0.28),
                  width = bass ? between(0.02, 0.05) : between(0.01, 0.03);
        // Has to be summed before the partials are cleared: a slur takes over 0.6 of the size the
        // string still has, or 0.35 of its own force if that is more.
        f64 old_energy = 0;
        for (const Partial& partial : string.partials) old_energy += std::norm(partial.state);
        const f64 force = slur ? std::max(0.35 * stroke.force, 0.6 * std::sqrt(old_energy)) : stroke.force;
        string.partials.clear();
        if (sound_.thump_hz > 0) thump_ += force;
        for (int h = 1; h <= 40; ++h) {
            const f64 partial_hz = hz * h * std::sqrt(1 + string.stiffness * h * h);
            // At 440 Hz a string heard by a pickup gets 12 partials, as the 13th would lie at 5720
            // Hz or above.
            if (partial_hz > (sound_.acoustic ? 7000 : 5500)) break;
            const f64 pi_h = std::numbers::pi * h;
            f64 amplitude =
                force * std::sin(pi_h * place) / (h * (slur ? std::sqrt(h) : 1)) * std::exp(-h * width * 2);
            // The time to fall to 1/e. A guitar string at 80 Hz gets 1.8 / 1.121 = 1.6 s for its
            // first partial and 1.8 / 2.328 = 0.77 s for its tenth, so the tone darkens as it
            // rings.
            f64 seconds = (bass ? 2.5 : 1.8) * std::pow(80 / hz, 0.35) /
                          (1 + 0.12 * h + partial_hz * partial_hz * 2e-7);
            if (mute)
                seconds = std::min(seconds, between(0.05, 0.12) / std::sqrt(h)),
                amplitude *= std::exp(-0.12 * h);
            if (dead) seconds = between(0.004, 0.012), amplitude *= 0.6;
            // A pickup at a quarter of the string sits on a node of the fourth partial, of which
            // just the 0.05 is left. A partial at thin_below_hz is halved, one an octave lower cut
            // to a fifth.
            const f64 heard = (sound_.acoustic ? 0.6 : std::sin(pi_h * pickup_) + 0.05) /
                              (1 + std::pow(sound_.thin_below_hz / partial_hz, 2));
            // It swings in two directions that differ a little, and so beats.
            const f64 phase = between(-0.4, 0.4), across = between(0.1, 0.4), apart_hz = between(0.1, 0.7);
            for (const bool second : {false, true}) {
                const f64 angle = 2 * std::numbers::pi * (partial_hz + (second ? apart_hz : 0)) / rate;
                const auto turn = [&](f64 fading_seconds) {
                    return std::polar(std::exp(-1 / (fading_seconds * rate)), angle);
                };
                string.partials.push_back({std::polar(amplitude * (second ? across : 1 - across), phase),
                                           turn(seconds * (second ? 1.4 : 1)), turn(0.006), heard});
            }
        }
        string.noise = stroke.force * (slur ? 0.02 : dead ? 0.5 : between(0.05, 0.25));
        string.noise_kept = std::exp(-1 / ((dead ? 0.012 : between(0.002, 0.006)) * rate));
    }

    f64 next(std::size_t n) {
        f64 sum = 0;
        for (String& string : strings_) {
            if (n % 512 == 0)
                std::erase_if(string.partials, [](const Partial& p) { return std::norm(p.state) < 1e-9; });
            for (Partial& partial : string.partials) {
                const std::complex<f64> turn = string.damped ? partial.damped_turn : partial.turn;
                const f64 x = partial.state.real(), y = partial.state.imag();
                partial.state = {x * turn.real() - y * turn.imag(), x * turn.imag() + y * turn.real()};
                sum += partial.state.imag() * partial.heard;
            }
            if (string.noise > 1e-5) {
                sum += string.noise * noise();
                string.noise *= string.noise_kept;
            }
        }
        thump_ *= std::polar(std::exp(-1 / (0.15 * rate)), 2 * std::numbers::pi * sound_.thump_hz / rate);
        sum += thump_.imag();
        if (sound_.acoustic) {
            const f64 dry = sum;
            // Driven by dry, not sum, so that no resonance feeds the next. Dividing by seconds *
            // rate undoes the build-up, about 480 samples at 0.01 s, and the 2 makes up for a real
            // tone driving just half its size into a complex state.
            for (Resonance& body : body_) {
                body.state = body.state * std::polar(std::exp(-1 / (body.seconds * rate)),
                                                     2 * std::numbers::pi * body.hz / rate) +
                             dry / (body.seconds * rate);
                sum += 2 * body.gain * body.state.real();
            }
        }
        const f64 t = static_cast<f64>(n) / rate;
        const f64 hum = std::sin(2 * std::numbers::pi * 50 * t) +
                        0.5 * std::sin(2 * std::numbers::pi * 150 * t) +
                        0.3 * std::sin(2 * std::numbers::pi * 250 * t);
        // play() multiplies by level, so dividing here keeps hum and noise independent of it: -68
        // dB is 0.0004 in the samples at whatever level, which must not be zero. Uniform noise has
        // an RMS of 0.577; 1.7 brings it to 0.98, so noise_db is an RMS value.
        return sum +
               (std::pow(10, sound_.hum_db / 20) * hum + std::pow(10, sound_.noise_db / 20) * 1.7 * noise()) /
                   sound_.level;
    }

    const StringSound sound_;
    std::mt19937 random_;
    f64 pickup_;
    std::array<String, 6> strings_{};
    std::array<Resonance, 4> body_{};
    std::complex<f64> thump_;
};

} // namespace zorv::test
