// The SHA-1 digest. The context lies in the caller's memory; nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_sha1_context {
    uint32_t state[5];
    uint32_t count[2];        // message length in bits, low word first
    unsigned char buffer[64]; // input waiting for a whole block
};
static_assert(sizeof(kiv_sha1_context) == 92);

// The first starts a digest, and the second adds bytes to it as often as needed.
void KIV_SHA1Init(kiv_sha1_context* context);
void KIV_SHA1Update(kiv_sha1_context* context, const unsigned char* bytes, uint64_t count);
// Writes 20 bytes and wipes the context.
void KIV_SHA1Final(unsigned char* digest, kiv_sha1_context* context);

// Mixes one block of 64 bytes into the five words of the state.
void kiv_sha1_block(uint32_t* state, const unsigned char* block);

// Writes the 40 hexadecimal characters of a digest and a NUL.
void make_sha1_digest(char* text, const unsigned char* digest);
}
