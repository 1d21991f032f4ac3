// The block functions of libcrypto's old interface are several times faster than plain C++.
#define OPENSSL_API_COMPAT 0x10100000L

#include "sha1.h"

#include "kiv_hash_blocks.h"
#include "md5.h"

#include <openssl/sha.h>

namespace {

// Lends the state to a libcrypto context for the length of the call, so that SHA1_Update does the
// mixing.
void compress(uint32_t* state, const unsigned char* data, size_t blocks) {
    SHA_CTX work;
    work.h0 = state[0], work.h1 = state[1], work.h2 = state[2], work.h3 = state[3], work.h4 = state[4];
    // With nothing buffered, whole blocks are mixed at once. The library's own length count is
    // never used, as the padding comes from `KIV_SHA1Final`.
    work.Nl = work.Nh = work.num = 0;
    SHA1_Update(&work, data, blocks * 64);
    state[0] = work.h0, state[1] = work.h1, state[2] = work.h2, state[3] = work.h3, state[4] = work.h4;
    // Wipes the five state words, which lie before `Nl`.
    explicit_bzero(&work, offsetof(SHA_CTX, Nl));
}

} // namespace

void KIV_SHA1Init(kiv_sha1_context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}};
}

// Mixes without counting or padding, so the caller looks after both.
void kiv_sha1_block(uint32_t* state, const unsigned char* block) { compress(state, block, 1); }

void KIV_SHA1Update(kiv_sha1_context* context, const unsigned char* bytes, uint64_t count) {
    kiv_hash_update_words(context, bytes, count, compress);
}

void KIV_SHA1Final(unsigned char* digest, kiv_sha1_context* context) {
    kiv_hash_finish_words(digest, 20, context, std::endian::big, compress);
}

void make_sha1_digest(char* text, const unsigned char* digest) { make_digest_ex(text, digest, 20); }
