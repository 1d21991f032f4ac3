// The MD4 digest. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final writes
// the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_md4_context {
    uint32_t state[4];
    uint32_t count[2];        // message length in bits, low word first
    unsigned char buffer[64]; // input waiting for a whole block
};
static_assert(sizeof(kiv_md4_context) == 88);

void KIV_MD4Init(kiv_md4_context* context);
void KIV_MD4Update(kiv_md4_context* context, const unsigned char* bytes, uint32_t count);
// Writes 16 bytes and wipes the context.
void KIV_MD4Final(unsigned char* digest, kiv_md4_context* context);

// Mixes one block of 64 bytes into the context.
void kiv_md4_block(kiv_md4_context* context, const unsigned char* block);
}
