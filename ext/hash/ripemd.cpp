/*
 * Computes the 128, 160, 256 and 320 bit RIPEMD digests with one block function, `compress`, whose
 * template argument is the number of state words. Init sets the starting words, and Update and
 * Final leave buffering, counting and padding to the shared helpers, which call `compress` for
 * whole blocks. Each block runs through two lines of steps that read the same sixteen words in
 * different orders. The narrow digests add both lines into one state at the end; the wide ones
 * keep a state for each line.
 */
#include "ripemd.h"

#include "kiv_hash_blocks.h"

#include <array>

namespace {

// Which message word each of the 80 steps takes: every round permutes the order of the one before.
constexpr std::array<uint8_t, 80> make_order(bool right) {
    constexpr uint8_t permutation[16] = {7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8};
    std::array<uint8_t, 80> order{};
    for (int i = 0; i < 80; i++) {
        // The left line begins in plain order and the right one with words 5, 14, 7, 0. Later
        // rounds look up the word used 16 steps before: step 16 takes permutation[0] = 7 on the
        // left and permutation[5] = 6 on the right.
        if (i < 16) order[i] = right ? (9 * i + 5) % 16 : i;
        else order[i] = permutation[order[i - 16]];
    }
    return order;
}
constexpr std::array<uint8_t, 80> orders[2] = {make_order(false), make_order(true)};

// By round and message word, the same for both lines.
constexpr uint8_t rotations[5][16] = {
    {11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8}, {12, 13, 11, 15, 6, 9, 9, 7, 12, 15, 11, 13, 7, 8, 7, 7},
    {13, 15, 14, 11, 7, 7, 6, 8, 13, 14, 13, 12, 5, 5, 6, 9}, {14, 11, 12, 14, 8, 6, 5, 5, 15, 12, 15, 14, 9, 9, 8, 6},
    {15, 12, 13, 13, 9, 5, 8, 6, 14, 11, 12, 11, 8, 6, 5, 5},
};
// By line and round. The digests with four rounds leave the last column alone.
constexpr uint32_t constants[2][5] = {
    {0, 0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xa953fd4e},
    {0x50a28be6, 0x5c4dd124, 0x6d703ef3, 0x7a6d76e9, 0},
};

// Functions 1 and 3 are bitwise choices: in 1, x selects y where its bit is set and z elsewhere;
// in 3, z selects between x and y.
template <int Function> inline uint32_t mix(uint32_t x, uint32_t y, uint32_t z) {
    if constexpr (Function == 0) return x ^ y ^ z;
    else if constexpr (Function == 1) return z ^ (x & (y ^ z));
    else if constexpr (Function == 2) return (x | ~y) ^ z;
    else if constexpr (Function == 3) return y ^ (z & (x ^ y));
    else return x ^ (y | ~z);
}

// Step I of a line over its 4 or 5 words, which has as many rounds of 16 steps. The right line takes the functions in
// reverse order.
template <int Line, int I, int Words> inline void step(uint32_t (&v)[Words], const uint32_t* words) {
    constexpr int round = I / 16, word = orders[Line][I];
    // With five words the right line runs from function 4 down to 0, with four words from 3 down
    // to 0.
    constexpr int function = Line == 0 ? round : Words - 1 - round;
    // With four rounds, the right line reaches function 0 in its fourth round, where the table
    // holds a value meant for five rounds. Here it must add zero instead.
    constexpr uint32_t constant = Words == 4 && function == 0 ? 0 : constants[Line][round];
    // The words change roles from step to step instead of places.
    constexpr int first = (Words - I % Words) % Words;
    // Only `a` and `c` are references, since a step changes no others. With five words, step 0 has
    // `a` at v[0], step 1 at v[4] and step 2 at v[3].
    uint32_t &a = v[first], b = v[(first + 1) % Words], &c = v[(first + 2) % Words], d = v[(first + 3) % Words];
    a += mix<function>(b, c, d) + words[word] + constant;
    a = std::rotl(a, rotations[round][word]);
    if constexpr (Words == 5) {
        // The fifth word is added after the rotation, not before it, and only lines of five words
        // turn `c`.
        a += v[(first + 4) % Words];
        c = std::rotl(c, 10);
    }
}

template <int Size> [[gnu::flatten]] void compress(uint32_t (&state)[Size], const unsigned char* data, size_t blocks) {
    // A wide state is two halves of n words, the left line's first. After round r the lines swap
    // the word at index r, whatever role it has by then.
    constexpr bool wide = Size >= 8;
    constexpr int n = wide ? Size / 2 : Size;
    uint32_t words[16];
    for (; blocks; blocks--, data += 64) {
        for (int i = 0; i < 16; i++) words[i] = kiv_hash_load_le<uint32_t>(data + 4 * i);
        uint32_t left[n], right[n];
        // In a narrow digest both lines start from the same words, in a wide one each from its own
        // half.
        for (int i = 0; i < n; i++) left[i] = state[i], right[i] = state[wide ? n + i : i];
        // The lines depend on nothing of each other for 16 steps, so the processor can work on both at once.
        kiv_hash_unroll<16 * n>([&]<int I> {
            step<0, I>(left, words);
            step<1, I>(right, words);
            // Only this ties the two halves of the wide digests to each other.
            if constexpr (wide && I % 16 == 15) std::swap(left[I / 16], right[I / 16]);
        });
        if constexpr (wide) {
            for (int i = 0; i < n; i++) state[i] += left[i], state[n + i] += right[i];
        } else {
            // The sums go to a second array because each needs an old word that a write in place
            // might have replaced: with n = 5, the last one reads state[0].
            uint32_t next[n];
            for (int i = 0; i < n; i++) next[i] = state[(i + 1) % n] + left[(i + 2) % n] + right[(i + 3) % n];
            for (int i = 0; i < n; i++) state[i] = next[i];
        }
    }
    // The words are a copy of the message. An ordinary memset before the return could be optimized
    // away.
    explicit_bzero(words, sizeof words);
}

} // namespace

void KIV_RIPEMD128Init(kiv_ripemd128_context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}};
}
void KIV_RIPEMD160Init(kiv_ripemd160_context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}};
}
// The last four words start the right line. They are the first four with the two hexadecimal
// digits of each byte exchanged, 0x67452301 becoming 0x76543210.
void KIV_RIPEMD256Init(kiv_ripemd256_context* context) {
    *context = {
        .state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0x76543210, 0xfedcba98, 0x89abcdef, 0x01234567}};
}
void KIV_RIPEMD320Init(kiv_ripemd320_context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0, 0x76543210, 0xfedcba98,
                          0x89abcdef, 0x01234567, 0x3c2d1e0f}};
}

void KIV_RIPEMD128Update(kiv_ripemd128_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, compress<4>);
}
void KIV_RIPEMD160Update(kiv_ripemd160_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, compress<5>);
}
void KIV_RIPEMD256Update(kiv_ripemd256_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, compress<8>);
}
void KIV_RIPEMD320Update(kiv_ripemd320_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, compress<10>);
}

// The length is the whole state here, four words of four bytes; the same holds for the other three
// digests.
void KIV_RIPEMD128Final(unsigned char* digest, kiv_ripemd128_context* context) {
    kiv_hash_finish_words(digest, 16, context, std::endian::little, compress<4>);
}
void KIV_RIPEMD160Final(unsigned char* digest, kiv_ripemd160_context* context) {
    kiv_hash_finish_words(digest, 20, context, std::endian::little, compress<5>);
}
void KIV_RIPEMD256Final(unsigned char* digest, kiv_ripemd256_context* context) {
    kiv_hash_finish_words(digest, 32, context, std::endian::little, compress<8>);
}
void KIV_RIPEMD320Final(unsigned char* digest, kiv_ripemd320_context* context) {
    kiv_hash_finish_words(digest, 40, context, std::endian::little, compress<10>);
}
