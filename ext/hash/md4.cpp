/*
 * Computes MD4 with 48 steps per 64-byte block over four state words. The shared helpers do the
 * counting, buffering and padding and call compress for whole blocks.
 */
#include "md4.h"

#include "kiv_hash_blocks.h"

namespace {

constexpr int rotations[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
constexpr uint32_t constants[3] = {0, 0x5a827999, 0x6ed9eba1};
constexpr int third_order[16] = {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15};

template <int I> inline void step(uint32_t& a, uint32_t b, uint32_t c, uint32_t d, const uint32_t* words) {
    constexpr int round = I / 16;
    // The second round reads the words by columns of a 4 by 4 grid: steps 16 to 20 take words 0,
    // 4, 8, 12 and 1.
    constexpr int word = round == 0 ? I : round == 1 ? I % 4 * 4 + I % 16 / 4 : third_order[I % 16];
    if constexpr (round == 0) a += d ^ (b & (c ^ d));
    else if constexpr (round == 1) a += (b & c) | (d & (b | c));
    else a += b ^ c ^ d;
    a = std::rotl(a + words[word] + constants[round], rotations[round][I % 4]);
}

[[gnu::flatten]] void compress(uint32_t (&state)[4], const unsigned char* data, size_t blocks) {
    uint32_t words[16];
    for (; blocks; blocks--, data += 64) {
        for (int i = 0; i < 16; i++) words[i] = kiv_hash_load_le<uint32_t>(data + 4 * i);
        uint32_t v[4] = {state[0], state[1], state[2], state[3]};
        // The roles rotate instead of the values: step 0 changes v[0], step 1 v[3], step 2 v[2],
        // step 3 v[1], and then the cycle repeats.
        kiv_hash_unroll<48>([&]<int I> { step<I>(v[-I & 3], v[(1 - I) & 3], v[(2 - I) & 3], v[(3 - I) & 3], words); });
        for (int i = 0; i < 4; i++) state[i] += v[i];
    }
    // The words are a copy of message data, so they are wiped before the stack frame is left.
    explicit_bzero(words, sizeof words);
}

} // namespace

void KIV_MD4Init(kiv_md4_context* context) { *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}}; }

void kiv_md4_block(kiv_md4_context* context, const unsigned char* block) { compress(context->state, block, 1); }

void KIV_MD4Update(kiv_md4_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, compress);
}

void KIV_MD4Final(unsigned char* digest, kiv_md4_context* context) {
    kiv_hash_finish_words(digest, 16, context, std::endian::little, compress);
}
