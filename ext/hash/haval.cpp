/*
 * Computes HAVAL digests of 128 to 256 bits, with 3, 4 or 5 passes over blocks of 128 bytes.
 * Starting a context stores the transform compiled for its number of passes. Updating counts the
 * message in bits and sends whole blocks through `run` to that transform, while the rest waits in
 * the buffer. Finishing pads the message, folds the eight state words down to the digest's length
 * and wipes the context, so it must be started again before further use. Passes and length are
 * hashed as well, so a shorter digest is not the beginning of a longer one.
 */
#include "haval.h"

#include "derived_tables.h"
#include "kiv_hash_blocks.h"

namespace {

// Which message word each step of a pass takes.
constexpr uint8_t orders[5][32] = {
    {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
     16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31},
    {5,  14, 26, 18, 11, 28, 7,  16, 0,  23, 20, 22, 1, 10, 4,  8,
     30, 3,  21, 9,  17, 24, 29, 6,  19, 12, 15, 13, 2, 25, 31, 27},
    {19, 9,  4, 20, 28, 17, 8,  22, 29, 14, 25, 12, 24, 30, 16, 26,
     31, 15, 7, 3,  1,  0,  18, 27, 13, 6,  21, 10, 23, 11, 5,  2},
    {24, 4,  0,  14, 2, 7,  28, 23, 26, 6,  30, 20, 18, 25, 19, 3,
     22, 11, 31, 21, 8, 27, 12, 9,  1,  29, 5,  15, 17, 10, 16, 13},
    {27, 3, 21, 26, 17, 11, 20, 29, 19, 0,  12, 7,  13, 8, 31, 10,
     5,  9, 14, 30, 18, 6,  28, 24, 2,  23, 16, 22, 4,  1, 25, 15},
};

// By number of passes and pass: which words the pass's function takes as x6 to x0.
constexpr uint8_t permutations[3][5][7] = {
    {{1, 0, 3, 5, 6, 2, 4}, {4, 2, 1, 0, 5, 3, 6}, {6, 1, 2, 3, 4, 5, 0}},
    {{2, 6, 1, 4, 5, 3, 0}, {3, 5, 2, 0, 1, 6, 4}, {1, 4, 3, 6, 0, 2, 5}, {6, 4, 0, 5, 2, 1, 3}},
    {{3, 4, 1, 0, 5, 2, 6}, {6, 2, 1, 0, 3, 4, 5}, {2, 6, 0, 4, 3, 1, 5}, {1, 5, 3, 2, 0, 4, 6}, {2, 5, 0, 6, 4, 3, 1}},
};

// Works on each of the 32 bit positions by itself. Pass counts from 0, and the final branch is the
// fifth pass. The arguments run from x6 down to x0, the order in which the rows of `permutations`
// list them.
template <int Pass>
inline uint32_t mix(uint32_t x6, uint32_t x5, uint32_t x4, uint32_t x3, uint32_t x2, uint32_t x1, uint32_t x0) {
    if constexpr (Pass == 0) return (x1 & (x0 ^ x4)) ^ (x2 & x5) ^ (x3 & x6) ^ x0;
    else if constexpr (Pass == 1) return (x2 & ((x1 & ~x3) ^ (x4 & x5) ^ x6 ^ x0)) ^ (x4 & (x1 ^ x5)) ^ (x3 & x5) ^ x0;
    else if constexpr (Pass == 2) return (x3 & ((x1 & x2) ^ x6 ^ x0)) ^ (x1 & x4) ^ (x2 & x5) ^ x0;
    else if constexpr (Pass == 3)
        return (x4 & ((x5 & ~x2) ^ (x3 & ~x6) ^ x1 ^ x6 ^ x0)) ^ (x3 & ((x1 & x2) ^ x5 ^ x6)) ^ (x2 & x6) ^ x0;
    else return (x0 & ((x1 & x2 & x3) ^ ~x5)) ^ (x1 & x4) ^ (x2 & x5) ^ (x3 & x6);
}

template <int Passes> [[gnu::flatten]] void transform(uint32_t* state, const unsigned char* block) {
    uint32_t words[32], e[8];
    // Words are little-endian: the bytes 01 02 03 04 give 0x04030201.
    for (int i = 0; i < 32; i++) words[i] = kiv_hash_load_le<uint32_t>(block + 4 * i);
    for (int i = 0; i < 8; i++) e[i] = state[i];
    // The eight words stay in place and their roles move instead. Role 7, which a step rewrites,
    // is e[7] in step 0, e[6] in step 1 and e[7] again in step 8. As 32 is a multiple of 8, each
    // pass begins with the roles back at their own numbers. The first pass adds no constant. The
    // second starts at entry 8 of the table, after the eight that form the start state, and the
    // fifth ends at 8 + 96 + 31 = 135.
    kiv_hash_unroll<Passes>([&]<int Pass> {
        constexpr auto& p = permutations[Passes - 3][Pass];
        kiv_hash_unroll<32>([&]<int I> {
            auto x = [&](int role) -> uint32_t& { return e[(role - I) & 7]; };
            uint32_t mixed = mix<Pass>(x(p[0]), x(p[1]), x(p[2]), x(p[3]), x(p[4]), x(p[5]), x(p[6]));
            uint32_t constant = Pass == 0 ? 0 : kiv_pi_fraction[8 + 32 * (Pass - 1) + I];
            x(7) = std::rotr(mixed, 7) + std::rotr(x(7), 11) + words[orders[Pass][I]] + constant;
        });
    });
    // The old state is added to the result, so running the steps backwards doesn't lead back to
    // it.
    for (int i = 0; i < 8; i++) state[i] += e[i];
    // The words are a copy of the message, which may be a password or a key.
    explicit_bzero(words, sizeof words);
}

template <int Passes, int Output> void start(kiv_haval_context* context) {
    *context = {.passes = Passes, .output = Output, .transform = transform<Passes>};
    // The first eight words of the table. The members not named above, count and buffer among
    // them, are zero by the rules of initialization.
    memcpy(context->state, kiv_pi_fraction, sizeof context->state);
}

// Takes whole blocks, from the caller's input or from the buffer. With 0 blocks it does nothing.
void run(kiv_haval_context* context, const unsigned char* data, size_t blocks) {
    for (; blocks; blocks--, data += 128) context->transform(context->state, data);
}

// Adds what a shorter digest leaves out to the words that it keeps.
void fold(uint32_t* s, int output) {
    // A digest of 256 bits matches no branch below and keeps all eight words as they are.
    uint32_t s4 = s[4], s5 = s[5], s6 = s[6], s7 = s[7];
    if (output == 224) {
        // The 32 bits of s7 are dealt out to seven words in pieces of 4, 5, 4, 5, 4, 5 and 5 bits,
        // from the lowest up. None is used twice or left out.
        s[6] += s7 & 0x0f;
        s[5] += s7 >> 4 & 0x1f;
        s[4] += s7 >> 9 & 0x0f;
        s[3] += s7 >> 13 & 0x1f;
        s[2] += s7 >> 18 & 0x0f;
        s[1] += s7 >> 22 & 0x1f;
        s[0] += s7 >> 27 & 0x1f;
    } else if (output == 192) {
        // Two words are dealt out to six. Each sum joins a piece of s7 with the neighbouring lower
        // piece of s6, 10 or 11 bits together, and shifts them to the bottom.
        s[5] += ((s7 & 0xfc000000) | (s6 & 0x03e00000)) >> 21;
        s[4] += ((s7 & 0x03e00000) | (s6 & 0x001f0000)) >> 16;
        s[3] += ((s7 & 0x001f0000) | (s6 & 0x0000fc00)) >> 10;
        s[2] += ((s7 & 0x0000fc00) | (s6 & 0x000003e0)) >> 5;
        s[1] += (s7 & 0x000003e0) | (s6 & 0x0000001f);
        // Here the neighbours lie at opposite ends of the word. The rotation brings the top 6 bits
        // of s6 to the bottom and puts the low 5 of s7 right above them.
        s[0] += std::rotr((s7 & 0x0000001f) | (s6 & 0xfc000000), 26);
    } else if (output == 160) {
        // Three words go to five: s[4] gets 20 bits and the others 19 each, 96 in all. In the last
        // two sums the pieces wrap round the word's end, hence the rotations.
        s[4] += ((s7 & 0xfe000000) | (s6 & 0x01f80000) | (s5 & 0x0007f000)) >> 12;
        s[3] += ((s7 & 0x01f80000) | (s6 & 0x0007f000) | (s5 & 0x00000fc0)) >> 6;
        s[2] += (s7 & 0x0007f000) | (s6 & 0x00000fc0) | (s5 & 0x0000003f);
        s[1] += std::rotr((s7 & 0x00000fc0) | (s6 & 0x0000003f) | (s5 & 0xfe000000), 25);
        s[0] += std::rotr((s7 & 0x0000003f) | (s6 & 0xfe000000) | (s5 & 0x01f80000), 19);
    } else if (output == 128) {
        // Each kept word gets one byte from each of the four dropped ones. After the rotation they
        // stand, from the top, in the order s7, s6, s5, s4.
        s[3] += (s7 & 0xff000000) | (s6 & 0x00ff0000) | (s5 & 0x0000ff00) | (s4 & 0x000000ff);
        s[2] += std::rotr((s7 & 0x00ff0000) | (s6 & 0x0000ff00) | (s5 & 0x000000ff) | (s4 & 0xff000000), 24);
        s[1] += std::rotr((s7 & 0x0000ff00) | (s6 & 0x000000ff) | (s5 & 0xff000000) | (s4 & 0x00ff0000), 16);
        s[0] += std::rotr((s7 & 0x000000ff) | (s6 & 0xff000000) | (s5 & 0x00ff0000) | (s4 & 0x0000ff00), 8);
    }
}

void finish(unsigned char* digest, int output, kiv_haval_context* context) {
    unsigned char trailer[10];
    // The low two bits of the length, then three bits for the passes and three for the version.
    // With 5 passes and 160 bits this is 0 | 40 | 1 = 0x29, and the next byte is 160 / 4 = 0x28.
    trailer[0] = (context->output & 3) << 6 | (context->passes & 7) << 3 | 1; // 1: the function's version
    trailer[1] = context->output >> 2;
    kiv_hash_store(trailer + 2, context->count[0], std::endian::little);
    kiv_hash_store(trailer + 6, context->count[1], std::endian::little);
    // The low count word is enough to find the waiting bytes, since the high one stands for
    // multiples of 2^29 bytes, which 128 divides. The 0x01 and the trailer take 11 bytes, so up to
    // 117 waiting bytes fit into one last block and more need a second.
    kiv_hash_pad(context->buffer, context->count[0] / 8 % 128, 0x01, trailer, sizeof trailer,
                 [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
    fold(context->state, output);
    kiv_hash_write_words(digest, context->state, output / 8, std::endian::little);
    explicit_bzero(context, sizeof *context);
}

} // namespace

void KIV_3HAVAL128Init(kiv_haval_context* context) { start<3, 128>(context); }
void KIV_3HAVAL160Init(kiv_haval_context* context) { start<3, 160>(context); }
void KIV_3HAVAL192Init(kiv_haval_context* context) { start<3, 192>(context); }
void KIV_3HAVAL224Init(kiv_haval_context* context) { start<3, 224>(context); }
void KIV_3HAVAL256Init(kiv_haval_context* context) { start<3, 256>(context); }
void KIV_4HAVAL128Init(kiv_haval_context* context) { start<4, 128>(context); }
void KIV_4HAVAL160Init(kiv_haval_context* context) { start<4, 160>(context); }
void KIV_4HAVAL192Init(kiv_haval_context* context) { start<4, 192>(context); }
void KIV_4HAVAL224Init(kiv_haval_context* context) { start<4, 224>(context); }
void KIV_4HAVAL256Init(kiv_haval_context* context) { start<4, 256>(context); }
void KIV_5HAVAL128Init(kiv_haval_context* context) { start<5, 128>(context); }
void KIV_5HAVAL160Init(kiv_haval_context* context) { start<5, 160>(context); }
void KIV_5HAVAL192Init(kiv_haval_context* context) { start<5, 192>(context); }
void KIV_5HAVAL224Init(kiv_haval_context* context) { start<5, 224>(context); }
void KIV_5HAVAL256Init(kiv_haval_context* context) { start<5, 256>(context); }

void KIV_HAVALUpdate(kiv_haval_context* context, const unsigned char* bytes, uint32_t count) {
    // `waiting` is how many bytes of earlier calls the buffer holds, which decides where the new
    // ones go.
    size_t waiting = kiv_hash_count_bits<128>(context->count, count);
    kiv_hash_absorb(context->buffer, waiting, bytes, count,
                    [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
}

// The trailer takes the length from the start and the folding takes it from here, so the two
// functions have to be of the same length. The number of passes comes from the context and needs
// no match.
void KIV_HAVAL128Final(unsigned char* digest, kiv_haval_context* context) { finish(digest, 128, context); }
void KIV_HAVAL160Final(unsigned char* digest, kiv_haval_context* context) { finish(digest, 160, context); }
void KIV_HAVAL192Final(unsigned char* digest, kiv_haval_context* context) { finish(digest, 192, context); }
void KIV_HAVAL224Final(unsigned char* digest, kiv_haval_context* context) { finish(digest, 224, context); }
void KIV_HAVAL256Final(unsigned char* digest, kiv_haval_context* context) { finish(digest, 256, context); }
