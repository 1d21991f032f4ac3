// The MD2 digest. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final writes
// the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_md2_context {
    unsigned char state[48]; // the running digest, the current block, their XOR
    unsigned char checksum[16];
    unsigned char buffer[16]; // input waiting for a whole block
    int8_t buffered;
};
static_assert(sizeof(kiv_md2_context) == 81);

void KIV_MD2Init(kiv_md2_context* context);
void KIV_MD2Update(kiv_md2_context* context, const unsigned char* bytes, uint32_t count);
// Writes 16 bytes and wipes the context.
void KIV_MD2Final(unsigned char* digest, kiv_md2_context* context);

// Mixes one block of 16 bytes into the context.
void kiv_md2_block(kiv_md2_context* context, const unsigned char* block);
}
