/*
 * Computes MD5 and turns digests into hexadecimal text. Update counts the bytes, buffers a partial
 * block and passes whole ones to kiv_md5_blocks; Final pads through the same function, writes the
 * digest and wipes the context. The table of sines is worked out at compile time.
 */
#include "md5.h"

#include "kiv_hash_blocks.h"

#include <array>

namespace {

constexpr double two_pi = 6.283185307179586476925;

// The standard's constants are the first 32 bits after the point of |sin(1)| to |sin(64)|.
constexpr std::array<uint32_t, 64> sines = [] {
    std::array<uint32_t, 64> table{};
    for (int i = 0; i < 64; i++) {
        double x = i + 1;
        while (x > two_pi / 2) x -= two_pi;
        // Sums the Taylor series up to the term in x^31. Since x was first brought to at most pi
        // in size, what is left out is far below the 32 bits kept.
        double sum = x, term = x;
        for (int n = 2; n < 32; n += 2) sum += term *= -x * x / (n * (n + 1));
        table[i] = static_cast<uint32_t>((sum < 0 ? -sum : sum) * 4294967296.0);
    }
    return table;
}();
// Checks both ends of the table; sin(64) also exercises the range reduction, which subtracts
// two_pi ten times.
static_assert(sines[0] == 0xd76aa478 && sines[63] == 0xeb86d391);

constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <int I> inline void step(uint32_t& a, uint32_t b, uint32_t c, uint32_t d, const uint32_t* words) {
    constexpr int round = I / 16;
    // Each round walks all 16 words with its own stride: step 17 takes (5 * 17 + 1) % 16 = 6, and
    // step 33 takes (3 * 33 + 5) % 16 = 8.
    constexpr int word = (round == 0 ? I : round == 1 ? 5 * I + 1 : round == 2 ? 3 * I + 5 : 7 * I) % 16;
    a += words[word] + sines[I];
    if constexpr (round == 0) a += d ^ (b & (c ^ d));
    // Two sums instead of an OR: only the half with b waits for the step before.
    else if constexpr (round == 1) a += c & ~d, a += b & d;
    else if constexpr (round == 2) a += c ^ d ^ b;
    else a += c ^ (b | ~d);
    a = std::rotl(a, rotations[round][I % 4]) + b;
}

} // namespace

void KIV_MD5Init(kiv_md5_context* context) {
    *context = {.a = 0x67452301, .b = 0xefcdab89, .c = 0x98badcfe, .d = 0x10325476};
}

// The size must be a multiple of 64, or the countdown would step past zero and read on. Returns
// the address behind the last block, which for size 0 is data itself.
[[gnu::flatten]] const void* kiv_md5_blocks(kiv_md5_context* context, const void* data, uint64_t size) {
    auto bytes = static_cast<const unsigned char*>(data);
    uint32_t v[4] = {context->a, context->b, context->c, context->d};
    for (; size; size -= 64, bytes += 64) {
        uint32_t words[16];
        for (int i = 0; i < 16; i++) words[i] = kiv_hash_load_le<uint32_t>(bytes + 4 * i);
        uint32_t a = v[0], b = v[1], c = v[2], d = v[3];
        kiv_hash_unroll<64>([&]<int I> { step<I>(v[-I & 3], v[(1 - I) & 3], v[(2 - I) & 3], v[(3 - I) & 3], words); });
        v[0] += a, v[1] += b, v[2] += c, v[3] += d;
    }
    context->a = v[0], context->b = v[1], context->c = v[2], context->d = v[3];
    return bytes;
}

void KIV_MD5Update(kiv_md5_context* context, const void* bytes, uint64_t size) {
    uint32_t saved = context->lo;
    // lo holds the byte count modulo 2^29, and hi counts units of 2^29 bytes, which are 2^32 bits.
    // From 0x1ffffff0, adding 32 bytes gives lo = 0x10, smaller than before, so hi gains one.
    context->lo = (saved + size) & 0x1fffffff;
    context->hi += static_cast<uint32_t>(size >> 29) + (context->lo < saved);
    kiv_hash_absorb(context->buffer, saved % 64, static_cast<const unsigned char*>(bytes), size,
                    [&](const unsigned char* data, size_t blocks) { kiv_md5_blocks(context, data, blocks * 64); });
}

void KIV_MD5Final(unsigned char* digest, kiv_md5_context* context) {
    unsigned char length[8];
    // lo has at most 29 bits, so the shift to bits loses nothing, and hi is already the upper
    // word.
    kiv_hash_store(length, context->lo << 3, std::endian::little);
    kiv_hash_store(length + 4, context->hi, std::endian::little);
    kiv_hash_pad(context->buffer, context->lo % 64, 0x80, length, sizeof length,
                 [&](const unsigned char* data, size_t blocks) { kiv_md5_blocks(context, data, blocks * 64); });
    const uint32_t state[4] = {context->a, context->b, context->c, context->d};
    kiv_hash_write_words(digest, state, sizeof state, std::endian::little);
    explicit_bzero(context, sizeof *context);
}

// The text needs room for 2 * length + 1 characters; the bytes 0x0f 0xa0 become "0fa0".
void make_digest_ex(char* text, const unsigned char* digest, int length) {
    for (int i = 0; i < length; i++) {
        *text++ = "0123456789abcdef"[digest[i] >> 4];
        *text++ = "0123456789abcdef"[digest[i] & 15];
    }
    *text = '\0';
}

void make_digest(char* text, const unsigned char* digest) { make_digest_ex(text, digest, 16); }
