// The block functions of libcrypto's old interface are several times faster than plain C++.
#define OPENSSL_API_COMPAT 0x10100000L

#include "sha2.h"

#include "kiv_hash_blocks.h"

#include <openssl/sha.h>

namespace {

// The overload for SHA-224 and SHA-256, with blocks of 64 bytes. The parameter is a reference to
// an array, so `sizeof state` is the full 32 bytes and not the size of a pointer.
void compress(uint32_t (&state)[8], const unsigned char* data, size_t blocks) {
    SHA256_CTX work;
    memcpy(work.h, state, sizeof state);
    // The library context must look empty: a leftover `num` would make the update join the data to
    // buffered bytes instead of mixing it directly. The lengths only satisfy the library, since
    // padding uses the count in our own context.
    work.Nl = work.Nh = work.num = 0;
    SHA256_Update(&work, data, blocks * 64);
    memcpy(state, work.h, sizeof state);
    explicit_bzero(work.h, sizeof work.h);
}

// The overload for the 64-bit family: the state is 64 bytes and a block 128, so the factor below
// differs from the one above.
void compress(uint64_t (&state)[8], const unsigned char* data, size_t blocks) {
    SHA512_CTX work;
    memcpy(work.h, state, sizeof state);
    work.Nl = work.Nh = work.num = 0;
    SHA512_Update(&work, data, blocks * 128);
    memcpy(state, work.h, sizeof state);
    explicit_bzero(work.h, sizeof work.h);
}

// Chooses between the two, which a template can't take by their common name.
constexpr auto run = [](auto& state, const unsigned char* data, size_t blocks) { compress(state, data, blocks); };

// The context type settles the word and block size, and `length` says how much of the state is
// written, which is how the shorter digests come from the same eight words.
template <class Context> void finish(unsigned char* digest, size_t length, Context* context) {
    kiv_hash_finish_words(digest, length, context, std::endian::big, run);
}

} // namespace

// SHA-224 differs from SHA-256 only in these starting words and in the length of its digest, so
// Init and Final must be of the same kind.
void KIV_SHA224Init(kiv_sha256_context* context) {
    *context = {
        .state = {0xc1059ed8, 0x367cd507, 0x3070dd17, 0xf70e5939, 0xffc00b31, 0x68581511, 0x64f98fa7, 0xbefa4fa4}};
}

void KIV_SHA256Init(kiv_sha256_context* context) {
    *context = {
        .state = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19}};
}

void KIV_SHA384Init(kiv_sha512_context* context) {
    *context = {.state = {0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
                          0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4}};
}

void KIV_SHA512Init(kiv_sha512_context* context) {
    *context = {.state = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
                          0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179}};
}

// The two truncated forms start from words of their own, so their digests are not prefixes of a
// SHA-512 digest. The state has the same layout, so `KIV_SHA512Update` can feed it.
void KIV_SHA512_224Init(kiv_sha512_context* context) {
    *context = {.state = {0x8c3d37c819544da2, 0x73e1996689dcd4d6, 0x1dfab7ae32ff9c82, 0x679dd514582f9fcf,
                          0x0f6d2b697bd44da8, 0x77e36f7304c48942, 0x3f9d85a86a1d36c8, 0x1112e6ad91d692a1}};
}

void KIV_SHA512_256Init(kiv_sha512_context* context) {
    *context = {.state = {0x22312194fc2bf72c, 0x9f555fa3c84c64c2, 0x2393b86b6f53b151, 0x963877195940eabd,
                          0x96283ee2a88effe3, 0xbe5e1e2553863992, 0x2b0199fc2c85b8aa, 0x0eb72ddc81c52ca2}};
}

// This and the next function do the same work, since the variant lives in the state that Init set.
// The count has 32 bits, so longer input needs several calls.
void KIV_SHA224Update(kiv_sha256_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, run);
}
void KIV_SHA256Update(kiv_sha256_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, run);
}
void KIV_SHA384Update(kiv_sha512_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, run);
}
void KIV_SHA512Update(kiv_sha512_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_update_words(context, bytes, count, run);
}

// Seven of the eight words are written.
void KIV_SHA224Final(unsigned char* digest, kiv_sha256_context* context) { finish(digest, 28, context); }
void KIV_SHA256Final(unsigned char* digest, kiv_sha256_context* context) { finish(digest, 32, context); }
void KIV_SHA384Final(unsigned char* digest, kiv_sha512_context* context) { finish(digest, 48, context); }
void KIV_SHA512Final(unsigned char* digest, kiv_sha512_context* context) { finish(digest, 64, context); }
// The 28 bytes are three and a half words, so the output ends with the upper half of the fourth.
void KIV_SHA512_224Final(unsigned char* digest, kiv_sha512_context* context) { finish(digest, 28, context); }
void KIV_SHA512_256Final(unsigned char* digest, kiv_sha512_context* context) { finish(digest, 32, context); }

// The cast gives back the array type that chooses the overload. The pointer must therefore lead to
// eight words, and no length is counted or padding added.
void kiv_sha256_block(uint32_t* state, const unsigned char* block) {
    compress(*reinterpret_cast<uint32_t(*)[8]>(state), block, 1);
}
// As above, with eight 64-bit words and a block of 128 bytes.
void kiv_sha512_block(uint64_t* state, const unsigned char* block) {
    compress(*reinterpret_cast<uint64_t(*)[8]>(state), block, 1);
}
