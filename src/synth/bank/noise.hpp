#pragma once
// The only source of chance in the bank. Every sound has its own seed, so each run gives the same samples;
// one draw more or less changes all that follow.

#include "base/types.hpp"

#include <cmath>
#include <numbers>

namespace zorv::bank {

class Noise {
public:
    explicit constexpr Noise(u64 seed) : state_(seed * 0x9E3779B97F4A7C15 ^ 0x5851F42D4C957F2D) {
        if (state_ == 0) state_ = 1;
        for (int i = 0; i < 4; ++i) step();
    }
    static constexpr Noise from_state(u64 state) {
        Noise noise(0);
        noise.state_ = state;
        return noise;
    }

    /// From 0 to below 1.
    constexpr f64 unit() { return static_cast<f64>(step() >> 11) * 0x1p-53; }
    /// From -1 to below 1.
    constexpr f64 swing() { return 2 * unit() - 1; }
    constexpr f64 phase() { return 2 * std::numbers::pi * unit(); }
    constexpr int sign() { return swing() > 0 ? 1 : -1; }
    /// A factor of up to `db` either way.
    f64 scatter(f64 db) { return std::pow(10, db * swing() / 20); }

private:
    constexpr u64 step() {
        state_ ^= state_ << 13;
        state_ ^= state_ >> 7;
        state_ ^= state_ << 17;
        return state_;
    }
    u64 state_;
};

} // namespace zorv::bank
