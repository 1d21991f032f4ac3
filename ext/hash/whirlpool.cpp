/*
 * Computes the 512-bit Whirlpool hash by running each 64-byte block through a ten-round cipher
 * that is keyed with the state so far. Update counts the message's bits and passes whole blocks to
 * run, while the rest waits in the buffer. Final sends the padding and the length through run as
 * well, so the state is the digest only after that. The tables that the rounds read are built at
 * compile time.
 */
#include "whirlpool.h"

#include "kiv_hash_blocks.h"

namespace {

struct Tables {
    uint64_t circulant[8][256]; // each the one before, rotated by a byte
    uint64_t constants[10];
};

// The substitution is built of two small boxes, the tables of the substitution times the row 1 1 4 1 8 5 2 9.
constexpr Tables make_tables() {
    constexpr uint8_t e[16] = {1, 11, 9, 12, 13, 6, 15, 3, 14, 8, 7, 4, 10, 2, 5, 0};
    constexpr uint8_t r[16] = {7, 12, 11, 13, 14, 4, 9, 15, 6, 3, 8, 10, 2, 5, 1, 0};
    uint8_t inverse[16] = {};
    for (int i = 0; i < 16; i++) inverse[e[i]] = i;
    // Doubles in the field of 256 elements: a product that reaches bit 8 is reduced by 0x11d, so
    // 0x80 becomes 0x100 ^ 0x11d = 0x1d.
    auto twice = [](uint64_t x) { return x << 1 ^ (x & 0x80 ? 0x11d : 0); };
    Tables tables{};
    for (int x = 0; x < 256; x++) {
        // For x = 0, high is 1, low is 15 and middle is r[14] = 1, so one is 0x18 and the row
        // 0x18186018c07830d8, as asserted below.
        uint8_t high = e[x >> 4], low = inverse[x & 15], middle = r[high ^ low];
        uint64_t one = e[high ^ middle] << 4 | inverse[low ^ middle];
        uint64_t two = twice(one), four = twice(two), eight = twice(four);
        uint64_t row = one << 56 | one << 48 | four << 40 | one << 32 | eight << 24 | (four ^ one) << 16 | two << 8 |
                       (eight ^ one);
        for (int i = 0; i < 8; i++) tables.circulant[i][x] = std::rotr(row, 8 * i);
        // The first 80 substituted bytes fill the constants, eight to each from the top: x = 9
        // lands in constants[1], shifted by 48.
        if (x < 80) tables.constants[x / 8] |= one << (56 - x % 8 * 8);
    }
    return tables;
}
constexpr Tables tables = make_tables();
static_assert(tables.circulant[0][0] == 0x18186018c07830d8 && tables.constants[0] == 0x1823c6e887b8014f);

inline void round(uint64_t (&words)[8]) {
    uint64_t next[8];
    // Byte J of the result's source comes from word I - J, so every old word is needed until the
    // end; hence the separate array. For I = 0 and J = 1 that is the second byte of word 7.
    kiv_hash_unroll<8>([&]<int I> {
        next[I] = 0;
        kiv_hash_unroll<8>([&]<int J> { next[I] ^= tables.circulant[J][words[(I - J) & 7] >> (56 - 8 * J) & 255]; });
    });
    kiv_hash_unroll<8>([&]<int I> { words[I] = next[I]; });
}

[[gnu::flatten]] void run(uint64_t (&state)[8], const unsigned char* data, size_t blocks) {
    for (; blocks; blocks--, data += 64) {
        uint64_t key[8], words[8];
        kiv_hash_unroll<8>([&]<int I> {
            uint64_t block = kiv_hash_load_be<uint64_t>(data + 8 * I);
            key[I] = state[I];
            words[I] = block ^ key[I];
            state[I] ^= block;
        });
        // The key takes its round first, as the words are mixed with the new round key, not the
        // old one.
        for (uint64_t constant : tables.constants) {
            round(key);
            key[0] ^= constant;
            round(words);
            kiv_hash_unroll<8>([&]<int I> { words[I] ^= key[I]; });
        }
        // With the block mixed in above, the new state is the old state ^ block ^ cipher output.
        kiv_hash_unroll<8>([&]<int I> { state[I] ^= words[I]; });
    }
}

} // namespace

// All zeros is Whirlpool's prescribed starting state.
void KIV_WHIRLPOOLInit(kiv_whirlpool_context* context) { *context = {}; }

void KIV_WHIRLPOOLUpdate(kiv_whirlpool_context* context, const unsigned char* bytes, uint32_t count) {
    // Widened first, as the bits of a large count exceed 32 bits. For 100 bytes, 800 is 0x320:
    // byte 31 gains 0x20 and 3 carries into byte 30.
    uint64_t carry = uint64_t{count} * 8;
    for (int i = 31; i >= 0 && carry; i--) {
        carry += context->length[i];
        context->length[i] = static_cast<unsigned char>(carry);
        carry >>= 8;
    }
    kiv_hash_absorb(context->buffer, context->position, bytes, count,
                    [&](const unsigned char* data, size_t blocks) { run(context->state, data, blocks); });
    // Reducing count first keeps the sum small: 60 waiting bytes and 10 more leave 6.
    context->position = (context->position + count % 64) % 64;
    context->bits = context->position * 8;
}

void KIV_WHIRLPOOLFinal(unsigned char* digest, kiv_whirlpool_context* context) {
    kiv_hash_pad(context->buffer, context->position, 0x80, context->length, sizeof context->length,
                 [&](const unsigned char* data, size_t blocks) { run(context->state, data, blocks); });
    kiv_hash_write_words(digest, context->state, 64, std::endian::big);
    explicit_bzero(context, sizeof *context);
}
