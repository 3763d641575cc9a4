#pragma once
// Seeds, ids and hashes. What must be unguessable comes from the system, what must repeat from a seed.

#include "base/types.hpp"

#include <span>
#include <string>
#include <string_view>

namespace zorv {

void fill_random(std::span<u8> bytes);
u64 random_u64();
/// A random UUID, version 4, in lower case with hyphens.
std::string new_uuid();

/// Spreads a value over all 64 bits (the finaliser of SplitMix64).
constexpr u64 mix64(u64 z) {
    z = (z ^ (z >> 30)) * 0xbf58476d1ce4e5b9;
    z = (z ^ (z >> 27)) * 0x94d049bb133111eb;
    return z ^ (z >> 31);
}

constexpr u64 fnv1a_start = 0xcbf29ce484222325;
/// FNV-1a, 64 bits. Pass the result on to hash several texts as one.
constexpr u64 fnv1a(std::string_view bytes, u64 hash = fnv1a_start) {
    for (const char byte : bytes) hash = (hash ^ static_cast<u8>(byte)) * 0x100000001b3;
    return hash;
}

} // namespace zorv
