/*
 * Computes the 32-byte GOST digest with either of two sets of substitution boxes, which are
 * expanded into look-up tables at compile time. Update gathers input into 32-byte blocks and
 * passes them to run, which adds each block to a 256-bit sum and then calls step to mix it into
 * the running hash. Step derives four keys from hash and block, encrypts a quarter of the hash
 * with each, and blends the result with block and old hash. Final feeds in the padded rest, the
 * bit length and the sum, in that order, then wipes the context, so Init must come before any
 * further use.
 */
#include "gost.h"

#include "kiv_hash_blocks.h"

#include <array>

namespace {

// Eight boxes for the eight half-bytes of a word, the lowest first.
constexpr uint8_t test_boxes[8][16] = {
    {4, 10, 9, 2, 13, 8, 0, 14, 6, 11, 1, 12, 7, 15, 5, 3}, {14, 11, 4, 12, 6, 13, 15, 10, 2, 3, 8, 1, 0, 7, 5, 9},
    {5, 8, 1, 13, 10, 3, 4, 2, 14, 15, 12, 7, 6, 0, 9, 11}, {7, 13, 10, 1, 0, 8, 9, 15, 14, 4, 6, 12, 11, 2, 5, 3},
    {6, 12, 7, 1, 5, 15, 13, 8, 4, 10, 9, 14, 0, 3, 11, 2}, {4, 11, 10, 0, 7, 2, 1, 13, 3, 6, 8, 5, 9, 12, 15, 14},
    {13, 11, 4, 1, 3, 15, 5, 9, 0, 10, 14, 7, 6, 8, 2, 12}, {1, 15, 13, 0, 5, 7, 10, 4, 9, 2, 3, 14, 6, 11, 8, 12},
};
constexpr uint8_t crypto_boxes[8][16] = {
    {10, 4, 5, 6, 8, 1, 3, 7, 13, 12, 14, 0, 9, 2, 11, 15}, {5, 15, 4, 0, 2, 13, 11, 9, 1, 7, 6, 3, 12, 14, 10, 8},
    {7, 15, 12, 14, 9, 4, 1, 0, 3, 11, 5, 2, 6, 10, 8, 13}, {4, 10, 7, 12, 0, 15, 2, 8, 14, 1, 6, 5, 13, 11, 9, 3},
    {7, 6, 4, 11, 9, 12, 2, 10, 1, 8, 0, 14, 15, 13, 3, 5}, {7, 6, 2, 4, 13, 9, 15, 0, 10, 1, 5, 11, 8, 14, 12, 3},
    {13, 14, 4, 1, 7, 0, 5, 10, 3, 12, 8, 15, 6, 2, 9, 11}, {1, 3, 10, 9, 5, 11, 4, 15, 8, 6, 7, 14, 13, 0, 2, 12},
};

// The struct lets expand return a two-dimensional array by value. Its `word` member decays to the
// pointer type that the context stores.
struct Tables {
    uint32_t word[4][256];
};

// Two boxes and the cipher's rotation in one look-up.
constexpr Tables expand(const uint8_t (&boxes)[8][16]) {
    Tables tables{};
    for (int byte = 0; byte < 4; byte++) {
        for (int x = 0; x < 256; x++) {
            // The odd box supplies the high half-byte and the even box the low one. For byte 0 and
            // x = 0 the test boxes give 14 and 4, so 0xe4, which rotated left by 11 is 0x72000.
            // Rotating each entry beforehand works because the four bytes fill separate bits, and
            // XOR of the rotated parts equals rotation of the whole.
            uint32_t both = boxes[2 * byte + 1][x >> 4] << 4 | boxes[2 * byte][x & 15];
            tables.word[byte][x] = std::rotl(both << 8 * byte, 11);
        }
    }
    return tables;
}
constexpr Tables test_tables = expand(test_boxes), crypto_tables = expand(crypto_boxes);

// The block cipher over the two halves of a quarter.
void encrypt(const uint32_t (*tables)[256], const uint32_t* key, uint32_t* halves) {
    auto substitute = [&](uint32_t v) {
        return tables[0][v & 255] ^ tables[1][v >> 8 & 255] ^ tables[2][v >> 16 & 255] ^ tables[3][v >> 24];
    };
    uint32_t n1 = halves[0], n2 = halves[1];
    // Two rounds per pass, with the halves changing roles, save a swap after each round. The key
    // words run upwards three times here and downwards once below, 32 rounds in all.
    for (int turn = 0; turn < 3; turn++) {
        for (int i = 0; i < 8; i += 2) {
            n2 ^= substitute(n1 + key[i]);
            n1 ^= substitute(n2 + key[i + 1]);
        }
    }
    for (int i = 7; i > 0; i -= 2) {
        n2 ^= substitute(n1 + key[i]);
        n1 ^= substitute(n2 + key[i - 1]);
    }
    // The halves are stored crosswise, because the last round is not followed by a swap.
    halves[0] = n2, halves[1] = n1;
}

// The standard's transform A: the quarters move down by one, and the two lowest make the new highest.
void turn_quarters(uint32_t (&x)[8]) {
    // Both sums must be taken before the move overwrites x[0] to x[3]. The ranges overlap, hence
    // memmove.
    uint32_t low = x[0] ^ x[2], high = x[1] ^ x[3];
    memmove(x, x + 2, 6 * sizeof *x);
    x[6] = low, x[7] = high;
}

// The standard's transform P over U xor V: byte 8i + k goes to place i + 4k.
void make_key(const uint32_t (&u)[8], const uint32_t (&v)[8], uint32_t (&key)[8]) {
    for (int k = 0; k < 8; k++) {
        int shift = k % 4 * 8;
        key[k] = 0;
        for (int i = 0; i < 4; i++) {
            // For k = 5 and i = 2 the source is byte 21, which is byte 1 of word 5. It lands in
            // byte 2 of key[5], place 22.
            uint32_t word = u[2 * i + k / 4] ^ v[2 * i + k / 4];
            key[k] |= (word >> shift & 255) << 8 * i;
        }
    }
}

// The step function: mixes the 32 bytes of `block` into the running hash.
[[gnu::flatten]] void step(kiv_gost_context* context, const uint32_t (&block)[8]) {
    constexpr uint32_t third[8] = {0xff00ff00, 0xff00ff00, 0x00ff00ff, 0x00ff00ff,
                                   0x00ffff00, 0xff0000ff, 0x000000ff, 0xff00ffff};
    uint32_t* hash = context->state;
    uint32_t u[8], v[8], key[8], mixed[8];
    memcpy(u, hash, sizeof u);
    memcpy(v, block, sizeof v);
    // Encryption works on this copy, since the old hash is needed again for the last XOR.
    memcpy(mixed, hash, sizeof mixed);
    for (int quarter = 0; quarter < 4; quarter++) {
        if (quarter) {
            turn_quarters(u);
            // The constant enters U just for the third key, after U has turned. It stays in U and
            // so affects the fourth key as well.
            if (quarter == 2) {
                for (int i = 0; i < 8; i++) u[i] ^= third[i];
            }
            turn_quarters(v);
            turn_quarters(v);
        }
        make_key(u, v, key);
        encrypt(context->tables, key, mixed + 2 * quarter);
    }

    // The linear transform drops the lowest of sixteen 16-bit words and appends a sum of six. Applied again and again
    // it is a register that slides over a growing row.
    uint16_t row[16 + 61];
    auto load = [&](int place, uint32_t word) { row[2 * place] = word, row[2 * place + 1] = word >> 16; };
    auto slide = [&](int times) {
        for (int i = 0; i < times; i++) {
            row[i + 16] = row[i] ^ row[i + 1] ^ row[i + 2] ^ row[i + 3] ^ row[i + 12] ^ row[i + 15];
        }
    };
    auto read = [&](int from, int place) {
        return row[from + 2 * place] | static_cast<uint32_t>(row[from + 2 * place + 1]) << 16;
    };
    for (int i = 0; i < 8; i++) load(i, mixed[i]);
    // After n slides the current sixteen words start at row[n], so each read below must begin at
    // the same number as the slide before it. Each load starts over at place 0.
    slide(12);
    for (int i = 0; i < 8; i++) mixed[i] = read(12, i) ^ block[i];
    for (int i = 0; i < 8; i++) load(i, mixed[i]);
    slide(1);
    for (int i = 0; i < 8; i++) mixed[i] = read(1, i) ^ hash[i];
    for (int i = 0; i < 8; i++) load(i, mixed[i]);
    slide(61);
    for (int i = 0; i < 8; i++) hash[i] = read(61, i);
}

void run(kiv_gost_context* context, const unsigned char* data, size_t blocks) {
    uint32_t* sum = context->state + 8;
    uint32_t block[8];
    for (; blocks; blocks--, data += 32) {
        // The sum is one 256-bit number with its lowest word first. With sum[0] = 0xffffffff and
        // block[0] = 1 the word becomes 0 and a carry of 1 moves to sum[1]. A carry out of the
        // highest word is dropped.
        uint64_t carry = 0;
        for (int i = 0; i < 8; i++) {
            block[i] = kiv_hash_load_le<uint32_t>(data + 4 * i);
            carry += uint64_t{sum[i]} + block[i];
            sum[i] = static_cast<uint32_t>(carry);
            carry >>= 32;
        }
        step(context, block);
    }
    explicit_bzero(block, sizeof block);
}

} // namespace

// The fields not named here become zero, so hash, sum, count and buffer all start empty.
void KIV_GOSTInit(kiv_gost_context* context) { *context = {.tables = test_tables.word}; }
void KIV_GOSTInitCrypto(kiv_gost_context* context) { *context = {.tables = crypto_tables.word}; }

void KIV_GOSTUpdate(kiv_gost_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_count_bits<32>(context->count, count);
    context->length =
        kiv_hash_absorb_cleanly(context->buffer, context->length, bytes, count,
                                [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
}

void KIV_GOSTFinal(unsigned char* digest, kiv_gost_context* context) {
    // The rest is hashed as a full block and relies on the zeros behind it in the buffer: after 50
    // bytes, 18 are left and 14 zeros pad them. With nothing left over, no extra block is added.
    if (context->length) run(context, context->buffer, 1);
    // Length and sum go straight to step, because run would add them to the sum. For 50 bytes
    // length[0] is 400.
    const uint32_t length[8] = {context->count[0], context->count[1]};
    step(context, length);
    // Step takes a reference to an array of eight words, which a pointer into the state cannot
    // provide.
    uint32_t sum[8];
    memcpy(sum, context->state + 8, sizeof sum);
    step(context, sum);
    kiv_hash_write_words(digest, context->state, 32, std::endian::little);
    explicit_bzero(context, sizeof *context);
}
