// The block functions of libcrypto's old interface are several times faster than plain C++.
#define OPENSSL_API_COMPAT 0x10100000L

#include "ext/standard/sha1.h"

#include "ext/hash/kiv_hash_blocks.h"
#include "ext/standard/md5.h"

#include <openssl/sha.h>

namespace {

// Runs whole blocks through the library by lending it the five state words and taking them back.
// With num at 0 the library holds no partial block, and its length counters don't matter because
// its final step is never called.
void compress(uint32_t* state, const unsigned char* data, size_t blocks) {
    SHA_CTX work;
    work.h0 = state[0], work.h1 = state[1], work.h2 = state[2], work.h3 = state[3], work.h4 = state[4];
    work.Nl = work.Nh = work.num = 0;
    SHA1_Update(&work, data, blocks * 64);
    state[0] = work.h0, state[1] = work.h1, state[2] = work.h2, state[3] = work.h3, state[4] = work.h4;
    // Wipes the five state words, which lie before Nl. Whole blocks leave no input behind in the
    // rest.
    explicit_bzero(&work, offsetof(SHA_CTX, Nl));
}

} // namespace

// Members not named here, such as the bit count, become zero.
void KIV_SHA1Init(kiv_sha1_context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}};
}

void kiv_sha1_block(uint32_t* state, const unsigned char* block) { compress(state, block, 1); }

void KIV_SHA1Update(kiv_sha1_context* context, const unsigned char* bytes, uint64_t count) {
    size_t waiting = kiv_hash_count_bits<64>(context->count, count);
    kiv_hash_absorb(context->buffer, waiting, bytes, count,
                    [&](const unsigned char* data, size_t blocks) { compress(context->state, data, blocks); });
}

void KIV_SHA1Final(unsigned char* digest, kiv_sha1_context* context) {
    unsigned char bits[8];
    // The length in bits goes in high word first, and is saved before padding.
    kiv_hash_store(bits, context->count[1], std::endian::big);
    kiv_hash_store(bits + 4, context->count[0], std::endian::big);
    // Gives the bytes waiting in the buffer: after 100 bytes the count is 800, and 800 / 8 % 64 is
    // 36.
    kiv_hash_pad(context->buffer, context->count[0] / 8 % 64, 0x80, bits, sizeof bits,
                 [&](const unsigned char* data, size_t blocks) { compress(context->state, data, blocks); });
    kiv_hash_write_words(digest, context->state, 20, std::endian::big);
    explicit_bzero(context, sizeof *context);
}

void make_sha1_digest(char* text, const unsigned char* digest) { make_digest_ex(text, digest, 20); }
