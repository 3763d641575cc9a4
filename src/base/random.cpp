/*
 * Builds random numbers and ids from the system's random bytes.
 */
#include "base/random.hpp"

#include "base/platform.hpp"

#include <array>
#include <bit>
#include <fmt/format.h>

namespace zorv {

void fill_random(std::span<u8> bytes) { platform::fill_random(bytes); }

u64 random_u64() {
    std::array<u8, 8> bytes;
    fill_random(bytes);
    return std::bit_cast<u64>(bytes);
}

std::string new_uuid() {
    // Clears and sets four bits, so the third group starts with 4.
    const u64 high = (random_u64() & ~0xF000ull) | 0x4000;         // version 4
    // The top two bits become 10, so the fourth group starts with 8, 9, a or b.
    const u64 low = (random_u64() & ~(3ull << 62)) | (2ull << 62); // the standard variant
    return fmt::format("{:08x}-{:04x}-{:04x}-{:04x}-{:012x}", high >> 32, high >> 16 & 0xFFFF, high & 0xFFFF,
                       low >> 48, low & 0xFFFFFFFFFFFF);
}

} // namespace zorv
