// The MD5 digest. The context lies in the caller's memory; nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_md5_context {
    uint32_t lo; // message length in bytes modulo 2^29
    uint32_t hi; // message length in bytes divided by 2^29
    uint32_t a, b, c, d;
    unsigned char buffer[64]; // input waiting for a whole block
    uint32_t block[16];       // part of the layout; the block function needs no scratch
};
static_assert(sizeof(kiv_md5_context) == 152);

// The first starts a digest, and the second adds bytes to it as often as needed.
void KIV_MD5Init(kiv_md5_context* context);
void KIV_MD5Update(kiv_md5_context* context, const void* bytes, uint64_t size);
// Writes 16 bytes and wipes the context.
void KIV_MD5Final(unsigned char* digest, kiv_md5_context* context);
// Absorbs `size` bytes, a multiple of 64, straight from the data; returns the position after them.
const void* kiv_md5_blocks(kiv_md5_context* context, const void* data, uint64_t size);

// Writes 2 * length lower-case hexadecimal characters and a NUL.
void make_digest_ex(char* text, const unsigned char* digest, int length);
// The same for 16 bytes.
void make_digest(char* text, const unsigned char* digest);
}
