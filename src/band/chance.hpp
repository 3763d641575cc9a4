#pragma once
// All chance in the band comes out of one function, so that a request always sounds the same.

#include "base/types.hpp"

namespace zorv::band {

/// A value from 0 up to 1 that depends on nothing but its three arguments.
constexpr f64 unit(u64 seed, u64 a, u64 b) {
    constexpr auto mix = [](u64 x) {
        x *= 0xbf58476d1ce4e5b9;
        x ^= x >> 29;
        return x * 0x94d049bb133111eb;
    };
    u64 x = mix(seed);
    x = mix((x ^ x >> 32) ^ a);
    x = mix((x ^ x >> 32) ^ b);
    return static_cast<f64>((x >> 11) ^ (x >> 43)) * 0x1p-53;
}

/// What is drawn for: draws for one thing say nothing about those for another.
enum class Draw : u64 {
    RiffTurn = 0x9e3779b97f4a7c00,
    FillRow = 0x9e3779b97f4a7c0a,
    Approach = 0x9e3779b97f4a7c12,
    Walk = 0x9e3779b97f4a7c1d,
    ChordHeight = 0x9e3779b97f4a7c1e,
    Ride = 0x9e3779b97f4a7c20,
    SecondVoice = 0x9e3779b97f4a7c21,
    Take = 0x9e3779b97f4a7c26,
    Timing = 0x9e3779b97f4a7c28,
    Loudness = 0x9e3779b97f4a7c2b,
    ExtraFill = 0x9e3779b97f4a7c35,
    MoreTiming = 0x9e3779b97f4a7c3c,
    MoreLoudness = 0x9e3779b97f4a7c3f,
};

struct Chance {
    u64 seed{};

    constexpr f64 operator()(Draw draw, u64 a = 0, u64 b = 0) const {
        return unit(seed ^ static_cast<u64>(draw), a, b);
    }
    /// One of `count` things.
    constexpr std::size_t pick(std::size_t count, Draw draw, u64 a = 0, u64 b = 0) const {
        return static_cast<std::size_t>(static_cast<f64>(count) * (*this)(draw, a, b));
    }
};

} // namespace zorv::band
