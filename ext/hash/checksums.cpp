/*
 * Runs small non-cryptographic checksums over a state of one 32-bit or 64-bit word: Adler-32, two
 * CRC-32 forms, FNV and a shift-and-add hash. An Init function sets the start value, an Update
 * function folds bytes into the word, and a Final function stores it in a fixed byte order. The
 * CRC forms share their start value and copy function and differ in bit order and digest order.
 * zlib does the work for Adler-32 and CRC32B, while the other loops are written out here.
 */
#include "checksums.h"

#include "kiv_hash_blocks.h"

#include <array>
#include <zlib.h>

namespace {

constexpr std::array<uint32_t, 256> crc_table = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < 256; byte++) {
        uint32_t rest = byte << 24;
        // The top bit is tested before the shift drops it. For byte 1, seven shifts give
        // 0x80000000 and the eighth leaves just the polynomial, so table[1] is 0x04c11db7.
        for (int i = 0; i < 8; i++) rest = rest << 1 ^ (rest >> 31 ? 0x04c11db7 : 0);
        table[byte] = rest;
    }
    return table;
}();

int copy_word(const void* source, void* destination) {
    memcpy(destination, source, sizeof(uint32_t));
    return 0;
}

// Writes the digest and clears the state.
void finish(unsigned char* digest, uint32_t* state, uint32_t value, std::endian order) {
    // `value` was read from the state before this call, so clearing the state afterwards cannot
    // change the digest.
    kiv_hash_store(digest, value, order);
    *state = 0;
}

// FNV-1 multiplies before it takes the byte, FNV-1a after.
template <bool After, class Word> void fnv(Word* state, const unsigned char* bytes, uint32_t count, Word prime) {
    // Products wrap at the width of Word. FNV-1a over the single byte 0x61 computes (0x811c9dc5 ^
    // 0x61) * 0x01000193, which leaves 0xe40c292c in 32 bits.
    Word hash = *state;
    for (; count; count--, bytes++) hash = After ? (hash ^ *bytes) * prime : (hash * prime) ^ *bytes;
    *state = hash;
}
constexpr uint32_t prime32 = 0x01000193;
constexpr uint64_t prime64 = 0x100000001b3;

} // namespace

void KIV_ADLER32Init(uint32_t* state) { *state = 1; }

void KIV_ADLER32Update(uint32_t* state, const unsigned char* bytes, uint64_t count) {
    // Without bytes zlib would answer with the start value.
    if (count) *state = adler32_z(*state, bytes, count);
}

void KIV_ADLER32Final(unsigned char* digest, uint32_t* state) { finish(digest, state, *state, std::endian::big); }

int KIV_ADLER32Copy(const kiv_hash_ops*, const void* source, void* destination) {
    return copy_word(source, destination);
}

void KIV_CRC32Init(uint32_t* state) { *state = 0xffffffff; }

void KIV_CRC32Update(uint32_t* state, const unsigned char* bytes, uint64_t count) {
    uint32_t rest = *state;
    // The register's top byte and the input byte choose the entry. From 0xffffffff, byte 0x61
    // looks up 0xff ^ 0x61 = 0x9e.
    for (; count; count--, bytes++) rest = rest << 8 ^ crc_table[rest >> 24 ^ *bytes];
    *state = rest;
}

// Starts from KIV_CRC32Init too: the complement of 0xffffffff is 0, zlib's own start value.
void KIV_CRC32BUpdate(uint32_t* state, const unsigned char* bytes, uint64_t count) {
    // zlib keeps the complement of the register.
    if (count) *state = ~static_cast<uint32_t>(crc32_z(static_cast<uint32_t>(~*state), bytes, count));
}

void KIV_CRC32Final(unsigned char* digest, uint32_t* state) { finish(digest, state, ~*state, std::endian::little); }
void KIV_CRC32BFinal(unsigned char* digest, uint32_t* state) { finish(digest, state, ~*state, std::endian::big); }

int KIV_CRC32Copy(const kiv_hash_ops*, const void* source, void* destination) { return copy_word(source, destination); }

void KIV_FNV132Init(uint32_t* state) { *state = 0x811c9dc5; }
void KIV_FNV164Init(uint64_t* state) { *state = 0xcbf29ce484222325; }

void KIV_FNV132Update(uint32_t* state, const unsigned char* bytes, uint32_t count) {
    fnv<false>(state, bytes, count, prime32);
}
void KIV_FNV1a32Update(uint32_t* state, const unsigned char* bytes, uint32_t count) {
    fnv<true>(state, bytes, count, prime32);
}
void KIV_FNV164Update(uint64_t* state, const unsigned char* bytes, uint32_t count) {
    fnv<false>(state, bytes, count, prime64);
}
void KIV_FNV1a64Update(uint64_t* state, const unsigned char* bytes, uint32_t count) {
    fnv<true>(state, bytes, count, prime64);
}

// The FNV finals bypass finish, so the state keeps its value.
void KIV_FNV132Final(unsigned char* digest, uint32_t* state) { kiv_hash_store(digest, *state, std::endian::big); }
void KIV_FNV164Final(unsigned char* digest, uint64_t* state) { kiv_hash_store(digest, *state, std::endian::big); }

void KIV_JOAATInit(uint32_t* state) { *state = 0; }

void kiv_joaat_update(uint32_t* state, const unsigned char* bytes, size_t length) {
    uint32_t hash = *state;
    for (; length; length--, bytes++) {
        hash += *bytes;
        hash += hash << 10;
        hash ^= hash >> 6;
    }
    // These three steps run even when length is 0. A zero state with the one byte 0x61 ends as
    // 0xca2e9442.
    hash += hash << 3;
    hash ^= hash >> 11;
    hash += hash << 15;
    *state = hash;
}

void KIV_JOAATUpdate(uint32_t* state, const unsigned char* bytes, uint32_t count) {
    kiv_joaat_update(state, bytes, count);
}

void KIV_JOAATFinal(unsigned char* digest, uint32_t* state) { finish(digest, state, *state, std::endian::big); }
