#pragma once

#include <cstdint>

extern "C" {

struct kiv_sha1_context {
    uint32_t state[5];
    uint32_t count[2];        // message length in bits, low word first
    unsigned char buffer[64]; // input waiting for a whole block
};
static_assert(sizeof(kiv_sha1_context) == 92);

void KIV_SHA1Init(kiv_sha1_context* context);
void KIV_SHA1Update(kiv_sha1_context* context, const unsigned char* bytes, uint64_t count);
// Writes 20 bytes and wipes the context.
void KIV_SHA1Final(unsigned char* digest, kiv_sha1_context* context);
void kiv_sha1_block(uint32_t* state, const unsigned char* block);

// Writes the 40 hexadecimal characters of a digest and a NUL.
void make_sha1_digest(char* text, const unsigned char* digest);
}
