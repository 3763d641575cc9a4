/*
 * Turns a password into a salt and a hash text to store, and checks a password against such a
 * pair. The hash text names its scheme and round count, so verify_password derives with the stored
 * count while hash_password uses today's. A text without the scheme goes through an older loop of
 * plain SHA-256. Both ways end in a 32-byte key that is_same compares with the stored hex digits.
 */
#include "db/passwords.hpp"

#include "base/numbers.hpp"
#include "base/platform.hpp"
#include "base/random.hpp"
#include "base/text.hpp"
#include "base/types.hpp"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <future>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/sha.h>
#include <optional>
#include <span>
#include <vector>

namespace zorv {

namespace {

// pbkdf2-sha256$<rounds>$<key>; a text without the first part is the hash of the first versions.
constexpr std::string_view scheme = "pbkdf2-sha256$";
// May be raised: stored hashes carry their own count and still verify, but is_current then says no
// to them.
constexpr int rounds_now = 600'000;
// Must stay as it is, since hashes of that form do not record a count.
constexpr u32 first_version_rounds = 10'000;

using Key = std::array<u8, 32>;

std::string hex(std::span<const u8> bytes) {
    constexpr std::string_view digits = "0123456789abcdef";
    std::string text;
    for (const u8 byte : bytes) text.append({digits[byte >> 4], digits[byte & 15]});
    return text;
}

// None for an odd length or a character that is no hex digit; an empty text gives an empty vector,
// which is not none.
std::optional<std::vector<u8>> from_hex(std::string_view text) {
    if (text.size() % 2 != 0) return {};
    std::vector<u8> bytes;
    for (std::size_t i = 0; i < text.size(); i += 2) {
        u8 byte = 0;
        const char* end = text.data() + i + 2;
        if (std::from_chars(text.data() + i, end, byte, 16).ptr != end) return {};
        bytes.push_back(byte);
    }
    return bytes;
}

Key derive_key(std::string_view password, std::span<const u8> salt, int rounds) {
    // On a thread that gives way: a class that logs in at once must not disturb those who play.
    const auto derive = [&] {
        platform::give_way();
        Key key{};
        const bool derived = PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                                               salt.data(), static_cast<int>(salt.size()), rounds,
                                               EVP_sha256(), static_cast<int>(key.size()), key.data());
        if (!derived) fill_random(key); // fits no password
        return key;
    };
    // The wait lets derive hold references to the arguments; the caller is blocked until the key
    // is there.
    return std::async(std::launch::async, derive).get();
}

Key first_version_key(std::string_view password, std::span<const u8> salt) {
    std::vector<u8> input(salt.begin(), salt.end());
    input.insert(input.end(), password.begin(), password.end());
    Key key{};
    SHA256(input.data(), input.size(), key.data());
    // The salt stays in front, and a counter and the previous key replace the password: a 16-byte
    // salt makes 16 + 4 + 32 = 52 bytes.
    input.resize(salt.size() + 4 + key.size());
    for (u32 round = 0; round < first_version_rounds; ++round) {
        const auto counter = input.begin() + static_cast<std::ptrdiff_t>(salt.size());
        // Lowest byte first: round 258 is written as 2, 1, 0, 0.
        for (int byte = 0; byte < 4; ++byte) counter[byte] = static_cast<u8>(round >> (8 * byte));
        std::copy(key.begin(), key.end(), counter + 4);
        SHA256(input.data(), input.size(), key.data());
    }
    return key;
}

/// In a time that does not tell how much was right.
bool is_same(const Key& key, std::string_view stored_hex) {
    const auto stored = from_hex(stored_hex);
    return stored && stored->size() == key.size() &&
           CRYPTO_memcmp(key.data(), stored->data(), key.size()) == 0;
}

} // namespace

StoredPassword hash_password(std::string_view password) {
    // Without its dashes a UUID is 32 hex digits, so from_hex yields 16 bytes and can be
    // dereferenced below.
    std::string salt = new_uuid();
    std::erase(salt, '-');
    const Key key = derive_key(password, *from_hex(salt), rounds_now);
    return {salt, fmt::format("{}{}${}", scheme, rounds_now, hex(key))};
}

bool verify_password(std::string_view password, const StoredPassword& stored) {
    const auto salt = from_hex(stored.salt);
    if (!salt) return false;
    const std::string_view hash = stored.hash;
    if (!hash.starts_with(scheme)) return is_same(first_version_key(password, *salt), hash);

    const auto parts = split_once(hash.substr(scheme.size()), '$');
    const auto rounds = parts ? parse_number<int>(parts->before) : std::nullopt;
    if (!rounds || *rounds < 1) return false;
    return is_same(derive_key(password, *salt, *rounds), parts->after);
}

bool is_current(const StoredPassword& stored) {
    // The closing $ matters: without it a count of 6000000 would pass for 600000.
    return stored.hash.starts_with(fmt::format("{}{}$", scheme, rounds_now));
}

} // namespace zorv
