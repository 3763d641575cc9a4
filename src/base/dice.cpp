/*
 * Draws repeatable random values from a seed. The constructor spreads the seed over the key,
 * refill() turns key and counter into eight words, and word() hands them out in order; the other
 * draws are arithmetic on word(). Changing how many words a draw takes shifts all that follow it.
 */
#include "base/dice.hpp"

#include "base/random.hpp"

#include <bit>
#include <numeric>

namespace zorv {

namespace {

constexpr u64 golden = 0x9e3779b97f4a7c15; // 2^64 / the golden ratio

constexpr void quarter_round(u32& a, u32& b, u32& c, u32& d) {
    a += b, d = std::rotl(d ^ a, 16);
    c += d, b = std::rotl(b ^ c, 12);
    a += b, d = std::rotl(d ^ a, 8);
    c += d, b = std::rotl(b ^ c, 7);
}

} // namespace

Dice::Dice(u64 seed) : state_{0x61707865, 0x3320646e, 0x79622d32, 0x6b206574} { // "expand 32-byte k"
    for (u64 k = 1; k <= 4; ++k) {
        // Each round fills two words of the key, 4 and 5 up to 10 and 11. Words 12 to 15 start at
        // 0.
        const u64 key = mix64(seed + k * golden);
        state_[2 + 2 * k] = static_cast<u32>(key);
        state_[3 + 2 * k] = static_cast<u32>(key >> 32);
    }
}

void Dice::refill() {
    auto s = state_;
    for (int round = 0; round < 12; round += 2) {
        for (int i = 0; i < 4; ++i) quarter_round(s[i], s[4 + i], s[8 + i], s[12 + i]);
        for (int i = 0; i < 4; ++i)
            quarter_round(s[i], s[4 + (i + 1) % 4], s[8 + (i + 2) % 4], s[12 + (i + 3) % 4]);
    }
    for (std::size_t i = 0; i < 16; ++i) s[i] += state_[i];
    for (std::size_t i = 0; i < 8; ++i) block_[i] = s[2 * i] | u64{s[2 * i + 1]} << 32;
    // Words 12 and 13 are one 64-bit counter, so the carry goes into the second.
    if (++state_[12] == 0) ++state_[13];
    used_ = 0;
}

u64 Dice::word() {
    if (used_ == block_.size()) refill();
    return block_[used_++];
}

// The high half of the product scales the word to the range: for n = 6, the word 2^63 gives 3.
u64 Dice::below(u64 n) { return static_cast<u64>((static_cast<unsigned __int128>(word()) * n) >> 64); }

bool Dice::chance(f64 probability) {
    // Certainty is tested first because 2^64 does not fit into a u64. A probability of 0.25
    // compares with 2^62.
    return probability >= 1 || word() < static_cast<u64>(probability * 0x1p64);
}

f64 Dice::unit() { return static_cast<f64>(word() >> 11) * 0x1p-53; }

f64 Dice::real_closed(f64 low, f64 high) {
    return low + (high - low) * (static_cast<f64>(word() >> 11) / (0x1p53 - 1));
}

std::size_t Dice::weighted(std::span<const f64> weights) {
    // Weights 1 and 3 with a unit of 0.5 leave 2, then 1, then -2: index 1.
    f64 left = std::accumulate(weights.begin(), weights.end(), 0.0) * unit();
    for (std::size_t i = 0; i < weights.size(); ++i)
        if ((left -= weights[i]) <= 0) return i;
    // Reached when rounding leaves a little above 0 after the last weight.
    return weights.size() - 1;
}

u64 mix_seeds(std::initializer_list<u64> values) {
    u64 hash = golden;
    for (const u64 value : values) hash = mix64((hash ^ value) + golden);
    return hash;
}

} // namespace zorv
